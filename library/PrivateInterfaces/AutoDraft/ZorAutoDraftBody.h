#pragma once

#include "AutoBase/ZorAutoBaseOperation.h"

class ZorAutoDraftTool;
class ZorSkinJudge;
struct ZorMouldDraft;

// One run of the automatic draft: what it does its own way, and the steps that finish the result.
class ZorBrindleTested ZorAutoDraftBody : public ZorAutoBaseOperation {
 public:
  explicit ZorAutoDraftBody(ZorTopOracle* iOracle);
  ~ZorAutoDraftBody() override;
  void SetTool(ZorAutoDraftTool* iTool);  // before Init

  void InitAtomicOperation(ZorAutoBaseAtomicOperation* iShell) override;
  ZorPersistentBody* GetBodyToSewInto() override;
  bool IsSupportKeptOutOfSewing(ZorAutoBasePolyLineSupport* iSupport) override;
  void ReportNothingToDo(bool iIsTreated, int iMostPolyLines) override;
  void OnZonesCreated(const ZorListPtrZorAutoBaseZone& iZones) override;
  bool CanTreatRest() const override;  // a solid
  // Walls that no zone has drafted, each feature for itself.
  void TreatRest(ZorPersistentCellsJournal* ioJournal) override;

  void ComputeDraftFrame();  // for the tool
  // Faces that are too steep to leave the mould, and don't look away from it. Those that the caller keeps don't count.
  bool HasWalls() const;
  bool MustDraftAtOnce() const;  // as there is no skin for lines and zones
  // Who builds the drafts. Walls whose rims are straight or level lean in their places, all at one go. Zones hang strips from
  // lines: from curved rims, and on solids without upright walls, whose faces turn. In older versions they do so everywhere.
  bool HangsFromLines() const;
  // All walls, without a look for lines and zones. False when nothing comes of it; that is tried but once.
  bool DraftAtOnce(ZorPersistentCellsJournal* ioJournal);
  // Those at the corners of drafts with small angles can't be removed later. The walls may lean without them, too.
  void AvoidSlimCones(ZorPersistentCellsJournal* ioJournal);
  void ReportUndraftedFaces(ZorAutoBaseThreadContext* iContext) const;
  bool CanBeFinished(ZorPersistentBody* iSewn) const;  // whether that closes to a sound solid with more matter, or less
  HRESULT CloseResult();                               // makes a solid of a drafted skin, or attaches an error
  void RemoveConicalFaces();
  // Joins what the solid has got, unless that spoils the draft.
  void SimplifyDraft(const ZorPersistentCellsJournal& iJournal, const ZorListPtrZorCell& iOthers);
  bool SettleResult();  // on the input's own cells where they fit; false when it isn't sound, as the judge of skins says
  void ReportRemainingConicalFaces(ZorAutoBaseThreadContext* iContext) const;
  void ReportFilledSpace() const;  // that the judge has seen
  // That there is no result: as no draft could be made, or as the drafted skins didn't close.
  void ReportNoDraft(const ZorPersistentCellsJournal* iJournal) const;

 private:
  bool IsNewest() const;
  template <class IsAsked>
  bool HasUprightWall(const IsAsked& iIsAsked) const;
  bool HangsFromCurve(const ZorFace* iWall) const;
  bool HasTrimmingSkin() const;
  bool HasSlimCones() const;
  ZorPersistentBody* DraftWalls(ZorPersistentBody* iStart, ZorPersistentCellsJournal* ioJournal) const;
  // Null when nothing of the solid can be brought back.
  ZorTemporary<ZorBody> BringBackCells(ZorTopData& ioTopData, ZorBody* iDrafted, ZorBody* iSolid) const;
  ZorPersistentBody* TakeDraft(ZorTemporary<ZorBody> iDrafted, ZorPersistentBody* iStart, ZorQelJournalList* ioDone,
                               ZorPersistentCellsJournal* ioJournal) const;
  const ZorSkinJudge& GetJudge() const;
  bool IsSound(const ZorBody& iResult);
  ZorMouldDraft GetMouldDraft(const ZorListPtrZorFace& iKept) const;
  ZorPersistentBody* Close(ZorPersistentBody* iDrafted) const;  // null when there is no way
  ZorPersistentBody* JoinWithSkinBelow(ZorPersistentBody* iDrafted, ZorPersistentBody* iBelow) const;
  ZorPersistentBody* CloseBody(ZorPersistentBody* iBody) const;
  ZorPersistentBody* Follow(ZorTemporary<ZorBody> iBody, const ZorListPtrZorPersistentBody& iFrom,
                            const ZorQelJournalList* iJournal) const;

  ZorAutoDraftTool* _Tool = nullptr;
  bool _HasDraftedInput = false;      // or tried to
  mutable bool _HasOpenSkin = false;  // drafted, but of no use
  ZorListPtr<ZorFace> _CoveredFaces;
  mutable std::unique_ptr<ZorSkinJudge> _Judge;  // of what becomes of the input
};
