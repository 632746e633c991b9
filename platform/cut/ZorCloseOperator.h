#pragma once

#include "topology/ZorTopOperator.h"

// Solids from skins: each shell becomes the border of one, its openings closed by planar faces. The faces of the skin are the
// same objects. What is open and not planar raises "TopOpInNotPlanar_ERR_5001".
class ZorPlatformAPI ZorCloseOperator : public ZorTopOperator {
 public:
  ZorCloseOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin)
      : ZorTopOperator(iFactory, iTopData), _Skin(iSkin) {}
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Skin;
};
ZorPlatformAPI ZorCloseOperator* ZorCreateCloseOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin);
