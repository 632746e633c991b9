#pragma once

#include "topology/ZorTopOperator.h"

// Cuts long edges, and edges with kinks, so that each new one is smooth and runs over a moderate number of pieces of its spline:
// the engine is slow on long ones. The result is the wire itself when there is nothing to cut, else a new wire on the same
// curves.
class ZorPlatformAPI ZorSplitHelixWire : public ZorTopOperator {
 public:
  ZorSplitHelixWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire)
      : ZorTopOperator(iFactory, iTopData), _Wire(iWire) {}
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Wire;
};
// Null without factory or wire.
ZorPlatformAPI ZorSplitHelixWire* ZorCreateSplitHelixWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, void*, ZorBody* iWire);
