#pragma once

#include "ZorDistanceMinBodyBodyDriver.h"

// The distance of two infinite bodies, each one line or one plane. Of many nearest pairs the one next to the reference point.
// Raises "TopOpIntNotImplemented" for any other body.
ZorDistanceBodyBodyResult ZorMeasureInfiniteBodies(const ZorBody* iFirst, const ZorBody* iSecond, const ZorMathPoint& iReference);
