#pragma once

#include <span>

#include "ZorWallThicknessPolyhedralFace.h"

// Copies triangles of a measured mesh into a face of the result, with the vertices that they use. Mesh and attributes must
// outlive the builder.
class ZorWallThicknessPolyhedralFaceBuilder {
 public:
  using VertexAttribute = ZorWallThicknessPolyhedralFace::VertexAttribute;

  // One attribute for each vertex number of the mesh, place 0 included.
  ZorWallThicknessPolyhedralFaceBuilder(const ZorIPolyMesh& iMesh, std::span<const VertexAttribute> iAttributes);
  void AddTriangle(int iTriangle);                          // by its number in the mesh
  std::unique_ptr<ZorWallThicknessPolyhedralFace> Build();  // null without triangles; the builder is empty afterwards

 private:
  int Copy(int iVertex);

  const ZorIPolyMesh& _Mesh;
  std::span<const VertexAttribute> _Attributes;
  std::vector<int> _Copies;   // of each vertex, 0 while there is none
  std::vector<int> _Sources;  // of each copy, place 0 included
  std::vector<ZorPolyTriangle> _Triangles;
};
