#pragma once

#include "offset/MovedFaces.h"
#include "topology/ZorBody.h"

// A large solid in two parts, so that what fails in one place costs only that place. Each part reaches beyond the plane between
// them by as much as faces have an influence, and is cut there once its faces have moved. Null where a part fails, too, or when
// the solid can't be parted; no edges or vertices are among the images.
MovedFacesResult OffsetInHalves(const ZorBody* iSolid, const FaceMoves& iMoves);
