#pragma once

#include "ZorWallThicknessVolume.h"
#include "mesh/ZorIPolyMesh.h"

class ZorTessPolyMeshVertexAttribute;
class ZorTessPolyMeshVertexAttributeLayer;

// The places where the thickness of a volume is measured: the vertices of a mesh of its faces. Where skins meet at a sharp edge,
// each has vertices of its own there, with its own normal.
class ZorWallThicknessPolyhedron {
 public:
  struct Vertex {
    ZorMathDirection Normal;       // into the matter
    int Face = -1;                 // the first one of the skin there
    bool IsOnBorder = false;       // of its skin
    bool IsOnConvexEdge = false;   // sharp, beside a face of this skin
    bool IsUnderOverhang = false;  // one of the faces at that edge leans over this skin
  };

  // The mesh of the whole body with its layer.
  ZorWallThicknessPolyhedron(const ZorWallThicknessVolume& iVolume, const ZorIPolyMesh& iMesh,
                             const ZorTessPolyMeshVertexAttributeLayer& iLayer);

  const ZorIPolyMesh& GetMesh() const { return *_Mesh; }
  const Vertex& GetVertex(int iVertex) const { return _Vertices[static_cast<std::size_t>(iVertex)]; }

  // Along the skin, away from its border; zero for a vertex that isn't there.
  ZorMathVector FindWayInside(int iVertex) const;

  // Triangles are sorted by skins. Also asked for the number of skins: one more than the last triangle.
  int GetFirstTriangle(int iSkin) const { return _SkinStarts[static_cast<std::size_t>(iSkin)]; }
  int GetNumberOfSkins() const { return static_cast<int>(_SkinStarts.size()) - 1; }

 private:
  static Vertex Look(const ZorWallThicknessVolume& iVolume, const ZorTessPolyMeshVertexAttribute& iContexts, int iSkin);

  ZorHandle<ZorIPolyMesh> _Mesh;
  std::vector<Vertex> _Vertices;
  std::vector<int> _SkinStarts;
};
