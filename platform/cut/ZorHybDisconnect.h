#pragma once

#include "topology/ZorTopOperator.h"

// Cuts a wire at vertices and keeps all of it: each of its wires stays one, in the same sense, with more edges. Vertices that
// don't lie on it within the resolution are passed over; a null result when none does.
class ZorPlatformAPI ZorHybDisconnect : public ZorTopOperator {
 public:
  ZorHybDisconnect(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire, ZorBody* iVertices)
      : ZorTopOperator(iFactory, iTopData), _Wire(iWire), _Vertices(iVertices) {}
  int RunOperator() override;
  // The vertex of the result where that cutting vertex lies: itself, unless the wire had one there already.
  ZorCell* GetCorrespondingCell(const ZorCell* iCutter) const;

 private:
  ZorHandle<ZorBody> _Wire;
  ZorHandle<ZorBody> _Vertices;
  std::vector<std::pair<const ZorCell*, ZorCell*>> _Images;
};
ZorPlatformAPI ZorHybDisconnect* ZorCreateTopDisconnectWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire,
                                                            ZorBody* iVertices);
