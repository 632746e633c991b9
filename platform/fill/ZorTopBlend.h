#pragma once

#include <array>

#include "geometry/ZorLaw.h"
#include "topology/ZorBody.h"
#include "topology/ZorTopOperator.h"

// A skin from one wire to another that leaves and reaches their supports smoothly. The wires are both open or both closed; their
// senses and, when closed, their first vertices don't matter. Its normals agree with those of the first support. In the journal
// each border edge comes from the edge that it follows, and each end from the vertices of the wires there.
class ZorPlatformAPI ZorTopBlend : public ZorTopOperator {
 public:
  ZorTopBlend(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirstWire, ZorBody* iSecondWire, ZorBody* iFirstSupport,
              ZorBody* iSecondSupport);
  int RunOperator() override;

  // How long the skin keeps to the support, in parts of its width: over 0 to 1 along the first wire, 1 at first. With curve 0 for
  // both.
  void SetTension(int iCurve, ZorLaw* iLaw);

 private:
  struct Side {
    ZorHandle<ZorBody> Wire, Support;
    ZorHandle<ZorLaw> Tension;
  };
  std::array<Side, 2> _Sides;
};
// Null when something is missing.
ZorPlatformAPI ZorTopBlend* ZorCreateTopBlend(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirstWire,
                                              ZorBody* iSecondWire, ZorBody* iFirstSupport, ZorBody* iSecondSupport);
