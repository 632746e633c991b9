#pragma once

#include <vector>

#include "search/ZorBodySearch.h"

// A stretch of an edge and the cell of a support that it runs on.
struct ZorPlacedPart {
  double From = 0, To = 0;  // parameters of the edge's curve, rising
  ZorCell* Cell = nullptr;  // an edge of the support, else a face; null: nothing within the tolerance
  double Distance = 0;      // the largest that was met
};

// Cuts an edge where it passes from one cell of the support to the next, and where it leaves the support.
std::vector<ZorPlacedPart> ZorPlaceEdge(const ZorEdge* iEdge, const ZorBody* iSupport, double iTolerance);

// Says that the cell lies on that one of the support, once.
void ZorLinkToSupport(ZorCell* ioCell, ZorCell* iOn, const ZorBody* iSupport, short iOrientation = 1,
                      const ZorGeometry* iContact = nullptr);

// A new vertex at a place of the support, its point made on the curve or surface there, linked to the cell.
ZorVertex* ZorCreateVertexOn(ZorGeoFactory* iFactory, const ZorPlaceOnCell& iPlace, const ZorBody* iSupport);
