#pragma once

#include <vector>

#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"

// Tells what came from the edges and vertices of a wire. For each edge of the new one, in its order, the number of its origin,
// from 0. The ends come from the ends.
void ZorReportWire(const ZorWire* iFrom, const ZorWire* iTo, const std::vector<int>& iOrigins, ZorQelJournalList* ioJournal);
// Cells that stay as they are, where the caller is told of these too.
void ZorReportKept(const ZorListPtr<ZorCell>& iCells, ZorQelJournalList* ioJournal);
