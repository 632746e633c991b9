#pragma once

#include <functional>
#include <map>

#include "AutoBase/ZorAutoBaseOperation.h"
#include "judge/ZorSkinJudge.h"
#include "round/ZorOtherWays.h"

class ZorAutoConstantFilletTool;
class ZorDynAdvancedFillet;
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
  bool CanTreatRest() const override;
  // Where a full round ends between fillets that touch each other, it would meet them at an angle, and gets a corner instead.
  // Corners that are only filled are left out at first, with all that hangs together with them: balls are exact there.
  void OnZonesCreated(const ZorListPtrZorAutoBaseZone& iZones) override;
  void FindUntreated(ZorListPtrZorEdge& oEdges) const override;
  static bool IsWorthOtherWays(const ZorBody& iBody);  // to round all of it, after one has left edges sharp
  // Rounds the edges that are still sharp by balls that roll along all of them, wherever these find a place.
  void TreatRest(ZorPersistentCellsJournal* iJournal) override;
  // Once more for each group of edges alone: what the zones have made must outlive it. Only while the backup is switched on.
  void CallFilletOnUnfilletedParts(ZorPersistentCellsJournal* iJournal);

  void SetTool(ZorAutoConstantFilletTool* iTool);  // before Init
  // The caller's body, where some of its faces went before the run: what is told is told of its cells.
  void SetOriginalBody(const ZorPersistentBody* iBody) { _OriginalBody = iBody; }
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
  // With that journal: of new faces that bend too sharply, and of edges beside them that are sharp.
  void WarnOfNewFaces(const ZorQelJournalList* iJournal) const;
  void WarnOfMissingBlends() const;  // of edges that balls have rounded though the caller wants blends, before the result changes

 protected:
  void Sew(ZorPersistentCellsJournal* iJournal) override;

 private:
  class HeldResult;
  const ZorPersistentBody* GetOriginalBody() const { return _OriginalBody ? _OriginalBody : GetInputBody(false); }
  void RollBallsAlongRest(ZorPersistentCellsJournal* ioJournal);
  void RollBallsAndRoundNarrowPlaces(ZorPersistentCellsJournal* ioJournal);
  ZorListPtrZorEdge FindSharpEdgesNow() const;
  // Walls thinner than two balls and gaps narrower than one, where no zone closed them: with one full round each.
  void RoundSoundNarrowPlaces(ZorPersistentCellsJournal* ioJournal);
  void RoundNarrowPlaces(ZorPersistentCellsJournal* ioJournal);
  void RollBallsAlongEdges(ZorPersistentCellsJournal* ioJournal);
  struct SharpEdges {
    ZorListPtrZorEdge Edges;
    ZorRawCollint Convexities;
    ZorListPtrZorEdge InsideSupports;  // between faces that a smooth way joins
  };
  SharpEdges FindRemainingSharpEdges(const ZorBody* iBody) const;
  void WriteScore(int iRemaining) const;
  double FindRadius(ZorEdge* iEdge, const ZorBody* iBody, int iConvexity) const;  // 0: it shall stay sharp
  struct RestEdge {
    ZorEdge* Edge;
    double Radius;
    int Convexity;
  };
  double MeasureSharpEdges(const ZorBody* iBody) const;  // their length
  std::vector<RestEdge> FindRest(const ZorPersistentBody* iBody) const;
  void AddEdgesOfFullRounds(const ZorPersistentBody* iBody, ZorListPtrZorEdge& ioEdges, ZorRawCollint& ioConvexities) const;
  static void KeepThoseWithRoom(const ZorBody& iBody, std::vector<RestEdge>& ioEdges);  // for balls
  bool IsWanted(ZorQelJournalList* ioJournal, const ZorPersistentBody* iFrom, const ZorBody* iTo,
                ZorListPtrZorCell* oBlamed) const;
  void ReportOrigins(ZorQelJournalList* ioJournal, const ZorBody* iFrom, const ZorBody* iTo) const;
  struct Refusal {
    ZorListPtrZorCell Cells;                                  // edges and vertices to blame
    std::vector<ZorSkinFault> Faults;                         // of the skin
    std::vector<std::vector<ZorListPtrZorEdge>> Behind = {};  // by fault and place: edges that the skin there came in place of
    bool IsAny() const { return Cells.Size() > 0 || !Faults.empty(); }
  };
  // The fillet gets its ribbons from the caller. Null when nothing was rounded, or where it bends too sharply, trims a face that
  // the caller keeps or spoils the skin: then with what is to blame. With cells to keep also when one of them is gone, or there
  // is no less sharp edge than before.
  ZorPersistentBody* RunFillet(ZorPersistentBody* iBody, const std::function<void(ZorDynAdvancedFillet&)>& iAppend,
                               const char* iCall, const ZorListPtrZorPersistentCell* iKept, ZorPersistentCellsJournal* ioJournal,
                               Refusal* oRefusal = nullptr);
  // What is refused costs the edges to blame alone; after several refusals more and more of their neighbours.
  ZorPersistentBody* RoundRest(ZorPersistentBody* iBody, const std::vector<RestEdge>& iEdges, const char* iCall,
                               const ZorListPtrZorPersistentCell* iKept, ZorPersistentCellsJournal* ioJournal, int iRefusals = 0);
  // Faces that the journal doesn't know as what became of others.
  static ZorListPtrZorCell FindNewFaces(const ZorQelJournalList* iJournal, const ZorBody* iFrom, const ZorBody* iTo);
  std::vector<RestEdge> FindOthers(const std::vector<RestEdge>& iEdges, const Refusal& iRefusal, int iRefusals) const;

  ZorListPtrZorPersistentFace _FacesAtFailedExtrapolations;
  ZorListPtrZorPersistentCell _FullRounds;     // all that came with them
  ZorListPtrZorPersistentFace _FacesInStrips;  // narrow ones: their full rounds wait until these strips are made
  bool _AreStripsMade = false;
  ZorOtherWays _OtherWays = ZorOtherWays::All;  // for the engine
  std::size_t _Effort = 0;                      // of the engine since the last try has begun
  ZorListPtrZorEdge _EdgesWithoutRoom;          // of the input, that no ball has touched: with other zones it wouldn't either
  std::map<const ZorPersistentBody*, std::vector<ZorMathPoint>> _RoundedWithoutBlend;  // by result: middles of edges
  ZorAutoConstantFilletTool* _Tool = nullptr;
  const ZorPersistentBody* _OriginalBody = nullptr;
  bool _IsCheckedLater = false;         // what is rounded now: with all that comes beside it
  std::vector<ZorMathPoint> _SpoiltAt;  // what was rounded before: what comes there again is checked at once
};
