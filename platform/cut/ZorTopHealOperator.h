#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopOperator.h"

// Would move the joints of a shell together. Here an edge keeps the gap between the curves of its faces as its tolerance, so
// there is nothing to heal: the result is the body itself.
class ZorPlatformAPI ZorTopHealOperator : public ZorTopOperator {
 public:
  ZorTopHealOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody)
      : ZorTopOperator(iFactory, iTopData), _Body(iBody) {}
  int RunOperator() override {
    SetResult(_Body);
    return 0;
  }

 private:
  ZorHandle<ZorBody> _Body;
};
inline ZorTopHealOperator* ZorCreateTopHealOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorShell*) {
  return iFactory && iBody ? new ZorTopHealOperator(iFactory, iTopData, iBody) : nullptr;
}
