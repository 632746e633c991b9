#pragma once

#include <memory>
#include <vector>

#include "math/ZorMathPoint.h"
#include "system/ZorList.h"
#include "system/ZorQelVirtual.h"

class MeshFlattener;

// Lays a mesh flat so that it is stretched as little as can be and no triangle turns over. It may have holes; a closed mesh must
// be torn first. Triangles run counter-clockwise in the flat mesh too: a mirrored image can't be imposed.
//
// Vertices count from 0. Unless something else is told, answers are non-zero for success. Distortions are factors of lengths,
// around 1; the figures of the whole are the smallest one, the largest one, and 1 + the root mean square of the changes.
class ZorPlatformAPI ZorParamOperator : public ZorQelVirtual {
 public:
  // The arrays stay the caller's: three vertices for each triangle, three coordinates for each vertex. The second one and the
  // mode make no difference.
  ZorParamOperator(const int* iTriangles, const int* iTriangleAux, const double* iPositions, int iNbTriangles, int iNbVertices,
                   int iMode);
  ~ZorParamOperator() override;
  // Before the run: the surface's normal at each corner of each triangle, 9 numbers for each. Lengths count over the skin then,
  // not along chords, and a cylinder comes out exact.
  void SetCornerNormals(const double* iNormals) { _Normals = iNormals; }

  // Imposed places, (u, v) for each vertex. 0 when they can be taken. Angles make no difference.
  int SetConstrainedUV(const ZorRawCollint* iVertices, const ZorRawColldouble* iUV, const ZorRawColldouble* iAngles = nullptr);
  void AcceptInternalBoundarie(unsigned char) {}  // holes are always kept
  int Run(double* = nullptr);                     // 0 when every vertex has its place

  void GetUVLimits(double* oLimits) const;  // smallest and largest u, smallest and largest v
  int GetUVforVertex(int iVertex, double& oU, double& oV) const;
  int GetXYZforUV(double iU, double iV, double& oX, double& oY, double& oZ) const;

  int ComputeDistortion(int iVertex, double& oSmallest, double& oLargest, double& oMean) const;  // whichever vertex is given
  int GetDistortionforVertex(int iVertex, double& oDistortion) const;  // around it, the one farther from 1
  int GetDistortionforUV(double iU, double iV, double& oDistortion) const;
  // Scales the flat mesh: ratio 0 leaves it as it came, 1 gives it the size with the smallest mean. Answers the figures of the
  // whole afterwards. Refused when places are imposed.
  int DistributeDistortion(double iRatio, double& oSmallest, double& oLargest, double& oMean);
  int ApplyCorrectionRatio(double iRatio, double& oSmallest, double& oLargest, double& oMean) {
    return DistributeDistortion(iRatio, oSmallest, oLargest, oMean);
  }

 private:
  struct Stretch {
    double Most = 0, Least = 0;
  };
  struct Place {
    int Triangle = -1;
    double Weights[3] = {0, 0, 0};
  };
  Place FindPlace(double iU, double iV) const;
  double GetFarther(const Stretch& iStretch) const;

  const int* _Triangles;
  const double* _Positions;
  const double* _Normals = nullptr;
  int _TriangleCount, _VertexCount;
  std::vector<std::pair<int, ZorMathPoint2D>> _Imposed;
  std::unique_ptr<MeshFlattener> _Flattener;  // after a run that succeeded
  std::vector<Stretch> _Stretches;            // around each vertex
  double _Scale = 1;
};
