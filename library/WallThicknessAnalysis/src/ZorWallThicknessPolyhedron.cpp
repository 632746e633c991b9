#include "ZorWallThicknessPolyhedron.h"

#include "ZorWallThicknessNormals.h"

namespace {

std::size_t At(int iPlace) { return static_cast<std::size_t>(iPlace); }

}  // namespace

ZorWallThicknessPolyhedron::ZorWallThicknessPolyhedron(const ZorWallThicknessVolume& iVolume, const ZorIPolyMesh& iMesh,
                                                       const ZorTessPolyMeshVertexAttributeLayer& iLayer)
    : _Mesh(ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh)), _Vertices(1) {
  std::vector<std::vector<ZorPolyTriangle>> skins(At(iVolume.GetNumberOfSkins()));
  ZorForEachWallTriangle(iVolume, iMesh, iLayer, [&](const ZorPolyTriangle& triangle, int face) {
    skins[At(iVolume.GetSkin(face))].push_back(triangle);
  });

  std::vector<ZorMathPoint> points(1);
  std::vector<ZorPolyTriangle> triangles(1);
  struct Copy {
    int Vertex = 0, Skin = -1;
  };
  std::vector<Copy> copies(iMesh.GetPoints().size());  // of each vertex, for the skin that came last
  std::vector<ZorMathVector> sums(1);                  // of the triangles' normals round each vertex
  std::vector<int> tips;
  for (int skin = 0; skin < iVolume.GetNumberOfSkins(); ++skin) {
    _SkinStarts.push_back(static_cast<int>(triangles.size()));
    for (const ZorPolyTriangle& source : skins[At(skin)]) {
      ZorPolyTriangle& triangle = triangles.emplace_back();
      ZorMathVector inwards = (iMesh.GetPoint(source.Vertex[2]) - iMesh.GetPoint(source.Vertex[0])) ^
                              (iMesh.GetPoint(source.Vertex[1]) - iMesh.GetPoint(source.Vertex[0]));
      inwards.Normalize();
      for (int corner = 0; corner < 3; ++corner) {
        Copy& copy = copies[At(source.Vertex[corner])];
        if (copy.Skin != skin) {
          copy = {static_cast<int>(points.size()), skin};
          points.push_back(iMesh.GetPoint(source.Vertex[corner]));
          sums.emplace_back();
          _Vertices.push_back(Look(iVolume, *iLayer.Get(source.Vertex[corner]), skin));
        }
        triangle.Vertex[corner] = copy.Vertex;
        sums[At(copy.Vertex)] += inwards;
        if (!ZorIsNormalUseful(_Vertices[At(copy.Vertex)].Normal, inwards)) tips.push_back(copy.Vertex);
      }
    }
  }
  _SkinStarts.push_back(static_cast<int>(triangles.size()));
  _Mesh->Assign(std::move(points), std::move(triangles));
  _Mesh->Complete();

  for (const int tip : tips) {
    Vertex& vertex = _Vertices[At(tip)];
    vertex.Normal = sums[At(tip)];
    double height = 0;
    for (const int neighbour : _Mesh->GetNeighbours(tip))
      height += (_Mesh->GetPoint(neighbour) - _Mesh->GetPoint(tip)) * vertex.Normal;
    if (height > 0) vertex.IsOnConvexEdge = true;  // no sphere fits into it either
  }
}

ZorWallThicknessPolyhedron::Vertex ZorWallThicknessPolyhedron::Look(const ZorWallThicknessVolume& iVolume,
                                                                    const ZorTessPolyMeshVertexAttribute& iContexts, int iSkin) {
  constexpr double SharpSine = 0.0087;  // of half a degree
  Vertex vertex;
  ZorMathVector sum;
  for (const ZorTessPolyMeshVertexUV& context : iContexts.GetUVContexts()) {
    const int face = iVolume.GetTable().IndexOf(context.GetFace());
    if (face < 0 || iVolume.GetSkin(face) != iSkin) continue;
    if (vertex.Face < 0) vertex.Face = face;
    sum += context.EvalNormal() * static_cast<double>(iVolume.GetSide(face));
  }
  vertex.Normal = sum;
  for (const ZorTessPolyMeshVertexW& context : iContexts.GetWContexts()) {
    const int edge = iVolume.GetTable().IndexOf(context.GetEdge());
    if (edge < 0) continue;
    const ZorWallThicknessVolume::Link& link = iVolume.GetLink(edge);
    if (!link.IsSharp || (iVolume.GetSkin(link.Faces[0]) != iSkin && iVolume.GetSkin(link.Faces[1]) != iSkin)) continue;
    vertex.IsOnBorder = true;
    if (!link.IsConvex) continue;
    vertex.IsOnConvexEdge = true;
    for (const int face : link.Faces)
      if (vertex.Normal * ZorGetWallNormal(iVolume, iContexts, face) < -SharpSine) vertex.IsUnderOverhang = true;
  }
  return vertex;
}

ZorMathVector ZorWallThicknessPolyhedron::FindWayInside(int iVertex) const {
  ZorMathVector sum;
  if (!GetVertex(iVertex).IsOnBorder) return sum;
  const ZorMathVector& normal = GetVertex(iVertex).Normal;
  for (const int neighbour : _Mesh->GetNeighbours(iVertex)) {
    ZorMathVector way = _Mesh->GetPoint(neighbour) - _Mesh->GetPoint(iVertex);
    way -= (way * normal) * normal;
    if (way.SquareNorm() > 0) sum += way / way.Norm();
  }
  return sum.SquareNorm() > 0 ? sum / sum.Norm() : sum;
}
