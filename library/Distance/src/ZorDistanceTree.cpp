#include "ZorDistanceTree.h"

#include <numeric>

ZorDistanceTree::ZorDistanceTree(std::span<const ZorMathBox> iBoxes, int iFirstItem) {
  std::vector<int> items;
  for (std::size_t item = 0; item < iBoxes.size(); item++)
    if (!iBoxes[item].IsEmpty()) items.push_back(static_cast<int>(item));
  if (items.empty()) return;
  _Nodes.reserve(2 * items.size());
  _Nodes.emplace_back();
  Build(0, iBoxes, items);
  for (Node& node : _Nodes)
    if (node.Item >= 0) node.Item += iFirstItem;
}

void ZorDistanceTree::Build(std::size_t iNode, std::span<const ZorMathBox> iBoxes, std::span<int> ioItems) {
  ZorMathBox box;
  for (const int item : ioItems) box.AddInside(iBoxes[static_cast<std::size_t>(item)]);
  const ZorMathVector half = (box.GetHigh() - box.GetLow()) / 2;
  _Nodes[iNode].Half = half;
  _Nodes[iNode].Centre = box.GetLow() + half;
  _Nodes[iNode].Size = half.SquareNorm();
  if (ioItems.size() == 1) {
    _Nodes[iNode].Item = ioItems.front();
    return;
  }
  const auto coordinate = [&](const ZorMathVector& vector) {
    return half.X >= half.Y && half.X >= half.Z ? vector.X : half.Y >= half.Z ? vector.Y : vector.Z;
  };
  const auto place = [&](int item) {
    const ZorMathBox& own = iBoxes[static_cast<std::size_t>(item)];
    return std::pair(coordinate(own.GetLow() - ZorMathPoint()) + coordinate(own.GetHigh() - ZorMathPoint()), item);
  };
  const std::size_t middle = ioItems.size() / 2;
  std::nth_element(ioItems.begin(), ioItems.begin() + static_cast<std::ptrdiff_t>(middle), ioItems.end(),
                   [&](int one, int other) { return place(one) < place(other); });
  const std::size_t child = _Nodes.size();
  _Nodes[iNode].Child = static_cast<int>(child);
  _Nodes.resize(child + 2);
  Build(child, iBoxes, ioItems.first(middle));
  Build(child + 1, iBoxes, ioItems.subspan(middle));
}
