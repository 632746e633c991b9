#pragma once

#include "ZorBasicBodyLinear.h"

// A spline of cubic pieces through at least three vertices. At each one it runs along the circle through the vertex and its
// neighbours.
class ZorBasicBodySplineWilsonFohler : public ZorBasicBodyLinear {
 public:
  using ZorBasicBodyLinear::ZorBasicBodyLinear;
  using ZorBasicBodyQel::CreateBasicBody;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) override;
};
