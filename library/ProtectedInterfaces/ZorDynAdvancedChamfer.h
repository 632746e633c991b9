#pragma once

#include "ZorBrindleExport.h"
#include "round/ZorDynChamfer.h"

// A chamfer with the library's healing. Options go to its engine at once.
class ZorBrindleAPI ZorDynAdvancedChamfer : public ZorDynChamfer {
 public:
  // Takes the caller's reference to the engine over.
  ZorDynAdvancedChamfer(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorDynSolidChamferQel* iEngine);
  ~ZorDynAdvancedChamfer() override;

  // 1 installs a healing of our own, 0 removes it, anything else raises. The value has no meaning here.
  void SetContinuityLevel(int iLevel, double iValue);
  void SetFilletLongPropagation();
  void SetCollisionCheckMode(bool iIsChecked);
};

ZorBrindleAPI ZorDynAdvancedChamfer* ZorCreateDynAdvancedChamfer(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody);
// With the continuity level 1 when the flag is set, else 0.
extern "C" ZorBrindleAPI ZorDynAdvancedChamfer* CreateAdvancedChamfer(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                      ZorBody* iBody, short iIsSmooth);
