#pragma once

#include "ZorTopVLXAutoFillet.h"

class ZorPersistentBody;

// One pass of the automatic fillet over a body.
class ZorBrindleAPI ZorTopSingleAutoFillet : public ZorTopVLXAutoFillet {
 public:
  using ZorTopVLXAutoFillet::ZorTopVLXAutoFillet;
  ~ZorTopSingleAutoFillet() override;
  void SetFullSuccessOnly(bool iIs);  // no result at all when an edge stays sharp
  void SetMute(int iLevel);  // 0 all warnings; 1 no warning about fillets of the same radius and snapping; 2 nor about edges
  ZorPersistentBody* GetResultPersistentBody();  // of runs on a persistent body
};
