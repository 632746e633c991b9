#pragma once

#include <span>
#include <vector>

#include "search/ZorBodySearch.h"
#include "topology/ZorQelJournal.h"

struct ZorProjectionSettings {
  ZorGeoFactory* Factory;
  const ZorBody* Support;
  const ZorMathVector* Direction;  // null: orthogonally
  double MaxDistance;
  double Resolution;
};

// A domain of a projection with what it comes from.
struct ZorProjectedDomain {
  struct Origin {
    ZorCell *New, *Old, *On;
  };
  ZorDomain* Domain = nullptr;
  double Distance = ZorMathInfinite;
  std::vector<Origin> Origins;
  bool IsWhole = false;  // one way from one end of the wire to the other
  bool CrossesSharpEdge = false;
};

// Every sheet of a wire's projection. Pieces that meet are one domain.
std::vector<ZorProjectedDomain> ZorProjectWire(const ZorDomain* iWire, const ZorProjectionSettings& iSettings);

// The one way along which the feet of the wire's points move, in both senses from that foot of the edge's point, until they end.
// At a sharp edge orthogonal feet jump: there the direction turns from the normal of one face to that of the other, and the way
// goes on over the edge. With points that the wire and the support have in common it leads from one to the next, wherever other
// feet would lead. No domain when it is shorter than an edge.
ZorProjectedDomain ZorProjectWireFrom(const ZorDomain* iWire, const ZorEdge* iEdge, double iParam, const ZorBodyPlace& iFoot,
                                      std::span<const ZorMathPoint> iPassages, const ZorProjectionSettings& iSettings);

// The journal of an operator that projects: new cells from the old one and the one below.
void ZorReportProjection(const ZorProjectedDomain& iProjected, ZorQelJournalList* ioJournal);
