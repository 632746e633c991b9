#pragma once

#include "ZorBasicBodyQel.h"

// The points of a wire where it runs parallel to a tangent, as one body of vertices. Points that coincide stand once.
class ZorBasicBodyPointTangent : public ZorBasicBodyQel {
 public:
  using ZorBasicBodyQel::CreateBasicBody;
  using ZorBasicBodyQel::ZorBasicBodyQel;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) override;
};

// A point of a wire with the edge on which it was found.
struct ZorPointOfWire {
  ZorMathPoint Point;
  ZorEdge* Edge;
};
// One vertex domain for each point, reported in the journal as created from its edge. Null without points.
ZorBody* ZorCreateVerticesOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, std::span<const ZorPointOfWire> iPoints);
