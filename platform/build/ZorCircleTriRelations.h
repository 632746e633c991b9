#pragma once

#include "geometry/ZorSurface.h"

// Centres of the circles of that radius through two points of a parameter plane. Seen along the chord from the first to the
// second point the first centre lies on the left, the second on the right; one when the points are a diameter apart, within the
// tolerance; none when they lie farther apart or fall together.
ZorPlatformAPI std::vector<ZorSurParam> ZorFindCircleCenters(const ZorSurParam& iFirst, const ZorSurParam& iSecond,
                                                             double iRadius, double iTolerance);
