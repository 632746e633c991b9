/*
 * Sorts elements into a grid of voxels that is refined where elements go. All voxels lie in one
 * vector and refer to their parts by index, with the parts of one voxel next to each other. Locate
 * picks the part for a point, and the insertions for points and boxes go down with it, calling
 * Divide where parts are still lacking. Triangles go into the first grid alone, by way of
 * GetCells.
 */
#include "mesh/ZorPolyVoxelTree.h"

#include <algorithm>

ZorPolyVoxelTree* ZorPolyVoxelTree::CreatePolyVoxelTree(const ZorMathBox& iBox, int, int iCountX, int iCountY, int iCountZ,
                                                        int iDepth, int) {
  if (iBox.IsEmpty() || std::min({iCountX, iCountY, iCountZ}) < 1) return nullptr;
  // The root has level 1 and its cells level 2, so a smaller depth would never be met on the way
  // down and inserting a point would not end.
  return new ZorPolyVoxelTree(iBox, {iCountX, iCountY, iCountZ}, std::max(iDepth, 2));
}

void ZorPolyVoxelTree::RemovePolyVoxelTree(ZorPolyVoxelTree*& ioTree) {
  delete ioTree;
  ioTree = nullptr;
}

ZorPolyVoxelTree::ZorPolyVoxelTree(const ZorMathBox& iBox, const int (&iCounts)[3], int iDepth) : _Voxels(1), _Depth(iDepth) {
  std::copy_n(iCounts, 3, _Counts);
  _Voxels[0].Box = iBox;
  // Dividing the root at once gives its cells the numbers from 1, which GetCells counts on.
  Divide(0);
}

void ZorPolyVoxelTree::Divide(int iVoxel) {
  // Kept as values, because adding parts below may move the whole vector and with it this voxel.
  const ZorMathPoint low = At(iVoxel).Box.GetLow();
  const ZorMathVector size = At(iVoxel).Box.GetHigh() - low;
  const auto corner = [&](int x, int y, int z) {
    return low + ZorMathVector(size.X * x / _Counts[0], size.Y * y / _Counts[1], size.Z * z / _Counts[2]);
  };
  const int level = At(iVoxel).Level + 1;
  // The next free index becomes the first part's. It is never 0, which is the root's, so 0 can
  // stand for no children.
  _Voxels[static_cast<std::size_t>(iVoxel)].FirstChild = static_cast<int>(_Voxels.size());
  for (int z = 0; z < _Counts[2]; z++)
    for (int y = 0; y < _Counts[1]; y++)
      for (int x = 0; x < _Counts[0]; x++) {
        Voxel& part = _Voxels.emplace_back();
        part.Box.AddInside(corner(x, y, z));
        part.Box.AddInside(corner(x + 1, y + 1, z + 1));
        part.Level = level;
      }
}

// The part of a divided voxel that is nearest to the point.
int ZorPolyVoxelTree::Locate(int iVoxel, const ZorMathPoint& iPoint, int (&oPlace)[3]) const {
  double low[3], high[3];
  At(iVoxel).Box.GetLimits(low, high);
  const double point[3] = {iPoint.X, iPoint.Y, iPoint.Z};
  for (int axis = 0; axis < 3; axis++) {
    const double size = high[axis] - low[axis];
    const double place = size > 0 ? (point[axis] - low[axis]) / size * _Counts[axis] : 0;
    // With 4 parts from 0 to 8, the point 5 gives 2.5 and so part 2. The upper border 8 gives 4,
    // which is clamped to part 3, and points outside go to the border parts.
    oPlace[axis] = static_cast<int>(std::clamp(place, 0.0, _Counts[axis] - 1.0));
  }
  // With counts 4, 3, 2 the place (1, 2, 1) is 1 + 4 * (2 + 3 * 1) = 21 after the first child. The
  // voxel must have been divided already.
  return At(iVoxel).FirstChild + oPlace[0] + _Counts[0] * (oPlace[1] + _Counts[1] * oPlace[2]);
}

void ZorPolyVoxelTree::Insert(Element iElement, const ZorMathPoint& iPoint, double) {
  int voxel = 0, place[3];
  while (true) {
    voxel = Locate(voxel, iPoint, place);
    if (At(voxel).Level == _Depth) break;
    if (!At(voxel).FirstChild) Divide(voxel);
  }
  _Voxels[static_cast<std::size_t>(voxel)].Elements.push_back(iElement);
}

void ZorPolyVoxelTree::Insert(Element iElement, const ZorMathPoint& iFirst, const ZorMathPoint& iSecond,
                              const ZorMathPoint& iThird) {
  ZorMathBox box;
  for (const ZorMathPoint& corner : {iFirst, iSecond, iThird}) box.AddInside(corner);
  std::vector<int> cells;
  GetCells(box, cells);
  for (const int cell : cells) _Voxels[static_cast<std::size_t>(cell)].Elements.push_back(iElement);
}

void ZorPolyVoxelTree::Insert(Element iElement, const ZorMathBox& iBox, int) {
  int voxel = 0, place[3];
  while (At(voxel).Level < _Depth) {
    if (!At(voxel).FirstChild) Divide(voxel);
    const int part = Locate(voxel, iBox.GetLow(), place);
    // A part that holds the whole box also holds its low corner, so trying that one part is
    // enough. If it doesn't fit, the element stays in the voxel above.
    if (!At(part).Box.IsContaining(iBox, 0)) break;
    voxel = part;
  }
  _Voxels[static_cast<std::size_t>(voxel)].Elements.push_back(iElement);
}

void ZorPolyVoxelTree::GetChildren(int iVoxel, std::vector<int>& oChildren) const {
  oChildren.clear();
  const int first = At(iVoxel).FirstChild;
  if (!first) return;
  for (int child = first; child < first + _Counts[0] * _Counts[1] * _Counts[2]; child++)
    if (!IsEmpty(child)) oChildren.push_back(child);
}

void ZorPolyVoxelTree::GetCells(const ZorMathBox& iBox, std::vector<int>& ioCells) const {
  if (iBox.IsEmpty()) return;
  int from[3], to[3];
  // Locate clamps both corners, so a box that reaches outside, or lies there entirely, still gets
  // cells at the border.
  Locate(0, iBox.GetLow(), from);
  Locate(0, iBox.GetHigh(), to);
  for (int z = from[2]; z <= to[2]; z++)
    for (int y = from[1]; y <= to[1]; y++)
      for (int x = from[0]; x <= to[0]; x++) ioCells.push_back(1 + x + _Counts[0] * (y + _Counts[1] * z));
}
