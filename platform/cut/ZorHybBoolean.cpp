/*
 * Turns a checked mode into a cut selection: 1 gives 1, 2 and 4 give -1, and 0 gives 0 with the
 * chosen cells, of which there must be some.
 */
#include "cut/ZorHybBoolean.h"

#include "cut/ZorSkinSplit.h"
#include "system/ZorNamedErrors.h"

ZorHybBoolean::ZorHybBoolean(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorHybSelectionMode iMode)
    : ZorTopOperator(iFactory, iTopData), _Mode(iMode) {}

void ZorHybBoolean::CheckMode() const {
  if (_Mode != 0 && _Mode != 1 && _Mode != 2 && _Mode != 4) ZorRaise(ZorErrors::TopOpInInvalidOperator);
  if (_Mode == 0 && _Removed.Size() + _Kept.Size() == 0) ZorRaise(ZorErrors::TopOpInNull);
}

ZorCutSelection ZorHybBoolean::GetSelection() const {
  if (_Mode == 0) return {0, _Removed, _Kept};
  return {_Mode == 1 ? 1 : -1, {}, {}};
}
