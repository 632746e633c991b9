#pragma once

#include "ZorDistanceBodyBodyDriverBase.h"

// The minimum distance as the platform's own operator measures it: to the border also from inside a solid, whatever the upper
// bound.
class ZorDistanceMinBodyBodyR16Driver final : public ZorDistanceBodyBodyDriverBase {
 public:
  using ZorDistanceBodyBodyDriverBase::ZorDistanceBodyBodyDriverBase;
  ZorDistanceBodyBodyResult Run() override;
};
