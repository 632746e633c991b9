#pragma once

#include "Distance/ZorDistanceTree.h"
#include "ZorDistanceMinR17InitList.h"
#include "mesh/ZorCldPolygon.h"
#include "mesh/ZorPolyVoxelTree.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "topology/ZorBody.h"

// A coarse mesh of a body, whose size doesn't grow with the body's.
class ZorDistanceBodyTessCld {
 public:
  ZorDistanceBodyTessCld(ZorBody* iBody, ZorSoftwareConfiguration* iConfiguration);
  void Tessellate();
  void TessellatePlane();  // an infinite one: it needs no more than the corners

  const ZorBody* GetBody() const { return _Body; }
  const std::vector<ZorFace*>& GetMissingFaces() const { return _MissingFaces; }  // those that couldn't be meshed
  const ZorIPolyMesh& GetMesh() const { return *_Polygon->GetMesh(); }
  const ZorCldPolygon& GetPolygon() const { return *_Polygon; }
  double GetMinSize() const { return std::min(_Step, _Sag); }  // how far the body may lie from it

 private:
  void Run(double iAngle);
  ZorBody* _Body;
  ZorSoftwareConfiguration* _Configuration;
  double _Step = ZorMathInfinite, _Sag = ZorMathInfinite;
  ZorTemporary<ZorCldPolygon> _Polygon;
  std::vector<ZorFace*> _MissingFaces;
};
