#pragma once

#include "AutoBase/ZorAutoBaseRibbon.h"

class ZorAutoFilletBitangentLinearZone;

// The surface that the ball of a fillet leaves, as long as the zone's ends let it be.
class ZorBrindleTested ZorAutoFilletRibbon : public ZorAutoBaseRibbon {
 public:
  ZorAutoFilletRibbon(ZorTopOracle* iOracle, ZorAutoFilletBitangentLinearZone* iZone)
      : ZorAutoBaseRibbon(iOracle), _Zone(iZone) {}
  const char* GetClassNameW() const override;
  ZorAutoFilletRibbon* AsFilletRibbon() override;
  ZorAutoBaseLinearZone* GetLinearZone() override;
  bool Compute(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;

  double GetRadius() const;

 private:
  class Run;
  ZorAutoFilletBitangentLinearZone* _Zone;
};
