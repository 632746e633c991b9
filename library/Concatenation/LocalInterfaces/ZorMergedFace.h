#pragma once

#include "ZorFaceGrid.h"
#include "topology/ZorQelJournal.h"

// In place: one face on the joined surface stands where the faces of the group stood, within their common border. `iFaces` are
// those of each cell. The journal, when there is one, tells what was merged and what has gone.
ZorFace* ZorMergeFaces(const std::vector<std::vector<ZorFace*>>& iFaces, const ZorSurfacesGridConcatenate& iJoined,
                       ZorQelJournalList* ioJournal);
