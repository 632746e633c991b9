#pragma once

#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoFillet/ZorAutoFilletParting.h"

class ZorAutoBaseCutRibbon;
class ZorAutoBaseCuttingElement;
class ZorAutoBaseRecursiveCutEngine;
class ZorAutoFilletBitangentLinearZoneInit;
class ZorAutoFilletBitangentPolyLineExtractCouple;
class ZorAutoFilletRibbon;
class ZorAutoFilletSuperEdge;

// The fillet that a ball of one radius leaves between two supports. Ends are +1 and -1.
class ZorBrindleTested ZorAutoFilletBitangentLinearZone : public ZorAutoBaseLinearZone {
 public:
  explicit ZorAutoFilletBitangentLinearZone(ZorTopOracle* iOracle);
  ~ZorAutoFilletBitangentLinearZone() override;
  const char* GetClassNameW() const override;
  const char* GetTypeName() override;
  void GetTrackCells(ZorListPtrZorPersistentCell& oCells) override;
  void CreateDefaultConstructor() override;
  void SetTracks(ZorAutoBaseTrack* iSidePlus, ZorAutoBaseTrack* iSideMinus, ZorAutoBaseLinkTrack* iLinkPlus,
                 ZorAutoBaseLinkTrack* iLinkMinus) override;
  ZorPersistentBody* GetSingleRelimitingBody() override;
  ZorAutoFilletBitangentLinearZone* AsBitangentLinearZone() override;
  ZorAutoBaseLinearZoneInit* CreateInit(int iEnd) override;
  bool IsConstructible() override;
  double GetSetbackFactor(int iSide) override;
  bool IsRelimitedByInputBody() override;

  void SetBitangentCouple(ZorAutoFilletBitangentPolyLineExtractCouple* iCouple);  // which is then the zone's
  ZorAutoFilletBitangentPolyLineExtractCouple* GetBitangentCouple() const;
  ZorAutoFilletBitangentLinearZoneInit* GetBitangentInit(int iEnd) const;

  // The engine cuts the cut ribbon again, which owns the fillet's ribbon. The zone owns none of them.
  void SetRecursiveCutEngine(ZorAutoBaseRecursiveCutEngine* iEngine) { _RecursiveCutEngine = iEngine; }
  ZorAutoBaseRecursiveCutEngine* GetRecursiveCutEngine() const;
  ZorAutoBaseCutRibbon* GetCutRibbon() const;
  ZorAutoFilletRibbon* GetFilletRibbon() const;
  void SetRecursiveSideElement(int iSide, ZorAutoBaseCuttingElement* iElement);  // in the place of the cut ribbon's

  void SetRelimitedByInputBody(bool iIs) { _RelimitedByInputBody = iIs; }
  void SetGivesNoTrackCells(bool iIs) { _GivesNoTrackCells = iIs; }
  bool GivesNoTrackCells() const { return _GivesNoTrackCells; }

  // Where the zone ends on a parting. An opposite skin replaces the one before.
  void AddParting(ZorAutoFilletParting* iParting, int iTag, int iEnd, ZorPersistentBody* iOppositeSkin);
  const ZorListPtrZorAutoFilletParting& GetPartings(ZorRawCollint* oEnds = nullptr) const;
  const ZorRawCollint& GetPartingTags() const { return _PartingTags; }

  ZorAutoFilletSuperEdge* GetSuperEdge();  // made when it is asked for first
  void ComputeSuperEdge() { GetSuperEdge(); }
  bool IsPointedEnd(int iEnd) const;  // the edge fades out there
  int GetSingleLimitedEnd() const;    // the only end with a cutting body, 0 when both or none have one

  // What the ribbon leaves for a fillet that turns back at that end. Edge bodies are removed with the zone.
  void SetTurningBackEnd(int iEnd, bool iIs);
  bool IsTurningBackEnd(int iEnd) const;
  void SetFirstTrackEdges(int iEnd, ZorPersistentBody* iEdges);
  ZorPersistentBody* GetFirstTrackEdges(int iEnd) const;
  void SetFirstTrackFace(int iEnd, ZorPersistentFace* iFace);
  ZorPersistentFace* GetFirstTrackFace(int iEnd) const;
  void SetSecondTrackEdges(int iEnd, ZorPersistentBody* iEdges);
  ZorPersistentBody* GetSecondTrackEdges(int iEnd) const;
  void SetSecondTrackFace(int iEnd, ZorPersistentFace* iFace);
  ZorPersistentFace* GetSecondTrackFace(int iEnd) const;

 private:
  struct End {
    bool IsTurningBack = false, IsPointed = false;
    ZorPersistentBody *FirstTrackEdges = nullptr, *SecondTrackEdges = nullptr;
    ZorPersistentFace *FirstTrackFace = nullptr, *SecondTrackFace = nullptr;
  };
  End* FindEnd(int iEnd);  // null reported for anything but +1 and -1
  const End* FindEnd(int iEnd) const;
  void ComputePointedEnds(ZorAutoBaseThreadContext* iContext);
  bool IsSmoothAtVertex(const ZorBody* iBody, const ZorVertex* iVertex, const ZorEdge* iEdge, const ZorFace* iFirst,
                        const ZorFace* iSecond) const;

  ZorAutoFilletBitangentPolyLineExtractCouple* _BitangentCouple = nullptr;  // the base owns it
  bool _GivesNoTrackCells = false, _RelimitedByInputBody = false;
  std::unique_ptr<ZorAutoFilletSuperEdge> _SuperEdge;
  End _Ends[2];  // of +1, then of -1
  ZorListPtrZorAutoFilletParting _Partings;
  ZorRawCollint _PartingTags, _PartingEnds;
  ZorPersistentBody* _OppositeSkin = nullptr;
  ZorAutoBaseRecursiveCutEngine* _RecursiveCutEngine = nullptr;
};
