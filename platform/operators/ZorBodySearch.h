#pragma once

#include "operators/ZorFaceSearch.h"
#include "topology/ZorBody.h"

// A point of a body's boundary. The cell is the lowest one that carries it: a face, an edge or a vertex.
struct ZorBodyPlace {
  double Distance = ZorMathInfinite;
  ZorMathPoint Point;
  ZorCell* Cell = nullptr;
  ZorCrvParam CurveParam;    // on an edge or vertex of one: on that edge's curve
  ZorSurParam SurfaceParam;  // on a face
};

// The nearest point on the faces, edges and vertices of the body, also from inside a solid; none beyond the bound. Of several
// equally near places, the one of the first cell.
ZorBodyPlace ZorFindNearestOnBody(const ZorBody* iBody, const ZorMathPoint& iPoint, double iBound = ZorMathInfinite);
ZorBodyPlace ZorFindNearestOnCell(ZorCell* iCell, const ZorMathPoint& iPoint, double iBound = ZorMathInfinite);
