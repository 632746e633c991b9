#pragma once

#include "topology/ZorTopOperator.h"

// Which part stays: of a skin cut by a skin, 1 the side that the cutter's oriented normal points to, 4 (or 2) the other; of a
// skin cut by a wire, 1 the left of the wire, seen with the skin's oriented normal, 4 the right; of a wire cut by one vertex, 1
// the part after it, 4 the part before; by two, 1 the part between them, 4 the rest.
using ZorHybSelectionMode = int;

// Cuts a skin or wire and keeps a part of it. Null result when the cutter misses.
class ZorPlatformAPI ZorHybSplit : public ZorTopOperator {
 public:
  ZorHybSplit(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iCutter, ZorHybSelectionMode iMode);
  void SetExtrapolation(int iMode) { _Extrapolates = iMode != 0; }  // 1: a short cutter is prolonged
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Body;
  ZorHandle<ZorBody> _Cutter;
  ZorHybSelectionMode _Mode;
  bool _Extrapolates = false;
};
ZorPlatformAPI ZorHybSplit* ZorCreateTopSplitShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin,
                                                   ZorBody* iCutter, ZorHybSelectionMode iMode, int iExtrapolation = 0);
ZorPlatformAPI ZorHybSplit* ZorCreateTopSplitWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire,
                                                  ZorBody* iVertices, ZorHybSelectionMode iMode);
