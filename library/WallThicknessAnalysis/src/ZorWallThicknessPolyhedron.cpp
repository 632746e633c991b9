/*
 * Builds a polyhedron from the mesh of a volume, with its triangles grouped by skin. A vertex on
 * several skins gets a copy for each, so that every copy has the normal of its own skin. Run first
 * sorts the triangles into skins, then adds them skin by skin while each copy gathers sums over
 * its surroundings. Only when these sums are complete does Finish settle the normals at tips and
 * the ways inside at borders. Last, the vertices are put in an order that follows their faces.
 */
#include "ZorWallThicknessPolyhedron.h"

#include <algorithm>

#include "ZorWallThicknessTessellation.h"

class ZorWallThicknessPolyhedron::Builder {
 public:
  Builder(ZorWallThicknessPolyhedron& ioPolyhedron, const ZorWallThicknessVolume& iVolume, const ZorIPolyMesh& iMesh,
          const ZorTessPolyMeshVertexAttributeLayer& iLayer)
      : _Polyhedron(ioPolyhedron), _Volume(iVolume), _Mesh(iMesh), _Layer(iLayer), _Copies(iMesh.GetPoints().size()) {}

  void Run() {
    // Gathered by skin beforehand, because Copy remembers only the latest skin of a vertex: skins
    // taken in turns would give needless copies.
    std::vector<std::vector<ZorPolyTriangle>> skins(At(_Volume.GetNumberOfSkins()));
    ZorForEachWallTriangle(_Volume, _Mesh, _Layer, [&](const ZorPolyTriangle& triangle, int face) {
      skins[At(_Volume.GetSkin(face))].push_back(triangle);
    });
    _Polyhedron._Vertices.resize(1);
    _Polyhedron._Vertices.reserve(_Mesh.GetPoints().size() * 5 / 4);
    _Polyhedron._Triangles.resize(1);
    _Polyhedron._Triangles.reserve(_Mesh.GetTriangles().size());
    for (int skin = 0; skin < _Volume.GetNumberOfSkins(); ++skin) {
      // Skin s has the triangles from its start up to the next start: skins of 10 and 4 triangles
      // give 1, 11 and, as the end added after the loop, 15.
      _Polyhedron._SkinStarts.push_back(static_cast<int>(_Polyhedron._Triangles.size()));
      for (const ZorPolyTriangle& triangle : skins[At(skin)]) AddTriangle(triangle, skin);
    }
    _Polyhedron._SkinStarts.push_back(static_cast<int>(_Polyhedron._Triangles.size()));
    for (std::size_t vertex = 1; vertex < _Around.size(); ++vertex) Finish(_Polyhedron._Vertices[vertex], _Around[vertex]);
    SortVertices();
  }

 private:
  struct CopyOf {
    // -1 matches no skin, so the first use of a vertex makes a copy.
    int Vertex = 0, Skin = -1;
  };
  struct Surroundings {
    ZorMathVector Inwards, Ways;  // sums over the triangles: their normals, the directions of their sides
    ZorSurParam Param;            // on the vertex's face
    // HasNormal turns false where one normal cannot stand for all that meets at the vertex.
    bool HasNormal = true, IsOnBorder = false;
  };

  // A sphere in a round wall touches it all round, which is where u leads; one in a tube bent to a ring where v does.
  void SortVertices() {
    // The comparison follows the order of the members: face, row, place along the row. The vertex
    // number settles ties, so that the order is always the same.
    struct Key {
      int Face;
      double Row, Along;
      int Vertex;
      auto operator<=>(const Key&) const = default;
    };
    std::vector<Key> keys;
    for (std::size_t vertex = 1; vertex < _Polyhedron._Vertices.size(); ++vertex) {
      const int face = _Polyhedron._Vertices[vertex].Face;
      const auto [u, v] = _Around[vertex].Param;
      // A vertex without a face has -1 here and comes first.
      const bool isRing = face >= 0 && _Volume.GetTable().Faces()[At(face)]->GetSurface()->GetTypeCode() == ZorType::Torus;
      keys.push_back({face, isRing ? u : v, isRing ? v : u, static_cast<int>(vertex)});
    }
    std::sort(keys.begin(), keys.end());
    // Entry 0 is a filler, as vertices count from 1.
    _Polyhedron._Order.assign(1, 0);
    for (const Key& key : keys) _Polyhedron._Order.push_back(key.Vertex);
  }

  void AddTriangle(const ZorPolyTriangle& iSource, int iSkin) {
    Triangle& triangle = _Polyhedron._Triangles.emplace_back();
    for (int corner = 0; corner < 3; ++corner) triangle.Vertex[corner] = Copy(iSource.Vertex[corner], iSkin);
    ZorMathVector sides[3];  // from each corner to the next
    // Unit directions, so that long and short sides weigh the same in the sums.
    for (int corner = 0; corner < 3; ++corner)
      sides[corner] = ZorMathDirection(_Mesh.GetPoint(iSource.Vertex[(corner + 1) % 3]) - _Mesh.GetPoint(iSource.Vertex[corner]));
    const ZorMathDirection inwards = sides[1] ^ sides[0];
    for (int corner = 0; corner < 3; ++corner) {
      Surroundings& around = _Around[At(triangle.Vertex[corner])];
      around.Inwards += inwards;
      // The side before ends at this corner, so it is subtracted: both directions then lead away
      // from the corner. Around a vertex inside a flat, evenly meshed region they cancel out; at a
      // border they add up to a way inside.
      around.Ways += sides[corner] - sides[(corner + 2) % 3];
      if (!ZorIsNormalUseful(_Polyhedron.GetVertex(triangle.Vertex[corner]).Normal, inwards)) around.HasNormal = false;
    }
  }

