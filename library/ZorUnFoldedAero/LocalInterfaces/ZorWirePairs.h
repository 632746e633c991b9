#pragma once

#include "ZorProjectionWireWire.h"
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
// The start lies near the points when there are any; else half-way along one of the wires or, if wanted, anywhere. No pairs when
// there is no foot. Besides where feet pass to another edge, pairs are made at given parts of each edge of the first wire, from 0
// to 1 along the wire.
struct ZorWirePairSearch {
  const ZorMathPoint *NearFirst = nullptr, *NearSecond = nullptr;
  bool LooksEverywhere = true;
  bool PassesCorners = true;  // of the second wire, on whose outside there are no feet; else the pairs end there
  std::vector<std::vector<double>> PartsOfEdges;
};
ZorWirePairs ZorPairWires(const ZorUnFoldedAeroWireMapping& iFirst, const ZorUnFoldedAeroWireMapping& iSecond,
                          const ZorWirePairSearch& iSearch);

// Its result ends where the second wire has such a corner.
void ZorStopAtCorners(ZorProjectionWireWire* ioProjection);
