/*
 * Splits a skin or wire by a cutter, or trims two skins against each other. The operators do no
 * geometry themselves: RunOperator checks the mode and the bodies, then hands them to the free
 * split and trim functions with the selection and the largest gap. The ZorCreate functions refuse
 * null bodies and build an operator that still has to be run. With extrapolation on, a skin
 * operation that gave nothing is tried again with prolonged cutters, so a cutter that already
 * reaches is used as it is.
 */
#include "cut/ZorHybSplit.h"

#include "cut/ProlongedCutter.h"
#include "cut/SkinJoin.h"
#include "cut/WireSplit.h"
#include "cut/ZorSkinSplit.h"
#include "system/ZorNamedErrors.h"

int ZorHybSplit::RunOperator() {
  CheckMode();
  ZorTopCheckType::IsBodyOneDimensionValid(_Body, 1, 2, 0);
  // A wire ends here, so extrapolation has no effect on it.
  if (_Body->GetDimension() == 1) {
    SetResult(SplitWire());
    return 0;
  }
  ZorTopCheckType::IsBodyOneDimensionValid(_Cutter, 1, 3, 0);
  SetResult(ZorSplitSkin(_Body, _Cutter, GetSelection(), GetLargestGap(), *GetTopData()));
  if (_Result || !_Extrapolates) return 0;
  const ZorTemporary<ZorBody> longer(ZorProlongCutter(_Cutter, _Body, *GetTopData()));
  // When the cutter can't be prolonged, the result stays null from the first try.
  if (longer) SetResult(ZorSplitSkin(_Body, longer.get(), GetSelection(), GetLargestGap(), *GetTopData()));
  return 0;
}

ZorBody* ZorHybSplit::SplitWire() {
  // Mode 0 chooses by cells and takes its own function, which leaves the cutter unchecked here.
  if (_Mode == 0) return ZorSplitWireByCells(_Body, _Cutter, GetSelection(), *GetTopData());
  ZorTopCheckType::IsBodyOneDimensionValid(_Cutter, 0, 0, 0);
  return ZorSplitWire(_Body, _Cutter, _Mode == 1, *GetTopData());
}

ZorHybSplit* ZorCreateTopSplitShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, ZorBody* iCutter,
                                    ZorHybSelectionMode iMode, int iExtrapolation) {
  if (!iFactory || !iSkin || !iCutter) return nullptr;
  auto* const split = new ZorHybSplit(iFactory, iTopData, iSkin, iCutter, iMode);
  split->SetExtrapolation(iExtrapolation);
  return split;
}
ZorHybSplit* ZorCreateTopSplitWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire, ZorBody* iVertices,
                                   ZorHybSelectionMode iMode) {
  return iFactory && iWire && iVertices ? new ZorHybSplit(iFactory, iTopData, iWire, iVertices, iMode) : nullptr;
}
ZorHybSplit* ZorCreateTopSplitShellWithKeepRemove(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, ZorBody* iCutter,
                                                  int iExtrapolation) {
  return ZorCreateTopSplitShell(iFactory, iTopData, iSkin, iCutter, 0, iExtrapolation);
}
ZorHybSplit* ZorCreateTopSplitWireWithKeepRemove(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire,
                                                 ZorBody* iCutter) {
  return ZorCreateTopSplitWire(iFactory, iTopData, iWire, iCutter, 0);
}
ZorHybSplit* ZorCreateTopSplit(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, int iSide, ZorBody* iWire,
                               ZorBody* iLaidWire) {
  // The side becomes a selection mode: 1 gives mode 1, while -1, like every other value, gives
  // mode 4. Extrapolation stays at its default of 0.
  return ZorCreateTopSplitShell(iFactory, iTopData, iSkin, iLaidWire ? iLaidWire : iWire, iSide == 1 ? 1 : 4);
}

int ZorHybTrim::RunOperator() {
  CheckMode();
  for (ZorBody* skin : {static_cast<ZorBody*>(_First), static_cast<ZorBody*>(_Second)})
    ZorTopCheckType::IsBodyOneDimensionValid(skin, 2, 2, 0);
  SetResult(ZorTrimSkins(_First, _Second, GetSelection(), GetLargestGap(), *GetTopData()));
  if (!_Result && _Extrapolates) SetResult(TrimProlonged());
  return 0;
}

// Each skin is cut by the other one as it goes on, but doesn't grow itself.
ZorBody* ZorHybTrim::TrimProlonged() {
  // Entry 0 is the first skin prolonged towards the second, entry 1 the reverse, so the first skin
  // is cut by entry 1 below.
  const ZorTemporary<ZorBody> longer[] = {ZorTemporary<ZorBody>(ZorProlongCutter(_First, _Second, *GetTopData())),
                                          ZorTemporary<ZorBody>(ZorProlongCutter(_Second, _First, *GetTopData()))};
  const auto cut = [&](ZorBody* skin, ZorBody* cutter, const ZorTemporary<ZorBody>& prolonged) {
    // A skin that couldn't be prolonged still cuts with its own extent.
    return ZorSplitSkin(skin, prolonged ? prolonged.get() : cutter, GetSelection(), GetLargestGap(), *GetTopData());
  };
  const ZorTemporary<ZorBody> first(cut(_First, _Second, longer[1])), second(cut(_Second, _First, longer[0]));
  // One cut alone is no trim: both skins must leave something.
  if (!first || !second) return nullptr;
  ZorListPtr<ZorBody> both(first.get());
  both.Append(second.get());
  // Joining uses the factory's resolution, not the largest gap that the cuts were given.
  return ZorJoinSkins(both, GetFactory()->GetResolution(), *GetTopData());
}

ZorHybTrim* ZorCreateTopTrimShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond,
                                  ZorHybSelectionMode iMode, int iExtrapolation) {
  if (!iFactory || !iFirst || !iSecond) return nullptr;
  auto* const trim = new ZorHybTrim(iFactory, iTopData, iFirst, iSecond, iMode);
  trim->SetExtrapolation(iExtrapolation);
  return trim;
}
ZorHybTrim* ZorCreateTopTrimShellWithKeepRemove(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond,
                                                int iExtrapolation) {
  return ZorCreateTopTrimShell(iFactory, iTopData, iFirst, iSecond, 0, iExtrapolation);
}
