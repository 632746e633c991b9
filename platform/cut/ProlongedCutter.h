#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// A cutter that leads farther than a skin: another skin grown over all its borders, or a wire on the skin that goes on from its
// ends up to the skin's border. Null when it has no end, or none that can go on.
ZorBody* ZorProlongCutter(ZorBody* iCutter, ZorBody* iSkin, const ZorTopData& iTopData);
