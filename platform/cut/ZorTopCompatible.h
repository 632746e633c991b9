#pragma once

#include "topology/ZorTopOperator.h"

// The borders of a second body drawn on a skin: the whole skin, with faces cut where the other one's edges run. The journal says
// of a face that lies on one of the other body that the two are merged. There is always one result.
class ZorPlatformAPI ZorTopCompatible : public ZorTopMultiResult {
 public:
  ZorTopCompatible(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, ZorBody* iOther)
      : ZorTopMultiResult(iFactory, iTopData), _Skin(iSkin), _Other(iOther) {}
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Skin, _Other;
};
ZorPlatformAPI ZorTopCompatible* ZorCreateCompatibleForQel(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin,
                                                           ZorBody* iOther);
