#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// One wire on the support from two that meet: the second starts where the first starts, or with `iAtEnd` where it ends. The two
// edges that meet become one when they go on smoothly. The second wire is removed and set to null. Null when the result doesn't
// lie on the support; nothing is raised then. With `iLayDownJoin` 1 that goes for the edges that meet alone: the others stay as
// they are.
ZorBrindleAPI ZorBody* ZorConcatenateEdgesForPointDir(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSupport,
                                                      ZorBody* iWire, ZorBody*& ioOtherWire, int iAtEnd, int iLayDownJoin);
