#pragma once

#include <memory>
#include <vector>

#include "AutoBase/ZorAutoBaseZone.h"

// Zones to be sewn together.
class ZorBrindleTested ZorAutoBaseSewingTrial : public ZorOracleObject {
 public:
  explicit ZorAutoBaseSewingTrial(ZorTopOracle* iOracle) : ZorOracleObject(iOracle) {}
  const char* GetClassNameW() const override;
  void SetZones(const ZorListPtrZorAutoBaseZone& iZones);  // each counts once
  const ZorListPtrZorAutoBaseZone& GetZones() const { return _Zones; }
  void SetNumberOfCapShells(int iCount) { _CapShells = iCount; }  // that closed it where no zone goes on
  bool IsSameAs(const ZorAutoBaseSewingTrial* iOther) const;      // the same zones, closed with as many caps
  void GetBorderZones(ZorListPtrZorAutoBaseZone& oZones) const;   // with a link track that leads to no other zone of the trial

 private:
  ZorListPtrZorAutoBaseZone _Zones;
  int _CapShells = 0;
};
using ZorAutoBaseSewingTrials = std::vector<std::unique_ptr<ZorAutoBaseSewingTrial>>;

// Groups the zones that are to be sewn. It uses their marks.
class ZorBrindleTested ZorAutoBaseSewingTrialsMaker : public ZorOracleObject {
 public:
  ZorAutoBaseSewingTrialsMaker(ZorTopOracle* iOracle, const ZorListPtrZorAutoBaseZone& iZones)
      : ZorOracleObject(iOracle), _Zones(iZones) {}
  void MakeTrials(ZorAutoBaseSewingTrials& ioTrials);

 protected:
  // Zones that link tracks join. A track without a zone behind it, or with a cap, ends the group.
  struct Group {
    ZorListPtrZorAutoBaseZone Zones, Ends;  // Ends have such tracks
    bool IsComplete = true;                 // false next to a zone that can't be sewn
  };
  virtual void CollectTrials(ZorAutoBaseSewingTrials& ioTrials) = 0;
  Group CollectConnectedZones(ZorAutoBaseZone* iStart) const;
  static void SetZonesGrouped(const ZorListPtrZorAutoBaseZone& iZones, bool iAre);
  void AddTrial(const ZorListPtrZorAutoBaseZone& iZones, ZorAutoBaseSewingTrials& ioTrials) const;
  const ZorListPtrZorAutoBaseZone& GetZones() const { return _Zones; }

 private:
  ZorListPtrZorAutoBaseZone _Zones;
};

// One trial for each complete group.
class ZorBrindleTested ZorAutoBaseConnectedSewingTrialsMaker : public ZorAutoBaseSewingTrialsMaker {
 public:
  using ZorAutoBaseSewingTrialsMaker::ZorAutoBaseSewingTrialsMaker;

 protected:
  void CollectTrials(ZorAutoBaseSewingTrials& ioTrials) override;
};

// Complete groups go into one trial when they meet at their ends. A zone that asks for a partner which isn't there is left out.
class ZorBrindleTested ZorAutoBaseCompatibleSewingTrialsMaker : public ZorAutoBaseSewingTrialsMaker {
 public:
  using ZorAutoBaseSewingTrialsMaker::ZorAutoBaseSewingTrialsMaker;
  void SetExcludedZones(const ZorListPtrZorAutoBaseZone& iZones) { _ExcludedZones = iZones; }  // with all of their groups

 protected:
  void CollectTrials(ZorAutoBaseSewingTrials& ioTrials) override;

 private:
  ZorListPtrZorAutoBaseZone CollectMeetingGroups(ZorAutoBaseZone* iStart) const;
  ZorListPtrZorAutoBaseZone _ExcludedZones;
};
