#pragma once

#include "search/ZorFaceSearch.h"
#include "topology/ZorBody.h"
#include "topology/ZorCellPlace.h"

// A point of a body's boundary. The cell is the lowest one that carries it: a face, an edge or a vertex.
struct ZorBodyPlace : ZorPlaceOnCell {
  double Distance = ZorMathInfinite;
  ZorCell* Carrier = nullptr;   // the face, or edge that bounds none, whose geometry the foot was found on
  bool IsOnSmoothEdge = false;  // a foot of neither cell there, only of the line between them
};

// The nearest point on the faces, edges and vertices of the body, also from inside a solid; none beyond the bound. Of several
// equally near places, the one of the first cell.
ZorPlatformAPI ZorBodyPlace ZorFindNearestOnBody(const ZorBody* iBody, const ZorMathPoint& iPoint,
                                                 double iBound = ZorMathInfinite);
ZorPlatformAPI ZorBodyPlace ZorFindNearestOnCell(ZorCell* iCell, const ZorMathPoint& iPoint, double iBound = ZorMathInfinite);

// Every foot of the point on the faces and on the edges that bound none, in their order, each place once. Where cells continue
// each other smoothly the line between them has feet too; a sharp edge or corner has none. With a direction: all that the line
// through the point meets.
ZorPlatformAPI std::vector<ZorBodyPlace> ZorFindFeetOnBody(const ZorBody* iBody, const ZorMathPoint& iPoint,
                                                           const ZorMathVector* iDirection,
                                                           double iMaxDistance = ZorMathInfinite);
ZorPlatformAPI std::vector<ZorBodyPlace> ZorFindFeetOnCell(ZorCell* iCell, const ZorMathPoint& iPoint,
                                                           const ZorMathVector* iDirection);
// The end of the edge that lies there within the resolution, else the edge.
ZorPlatformAPI ZorCell* ZorFindCellOnEdge(ZorEdge* iEdge, const ZorMathPoint& iPoint);
