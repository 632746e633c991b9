#pragma once

#include "ZorFaceGrid.h"
#include "topology/ZorQelJournal.h"

// A face to be merged, and the cell of the grid whose surface it lies on.
struct ZorGridFace {
  int Cell;
  ZorFace* Face;
};

struct ZorJoinedSurface {
  ZorSurface* Surface;
  const ZorSurfacesGridConcatenate* Grid;  // null: the faces lie on the surface already
  ZorSurParam Map(int iCell, const ZorSurParam& iPlace) const { return Grid ? Grid->Map(iCell, iPlace) : iPlace; }
};

// Which faces of a group become one: all of them, unless the joined surface meets itself. Then those of one cell stay apart, as
// everywhere on closed surfaces, and each part goes from cell to cell. Nothing when a part would close round the surface.
std::vector<std::vector<ZorGridFace>> ZorPartRing(const ZorFaceGroup& iGroup, const ZorJoinedSurface& iJoined);

// In place: one face on the joined surface stands where these faces stood, within their common border. The journal, when there is
// one, tells what was merged and what has gone.
void ZorMergeFaces(const std::vector<ZorGridFace>& iFaces, const ZorJoinedSurface& iJoined, ZorQelJournalList* ioJournal);
