/*
 * Lets a search go down a tree of voxels first and then only through the elements of those it
 * reaches. The mode, fixed at construction, decides whether an element number means a point or a
 * triangle. From that number come the element's ball, its facet and its faces.
 */
#pragma once

#include "ZorDistanceBodyTessCld.h"
#include "ZorDistanceFacet.h"

// The points or the triangles of a mesh, sorted into voxels.
class ZorDistanceMinR17MeshGrid {
 public:
  enum class Mode { Points, Triangles };
  ZorDistanceMinR17MeshGrid(const ZorDistanceBodyTessCld& iTess, Mode iMode);

  int GetNumberOfElements() const { return _Count; }
  int GetNumberOfVoxels() const { return _Voxels ? _Voxels->GetNumberOfVoxels() : 0; }
  int GetSubdivisions(int iAxis) const { return _Voxels ? _Voxels->GetSubdivisions(iAxis) : 0; }
  const ZorDistanceTree& GetTree() const { return _Tree; }  // of the voxels that hold something
  // Needs a voxel tree: unlike the counts above, this doesn't test for null.
  std::span<const ZorPolyVoxelTree::Element> GetElements(int iVoxel) const { return _Voxels->GetElements(iVoxel); }
  ZorDistanceFacet GetFacet(int iElement) const;
  struct Ball {
    ZorMathPoint Centre;
    double Radius = 0;
  };
  const Ball& GetBall(int iElement) const { return _Balls[static_cast<std::size_t>(iElement)]; }  // around it
  // Calls `iVisit(face)` for each face on which the element lies.
  template <class Visit>
  void VisitFaces(int iElement, const Visit& iVisit) const {
    if (_Mode == Mode::Triangles) return iVisit(_Polygon.GetTriangleInfo(iElement)->GetFace());
    // A mesh point can lie on several faces, so its whole chain is walked; entries without a face
    // are skipped.
    for (const ZorTessCldTessVertexInfo* info = _Polygon.GetVertexInfo(iElement); info; info = info->Next())
      if (info->GetFace()) iVisit(info->GetFace());
  }

 private:
  struct Remover {
    void operator()(ZorPolyVoxelTree* iTree) const { ZorPolyVoxelTree::RemovePolyVoxelTree(iTree); }
  };
  // Only references are held, so the polygon and mesh must outlive the grid.
  const ZorCldPolygon& _Polygon;
  const ZorIPolyMesh& _Mesh;
  const Mode _Mode;
  int _Count;
  std::unique_ptr<ZorPolyVoxelTree, Remover> _Voxels;
  ZorDistanceTree _Tree;
  std::vector<Ball> _Balls;
};
