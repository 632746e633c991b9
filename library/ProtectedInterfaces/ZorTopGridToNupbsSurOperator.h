#pragma once

#include "ZorBrindleExport.h"
#include "geometry/ZorKnotVector.h"
#include "math/ZorMathGridOfPoints.h"
#include "topology/ZorTopOperator.h"

// Gives the spline surface of a body of one face other control points and knots, in place: the face keeps its border in the
// parameter plane, and its edges follow. Other faces on the same surface keep the old one.
class ZorBrindleAPI ZorTopGridToNupbsSurOperator : public ZorTopOperator {
 public:
  ZorTopGridToNupbsSurOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}
  // 0 done; 1 the body isn't of one face with edges of its own; 2 grid and knots don't fit together, or the face's border leaves
  // them; 3 the surface is no spline without weights; 10 there is no surface.
  int Run() override = 0;
  virtual int GetNupbsSurface(ZorSurface*& oSurface) = 0;  // null before the run
};
ZorBrindleAPI ZorTopGridToNupbsSurOperator* ZorCreateTopGridToNupbsSurOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                               ZorBody* iBody, ZorCell* iFace,
                                                                               const ZorMathGridOfPoints& iGrid,
                                                                               const ZorKnotVector* const& iKnotsU,
                                                                               const ZorKnotVector* const& iKnotsV);
