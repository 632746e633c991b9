#pragma once

#include "AutoBase/ZorAutoBaseDressmakerStrategist.h"

class ZorAutoBaseGeoTrack;

// Sews built zones into a body, where they take the place of the faces that they were built for. They are tried in the groups
// that the strategist proposes; a group that can't be sewn leaves the body as it was.
class ZorBrindleTested ZorAutoBaseDressmaker : public ZorOracleObject {
 public:
  ZorAutoBaseDressmaker(ZorTopOracle* iOracle, ZorPersistentBody* iConstructionBody, ZorPersistentBody* iBodyToSewInto,
                        const ZorListPtrZorAutoBaseZone& iZones);
  ~ZorAutoBaseDressmaker() override;
  void SetStrategist(std::unique_ptr<ZorAutoBaseDressmakerStrategist> iStrategist) { _Strategist = std::move(iStrategist); }
  void SetSewByConnectedGroups(bool iIs) { _SewByConnectedGroups = iIs; }
  void SetPersistentCellsJournal(ZorPersistentCellsJournal* iJournal) { _Journal = iJournal; }
  void SetFacesToKeep(const ZorListPtrZorPersistentFace& iFaces) { _FacesToKeep = iFaces; }  // they may be trimmed, but not go
  // One more group of which something must stay, unless the trial lies on it.
  void AddSupportFaces(const ZorListPtrZorPersistentFace& iFaces) { _SupportFaces.push_back(iFaces); }
  void SetClosedInput(bool iIs) { _ClosedInput = iIs; }  // without free borders: caps may be planar
  // Only groups of zones that need none are sewn, with or without those that end at the border of a skin.
  void SetWithoutCaps(bool iIs, bool iMayEndAtBorders) {
    _WithoutCaps = iIs;
    _MayEndAtBorders = iMayEndAtBorders;
  }
  void SetWholeBodyMode(bool iIs) { _WholeBodyMode = iIs; }  // any face may be replaced, but for those to keep

  void Sew();
  ZorPersistentBody* GetResultBody() const;  // null when nothing was sewn

 private:
  struct Pattern;
  struct Sewing;
  void SewAllPasses();
  void SewIsolatedTrials(ZorAutoBaseSewingTrials& ioTrials, const ZorAutoBaseSewingTrials& iFailed);
  void SewTogether(const std::vector<const ZorAutoBaseSewingTrial*>& iTrials);
  void TellProgress(const ZorListPtrZorAutoBaseZone& iNext) const;
  void NoteSewn(const ZorListPtrZorAutoBaseZone& iZones);
  bool SewTrial(ZorAutoBaseSewingTrial& ioTrial, const ZorAutoBaseSewingTrials& iFailed, ZorListPtrZorPersistentCell& oBlamed);
  bool PreparePattern(const ZorListPtrZorAutoBaseZone& iZones, Pattern& oPattern) const;
  bool SewPattern(const Pattern& iPattern, ZorListPtrZorPersistentCell& oBlamed);
  std::vector<ZorTemporary<ZorBody>> ExtractBodies(const Pattern& iPattern) const;
  ZorListPtrZorPersistentCell FindCells(const ZorBody* iBody) const;
  ZorPersistentBody* TrimSew(ZorBody* iBody, const Pattern& iPattern, Sewing& ioSewing, ZorListPtrZorPersistentCell& oBlamed);
  ZorBody* RunTrimSew(ZorBody* iBody, const Pattern& iPattern, const Sewing& iSewing, ZorQelJournalList* ioJournal,
                      ZorListPtrZorPersistentCell& oBlamed) const;
  ZorListPtrZorFace FindReplacedFaces(const Pattern& iPattern, const ZorPersistentBody* iTarget) const;
  bool CheckSupportFaces(const ZorPersistentBody* iBody, const Pattern& iPattern, Sewing& ioSewing) const;
  void ReplaceResult(ZorPersistentBody* iBody);

  ZorListPtrZorAutoBaseZone _Zones;
  ZorPersistentBody* _ResultBody;
  ZorPersistentBody* _BodyToSewInto;
  ZorPersistentBody* _ConstructionBody;
  std::unique_ptr<ZorAutoBaseDressmakerStrategist> _Strategist;
  bool _SewByConnectedGroups = false;
  ZorListPtrZorPersistentCell _SewnCells;
  ZorListPtrZorPersistentFace _FacesToKeep;
  ZorPersistentCellsJournal* _Journal = nullptr;
  int _Sewings = 0, _SuccessfulSewings = 0, _SewnZones = 0;
  bool _ClosedInput = false, _WithoutCaps = false, _MayEndAtBorders = false, _WholeBodyMode = false;
  std::vector<ZorListPtrZorPersistentFace> _SupportFaces;
};
