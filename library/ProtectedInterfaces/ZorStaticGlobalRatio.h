#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// The global ratio of a place on a wire is the length up to it divided by the whole length. On a closed wire it counts from the
// start of the first edge, and the status is 1 though the answer is good. A local ratio runs along one edge in the edge's own
// sense. What can't be found is -1 or null.
class ZorBrindleAPI StaticGlobalRatio {
 public:
  // 0 done, 1 done on a closed wire or without inputs.
  static int ZorGRFromMathPoint(ZorBody* iWire, ZorTopData* iTopData, const ZorMathPoint& iPoint, double& oRatio);
  static int ZorGRFromMathPoint(ZorBody* iWire, const ZorMathPoint& iPoint, double& oRatio);
  // 1 when the edge is not in the wire.
  static int ZorGRFromLocale(ZorBody* iWire, ZorEdge* iEdge, const double& iLocal, double& oRatio, ZorTopData* iTopData);
  // 1 when there is no such place.
  static int ZorLocaleFromGR(ZorBody* iWire, const double& iRatio, ZorEdge*& oEdge, double& oLocal, ZorTopData* iTopData);
  // 0 done, 1 done on a closed wire, 2 no point.
  static int ZorMathPointFromGR(ZorBody* iWire, ZorTopData* iTopData, const double& iRatio, ZorMathPoint& oPoint);
  static int ZorMathPointFromGR(ZorBody* iWire, const double& iRatio, ZorMathPoint& oPoint);
};
