#pragma once

#include "ZorRegulTools.h"

// Cuts out of each face the parts that can't take the offset. Those that touch are one zone, but for pointed ones. Null, and no
// zones, when nothing can be cut.
ZorTemporary<ZorBody> ZorRegulCutZones(const ZorRegulContext& iContext, ZorBody* iBody, const ZorRegulProblems& iProblems,
                                       std::vector<ZorRegulProblems>& oZones, ZorQelJournalList* ioJournal);
