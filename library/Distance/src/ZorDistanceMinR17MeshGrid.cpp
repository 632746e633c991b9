/*
 * Sorts the vertices or the triangles of a mesh, as the mode says, into voxels and builds a tree
 * over the boxes of those voxels. It also keeps a ball around each element, found by element
 * number.
 */
#include "ZorDistanceMinR17MeshGrid.h"

static ZorMathBox GetBox(const ZorDistanceFacet& iFacet) {
  ZorMathBox box;
  for (const ZorMathPoint& corner : iFacet.GetCorners()) box.AddInside(corner);
  return box;
}

ZorDistanceMinR17MeshGrid::ZorDistanceMinR17MeshGrid(const ZorDistanceBodyTessCld& iTess, Mode iMode)
    : _Polygon(iTess.GetPolygon()),
      _Mesh(iTess.GetMesh()),
      _Mode(iMode),
      _Count(iMode == Mode::Points ? _Mesh.GetNumberOfVertices() : _Mesh.GetNumberOfTriangles()) {
  if (_Count == 0) return;
  // Voxels about five times as wide as elements lie apart on the largest side of the box.
  const ZorMathBox box = _Mesh.GetBoundingBox();
  const ZorMathVector size = box.GetHigh() - box.GetLow();
  const double area = std::max({size.X * size.Y, size.X * size.Z, size.Y * size.Z});
  // For a box of 100 by 50 by 10 with 2310 elements the area is 5000 and the width about 11.2,
  // which gives 8, 4 and 1 voxels.
  const double width = 5 * std::sqrt(2.31 * area / _Count);
  // A box without area has width 0 and gets a single voxel instead of a division by zero.
  const auto divide = [&](double length) { return width > 0 ? std::max(static_cast<int>(length / width), 1) : 1; };
  _Voxels.reset(ZorPolyVoxelTree::CreatePolyVoxelTree(box, 4, divide(size.X), divide(size.Y), divide(size.Z), 2, 1));

  const int last = iMode == Mode::Points ? _Mesh.GetLargestVertex() : _Mesh.GetLargestTriangle();
  // Element numbers start at 1 and may have gaps, so slot 0 and the gaps keep an empty ball.
  _Balls.resize(static_cast<std::size_t>(last) + 1);
  for (int element = 1; element <= last; element++) {
    if (!(iMode == Mode::Points ? _Mesh.IsVertex(element) : _Mesh.IsTriangle(element))) continue;
    const ZorDistanceFacet facet = GetFacet(element);
    const ZorMathBox around = GetBox(facet);
    const ZorMathVector half = (around.GetHigh() - around.GetLow()) / 2;
    // Half the diagonal of the box reaches all corners; for a single point the radius is 0.
    _Balls[static_cast<std::size_t>(element)] = {around.GetLow() + half, half.Norm()};
    if (iMode == Mode::Points)
      _Voxels->Insert(element, facet.Corner[0]);
    else
      _Voxels->Insert(element, facet.Corner[0], facet.Corner[1], facet.Corner[2]);
  }
  std::vector<ZorMathBox> boxes(static_cast<std::size_t>(_Voxels->GetNumberOfVoxels()) + 1);
  // The boxes are made from whole elements, as a triangle can stretch beyond the voxel that lists
  // it.
  for (std::size_t voxel = 0; voxel < boxes.size(); voxel++)
    for (const ZorPolyVoxelTree::Element element : GetElements(static_cast<int>(voxel)))
      boxes[voxel].AddInside(GetBox(GetFacet(static_cast<int>(element))));
  _Tree = ZorDistanceTree(boxes);
}

ZorDistanceFacet ZorDistanceMinR17MeshGrid::GetFacet(int iElement) const {
  if (_Mode == Mode::Points) return {{_Mesh.GetPoint(iElement), {}, {}}, 1};
  const int(&corners)[3] = _Mesh.GetTriangle(iElement).Vertex;
  return {{_Mesh.GetPoint(corners[0]), _Mesh.GetPoint(corners[1]), _Mesh.GetPoint(corners[2])}, 3};
}
