/*
 * Stores the tree in one array, depth first: a node is followed by all of its first half, then by
 * its second half. The constructor drops the empty boxes and Build splits the rest recursively, so
 * that a search can walk the array forwards and jump over a subtree by its Skip.
 */
#include "math/ZorBoxTree.h"

#include <numeric>

ZorBoxTree::ZorBoxTree(std::span<const ZorMathBox> iBoxes) {
  std::vector<int> order(iBoxes.size());
  std::iota(order.begin(), order.end(), 0);
  std::erase_if(order, [&](int box) { return iBoxes[static_cast<std::size_t>(box)].IsEmpty() != 0; });
  if (order.empty()) return;
  // A tree with n leaves has 2n - 1 nodes, so 3 boxes fill 5.
  _Nodes.reserve(2 * order.size());
  Build(iBoxes, order);
}

void ZorBoxTree::Build(std::span<const ZorMathBox> iBoxes, std::span<int> ioOrder) {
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
    // From two entries on, both halves get at least one, even when all centres coincide, so the
    // recursion ends: 3 split into 1 and 2.
    const auto middle = ioOrder.begin() + static_cast<std::ptrdiff_t>(ioOrder.size() / 2);
    std::nth_element(ioOrder.begin(), middle, ioOrder.end(), [&](int first, int second) {
      const double a = boxOf(first).GetLow().*axis + boxOf(first).GetHigh().*axis;
      const double b = boxOf(second).GetLow().*axis + boxOf(second).GetHigh().*axis;
      // Low plus high is twice the centre, enough for comparing. Equal centres go by place, which
      // keeps the split definite.
      return a < b || (a == b && first < second);
    });
    Build(iBoxes, {ioOrder.begin(), middle});
    Build(iBoxes, {middle, ioOrder.end()});
  }
  _Nodes[node].Box = whole;
  // Known only now that both halves are stored: for 3 boxes the root gets 5, its first half 2.
  _Nodes[node].Skip = static_cast<int>(_Nodes.size());
}
