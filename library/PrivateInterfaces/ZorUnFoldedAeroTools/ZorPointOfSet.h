/*
 * Makes a point in space from an entry, which must have three coordinates.
 */
#pragma once

#include "math/ZorMathPoint.h"
#include "math/ZorMathSetOfPointsND.h"

inline ZorMathPoint PointOf(const ZorMathSetOfPointsND& iPoints, int iIndex) {
  const double* const values = iPoints.GetPoint(iIndex);
  return {values[0], values[1], values[2]};
}
