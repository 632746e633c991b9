#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

// Converts between a ratio of a wire's length and the point there. It makes no body.
class ZorBrindleAPI ZorComputePointOnWire : public ZorTopOperator {
 public:
  ZorComputePointOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}
  int Run() override = 0;
  // Whichever is set last is the input of the next run.
  virtual void SetValue(double iValue) = 0;
  virtual void SetPoint(const ZorMathPoint& iPoint) = 0;
  // An output can't be read before the run.
  virtual void GetPoint(ZorMathPoint& oPoint) = 0;
  virtual void GetValue(double& oValue) = 0;
};

// Raises "TopOpIntInvalidInput" for a value outside 0 to 1.
ZorBrindleAPI ZorComputePointOnWire* ZorCreateComputePointOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire,
                                                                 double iValue);
extern "C" ZorBrindleAPI ZorComputePointOnWire* ZorLoadComputePointOnWire(ZorQelStream& ioStream);
