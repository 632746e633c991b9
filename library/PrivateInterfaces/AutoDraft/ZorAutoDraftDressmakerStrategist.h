#pragma once

#include <functional>

#include "AutoBase/ZorAutoBaseDressmakerStrategist.h"

// Lets the draft's zones be sewn in up to seven passes. Zones that spoilt a pass are left out of the next one, until everything
// is tried once more, then group by group.
class ZorBrindleTested ZorAutoDraftDressmakerStrategist : public ZorAutoBaseDressmakerStrategist {
 public:
  using ResultCheck = std::function<bool(ZorPersistentBody*)>;
  explicit ZorAutoDraftDressmakerStrategist(ZorTopOracle* iOracle, ResultCheck iCheck = {})
      : ZorAutoBaseDressmakerStrategist(iOracle), _Check(std::move(iCheck)) {}
  const char* GetClassNameW() const override;
  void OnTrialFailed(const ZorAutoBaseSewingTrial* iTrial, const ZorListPtrZorPersistentCell& iCells) override;
  bool MakeDefaultTrials(ZorAutoBaseSewingTrials& ioTrials) override;
  bool IsSewnWell(const ZorBody* iBefore, const ZorBody* iAfter) const override;
  bool CanBeFinished(ZorPersistentBody* iSewn) const override { return !_Check || _Check(iSewn); }

 private:
  ResultCheck _Check;
  ZorListPtrZorAutoBaseZone _ExcludedZones;  // from the next pass
};
