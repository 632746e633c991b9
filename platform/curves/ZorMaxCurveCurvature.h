#pragma once

#include "geometry/ZorCurve.h"

// Where a curve is bent most, 0 on a line.
struct ZorMaxCurveCurvature {
  double Curvature = 0;
  ZorCrvParam Param;
};
ZorPlatformAPI ZorMaxCurveCurvature ZorFindMaxCurveCurvature(const ZorCurve* iCurve, const ZorCrvLimits& iLimits);
