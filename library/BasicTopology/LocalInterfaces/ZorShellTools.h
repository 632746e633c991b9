#pragma once

#include "ZorGeodesicSolver.h"
#include "topology/ZorTopData.h"

// The faces of a shell body that carry a vertex, border included, each with the parameters there. Empty when none does within the
// tolerance (null: the resolution).
std::vector<ZorPlaceOnFace> ZorFindPlacesOnShell(const ZorBody* iShell, const ZorVertex* iVertex,
                                                 const double* iTolerance = nullptr);

// Reports a wire that lies on a shell: its edges from the cells under them, its ends marked 1 and 2. A negative length on a side
// leaves that end out.
void ZorReportWireOnShell(ZorBody* iWire, ZorBody* iShell, ZorQelJournalList* ioJournal, double iLength1 = 0,
                          double iLength2 = 0);