  static constexpr double LeastAgreement = 0.996;  // 5 degrees: of normals of faces that go over into one another

  // The vertex as this skin sees it. Skins come one after the other.
  int Copy(int iVertex, int iSkin) {
    CopyOf& copy = _Copies[At(iVertex)];
    if (copy.Skin == iSkin) return copy.Vertex;
    // The number is taken before the vertex is appended, so it is the position of the new one.
    // _Around grows along with the vertices and uses the same numbers.
    copy = {static_cast<int>(_Polyhedron._Vertices.size()), iSkin};
    Vertex& vertex = _Polyhedron._Vertices.emplace_back();
    vertex.Point = _Mesh.GetPoint(iVertex);
    const ZorTessPolyMeshVertexAttribute& contexts = *_Layer.Get(iVertex);
    ZorMathVector sum;
    ZorSurParam param;
    for (const ZorTessPolyMeshVertexUV& context : contexts.GetUVContexts()) {
      const int face = _Volume.GetTable().IndexOf(context.GetFace());
      if (face < 0 || _Volume.GetSkin(face) != iSkin) continue;
      // The first face of this skin gives the vertex its face and parameter, while all its faces
      // in the skin share in the normal.
      if (vertex.Face < 0) {
        vertex.Face = face;
        param = context.GetParam();
      }
      sum += context.EvalNormal() * static_cast<double>(_Volume.GetSide(face));
    }
    vertex.Normal = sum;
    Surroundings& around = _Around.emplace_back();
    around.Param = param;
    // Comes after the normal is set, since LookAtEdge compares it with those of the faces at the
    // edge.
    for (const ZorTessPolyMeshVertexW& context : contexts.GetWContexts())
      if (LookAtEdge(contexts, context.GetEdge(), iSkin, vertex)) around.IsOnBorder = true;
    // At the tip of a cone each of its halves has another one.
    if (!around.IsOnBorder && !vertex.IsOnConvexEdge)
      for (const ZorTessPolyMeshVertexUV& context : contexts.GetUVContexts()) {
        const int face = _Volume.GetTable().IndexOf(context.GetFace());
        if (face < 0 || _Volume.GetSkin(face) != iSkin) continue;
        if (context.EvalNormal() * vertex.Normal * _Volume.GetSide(face) < LeastAgreement) around.HasNormal = false;
      }
    return copy.Vertex;
  }

  // Answers whether the edge bounds the skin.
  bool LookAtEdge(const ZorTessPolyMeshVertexAttribute& iContexts, const ZorEdge* iEdge, int iSkin, Vertex& ioVertex) const {
    constexpr double SharpSine = 0.0087;  // of half a degree
    const int edge = _Volume.GetTable().IndexOf(iEdge);
    if (edge < 0) return false;
    const ZorWallThicknessVolume::Link& link = _Volume.GetLink(edge);
    // An edge that is not sharp, or lies between two other skins, bounds nothing here.
    if (!link.IsSharp || (_Volume.GetSkin(link.Faces[0]) != iSkin && _Volume.GetSkin(link.Faces[1]) != iSkin)) return false;
    if (!link.IsConvex) return true;
    ioVertex.IsOnConvexEdge = true;
    // The wall leans back under the vertex when its normal is more than 90.5 degrees from the
    // vertex's, where the cosine falls below -0.0087.
    for (const int face : link.Faces)
      if (ioVertex.Normal * ZorGetWallNormal(_Volume, iContexts, face) < -SharpSine) ioVertex.IsUnderOverhang = true;
    return true;
  }

  static void Finish(Vertex& ioVertex, const Surroundings& iAround) {
    if (!iAround.HasNormal) {  // the tip of a cone: its axis takes the place
      ioVertex.Normal = iAround.Inwards;
      // At the tip of a solid cone pointing up, the sides run down and the inward normals add up
      // downwards, so the product is positive. In a conical pit the sides run up against them and
      // it is negative.
      if (iAround.Ways * iAround.Inwards > 0) ioVertex.IsOnConvexEdge = true;  // no sphere fits into it either
    }
    if (!iAround.IsOnBorder) return;
    // Takes off the part along the normal, so that the way runs along the skin: with the normal
    // (0, 0, 1), the sum (1, 0, 2) leaves (1, 0, 0).
    ioVertex.WayInside = iAround.Ways - (iAround.Ways * ioVertex.Normal) * ioVertex.Normal;
    // Where the ways cancel out there is no direction, and the zero vector stays.
    if (ioVertex.WayInside.SquareNorm() > 0) ioVertex.WayInside.Normalize();
  }

  ZorWallThicknessPolyhedron& _Polyhedron;
  const ZorWallThicknessVolume& _Volume;
  const ZorIPolyMesh& _Mesh;
  const ZorTessPolyMeshVertexAttributeLayer& _Layer;
  std::vector<CopyOf> _Copies;           // of each vertex, for the skin that came last
  std::vector<Surroundings> _Around{1};  // of each copy
};

ZorWallThicknessPolyhedron::ZorWallThicknessPolyhedron(const ZorWallThicknessVolume& iVolume, const ZorIPolyMesh& iMesh,
                                                       const ZorTessPolyMeshVertexAttributeLayer& iLayer) {
  Builder(*this, iVolume, iMesh, iLayer).Run();
}
