#pragma once

#include "offset/MovedFaces.h"
#include "topology/ZorBody.h"

// Over a sharp ridge flat faces run on until they meet. Round ones soon bend to where nobody expects them: round such ridges a
// ball rolls instead. False where there are none, or no ball can roll; nothing changes then. The result isn't judged yet.
bool RoundFarMitres(const ZorBody* iSolid, const FaceMoves& iMoves, MovedFacesResult& ioMoved);
