#pragma once

#include "stream/ZorSoftwareConfiguration.h"
#include "topology/ZorBody.h"

// Who measures the minimum distance of two bodies.
enum class ZorDistanceSituation : short {
  OldOperator = -1,  // the platform's minimum distance
  Tessellation = 0,  // the search on meshes that older levels know
  CellPairs = 1,     // today's exact search
};
// It depends on the bodies and on the level of the caller, who gets what he got when he built his model. Of today's callers only
// those with bodies of mixed dimension or empty domains meet the older ones.
ZorDistanceSituation IdentifySituation(const ZorBody* iFirst, const ZorBody* iSecond,
                                       const ZorSoftwareConfiguration* iConfiguration);
