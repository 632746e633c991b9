#pragma once

#include "ZorBrindleExport.h"
#include "build/ZorTopTangentCurveOperator.h"

// Every straight line of a planar support that is tangent to two wires on it. The sides on which the lines touch are chosen with
// the orientations of the base.
class ZorBrindleAPI ZorTopLineTangentCrvCrvOperator : public ZorTopTangentCurveOperator {
 public:
  ZorTopLineTangentCrvCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData = nullptr)
      : ZorTopTangentCurveOperator(iFactory, iTopData, 2) {}
  // 0: the lines lie on lines in space; else on lines of the support's parameter plane. Another mode releases the results.
  virtual void SetLineMode(int iMode) = 0;
  virtual void GetLineMode(int& oMode) = 0;
};

// Raises an input error unless the support is one planar shell and both inputs are one wire.
ZorBrindleAPI ZorTopLineTangentCrvCrvOperator* ZorCreateTopLineTangentCrvCrvOperator(ZorGeoFactory* iFactory,
                                                                                     ZorTopData* iTopData, ZorBody* iWire1,
                                                                                     ZorBody* iWire2, ZorBody* iSupport);
