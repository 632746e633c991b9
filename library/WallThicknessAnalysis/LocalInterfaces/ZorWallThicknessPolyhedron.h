#pragma once

#include "ZorWallThicknessVolume.h"
#include "mesh/ZorIPolyMesh.h"

class ZorTessPolyMeshVertexAttribute;
class ZorTessPolyMeshVertexAttributeLayer;

// The places where the thickness of a volume is measured: the vertices of a mesh of its faces, in plain arrays, numbers from 1.
// Where skins meet at a sharp edge, each has vertices of its own there, with its own normal.
class ZorWallThicknessPolyhedron {
 public:
  struct Vertex {
    ZorMathPoint Point;
    ZorMathDirection Normal;       // into the matter
    ZorMathVector WayInside;       // along the skin, away from its border; zero for a vertex that isn't there
    int Face = -1;                 // the first one of the skin there
    bool IsOnConvexEdge = false;   // sharp, beside a face of this skin; or at the tip of a cone
    bool IsUnderOverhang = false;  // one of the faces at that edge leans over this skin
  };
  struct Triangle {
    int Vertex[3];
  };

  // The mesh of the whole body with its layer.
  ZorWallThicknessPolyhedron(const ZorWallThicknessVolume& iVolume, const ZorIPolyMesh& iMesh,
                             const ZorTessPolyMeshVertexAttributeLayer& iLayer);

  int GetNumberOfVertices() const { return static_cast<int>(_Vertices.size()) - 1; }
  const Vertex& GetVertex(int iVertex) const { return _Vertices[static_cast<std::size_t>(iVertex)]; }
  // The vertices in the order in which they are best measured: those that are likely to share a sphere come one after the other.
  int GetVertexInTurn(int iPlace) const { return _Order[static_cast<std::size_t>(iPlace)]; }
  const Triangle& GetTriangle(int iTriangle) const { return _Triangles[static_cast<std::size_t>(iTriangle)]; }

  // Triangles are sorted by skins. Also asked for the number of skins: one more than the last triangle.
  int GetFirstTriangle(int iSkin) const { return _SkinStarts[static_cast<std::size_t>(iSkin)]; }
  int GetNumberOfSkins() const { return static_cast<int>(_SkinStarts.size()) - 1; }

 private:
  class Builder;
  std::vector<Vertex> _Vertices;
  std::vector<int> _Order;
  std::vector<Triangle> _Triangles;
  std::vector<int> _SkinStarts;
};
