#pragma once

#include "geometry/ZorGeoFactory.h"

// An edge curve over the curve: itself when it is one already, else a new one. A p-curve gets its image in space as the reference
// curve: a line or circle where it is one, else an approximation far closer than the resolution. Parameters of the edge curve are
// those of its reference: convert.
ZorEdgeCurve* ZorMakeEdgeCurve(ZorGeoFactory* iFactory, ZorCurve* iCurve, const ZorCrvLimits& iLimits);
