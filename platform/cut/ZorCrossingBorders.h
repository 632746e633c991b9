#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// Borders of a flat face that leave a corner side by side, as where rounds run out, may cross once more right beside it, by less
// than their tolerances. A file has none, and its readers then find the face invalid. Here is the same solid with such borders
// ending where they cross. Cells of the origin stay. Null when there are none, or when the solid would be invalid then.
ZorPlatformAPI ZorBody* ZorEndCrossingBorders(ZorTopData* iTopData, ZorBody* iSolid, const ZorBody* iOrigin);
