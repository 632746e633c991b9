#pragma once

#include "AutoBase/ZorAutoBaseDressmakerStrategist.h"

// Lets the fillet's zones be sewn in up to seven passes. Zones that spoilt a pass are left out of the next one, until everything
// is tried once more, then group by group.
class ZorBrindleTested ZorAutoFilletDressmakerStrategist : public ZorAutoBaseDressmakerStrategist {
 public:
  using ZorAutoBaseDressmakerStrategist::ZorAutoBaseDressmakerStrategist;
  const char* GetClassNameW() const override;
  void OnTrialFailed(const ZorAutoBaseSewingTrial* iTrial, const ZorListPtrZorPersistentCell& iCells) override;
  bool MakeDefaultTrials(ZorAutoBaseSewingTrials& ioTrials) override;
  bool IsSewnWell(const ZorBody* iBefore, const ZorBody* iAfter) const override;
  // Sewn the wrong way round, a strip may keep what it should take away. Fillets leave a body about as large as it was.
  static bool IsWhole(const ZorBody* iBefore, const ZorBody* iAfter);
  void SetUntouchedFaces(const ZorListPtrZorPersistentFace& iFaces) { _UntouchedFaces = iFaces; }  // not even trimmed

 private:
  ZorListPtrZorPersistentFace _UntouchedFaces;
  ZorListPtrZorAutoBaseZone _FailedZones;  // of the present pass
};
