#pragma once

#include <span>

#include "math/ZorMathPoint.h"

// A triangle, a segment or a point, by its number of corners.
struct ZorDistanceFacet {
  ZorMathPoint Corner[3];
  int Size = 0;
  std::span<const ZorMathPoint> GetCorners() const { return {Corner, static_cast<std::size_t>(Size)}; }
};

struct ZorFacetGap {
  double SquareDistance = 0;
  ZorMathPoint Points[2];  // one on each
};
ZorFacetGap ZorMeasureFacets(const ZorDistanceFacet& iFirst, const ZorDistanceFacet& iSecond);
