/*
 * Describes the strips of a draft that hang along a line, from the choice of the skeleton elements
 * to the body cut at the ground. The creator picks the elements, makes zones for them and assigns
 * their constructors. A constructor then works on the one zone it has been given. That zone is the
 * state they share: it holds the couple, the tool and the ribbons, and answers for angle, mode and
 * direction.
 */
#pragma once

#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseLinearZoneConstructor.h"
#include "AutoBase/ZorAutoBaseLinearZoneCreator.h"

class ZorAutoBaseGeoTrack;
class ZorAutoDraftCutRibbon;
class ZorAutoDraftPartingFittedTrack;
class ZorAutoDraftPolyLineExtractCouple;
class ZorAutoDraftPolyLineSupport;
class ZorAutoDraftRibbon;
class ZorAutoDraftTool;

// A strip that leans, from its line to the ground.
class ZorBrindleTested ZorAutoDraftLinearZone : public ZorAutoBaseLinearZone {
 public:
  using ZorAutoBaseLinearZone::ZorAutoBaseLinearZone;
  const char* GetClassNameW() const override;
  void CreateDefaultConstructor() override;
  void SetExtractCouple(ZorAutoBasePolyLineExtractCouple* iCouple) override;
  // Lets code that holds only a base zone reach the draft members.
  ZorAutoDraftLinearZone* AsDraftLinearZone() override;
  ZorAutoBaseLinearZoneInit* CreateInit(int iEnd) override;

  ZorAutoDraftPolyLineExtractCouple* GetDraftCouple() const { return _DraftCouple; }  // the base owns it
  ZorAutoDraftTool* GetTool() const { return _Tool; }
  // Only the pointer changes hands: a former cut ribbon isn't released, and null is accepted.
  void SetCutRibbon(ZorAutoDraftCutRibbon* iCutRibbon) { _CutRibbon = iCutRibbon; }  // built by itself, before the zone
  ZorAutoDraftCutRibbon* GetCutRibbon() const { return _CutRibbon; }
  void SetPartingFittedTrack(ZorAutoDraftPartingFittedTrack* iTrack) { _PartingFittedTrack = iTrack; }
  ZorAutoDraftPartingFittedTrack* GetPartingFittedTrack() const { return _PartingFittedTrack; }
  ZorAutoDraftRibbon* GetDraftRibbon() const;
  // Check for 0 before using this as a sign, since a product with it vanishes.
  int GetDraftSide() const;  // 0 without a couple

  // The standard trigonometric functions want radians, so convert first: 5 degrees are about
  // 0.0873.
  double GetDraftAngle() const;                               // degrees
  double GetStoppingAngle() const;                            // the same
  int GetMode() const;                                        // 1 adds matter, -1 removes it
  void GetPullingDirection(ZorMathVector& oDirection) const;  // of the zone's side of a parting

 private:
  // The inherited constructors don't know these four members, so without the initialisers they
  // would start undefined. No destructor here deletes what they point to.
  ZorAutoDraftPolyLineExtractCouple* _DraftCouple = nullptr;
  ZorAutoDraftTool* _Tool = nullptr;
  ZorAutoDraftCutRibbon* _CutRibbon = nullptr;
  ZorAutoDraftPartingFittedTrack* _PartingFittedTrack = nullptr;
};

// Cuts the zone's strip off at the ground.
class ZorBrindleTested ZorAutoDraftLinearZoneConstructor : public ZorAutoBaseLinearZoneConstructor {
 public:
  using ZorAutoBaseLinearZoneConstructor::ZorAutoBaseLinearZoneConstructor;
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  void SetExpectations() override;
  int GetDisplayGroup() override;
  void GetColor(ZorAutoBaseColor& ioColor) override;

  // Takes the draft type, so the zone's draft members can be used without a cast.
  void SetBuildableObject(ZorAutoDraftLinearZone* iZone);

 private:
  // The steps that take it are const and can't assign the constructor's members, so what one step
  // works out for the next travels in here.
  struct Run;
  bool BuildZone(ZorAutoBaseConstructionContext* iContext);
  bool ReduceGround(Run& ioRun) const;
  ZorPersistentBody* CutStrip(Run& ioRun) const;
  bool CreateGeoTracks(const Run& iRun, ZorPersistentBody* ioBody) const;
  void RequestCaps(ZorPersistentShell* iShell) const;

  // Null after the inherited constructors, so the zone has to be set before a build can use it.
  ZorAutoDraftLinearZone* _DraftZone = nullptr;
};

// Takes the bones along which a strip hangs.
class ZorBrindleTested ZorAutoDraftLinearZoneCreator : public ZorAutoBaseLinearZoneCreator {
 public:
  using ZorAutoBaseLinearZoneCreator::ZorAutoBaseLinearZoneCreator;
  bool IsConcerned(ZorAutoBaseSkeletonElement* iElement) override;
  HRESULT CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                      ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects) override;
  // The zone comes in as its base type, so draft members need AsDraftLinearZone or a cast first.
  void AssignConstructor(ZorAutoBaseLinearZone* ioZone) override;
};
