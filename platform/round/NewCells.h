#pragma once

#include <TopoDS_Shape.hxx>
#include <vector>

#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"

// What a face or edge was made from.
struct CellOrigin {
  TopoDS_Shape Image;
  std::vector<ZorCell*> Origins;
};
// Brings skins or wires into the factory as new cells alone, even where they lie on known ones. Edges get curves on the surfaces
// of their origins that they lie on. Every cell has its item in the journal, when one is given.
ZorBody* ImportNewCells(ZorGeoFactory* iFactory, const TopoDS_Shape& iShape, const std::vector<CellOrigin>& iOrigins,
                        ZorQelJournalList* ioJournal);

ZorFace* FindFaceOf(const ZorBody* iBody, const TopoDS_Shape& iShape);  // null when it isn't there
