#pragma once

#include "topology/ZorCell.h"

// Whether a cell runs like the one that it came from, +1, or against it, -1: edges by their direction, faces by their own
// normals. They are compared at a place in the middle of the new one; +1 where that can't tell.
short FindSenseAgainst(const ZorCell* iOld, const ZorCell* iNew);
