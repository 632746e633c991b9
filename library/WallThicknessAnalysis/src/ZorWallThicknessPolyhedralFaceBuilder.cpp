/*
 * Cuts single faces out of a polyhedron: AddTriangle collects triangles and renumbers their
 * vertices without gaps, then Build makes a face with its own points and attributes. Build also
 * resets the state, so one builder can make several faces in turn.
 */
#include "ZorWallThicknessPolyhedralFaceBuilder.h"

ZorWallThicknessPolyhedralFaceBuilder::ZorWallThicknessPolyhedralFaceBuilder(const ZorWallThicknessPolyhedron& iPolyhedron,
                                                                             std::span<const VertexAttribute> iAttributes)
    : _Polyhedron(iPolyhedron), _Attributes(iAttributes), _Copies(iAttributes.size(), 0), _Sources(1), _Triangles(1) {}

int ZorWallThicknessPolyhedralFaceBuilder::Copy(int iVertex) {
  int& copy = _Copies[static_cast<std::size_t>(iVertex)];
  // 0 means not copied yet, as numbers start at 1. Triangle 7, 9, 12 becomes 1, 2, 3, and a
  // following 9, 7, 20 becomes 2, 1, 4.
  if (!copy) {
    copy = static_cast<int>(_Sources.size());
    _Sources.push_back(iVertex);
  }
  return copy;
}

void ZorWallThicknessPolyhedralFaceBuilder::AddTriangle(int iTriangle) {
  const ZorWallThicknessPolyhedron::Triangle& source = _Polyhedron.GetTriangle(iTriangle);
  ZorPolyTriangle& triangle = _Triangles.emplace_back();
  for (int corner = 0; corner < 3; ++corner) triangle.Vertex[corner] = Copy(source.Vertex[corner]);
}

std::unique_ptr<ZorWallThicknessPolyhedralFace> ZorWallThicknessPolyhedralFaceBuilder::Build() {
  // Only the unused entry 0 is there, so no triangle was added.
  if (_Triangles.size() < 2) return nullptr;
  std::vector<ZorMathPoint> points(_Sources.size());
  for (std::size_t i = 1; i < points.size(); ++i) points[i] = _Polyhedron.GetVertex(_Sources[i]).Point;
  const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
  mesh->Assign(std::move(points), std::exchange(_Triangles, std::vector<ZorPolyTriangle>(1)));
  mesh->Complete();

  auto face = std::make_unique<ZorWallThicknessPolyhedralFace>(mesh);
  for (std::size_t i = 1; i < _Sources.size(); ++i) {
    const auto source = static_cast<std::size_t>(_Sources[i]);
    // The face takes over the new attribute.
    face->SetVertexAttribute(static_cast<int>(i), new VertexAttribute(_Attributes[source]));
    // Clears just the entries in use, which spares a pass over all vertices for each face.
    _Copies[source] = 0;
  }
  _Sources.resize(1);
  return face;
}
