#pragma once

#include "geometry/ZorSurface.h"

// Round the frame's origin, with its poles along the third direction. Limits are lengths on the equator, as on every sphere.
ZorPlatformAPI ZorSurface* ZorCreateSphere(ZorGeoFactory* iFactory, const ZorMathAxis& iFrame, double iRadius,
                                           const ZorSurLimits& iLimits);
