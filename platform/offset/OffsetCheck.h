#pragma once

#include "offset/MovedFaces.h"
#include "topology/ZorBody.h"

// What is wrong with a moved skin or solid, null when nothing is. The shape must be valid and, if it was so, closed; the volume
// of a solid must change by what its faces sweep; and no point may be nearer to the original than the faces there have moved.
// Valid results without these properties do occur, the engine's among them.
const char* FindOffsetFault(const ZorBody* iBody, const FaceMoves& iMoves, const MovedFacesResult& iResult);
