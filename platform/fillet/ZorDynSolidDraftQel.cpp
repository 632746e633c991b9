/*
 * Keeps the input of a draft and a journal for it, while the run itself raises the not-implemented
 * error.
 */
#include "fillet/ZorDynSolidDraftQel.h"

#include "system/ZorNamedErrors.h"

ZorImplementClass(ZorDynSolidDraftQel, 1, ZorExtTopOperator, "ZorNull");

// The top data may be null, and the journal is then made without a software configuration. The
// handle adopts the new journal, so nobody else has to release it.
ZorDynSolidDraftQel::ZorDynSolidDraftQel(ZorGeoFactory*, ZorTopData* iTopData, ZorBody* iBody, ZorDynDraftType iType,
                                         ZorDynFillFunction iFillFunction, ZorDynFilletCreator iFilletCreator,
                                         ZorDynGapFillFunction iGapFillFunction)
    : _Body(iBody),
      _Type(iType),
      _FillFunction(iFillFunction),
      _FilletCreator(iFilletCreator),
      _GapFillFunction(iGapFillFunction),
      _HealerJournal(
          ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iTopData ? iTopData->GetSoftwareConfiguration() : nullptr))) {
}
ZorDynSolidDraftQel::~ZorDynSolidDraftQel() = default;

int ZorDynSolidDraftQel::RunOperator() { ZorRaiseNotImplemented("draft"); }
