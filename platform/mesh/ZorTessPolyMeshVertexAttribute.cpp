/*
 * Keeps the contexts of all vertices in flat arrays and gives each vertex an attribute that merely
 * looks into them. Assign builds these views, Get lends one, and Take hands out a copy with arrays
 * of its own and marks the vertex as taken until the next Assign.
 */
#include "mesh/ZorTessPolyMeshVertexAttribute.h"

#include "mesh/MeshIndex.h"

ZorMathPoint ZorTessPolyMeshVertexUV::EvalPoint() const { return _Face->GetSurface()->EvalPoint(_Param); }

ZorMathDirection ZorTessPolyMeshVertexUV::EvalNormal() const {
  short orientation = 1;
  _Face->GetSurface(&orientation);
  return orientation < 0 ? -_Normal : _Normal;
}

ZorCrvParam ZorTessPolyMeshVertexW::GetParam() const { return _Edge->GetEdgeCurve()->CreateParam(_Param); }

void ZorTessPolyMeshVertexAttributeLayer::Assign(Contexts&& iContexts) {
  _Contexts = std::move(iContexts);
  _Attributes.clear();
  // Empty contexts have no starts at all; subtracting 1 from that size would wrap round to a huge
  // number.
  const std::size_t places = _Contexts.FaceStarts.empty() ? 0 : _Contexts.FaceStarts.size() - 1;
  _Attributes.reserve(places);
  for (std::size_t place = 0; place < places; place++) {
    const auto rowOf = [place](const auto& contexts, const std::vector<int>& starts) {
      // With starts 0, 0, 2, 3, place 1 sees entries 0 and 1, and place 2 sees entry 2.
      return std::span(contexts.data() + starts[place], contexts.data() + starts[place + 1]);
    };
    _Attributes.emplace_back(rowOf(_Contexts.Faces, _Contexts.FaceStarts), rowOf(_Contexts.Edges, _Contexts.EdgeStarts));
  }
  _IsTaken.assign(places, false);
}

const ZorTessPolyMeshVertexAttribute* ZorTessPolyMeshVertexAttributeLayer::Get(int iVertex) const {
  if (iVertex < 1 || At(iVertex) >= _Attributes.size() || _IsTaken[At(iVertex)]) return nullptr;
  return &_Attributes[At(iVertex)];
}

std::unique_ptr<ZorTessPolyMeshVertexAttribute> ZorTessPolyMeshVertexAttributeLayer::Take(int iVertex) {
  const ZorTessPolyMeshVertexAttribute* attribute = Get(iVertex);
  if (!attribute) return nullptr;
  _IsTaken[At(iVertex)] = true;
  auto taken = std::make_unique<ZorTessPolyMeshVertexAttribute>(*attribute);
  taken->_OwnFaces.assign(attribute->_Faces.begin(), attribute->_Faces.end());
  taken->_OwnEdges.assign(attribute->_Edges.begin(), attribute->_Edges.end());
  // The copied spans still look into the layer's arrays. They are turned to the own ones once
  // those are filled, since filling may move them.
  taken->_Faces = taken->_OwnFaces;
  taken->_Edges = taken->_OwnEdges;
  return taken;
}

ZorFace* ZorTessPolyMeshVertexAttributeLayer::GetFace(int iTriangle) const {
  if (iTriangle < 1 || At(iTriangle) >= _Contexts.TriangleFaces.size()) return nullptr;
  return _Contexts.TriangleFaces[At(iTriangle)];
}
