#pragma once

#include "ZorBrindleExport.h"
#include "geometry/ZorKnotVector.h"
#include "math/ZorMathGridOfPoints.h"
#include "topology/ZorTopOperator.h"

// Reads the control points and knots of the spline surface in a body of one face.
class ZorBrindleAPI ZorTopNupbsSurToGridOperator : public ZorTopOperator {
 public:
  ZorTopNupbsSurToGridOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}
  // 0 done; 1 the body isn't of one face; 2 the surface is no spline without weights; 10 there is no surface.
  int Run() override = 0;
  virtual int GetGridOfPoints(ZorMathGridOfPoints& oGrid) = 0;  // as it is before the run
  virtual int GetKnotVectors(const ZorKnotVector*& oKnotsU,
                             const ZorKnotVector*& oKnotsV) = 0;  // the surface's own; 1 before the run
  virtual int GetNupbsSurface(ZorSurface*& oSurface) = 0;
};
ZorBrindleAPI ZorTopNupbsSurToGridOperator* ZorCreateTopNupbsSurToGridOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                               ZorBody* iBody, ZorCell* iFace);
