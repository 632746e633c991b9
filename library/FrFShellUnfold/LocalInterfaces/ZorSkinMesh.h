#pragma once

#include <vector>

#include "mesh/ZorCldPolygon.h"
#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// A mesh of a skin, fine enough to be laid flat, in arrays as flatteners take it. Vertices and triangles count from 0. Triangles
// run counter-clockwise seen against the normals of the skin's shell.
class ZorSkinMesh {
 public:
  enum class Use { Flattening, Expansion, FineExpansion };  // the last one keeps close to the edges
  // With fineness 2 edges are half as long. Raises an error that names edges that are too small for it, or when there is no mesh.
  ZorSkinMesh(ZorBody* iSkin, Use iUse, int iFineness, ZorSoftwareConfiguration* iConfiguration);

  int GetNumberOfVertices() const { return static_cast<int>(_Numbers.size()); }
  int GetNumberOfTriangles() const { return static_cast<int>(_Faces.size()); }
  const std::vector<int>& GetTriangles() const { return _Triangles; }     // three vertices for each
  const std::vector<double>& GetPositions() const { return _Positions; }  // three coordinates for each vertex
  const std::vector<double>& GetNormals() const { return _Normals; }      // of the surface, at the three corners of each triangle
  ZorFace* GetFace(int iTriangle) const { return _Faces[static_cast<std::size_t>(iTriangle)]; }
  ZorMathPoint GetPoint(int iVertex) const { return _Polygon->GetMesh()->GetPoint(GetNumber(iVertex)); }
  ZorMathDirection GetNormal(int iVertex) const;  // of the mesh, to the side from which its triangles run counter-clockwise
  // Where it lies on faces and edges: a chain.
  const ZorTessCldTessVertexInfo* GetInfo(int iVertex) const { return _Polygon->GetVertexInfo(GetNumber(iVertex)); }
  ZorCldPolygon* GetPolygon() const { return _Polygon.get(); }
  int GetNumber(int iVertex) const { return _Numbers[static_cast<std::size_t>(iVertex)]; }  // in the polygon
  // Closed lines of mesh edges with one triangle, in the sense of that triangle.
  std::vector<std::vector<int>> GetBorders() const;

 private:
  struct Fineness;
  static Fineness ChooseFineness(const ZorBody* iSkin, int iFineness, const ZorSoftwareConfiguration* iConfiguration);
  void Tessellate(ZorBody* iSkin, Use iUse, const Fineness& iFineness, int iLines, ZorSoftwareConfiguration* iConfiguration);
  void RemoveNeedles();
  void CollectArrays();
  ZorTemporary<ZorCldPolygon> _Polygon;
  std::vector<int> _Numbers, _Triangles;
  std::vector<double> _Positions, _Normals;
  std::vector<ZorFace*> _Faces;
};

// Of a switch that changes how skins are unfolded; 0 outside debug mode.
int ZorGetUnfoldSwitch(const char* iName);
