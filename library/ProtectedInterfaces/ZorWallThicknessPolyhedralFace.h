#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "ZorBrindleExport.h"
#include "mesh/ZorIPolyMesh.h"
#include "system/ZorOnDemand.h"

class ZorPolyMeshTree;

// What stands for a thickness where there is none: no wall was found, or nothing has been measured. A thickness is never
// negative, so callers may also test the sign.
constexpr double ZorNoThickness = -1;

// A mesh with a thickness and a normal at its vertices. Copies are independent. Questions may come from several threads.
class ZorBrindleAPI ZorWallThicknessPolyhedralFace {
 public:
  struct VertexAttribute {
    ZorMathVector Normal;  // unit, into the matter
    double Thickness = ZorNoThickness;
    unsigned char Flag = 0;  // free for callers
  };

  explicit ZorWallThicknessPolyhedralFace(ZorIPolyMesh* iMesh);  // adds its own reference; null is accepted
  ZorWallThicknessPolyhedralFace(const ZorWallThicknessPolyhedralFace& iOther);
  ZorWallThicknessPolyhedralFace& operator=(const ZorWallThicknessPolyhedralFace& iOther);
  virtual ~ZorWallThicknessPolyhedralFace();

  const ZorIPolyMesh* GetMesh() const { return _Mesh; }
  ZorIPolyMesh* GetPolyMesh();  // to change it: ask again before each change

  // Takes the attribute over and deletes the one that stood there; null takes it off.
  void SetVertexAttribute(int iVertex, VertexAttribute* iAttribute);
  const VertexAttribute* GetVertexAttribute(int iVertex) const;  // null when there is none

  // Its triangles touch a sharp edge, where the thickness runs down to 0.
  unsigned char IsCloseToSharpEdge() const { return _IsCloseToSharpEdge; }
  void SetCloseToSharpEdge(unsigned char iIsClose) { _IsCloseToSharpEdge = iIsClose; }

  std::uint64_t GetChangeCount() const { return _Changes; }  // of the mesh and its attributes
  const ZorPolyMeshTree& GetTree() const;                    // of the mesh; for a face that has one

 private:
  ZorHandle<ZorIPolyMesh> _Mesh;
  std::vector<std::unique_ptr<VertexAttribute>> _Attributes;  // that of vertex i at place i
  ZorOnDemand<ZorPolyMeshTree> _Tree;
  std::uint64_t _Changes = 0;
  unsigned char _IsCloseToSharpEdge = 0;
};
