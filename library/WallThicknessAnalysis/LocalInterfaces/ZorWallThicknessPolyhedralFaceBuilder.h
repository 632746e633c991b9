#pragma once

#include <span>

#include "ZorWallThicknessPolyhedralFace.h"
#include "ZorWallThicknessPolyhedron.h"

// Copies triangles of a measured polyhedron into a face of the result, with the vertices that they use. Polyhedron and attributes
// must outlive the builder.
class ZorWallThicknessPolyhedralFaceBuilder {
 public:
  using VertexAttribute = ZorWallThicknessPolyhedralFace::VertexAttribute;

  // One attribute for each vertex number, place 0 included.
  ZorWallThicknessPolyhedralFaceBuilder(const ZorWallThicknessPolyhedron& iPolyhedron,
                                        std::span<const VertexAttribute> iAttributes);
  void AddTriangle(int iTriangle);                          // by its number
  std::unique_ptr<ZorWallThicknessPolyhedralFace> Build();  // null without triangles; the builder is empty afterwards

 private:
  int Copy(int iVertex);

  const ZorWallThicknessPolyhedron& _Polyhedron;
  std::span<const VertexAttribute> _Attributes;
  std::vector<int> _Copies;   // of each vertex, 0 while there is none
  std::vector<int> _Sources;  // of each copy, place 0 included
  std::vector<ZorPolyTriangle> _Triangles;
};
