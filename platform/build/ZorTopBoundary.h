#pragma once

#include "topology/ZorTopOperator.h"

// The border of a skin or solid as wires of its own edges, one domain for each loop, with the faces on their left. Where loops
// touch at a vertex each goes on round its own faces. No result when nothing is open.
class ZorPlatformAPI ZorTopBoundary : public ZorTopOperator {
 public:
  ZorTopBoundary(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody)
      : ZorTopOperator(iFactory, iTopData), _Body(iBody) {}
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Body;
};
// Borders of a single domain, or that begin at a cell, are not implemented.
ZorPlatformAPI ZorTopBoundary* ZorCreateTopBoundary(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                    ZorDomain* iDomain = nullptr, ZorCell* iCell = nullptr, int = 0);

ZorPlatformAPI ZorBody* ZorGetBoundingWires(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody);
ZorPlatformAPI void ZorGetBoundingWires(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody*& oWires);
// The free edges of a shell, loop after loop.
ZorPlatformAPI ZorListPtr<ZorCell> BoundingOfDomain(const ZorDomain* iShell);
