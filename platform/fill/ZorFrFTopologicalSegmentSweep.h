#pragma once

#include <array>

#include "geometry/ZorLaw.h"
#include "topology/ZorBody.h"
#include "topology/ZorTopOperator.h"

// A strip of straight segments, one from each point of a wire on a skin. In the journal the strip's border along the wire comes
// from the wire's edges with the info -2; what else comes from them has none.
class ZorPlatformAPI ZorFrFTopologicalSegmentSweep : public ZorTopOperator {
 public:
  ZorFrFTopologicalSegmentSweep(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire);
  int RunOperator() override;

  void SetReference(ZorBody* iSkin) { _Reference = iSkin; }
  // Degrees from the skin's normal: at -90 the strip continues the skin beyond its border, at 90 it turns back over it. Where the
  // skin lies on both sides of the wire, -90 leads to the right. 0 at first. Laws run from 0 to 1 along the wire.
  void SetAngleLaw(ZorLaw* iLaw) { _Angle = iLaw; }
  // With a second length the strip reaches to the other side of the wire too, and has no edge there.
  void SetLengthLaws(ZorLaw* iLaw, ZorLaw* iOpposite = nullptr);

 private:
  ZorHandle<ZorBody> _Wire, _Reference;
  ZorHandle<ZorLaw> _Angle;
  std::array<ZorHandle<ZorLaw>, 2> _Lengths;
};
// One body with a wire is wanted. Null when it or the factory is missing.
ZorPlatformAPI ZorFrFTopologicalSegmentSweep* ZorCreateFrFTopologicalSegmentSweep(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                                  const ZorListPtr<ZorGeometry>& iWires);
