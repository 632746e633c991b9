#pragma once

#include "geometry/ZorSurface.h"

class ZorCell;
class ZorEdge;
class ZorFace;
class ZorGeoFactory;
class ZorPoint;

struct ZorPlaceOnEdge {
  ZorEdge* Edge = nullptr;
  ZorCrvParam Param;  // on its edge curve
};

struct ZorPlaceOnFace {
  ZorFace* Face = nullptr;
  ZorSurParam Param;
};

// On a cell of any dimension.
struct ZorPlatformAPI ZorPlaceOnCell {
  ZorMathPoint Point;
  ZorCell* Cell = nullptr;
  ZorCrvParam CurveParam;    // on an edge or vertex of one: on that edge's curve
  ZorSurParam SurfaceParam;  // on a face

  // The caller's; on the edge curve or surface of the cell.
  ZorPoint* CreatePoint(ZorGeoFactory* iFactory) const;
};
