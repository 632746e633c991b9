/*
 * Builds a binary tree of boxes over numbered items, with a cone of normals in each node if
 * normals are given. Build splits the items from the root down and appends both children of a node
 * side by side. A pass from the last node to the first then joins the cones upwards and shifts the
 * leaf items to the caller's numbering.
 */
#include "Distance/ZorDistanceTree.h"

#include "math/ZorMathConstants.h"

// Around both.
static ZorDistanceDirSet Join(const ZorDistanceDirSet& iFirst, const ZorDistanceDirSet& iSecond) {
  // A cone that is not known makes the joined one unknown too, up to the root.
  if (!iFirst.IsKnown() || !iSecond.IsKnown()) return {};
  // Opposite axes count as the same direction. After the flip their product is not negative, so
  // the sum below cannot vanish.
  const ZorMathVector second = iFirst.Axis * iSecond.Axis < 0 ? -iSecond.Axis : iSecond.Axis;
  const ZorMathDirection axis(iFirst.Axis + second);
  // The angle from the new axis to the far side of a cone. Axes 40 degrees apart with half angles
  // 10 and 5 give 20 + 10 and 20 + 5, so the joined half angle is 30. The minimum keeps rounding
  // above 1 out of acos.
  const auto reach = [&](const ZorMathVector& own, const ZorDistanceDirSet& cone) {
    return std::acos(std::min(own * axis, 1.0)) + std::atan2(cone.Sine, cone.Cosine);
  };
  const double angle = std::max(reach(iFirst.Axis, iFirst), reach(second, iSecond));
  return angle < ZorPIBY2 ? ZorDistanceDirSet(axis, angle) : ZorDistanceDirSet();
}

ZorDistanceTree::ZorDistanceTree(std::span<const ZorMathBox> iBoxes, int iFirstItem,
                                 std::span<const ZorDistanceDirSet> iNormals) {
  std::vector<int> items;
  for (std::size_t item = 0; item < iBoxes.size(); item++)
    if (!iBoxes[item].IsEmpty()) items.push_back(static_cast<int>(item));
  if (items.empty()) return;
  std::vector<ZorMathVector> middles;  // twice their coordinates
  middles.reserve(iBoxes.size());
  // Empty boxes get an entry as well, since the middles are looked up by item number.
  for (const ZorMathBox& box : iBoxes) middles.push_back((box.GetLow() - ZorMathPoint()) + (box.GetHigh() - ZorMathPoint()));
  _Nodes.reserve(2 * items.size());
  _Nodes.emplace_back();
  Build(0, iBoxes, middles, items);
  for (std::size_t number = _Nodes.size(); number-- > 0;) {  // children before their parent
    Node& node = _Nodes[number];
    if (node.Child >= 0) {
      const auto child = static_cast<std::size_t>(node.Child);
      if (!iNormals.empty()) node.Normals = Join(_Nodes[child].Normals, _Nodes[child + 1].Normals);
    } else {
      if (!iNormals.empty()) node.Normals = iNormals[static_cast<std::size_t>(node.Item)];
      // Shifted only after the normals were read, as these are indexed by the number within this
      // tree.
      node.Item += iFirstItem;
    }
  }
}

void ZorDistanceTree::Build(std::size_t iNode, std::span<const ZorMathBox> iBoxes, std::span<const ZorMathVector> iMiddles,
                            std::span<int> ioItems) {
  ZorMathBox box;
  for (const int item : ioItems) box.AddInside(iBoxes[static_cast<std::size_t>(item)]);
  const ZorMathVector half = (box.GetHigh() - box.GetLow()) / 2;
  _Nodes[iNode].Half = half;
  _Nodes[iNode].Centre = box.GetLow() + half;
  // The square of half the diagonal: a box of 2 by 4 by 4 gives 1 + 4 + 4 = 9.
  _Nodes[iNode].Size = half.SquareNorm();
  if (ioItems.size() == 1) {
    _Nodes[iNode].Item = ioItems.front();
    return;
  }
  double ZorMathVector::*const axis = half.X >= half.Y && half.X >= half.Z ? &ZorMathVector::X
                                      : half.Y >= half.Z                   ? &ZorMathVector::Y
                                                                           : &ZorMathVector::Z;
  // Five items become two and three; with at least two items neither half is empty, so the
  // recursion ends.
  const std::size_t middle = ioItems.size() / 2;
  std::nth_element(ioItems.begin(), ioItems.begin() + static_cast<std::ptrdiff_t>(middle), ioItems.end(),
                   [&](int one, int other) {
                     const double first = iMiddles[static_cast<std::size_t>(one)].*axis,
                                  second = iMiddles[static_cast<std::size_t>(other)].*axis;
                     // Equal middles are ordered by item number, which keeps the split well
                     // defined for coinciding boxes.
                     return first < second || (first == second && one < other);
                   });
  const std::size_t child = _Nodes.size();
  _Nodes[iNode].Child = static_cast<int>(child);
  // Both children are made before either is built, so that the second stays at Child + 1. Nodes
  // are reached by index because growing the vector may move them.
  _Nodes.resize(child + 2);
  Build(child, iBoxes, iMiddles, ioItems.first(middle));
  Build(child + 1, iBoxes, iMiddles, ioItems.subspan(middle));
}
