#pragma once

#include "ZorBrindleExport.h"
#include "build/ZorTopCircle.h"

// A circle or arc around a vertex, in the plane tangent to a shell there. Its journal is handed over by GetResult: the top data
// must not carry one.
ZorBrindleAPI ZorTopCircle* ZorCreateTopCircleCenterRadius(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iCenter,
                                                           ZorBody* iSupport, double iRadius);
