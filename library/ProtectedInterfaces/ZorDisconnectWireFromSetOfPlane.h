#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

// Cuts a wire that lies on a shell wherever one of some planes crosses it. The result is the same wire with more edges, or itself
// when no plane meets it.
class ZorBrindleAPI ZorDisconnectWireFromSetOfPlane : public ZorTopOperator {
 public:
  ZorDisconnectWireFromSetOfPlane(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}
};

// The planes are bodies. The boundary is recorded alone. Null unless wire, shell and boundary
// have one domain each.
ZorBrindleAPI ZorDisconnectWireFromSetOfPlane* ZorCreateDisconnectWireFromSetOfPlane(ZorGeoFactory* iFactory,
                                                                                     ZorTopData* iTopData, ZorBody* iWire,
                                                                                     ZorBody* iShell, ZorBody* iBoundary,
                                                                                     const ZorListPtr<ZorIQelObject>* iPlanes);
extern "C" ZorBrindleAPI ZorDisconnectWireFromSetOfPlane* ZorLoadDisconnectWireFromSetOfPlane(ZorQelStream& ioStream);
