#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// The faces of a skin on one side of a cutting skin (the one that its oriented normal points to, or the other) or of a wire on
// it (its left, or its right). Every piece is on one of the two sides. Null when the cutter misses or there is no such piece.
ZorBody* ZorSplitSkin(ZorBody* iSkin, ZorBody* iCutter, bool iKeepsFirstSide, const ZorTopData& iTopData);
