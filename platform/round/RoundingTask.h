#pragma once

#include <TopTools_MapOfShape.hxx>
#include <algorithm>

#include "round/SolidRounder.h"

// Where edges of both kinds meet, or of several radii. Unheld: strips don't wait for each other at low ledges. Coarse: none is
// sewn with a finer tolerance for the sake of a kink. Steep: strips begin at steps below steep rims too. Eager: short strips
// needn't save as much edge as the rims of their stops are long to come before others take their place. Far: from the beginning
// strips reach as far as they else do in the end.
enum class RoundingOrder { Usual, OddLast, ConvexLast, ConcaveLast, SmallLast, Unheld, Coarse, Steep, Eager, Far };

struct RoundedValleys;
class KnownFaces;

// What a run is asked for.
struct RoundingTask {
  std::vector<EdgeToRound> Asked;
  bool HasVarying = false, IsGainWanted = false;
  RoundingOrder Order = RoundingOrder::Usual;
  bool IsPastHolesTried = true;             // whether valleys that stay sharp beside holes are worth another run
  std::vector<TopoDS_Edge> PastHoles = {};  // valleys that come first, see HoledValleys.h; without any there is nothing to do
  TopTools_MapOfShape Late = {};            // edges asked for whose stretches wait until those of all others are rounded
  std::shared_ptr<RoundedValleys> KnownValleys = nullptr;  // of the last run on the same solid, whatever its order
  std::shared_ptr<KnownFaces> Known = nullptr;             // none: nobody else asks for them

  bool IsOneKindLast() const {
    return Order == RoundingOrder::OddLast || Order == RoundingOrder::ConvexLast || Order == RoundingOrder::ConcaveLast;
  }
  double SmallestRadius() const {
    double smallest = 1e300;
    for (const EdgeToRound& edge : Asked) smallest = std::min(smallest, edge.Radius);
    return smallest;
  }
};
