#pragma once

#include <vector>

#include "geometry/ZorSurface.h"

// How far a part of a curve or surface reaches: no point of it lies outside the convex hull of these places by more than the
// slack.
struct ZorOutline {
  struct Place {
    ZorMathPoint Point;
    ZorSurParam Param;  // on a curve U alone
  };
  std::vector<Place> Places;  // row after row, neighbours along V
  int RowLength = 0;          // a curve is one row
  double Slack = 0;
};
// None along a straight part: its ends reach as far.
ZorPlatformAPI ZorOutline ZorFindOutline(const ZorCurve* iCurve, const ZorMathInterval& iPart);
// None on a ruled surface: the border reaches as far, however the part is trimmed.
ZorPlatformAPI ZorOutline ZorFindOutline(const ZorSurface* iSurface, const ZorSurLimits& iPart);
// A ball that holds all of a circle, sphere, torus or spline, found without evaluating it; none for others and straight ones.
struct ZorOutlineBall {
  ZorMathPoint Centre;
  double Radius = -1;
  ZorMathVector Axis;  // of a circle, a unit vector: nothing lies beside the plane across it
};
ZorPlatformAPI ZorOutlineBall ZorFindBall(const ZorCurve* iCurve);
ZorPlatformAPI ZorOutlineBall ZorFindBall(const ZorSurface* iSurface);
// Whether straight lines run all across the surface: planes, cylinders, cones, extrusions and splines like them.
ZorPlatformAPI bool ZorIsRuled(const ZorSurface* iSurface);
