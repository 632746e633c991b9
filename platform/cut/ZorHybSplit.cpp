#include "cut/ZorHybSplit.h"

#include "cut/ZorSkinSplit.h"
#include "cut/ZorWireSplit.h"
#include "system/ZorNamedErrors.h"

ZorHybSplit::ZorHybSplit(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iCutter,
                         ZorHybSelectionMode iMode)
    : ZorTopOperator(iFactory, iTopData), _Body(iBody), _Cutter(iCutter), _Mode(iMode) {}

int ZorHybSplit::RunOperator() {
  if (_Mode != 1 && _Mode != 2 && _Mode != 4) ZorRaise(ZorErrors::TopOpInInvalidOperator);
  ZorTopCheckType::IsBodyOneDimensionValid(_Body, 1, 2, 0);
  ZorBody* result = nullptr;
  if (_Body->GetDimension() == 1) {
    ZorTopCheckType::IsBodyOneDimensionValid(_Cutter, 0, 0, 0);
    result = ZorSplitWire(_Body, _Cutter, _Mode == 1, *GetTopData());
  } else {
    ZorTopCheckType::IsBodyOneDimensionValid(_Cutter, 1, 3, 0);
    result = ZorSplitSkin(_Body, _Cutter, _Mode == 1, *GetTopData());
    if (!result && _Extrapolates) ZorRaiseNotImplemented("ZorHybSplit with a cutter that is prolonged");
  }
  if (result) SetResult(result);
  return 0;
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
