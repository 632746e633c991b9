#pragma once

#include "geometry/ZorCurve.h"

// The parameters, in order, at which a curve runs parallel to a direction, whichever way. Ends count. Raises ZorGeoOpeInputError
// 0x20005 when the whole stretch runs along the direction.
ZorPlatformAPI std::vector<ZorCrvParam> ZorFindSameTangentPoints(const ZorCurve* iCurve, const ZorCrvLimits& iLimits,
                                                                 const ZorMathDirection& iDirection);
