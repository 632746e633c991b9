#pragma once

#include <functional>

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
  bool CanBeFinished(ZorPersistentBody* iSewn) const override { return !_ResultCheck || _ResultCheck(iSewn); }
  void SetResultCheck(std::function<bool(ZorPersistentBody*)> iCheck) { _ResultCheck = std::move(iCheck); }
  // Sewn the wrong way round, a strip may keep what it should take away. Fillets leave a body about as large as it was.
  static bool IsWhole(const ZorBody* iBefore, const ZorBody* iAfter);
  void SetUntouchedFaces(const ZorListPtrZorPersistentFace& iFaces) { _UntouchedFaces = iFaces; }  // not even trimmed

 private:
  ZorListPtrZorPersistentFace _UntouchedFaces;
  ZorListPtrZorAutoBaseZone _FailedZones;  // of the present pass
  std::function<bool(ZorPersistentBody*)> _ResultCheck;
};
