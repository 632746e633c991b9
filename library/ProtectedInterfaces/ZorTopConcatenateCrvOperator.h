#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

// Copies a wire body with fewer edges: those that go on smoothly into one another become one, within the tolerance.
class ZorBrindleAPI ZorTopConcatenateCrvOperator : public ZorTopOperator {
 public:
  ZorTopConcatenateCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}

  virtual int SetTolerance(double iTolerance) = 0;  // mm; the factory's resolution by default
  // The wire lies on it, and so will the result. 1 when there is none.
  virtual int SetUnderlyingSurface(ZorSurface* iSurface) = 0;
  virtual ZorCell* GetDescendant(ZorCell* iCell);                     // null: the journal tells it
  virtual double GetConcatenationOutput1(double& oLargestGap) = 0;    // mm, between edges of the last wire that were joined
  virtual double GetConcatenationOutput2(double& oLargestAngle) = 0;  // radians
  virtual void SetConcatenationMode(int iMode) = 0;  // 0 keeps corners between edges; else one edge for each wire
};

// Null without factory or wire.
ZorBrindleAPI ZorTopConcatenateCrvOperator* ZorCreateTopConcatenateCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                               ZorBody* iWire);
extern "C" ZorBrindleAPI ZorTopConcatenateCrvOperator* ZorLoadTopConcatenateCrvOperator(ZorQelStream& ioStream);
