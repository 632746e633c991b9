#pragma once

#include <memory>

#include "math/ZorMathPoint.h"
#include "system/ZorList.h"
#include "system/ZorQelVirtual.h"

class MeshFlattener;

// Lays a mesh flat so that it is stretched as little as it can be and no triangle turns over. Its border may have holes; a closed
// mesh must be torn first. Triangles are flat seen from outside, counter-clockwise; a mirrored image can't be imposed.
//
// Vertices count from 0. Unless something else is told, answers are non-zero for success. Distortions are around 1: by how much
// the lengths around a vertex have changed, taken over its triangles; above 1 they grew.
class ZorPlatformAPI ZorParamOperator : public ZorQelVirtual {
 public:
  // The arrays stay the caller's: three vertices for each triangle, three coordinates for each vertex. The second one and the
  // mode make no difference.
  ZorParamOperator(const int* iTriangles, const int* iTriangleAux, const double* iPositions, int iNbTriangles, int iNbVertices,
                   int iMode);
  ~ZorParamOperator() override;
  // The surface's normal at each corner of each triangle, 9 numbers for each, before the run: then lengths count over the skin
  // and not along chords, and a cylinder comes out exact.
  void SetCornerNormals(const double* iNormals);

  // Imposed places, (u, v) for each vertex. 0 when they can be taken. Angles make no difference.
  int SetConstrainedUV(const ZorRawCollint* iVertices, const ZorRawColldouble* iUV, const ZorRawColldouble* iAngles = nullptr);
  void AcceptInternalBoundarie(unsigned char) {}  // holes are always kept
  int Run(double* = nullptr);                     // 0 when every vertex has its place

  void GetUVLimits(double* oLimits) const;  // smallest and largest u, smallest and largest v
  int GetUVforVertex(int iVertex, double& oU, double& oV) const;
  int GetXYZforUV(double iU, double iV, double& oX, double& oY, double& oZ) const;

  // Of a vertex along u, along v and in area; of all for vertex -1.
  int ComputeDistortion(int iVertex, double& oU, double& oV, double& oArea) const;
  int GetDistortionforVertex(int iVertex, double& oDistortion) const;  // of the length that has changed most
  int GetDistortionforUV(double iU, double iV, double& oDistortion) const;
  // Scales the whole flat mesh: ratio 0 leaves it, 1 gives it the length that changes the least on average. Then as above, of
  // all.
  int DistributeDistortion(double iRatio, double& oU, double& oV, double& oArea);
  int ApplyCorrectionRatio(double iRatio, double& oU, double& oV, double& oArea) {
    return DistributeDistortion(iRatio, oU, oV, oArea);
  }

 private:
  struct Place;
  Place FindPlace(double iU, double iV) const;
  const int* _Triangles;
  const double* _Positions;
  int _TriangleCount, _VertexCount;
  std::unique_ptr<MeshFlattener> _Flattener;
};
