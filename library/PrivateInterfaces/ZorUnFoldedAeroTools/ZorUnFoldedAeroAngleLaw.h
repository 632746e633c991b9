#pragma once

#include "geometry/ZorGeoFactory.h"

// Angles along a wire, over its global parameters: one for all, as many as abscissas, or two for the ends. One and two come with
// a whole turn more. Null for any other number, or one that isn't finite.
ZorLaw* ZorCreateAngleLaw(ZorGeoFactory* iFactory, const ZorRawColldouble& iAngles, const ZorRawColldouble& iAbscissas);
