#include "ZorRayBoxTree.h"

#include <algorithm>
#include <limits>
#include <numeric>

ZorRayBoxTree::ZorRayBoxTree(std::span<const ZorMathBox> iBoxes) {
  std::vector<int> order(iBoxes.size());
  std::iota(order.begin(), order.end(), 0);
  std::erase_if(order, [&](int box) { return iBoxes[static_cast<std::size_t>(box)].IsEmpty() != 0; });
  if (!order.empty()) Build(iBoxes, order);
}

void ZorRayBoxTree::Build(std::span<const ZorMathBox> iBoxes, std::span<int> ioOrder) {
  const auto boxOf = [&](int place) -> const ZorMathBox& { return iBoxes[static_cast<std::size_t>(place)]; };
  const std::size_t node = _Nodes.size();
  _Nodes.push_back({{}, 0, ioOrder.size() == 1 ? ioOrder[0] : -1});
  ZorMathBox whole, centres;
  for (const int place : ioOrder) {
    whole.AddInside(boxOf(place));
    centres.AddInside(boxOf(place).GetLow() + (boxOf(place).GetHigh() - boxOf(place).GetLow()) / 2);
  }
  if (ioOrder.size() > 1) {
    // Halves along the longest spread.
    const ZorMathVector spread = centres.GetHigh() - centres.GetLow();
    double ZorMathPoint::*const axis = spread.X >= spread.Y && spread.X >= spread.Z ? &ZorMathPoint::X
                                       : spread.Y >= spread.Z                       ? &ZorMathPoint::Y
                                                                                    : &ZorMathPoint::Z;
    const auto middle = ioOrder.begin() + static_cast<std::ptrdiff_t>(ioOrder.size() / 2);
    std::nth_element(ioOrder.begin(), middle, ioOrder.end(), [&](int first, int second) {
      const double a = boxOf(first).GetLow().*axis + boxOf(first).GetHigh().*axis;
      const double b = boxOf(second).GetLow().*axis + boxOf(second).GetHigh().*axis;
      return a < b || (a == b && first < second);
    });
    Build(iBoxes, {ioOrder.begin(), middle});
    Build(iBoxes, {middle, ioOrder.end()});
  }
  _Nodes[node].Box = whole;
  _Nodes[node].Skip = static_cast<int>(_Nodes.size());
}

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
      const double toLow = lows[i] - axis.ToLow, toHigh = highs[i] - axis.ToHigh;
      if (axis.IsAcross) {
        if (toLow > 0 || toHigh < 0) return false;
        continue;
      }
      const double first = toLow * axis.Inverse, second = toHigh * axis.Inverse;
      from = std::max(from, std::min(first, second));
      to = std::min(to, std::max(first, second));
    }
    oEntry = from;
    return from <= to;
  };
  int node = 0;
  while (node < static_cast<int>(_Nodes.size())) {
    const Node& here = _Nodes[static_cast<std::size_t>(node)];
    double entry = 0;
    const bool isHit = enter(here.Box, entry);
    if (isHit && here.Leaf >= 0) ioHits.push_back({entry, here.Leaf});
    node = isHit ? node + 1 : here.Skip;
  }
}
