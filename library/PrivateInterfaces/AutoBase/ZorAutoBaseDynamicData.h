#pragma once

#include "Registration/ZorBrindleTested.h"

class ZorAutoBaseCouplingDynamicData;

// What a phase of the recognition keeps at a poly-point.
class ZorBrindleTested ZorAutoBaseDynamicData {
 public:
  virtual ~ZorAutoBaseDynamicData();
  virtual ZorAutoBaseCouplingDynamicData* AsCouplingDynamicData();
};
