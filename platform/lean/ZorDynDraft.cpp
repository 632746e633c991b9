/*
 * Passes domains and the fill function straight on to the engine, which the base operator holds.
 */
#include "lean/ZorDynDraft.h"

ZorDynDraft::ZorDynDraft(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorDynSolidDraftQel* iEngine)
    : ZorTopOperator(iFactory, iTopData, 1, iEngine) {}
ZorDynDraft::~ZorDynDraft() = default;

// The cast is unchecked; it relies on the constructor handing the base a ZorDynSolidDraftQel.
ZorDynSolidDraftQel* ZorDynDraft::GetEngine() { return static_cast<ZorDynSolidDraftQel*>(GetTopExtensible(1)); }

void ZorDynDraft::Add(ZorDynDraftDomain* iDomain) { GetEngine()->Add(iDomain); }
void ZorDynDraft::SetUntwistDraftFillFunction(ZorDynFillFunction iFunction) {
  GetEngine()->SetUntwistDraftFillFunction(iFunction);
}
