#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

class KnownFaces;

// New borders of a face that leave a corner side by side, as where rounds run out, may cross once more right beside it, by less
// than their tolerances, or lie so close that rounding errors count as crossings. Files have no tolerances, and readers then find
// the face invalid. Here is the same solid with such borders turned aside by a hair until they part by themselves, but for those
// that would spoil a face. Null when there are none. What it finds out about faces may be shared.
ZorPlatformAPI ZorBody* ZorPartCrossingBorders(ZorTopData* iTopData, ZorBody* iSolid, const ZorBody* iOrigin,
                                               KnownFaces* ioKnown = nullptr);
