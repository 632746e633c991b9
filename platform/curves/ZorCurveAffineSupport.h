#pragma once

#include <span>

#include "geometry/ZorLimitedCurve.h"
#include "math/ZorMathPlane.h"

// The line or plane that carries curves.
struct ZorAffineSupport {
  int Kind = 0;  // 1 line, 2 plane, 0 neither
  ZorMathLine Line;
  ZorMathPlane Plane;  // right-handed about the way the curves turn, so that a closed wire runs counter-clockwise
};
// Within the tolerance. The curves are taken in the order given, each in its sense.
ZorPlatformAPI ZorAffineSupport ZorFindAffineSupport(std::span<const ZorLimitedCurve> iCurves, double iTolerance);
