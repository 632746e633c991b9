#pragma once

#include "lean/ZorDynSolidDraftQel.h"

// Functions that callers hand to the engines of fillets and drafts.

// Closes the end of a ribbon by one smooth face. Not implemented; no ribbon asks for it yet.
ZorPlatformAPI int ZorDynC1SingleFaceFilling(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorTopFillingTool* iTool,
                                             ZorBody* iBody, ZorShell* iShell, ZorTopFillingInput* iInput,
                                             ZorTopFillingReport*& oReport);
// The function that closes gaps between cap faces. The library above sets it while it is loaded; null without it.
ZorPlatformAPI ZorDynGapFillFunction ZorGetTqvGapFillFunction();
ZorPlatformAPI void ZorSetTqvGapFillFunction(ZorDynGapFillFunction iFunction);
