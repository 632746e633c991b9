#pragma once

#include "round/ZorDynSolidChamferQel.h"

// Cuts the edges of a body off: append ribbons, set what the engine offers, run.
class ZorPlatformAPI ZorDynChamfer : public ZorTopOperator {
 public:
  // Takes the caller's reference to the engine over.
  ZorDynChamfer(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorDynSolidChamferQel* iEngine);
  ~ZorDynChamfer() override;

  void Append(ZorDynChamferRibbon* iRibbon);
};
