/*
 * Keeps the mesh of one face with an attribute for each vertex number and a search tree made from
 * the mesh. Whatever may change the mesh drops the tree, and changes to mesh or attributes also
 * raise a counter.
 */
#include "ZorWallThicknessPolyhedralFace.h"

#include "mesh/ZorPolyMeshTree.h"
#include "system/ZorError.h"

ZorWallThicknessPolyhedralFace::ZorWallThicknessPolyhedralFace(ZorIPolyMesh* iMesh) : _Mesh(iMesh) {}

ZorWallThicknessPolyhedralFace::ZorWallThicknessPolyhedralFace(const ZorWallThicknessPolyhedralFace& iOther) { *this = iOther; }

ZorWallThicknessPolyhedralFace& ZorWallThicknessPolyhedralFace::operator=(const ZorWallThicknessPolyhedralFace& iOther) {
  if (this == &iOther) return *this;
  // The mesh itself is copied, so the two faces can change independently.
  _Mesh = iOther._Mesh ? ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh(*iOther._Mesh)) : nullptr;
  _Attributes.clear();
  _Attributes.reserve(iOther._Attributes.size());
  // Empty entries are copied too, since the position is the vertex number.
  for (const auto& attribute : iOther._Attributes)
    _Attributes.push_back(attribute ? std::make_unique<VertexAttribute>(*attribute) : nullptr);
  _IsCloseToSharpEdge = iOther._IsCloseToSharpEdge;
  _Tree.Forget();
  _Changes++;
  return *this;
}

ZorWallThicknessPolyhedralFace::~ZorWallThicknessPolyhedralFace() = default;

// Handing out the mesh counts as a change. Finish changing it before GetTree is called again:
// later changes through the same pointer do not drop the tree.
ZorIPolyMesh* ZorWallThicknessPolyhedralFace::GetPolyMesh() {
  _Tree.Forget();
  _Changes++;
  return _Mesh;
}

void ZorWallThicknessPolyhedralFace::SetVertexAttribute(int iVertex, VertexAttribute* iAttribute) {
  // Owned from here on, so an attribute for an invalid number is deleted.
  std::unique_ptr<VertexAttribute> attribute(iAttribute);
  if (iVertex < 1) {
    ZorQelnull();
    return;
  }
  const auto place = static_cast<std::size_t>(iVertex);
  if (place >= _Attributes.size()) _Attributes.resize(std::max(place + 1, _Mesh ? _Mesh->GetPoints().size() : 0));
  _Changes++;
  // Assigning the same pointer again would delete the attribute and keep a dangling pointer.
  if (_Attributes[place].get() == iAttribute)
    attribute.release();  // it is there already
  else
    _Attributes[place] = std::move(attribute);
}

const ZorWallThicknessPolyhedralFace::VertexAttribute* ZorWallThicknessPolyhedralFace::GetVertexAttribute(int iVertex) const {
  const auto place = static_cast<std::size_t>(iVertex);
  return iVertex < 1 || place >= _Attributes.size() ? nullptr : _Attributes[place].get();
}

// Needs a mesh, which Project checks before it asks for the tree.
const ZorPolyMeshTree& ZorWallThicknessPolyhedralFace::GetTree() const {
  return _Tree.Get([this] { return std::make_unique<ZorPolyMeshTree>(*_Mesh); });
}
