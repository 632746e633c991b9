#pragma once

#include "mesh/ZorPolyMeshTree.h"

// The mesh prepared for many points. Whoever asked for it deletes it.
class ZorPlatformAPI ZorPolyPointMeshDistanceAccelerator {
 public:
  // Null without mesh. The iterator makes no difference: the whole mesh is taken.
  static ZorPolyPointMeshDistanceAccelerator* New(ZorIPolyMesh* iMesh, ZorIPolyMeshTriangleIterator* iTriangles = nullptr);
  const ZorPolyMeshTree& GetTree() const { return _Tree; }

 private:
  explicit ZorPolyPointMeshDistanceAccelerator(const ZorIPolyMesh& iMesh) : _Tree(iMesh) {}
  ZorPolyMeshTree _Tree;
};

// The triangle of a mesh nearest to a point. 0 when there is one, else E_FAIL and the result stays as it was.
class ZorPlatformAPI ZorPolyPointMeshDistance {
 public:
  explicit ZorPolyPointMeshDistance(double iTolerance = 0, double iTouchingLength = 0) : _Test(iTolerance, iTouchingLength) {}
  HRESULT Run(const ZorMathPoint& iPoint, const ZorPolyPointMeshDistanceAccelerator* iAccelerator, ZorPolyFoot& oFoot) const;
  // For one point or a few: goes through the triangles that the iterator gives.
  HRESULT Run(const ZorMathPoint& iPoint, const ZorIPolyMesh* iMesh, ZorIPolyMeshTriangleIterator* ioTriangles,
              ZorPolyFoot& oFoot) const;

 private:
  ZorPolyPointTriangleDistance _Test;
};
