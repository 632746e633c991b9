#pragma once

#include "ZorUnFoldedAeroWireMapping.h"

// Points of a wire and their feet on another, along the first one, from where feet begin to where they end.
struct ZorWirePairs {
  using Place = ZorUnFoldedAeroWireMapping::Place;
  struct Pair {
    Place Point, Foot;
  };
  std::vector<Pair> Pairs;
  Pair Start;            // from which the others were found
  bool IsWhole = false;  // all of the first wire has feet
};
// The start lies near the points when there are any. No pairs when no point has a foot.
ZorWirePairs ZorPairWires(const ZorUnFoldedAeroWireMapping& iFirst, const ZorUnFoldedAeroWireMapping& iSecond,
                          const ZorMathPoint* iNearFirst, const ZorMathPoint* iNearSecond, int iStepsOfEdge);
