#pragma once

#include "ZorDistanceMinBodyBodyDriver.h"
#include "topology/ZorTopData.h"

// The minimum distance as the platform's own operator measures it: to the border also from inside a solid, whatever the upper
// bound. Made for one run.
class ZorDistanceMinBodyBodyR16Driver {
 public:
  ZorDistanceMinBodyBodyR16Driver(const ZorTopData& iTopData, ZorBody* iFirst, ZorBody* iSecond)
      : _TopData(iTopData), _First(iFirst), _Second(iSecond) {}
  ZorDistanceBodyBodyResult Run();

 private:
  ZorTopData _TopData;
  ZorBody *_First, *_Second;
};
