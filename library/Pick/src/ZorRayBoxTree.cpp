/*
 * Collects the boxes that a ray meets from a given parameter on. Each box visited in the tree,
 * widened by the margin, cuts the ray's parameter range axis by axis, and is met if something
 * remains. Hits are appended in the order of the visit, not sorted by entry.
 */
#include "ZorRayBoxTree.h"

#include <algorithm>
#include <limits>

void ZorRayBoxTree::FindHits(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection, double iFrom, double iMargin,
                             std::vector<Hit>& ioHits) const {
  // For each axis where the box planes are seen from, both widened, and what turns a distance along it into a parameter.
  struct Axis {
    double ToLow, ToHigh, Inverse;
    bool IsAcross;
  };
  const auto makeAxis = [&](double origin, double direction) {
    return Axis{origin + iMargin, origin - iMargin, direction == 0 ? 0 : 1 / direction, direction == 0};
  };
  const Axis axes[] = {makeAxis(iOrigin.X, iDirection.X), makeAxis(iOrigin.Y, iDirection.Y), makeAxis(iOrigin.Z, iDirection.Z)};
  const auto enter = [&](const ZorMathBox& box, double& oEntry) {
    const ZorMathPoint low = box.GetLow(), high = box.GetHigh();
    const double lows[] = {low.X, low.Y, low.Z}, highs[] = {high.X, high.Y, high.Z};
    double from = iFrom, to = std::numeric_limits<double>::infinity();
    for (int i = 0; i < 3; i++) {
      const Axis& axis = axes[i];
      // For a box from 2 to 4, origin 0, margin 0.5 and direction 2, these are 1.5 and 4.5, giving
      // parameters 0.75 and 2.25.
      const double toLow = lows[i] - axis.ToLow, toHigh = highs[i] - axis.ToHigh;
      if (axis.IsAcross) {
        if (toLow > 0 || toHigh < 0) return false;
        continue;
      }
      const double first = toLow * axis.Inverse, second = toHigh * axis.Inverse;
      // A negative direction meets the high plane first, hence the min and max.
      from = std::max(from, std::min(first, second));
      to = std::min(to, std::max(first, second));
    }
    oEntry = from;
    return from <= to;
  };
  Visit([&](const ZorMathBox& box, int place) {
    double entry = 0;
    const bool isHit = enter(box, entry);
    if (isHit && place >= 0) ioHits.push_back({entry, place});
    return isHit;
  });
}
