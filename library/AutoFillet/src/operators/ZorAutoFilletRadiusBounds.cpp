/*
 * Derives lengths from the model tolerance and from the bounding box of a body, with 0 for a null
 * body or a box without limits.
 */
#include "AutoFillet/ZorAutoFilletRadiusBounds.h"

#include <cmath>

#include "topology/ZorBody.h"

double ZorAutoFilletRadiusBounds::GetMinimalRadius() const { return 0.05 * Oracle()->Tolerance().Length(); }

double ZorAutoFilletRadiusBounds::GetBoxLength(const ZorMathBox& iBox) const {
  static constexpr double parts = 2e6;
  double low[3], high[3];
  if (!iBox.GetLimits(low, high)) {
    ZorQelnull();
    return 0;
  }
  double extents[3] = {high[0] - low[0], high[1] - low[1], high[2] - low[2]};
  std::ranges::sort(extents);
  // Sides 100, 200 and 1000 give max(0.316, 2.154) = 2.154. With a side of 0 the volume term
  // vanishes and the area term still gives 0.316.
  return std::max(std::sqrt(extents[2] * extents[1] / parts), std::cbrt(extents[0] * extents[1] * extents[2] / parts));
}

double ZorAutoFilletRadiusBounds::GetBodyLength(const ZorBody* iBody) const {
  if (!iBody) {
    ZorQelnull();
    return 0;
  }
  return GetBoxLength(iBody->GetBoundingBox());
}
