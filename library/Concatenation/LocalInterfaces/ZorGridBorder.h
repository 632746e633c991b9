#pragma once

#include "ZorFaceGrid.h"

// Widens the patches along the outer sides of the grid until neighbours end at one point there: faces whose borders slant away
// from their common edge reach further on one surface than on the other. False when a patch would have to shrink.
bool ZorAlignGridBorder(ZorFaceGroup& ioGroup, double iResolution);
