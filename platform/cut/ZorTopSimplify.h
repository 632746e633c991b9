#pragma once

#include "topology/ZorTopOperator.h"

// Faces that lie on one surface and touch become one, and edges that go on as one curve. The result is the input itself when
// there is nothing to join.
class ZorPlatformAPI ZorTopSimplify : public ZorTopOperator {
 public:
  ZorTopSimplify(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody)
      : ZorTopOperator(iFactory, iTopData), _Body(iBody) {}
  // Only these cells, and what lies between them, may be joined to others. All when there are none.
  void SetCells(const ZorListPtr<ZorCell>& iCells) { _Cells = iCells; }
  int RunOperator() override;

 private:
  ZorBody* Join(bool iOnlyPlanes);
  ZorHandle<ZorBody> _Body;
  ZorListPtr<ZorCell> _Cells;
};
ZorPlatformAPI ZorTopSimplify* ZorCreateTopSimplify(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody);
// Runs at once. The modes make no difference.
ZorPlatformAPI ZorBody* ParallSimplif(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorRawCollint& iModes, ZorBody* iBody);
