#pragma once

#include "geometry/ZorSurface.h"

class ZorSoftwareConfiguration;

// Whether a side of the limits shrinks to a point, or the apex of a cone lies between them. The limits come back without that
// place: smaller by as little as it takes for no side to be shorter than the tolerance; of a cone with an apex inside, the larger
// part. Up to two poles are given with the number of the side that shrinks: 1 low u, 2 low v, 3 high u, 4 high v. At even ones
// the pole's v counts, at odd ones its u. An apex inside counts as the side 2.
ZorPlatformAPI bool ZorIsPointedSurface(ZorSoftwareConfiguration* iConfiguration, const ZorSurface* iSurface,
                                        ZorSurLimits& ioLimits, double iTolerance, ZorSurParam* oPoles = nullptr,
                                        int* oCount = nullptr, int* oSides = nullptr);
