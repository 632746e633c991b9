#pragma once

#include "offset/MovedFaces.h"
#include "topology/ZorBody.h"

// The offset of a solid whose faces all move inwards, or all outwards, or stay. They are moved, grown beyond their borders and
// cut at each other; of the cells between them those stay that are far enough from the solid's faces. So it doesn't matter what
// has vanished on the way, or what has grown into what. Slow with many faces. The growth is in ways: where faces meet at a sharp
// angle they need more of it, but the more they cut each other the more can go wrong.
MovedFacesResult OffsetByCells(const ZorBody* iSolid, const FaceMoves& iMoves, double iGrowth);
