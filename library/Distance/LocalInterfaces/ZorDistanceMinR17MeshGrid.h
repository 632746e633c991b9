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
  std::span<const ZorPolyVoxelTree::Element> GetElements(int iVoxel) const { return _Voxels->GetElements(iVoxel); }
  ZorDistanceFacet GetFacet(int iElement) const;
  // The faces that carry a point of the element.
  std::vector<ZorDistanceMinR17Init::Place> GetPlaces(int iElement, const ZorMathPoint& iPoint) const;

 private:
  struct Remover {
    void operator()(ZorPolyVoxelTree* iTree) const { ZorPolyVoxelTree::RemovePolyVoxelTree(iTree); }
  };
  const ZorCldPolygon& _Polygon;
  const ZorIPolyMesh& _Mesh;
  const Mode _Mode;
  int _Count;
  std::unique_ptr<ZorPolyVoxelTree, Remover> _Voxels;
  ZorDistanceTree _Tree;
};
