#pragma once

#include "ZorTopSurfaceOperator.h"

// A planar face that holds a line and makes an angle with a reference plane.
class ZorBrindleAPI ZorTopPlaneOperator : public ZorTopSurfaceOperator {
 public:
  using ZorTopSurfaceOperator::ZorTopSurfaceOperator;
  virtual void SetNormPlaneRef(const ZorMathVector& iReference) = 0;  // the normal will not lean against it
  virtual void GetPlaneNormal(ZorMathVector& oNormal) = 0;            // of the plane last built
};

// The angle is in radians; its sign chooses one of the two planes. Inputs are checked by the run.
ZorBrindleAPI ZorTopPlaneOperator* ZorCreateTopPlaneByLineAngularOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                          ZorBody* iRefPlane, ZorBody* iLine, double iAngleRad);
extern "C" ZorBrindleAPI ZorTopPlaneOperator* ZorLoadTopPlaneOperator(ZorQelStream& ioStream);
