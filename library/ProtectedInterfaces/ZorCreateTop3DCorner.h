#pragma once

#include "ZorBrindleExport.h"
#include "build/ZorTopCorner.h"

// The corner between two wires, or a wire and a point, that lie in no common plane. Seen along a direction it is an arc of the
// radius, and it leaves each wire along its tangent. The direction is found from the inputs where they come closest, unless
// SetInitialDirection gives one. Run answers 1 when there is no corner. GetResult answers all corners in one body, a wire each.
// The caller deletes the operator. Null when a body or the top data is missing.
ZorBrindleAPI ZorTopCorner* CreateTop3DCorner(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond,
                                              double iRadius);

// Rebuilds the operator from its record, or answers null.
extern "C" ZorBrindleAPI ZorTopCorner* ZorLoadTop3DCorner(ZorQelStream& ioStream);
