#pragma once

#include <vector>

#include "math/ZorMathPoint.h"

using ZorMathSetOfVectors = std::vector<ZorMathVector>;

// Points in space; positions run from 0.
class ZorPlatformAPI ZorMathSetOfPoints : public std::vector<ZorMathPoint> {
 public:
  using std::vector<ZorMathPoint>::vector;

  // The smallest affine space that holds all points within the tolerance: a point (0), line (1), plane (2) or all space (3). The
  // origin is their centre. The directions are orthonormal and right-handed, the one of largest spread first, so that the first
  // ones span the space. An empty set answers 0 at the origin.
  int GetAffineSpace(ZorMathPoint& oOrigin, ZorMathDirection (&oDirections)[3], double iTolerance = 0.001) const;
};
