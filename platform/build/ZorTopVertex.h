#pragma once

#include "topology/ZorTopOperator.h"

// A body of one vertex that carries this very point object, which may be removed afterwards.
class ZorPlatformAPI ZorTopVertex : public ZorTopOperator {
 public:
  ZorTopVertex(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorPoint* iPoint);
  int RunOperator() override;

 private:
  ZorHandle<ZorPoint> _Point;
};
ZorPlatformAPI ZorTopVertex* ZorCreateTopVertex(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorPoint* iPoint);
ZorPlatformAPI ZorBody* ZorCreateVertex(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorPoint* iPoint);
