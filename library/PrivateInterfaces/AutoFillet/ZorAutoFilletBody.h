#pragma once

#include "AutoBase/ZorAutoBaseOperation.h"

class ZorAutoConstantFilletTool;
class ZorQelFilletAssistantGroupSet;

// One run of the automatic fillet: what it does its own way, and how much of the body it has rounded.
class ZorBrindleTested ZorAutoFilletBody : public ZorAutoBaseOperation {
 public:
  explicit ZorAutoFilletBody(ZorTopOracle* iOracle);
  const char* GetClassNameW() const override;
  // What failed leaves holes. Zones that end there are cut back, so that they can be capped; one with a hole at both ends is
  // given up.
  void OnZonesBuilt(const ZorListPtrZorAutoBaseZone& iZones) override;
  void CreateAtomicOperations(ZorListPtrZorAutoBaseAtomicOperation& oShells) override;
  void InitAtomicOperation(ZorAutoBaseAtomicOperation* iShell) override;
  bool IsSupportKeptOutOfSewing(ZorAutoBasePolyLineSupport* iSupport) override;
  void ReportNothingToDo(bool iIsTreated, int iMostPolyLines) override;
  bool CanTreatRest() const override;  // a closed body
  // Rounds the edges that are still sharp by balls that roll along all of them, wherever these find a place.
  void TreatRest(ZorPersistentCellsJournal* iJournal) override;
  // Once more for each group of edges alone: what the zones have made must outlive it. Only while the backup is switched on.
  void CallFilletOnUnfilletedParts(ZorPersistentCellsJournal* iJournal);
  // Balls round the corners that fills only bridge: with the rest, and all that hangs together with them.
  void OnZonesCreated(const ZorListPtrZorAutoBaseZone& iZones) override;

  void SetTool(ZorAutoConstantFilletTool* iTool);  // before Init
  // Faces without a poly-line whose border edges are all alike.
  void ComputePotentiallyMissingSliversAndCracks(ZorListPtrZorFace& oFaces) const;
  // Sharp edges of the result, or of the input body without one, that lie between faces under treatment. Asked for the edges it
  // stays silent and answers false; else it answers whether there are any, warns of them below mute level 2, and writes the
  // score.
  bool ComputeRemainingSharpEdges(int iMuteLevel, ZorListPtrZorEdge* oEdges = nullptr,
                                  ZorRawCollint* oConvexities = nullptr) const;
  std::unique_ptr<ZorQelFilletAssistantGroupSet> CreateFilletAssistantGroupSet() const;  // after CreatePolyLines
  void DivideAtPartings(const ZorPersistentCellsJournal& iJournal);                      // the fillets of both sides end there
  // To the journal that leads from the input to the result: each new face comes from an edge or vertex.
  void ReportRoundedCells(ZorQelJournalList* ioJournal) const;

 private:
  struct SharpEdges;
  SharpEdges FindRemainingSharpEdges(const ZorBody* iBody) const;
  void WriteScore(int iRemaining) const;
  double FindRadius(ZorEdge* iEdge, int iConvexity) const;  // 0: it shall stay sharp
  struct RestEdge;
  std::vector<RestEdge> FindRest(const ZorPersistentBody* iBody) const;
  // Null when nothing was rounded. With cells to keep also when one of them is gone, or there is no less sharp edge than before.
  ZorPersistentBody* RoundRest(ZorPersistentBody* iBody, const std::vector<RestEdge>& iEdges, const char* iCall,
                               const ZorListPtrZorPersistentCell* iKept, ZorPersistentCellsJournal* ioJournal);

  ZorListPtrZorPersistentFace _FacesAtFailedExtrapolations;
  ZorAutoConstantFilletTool* _Tool = nullptr;
};
