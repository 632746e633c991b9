#pragma once

#include "engine/ZorEngineAccess.h"
#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"

// What a new shape was made from. The info tells kinds of cells apart; 0: none.
struct Creation {
  TopoDS_Shape New;
  ZorQelJournal::Objects Origins;
  int Info = 0;
};

// A body of cells that are all new, closed faces cut. The journal, when given, tells where each face, edge and vertex comes from:
// what has no creation of its own, from those of the cells around it.
ZorBody* ImportCreated(ZorGeoFactory* iFactory, const TopoDS_Shape& iShape, const std::vector<Creation>& iCreations,
                       ZorQelJournalList* ioJournal);
