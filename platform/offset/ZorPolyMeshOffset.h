#pragma once

#include "math/ZorMathBox.h"
#include "mesh/ZorIPolyMesh.h"
#include "stream/ZorSoftwareConfiguration.h"

// Moves a mesh along its normals, which lead to where its triangles run counter-clockwise. It doesn't fold: no vertex ends nearer
// to the old mesh than the distance. So what is moved there and back has changed only where a ball of that radius can't touch it.
class ZorPlatformAPI ZorPolyMeshOffset {
 public:
  // The moved mesh gets the same triangles. The step and the tolerance make no difference: the distance is exact.
  ZorPolyMeshOffset(ZorSoftwareConfiguration*, ZorPolyFactory*, const ZorIPolyMesh* iMesh, ZorIPolyMesh* ioMoved,
                    double iDistance, double iStep = 0, double iTolerance = 0);
  // The mesh that this one was moved from, to bring it back.
  void SetOrigin(const ZorIPolyMesh* iOrigin) { _Origin = const_cast<ZorIPolyMesh*>(iOrigin); }
  void SetRoundedBorderMode(int) {}  // borders always end as the mesh does
  // Vertices outside stay.
  void SetActiveBox(const ZorMathPoint& iLow, const ZorMathPoint& iHigh);
  int Run();  // negative for failure

 private:
  bool MoveOut(std::vector<ZorMathPoint>& ioPoints) const;
  bool MoveBack(std::vector<ZorMathPoint>& ioPoints) const;

  ZorHandle<ZorIPolyMesh> _Mesh, _Moved, _Origin;
  double _Distance;
  ZorMathBox _Box;
};

// The same as older versions ask for it: mode 2 moves by the size, mode 0 back.
class ZorPlatformAPI ZorFuzzyOffsetOper {
 public:
  ZorFuzzyOffsetOper(ZorSoftwareConfiguration*, const ZorIPolyMesh* iMesh, ZorIPolyMesh* ioMoved)
      : _Mesh(iMesh), _Moved(ioMoved) {}
  void SetActiveBox(const ZorMathPoint& iLow, const ZorMathPoint& iHigh) {
    _Low = iLow;
    _High = iHigh;
    _HasBox = true;
  }
  void SetOrigin(const ZorIPolyMesh* iOrigin) { _Origin = iOrigin; }
  void SetOffsetSize(double iSize) { _Size = iSize; }
  void SetVoxelSize(double iSize) { _Step = iSize; }
  bool Run(int iMode);

 private:
  const ZorIPolyMesh *_Mesh, *_Origin = nullptr;
  ZorIPolyMesh* _Moved;
  double _Size = 0, _Step = 0;
  ZorMathPoint _Low, _High;
  bool _HasBox = false;
};
