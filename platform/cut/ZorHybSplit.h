#pragma once

#include "cut/ZorHybBoolean.h"

// Cuts a skin or wire and keeps a part of it. Null result when the cutter misses. A wire is cut by vertices, or by other wires
// where parts are chosen by cells.
class ZorPlatformAPI ZorHybSplit : public ZorHybBoolean {
 public:
  ZorHybSplit(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iCutter, ZorHybSelectionMode iMode)
      : ZorHybBoolean(iFactory, iTopData, iMode), _Body(iBody), _Cutter(iCutter) {}
  int RunOperator() override;

 private:
  ZorBody* SplitWire();
  ZorHandle<ZorBody> _Body;
  ZorHandle<ZorBody> _Cutter;
};
ZorPlatformAPI ZorHybSplit* ZorCreateTopSplitShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin,
                                                   ZorBody* iCutter, ZorHybSelectionMode iMode, int iExtrapolation = 0);
ZorPlatformAPI ZorHybSplit* ZorCreateTopSplitWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire,
                                                  ZorBody* iVertices, ZorHybSelectionMode iMode);
// SetSelectedCells says what stays.
ZorPlatformAPI ZorHybSplit* ZorCreateTopSplitShellWithKeepRemove(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin,
                                                                 ZorBody* iCutter, int iExtrapolation = 0);
ZorPlatformAPI ZorHybSplit* ZorCreateTopSplitWireWithKeepRemove(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire,
                                                                ZorBody* iCutter);
// Side 1 is the left of the wire, -1 its right. The laid wire is the same one on the skin; it is used when it is there.
ZorPlatformAPI ZorHybSplit* ZorCreateTopSplit(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, int iSide,
                                              ZorBody* iWire, ZorBody* iLaidWire);

// Each of two skins is cut by the other, and the parts that stay are joined. Null result when they miss each other.
class ZorPlatformAPI ZorHybTrim : public ZorHybBoolean {
 public:
  ZorHybTrim(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond, ZorHybSelectionMode iMode)
      : ZorHybBoolean(iFactory, iTopData, iMode), _First(iFirst), _Second(iSecond) {}
  int RunOperator() override;

 private:
  ZorBody* TrimProlonged();
  ZorHandle<ZorBody> _First, _Second;
};
ZorPlatformAPI ZorHybTrim* ZorCreateTopTrimShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond,
                                                 ZorHybSelectionMode iMode, int iExtrapolation = 0);
ZorPlatformAPI ZorHybTrim* ZorCreateTopTrimShellWithKeepRemove(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst,
                                                               ZorBody* iSecond, int iExtrapolation = 0);
