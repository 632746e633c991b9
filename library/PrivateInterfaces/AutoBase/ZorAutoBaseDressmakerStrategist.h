#pragma once

#include "AutoBase/ZorAutoBaseSewingTrial.h"

// Says which zones the dressmaker tries to sew together, pass after pass. Operations derive their own, which learn from trials
// that failed. The virtual operations keep this order.
class ZorBrindleTested ZorAutoBaseDressmakerStrategist : public ZorOracleObject {
 public:
  explicit ZorAutoBaseDressmakerStrategist(ZorTopOracle* iOracle) : ZorOracleObject(iOracle) {}
  const char* GetClassNameW() const override;
  virtual void OnTrialFailed(const ZorAutoBaseSewingTrial* iTrial,
                             const ZorListPtrZorPersistentCell& iCells);  // with those to blame
  virtual bool MakeDefaultTrials(ZorAutoBaseSewingTrials& ioTrials);      // false: that was all
  // False when the sewing has kept the wrong parts. The trial has failed then.
  virtual bool IsSewnWell(const ZorBody* iBefore, const ZorBody* iAfter) const;
  virtual bool CanBeFinished(ZorPersistentBody* iSewn) const;  // the same, asked once for a trial

  void SetZones(const ZorListPtrZorAutoBaseZone& iZones) { _Zones = iZones; }
  const ZorListPtrZorAutoBaseZone& GetZones() const { return _Zones; }
  void SetSewByConnectedGroups(bool iIs) { _SewByConnectedGroups = iIs; }     // one pass of those alone
  bool GetNextTrials(ZorAutoBaseSewingTrials& oTrials);                       // of the next pass; false after the last one
  int GetNumberOfTrials() const { return _Passes; }                           // passes, with the present one
  ZorAutoBaseZone* FindZoneContaining(const ZorPersistentCell* iCell) const;  // the last one; null without

 protected:
  // Up to seven passes. Zones that spoilt a pass are left out of the next one, until everything is tried once more, then group by
  // group. The list is empty afterwards.
  bool MakeLearningTrials(ZorAutoBaseSewingTrials& ioTrials, ZorListPtrZorAutoBaseZone& ioSpoilers) const;

 private:
  ZorListPtrZorAutoBaseZone _Zones;
  int _Passes = 0;
  bool _SewByConnectedGroups = false;
};
