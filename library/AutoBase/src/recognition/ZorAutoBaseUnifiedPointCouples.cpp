/*
 * Gathers couples of points on two polylines into runs and turns the runs into extract couples.
 * Run first sorts the couples by the two segmentations they join and, within such a link, by
 * likeness to a reference couple. Each group then settles conflicts among its own runs, and groups
 * of one kind also join runs over short gaps, before groups that meet at a segmentation settle
 * their overlaps. Only then are extracts made from what is left. The links own the groups;
 * _Unified lists the same groups by bare pointer, so both are emptied together.
 */
#include "AutoBase/ZorAutoBaseUnifiedPointCouples.h"

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoBase/ZorAutoBasePolyLineExtractContainer.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "stream/ZorQelVersionLevel.h"

using Unified = ZorAutoBaseUnifiedPointCouples;
using PointCouple = ZorAutoBasePolyPointCouple;
using Runs = ZorAutoBaseSubIntervalCouple;
using Segmentation = ZorAutoBasePolyLineSegmentation;

Unified::ZorAutoBaseUnifiedPointCouples(PointCouple* iReference, const ZorAutoBaseSubInterval& iOfFirst,
                                        const ZorAutoBaseSubInterval& iOfSecond)
    : ZorOracleObject(iReference->Oracle()),
      _Reference(iReference),
      _Roots{iReference->GetRootSegmentation(1), iReference->GetRootSegmentation(2)},
      _Runs(iOfFirst, iOfSecond) {}

// The reference only fixes the roots and their order here. Its own points are not added, so the
// caller has to pass it to AddCouple as well.
std::unique_ptr<Unified> Unified::New(PointCouple* iReference) {
  if (!iReference) {
    ZorQelnull();
    return nullptr;
  }
  std::unique_ptr<ZorAutoBaseSubInterval> starts[2];
  for (int side = 1; side <= 2; ++side) {
    const Segmentation* const root = iReference->GetRootSegmentation(side);
    const ZorAutoBasePolyLine* const polyLine = root ? root->GetPolyLine() : nullptr;
    if (!polyLine) return nullptr;
    starts[side - 1] = polyLine->CreateSubInterval(1);
  }
  return std::unique_ptr<Unified>(new Unified(iReference, *starts[0], *starts[1]));
}

bool Unified::AddCouple(const PointCouple* iCouple, bool iOnlyTests) {
  if (!iCouple) {
    ZorQelnull();
    return false;
  }
  const Segmentation *const first = iCouple->GetRootSegmentation(1), *const second = iCouple->GetRootSegmentation(2);
  // A couple may name the same two segmentations the other way round. With roots A and B, a couple
  // of point 7 on B and point 3 on A is added as 3 and 7, so that side 1 of the runs stays on A.
  const bool isStraight = first == _Roots[0] && second == _Roots[1];
  if (!isStraight && (first != _Roots[1] || second != _Roots[0])) return false;
  const ZorAutoBasePolyPoint *const ofFirst = iCouple->GetPoint(isStraight ? 1 : 2), *const ofSecond =
                                                                                         iCouple->GetPoint(isStraight ? 2 : 1);
  if (!ofFirst || !ofSecond) return false;
  // With iOnlyTests the answer is the same but the runs stay as they are; AreAllGapPointsCoupled
  // uses this to ask whether a couple belongs here.
  if (!iOnlyTests) _Runs.AddPointCouple(ofFirst->GetIndex(), ofSecond->GetIndex());
  return true;
}

ZorAutoBaseSideCorrespondence Unified::MatchSides(const Unified& iOther) const {
  // Equal positions are tried before crossed ones. For roots A, B against B, C the first match is
  // side 2 with side 1, and the result is that one pair, as A and C differ.
  for (const auto& [mine, others] : {ZorAutoBaseSidePair{1, 1}, {2, 2}, {2, 1}, {1, 2}}) {
    if (_Roots[mine - 1] != iOther._Roots[others - 1]) continue;
    ZorAutoBaseSideCorrespondence sides{{mine, others}};
    // Index 2 - side is the opposite side: 1 for side 1 and 0 for side 2. Both pairs are given
    // when the two groups join the same segmentations.
    if (_Roots[2 - mine] == iOther._Roots[2 - others]) sides.push_back({3 - mine, 3 - others});
    return sides;
  }
  return {};
}

std::vector<Unified::Conflict> Unified::CollectConflicts(const Unified& iOther, const ZorAutoBaseSideCorrespondence& iSides,
                                                         bool iIntersectionsOnly) const {
  std::vector<Conflict> conflicts;
  // When a group is compared with itself, each pair of different runs that conflicts is visited in
  // both orders, and a run also meets itself. It then conflicts only if it lacks no more than its
  // closing. The results are bare pointers into the runs, valid until one is removed.
  for (const auto& mine : _Runs.GetCouples())
    for (const auto& others : iOther._Runs.GetCouples())
      if (mine == others
              ? mine->IsAllButClosingOnASide()
              : mine->IntersectsWith(*others, iSides) || (!iIntersectionsOnly && mine->IsOneStepApartWith(*others, iSides)))
        conflicts.push_back({mine.get(), others.get()});
  return conflicts;
}

bool Unified::AreAllGapPointsCoupled(const ZorAutoBaseSubInterval& iGap, int iSide) {
  const ZorAutoBasePolyLine* const polyLine = GetPolyLine(iSide);
  ZorRawCollint indices;
  iGap.GetIndices(indices);
  for (const int index : indices) {
    const ZorAutoBasePolyPoint* const point = polyLine->GetPolyPoint(index);
    if (!point) return false;
    ZorListPtr<PointCouple> alike, others;
    point->SplitCouplesByKind(_Reference->GetKind(), alike, others);
    // A couple of another kind on any point blocks the gap, and so does one of the same kind
    // between other segmentations. A point without couples does not block it.
    if (others.Size() > 0) return false;
    for (const PointCouple* const couple : alike) {
      if (AddCouple(couple, true)) continue;
      if (ZorAUTOOPDEBUG::IsExtractCoupleDebugEnabled()) couple->Show({});
      return false;
    }
  }
  return true;
}

// On each side: 0 where the runs overlap, else the direction of the shorter way from the first to the second along points that
// are coupled alike. False when a side has none.
bool Unified::FindBridge(const Conflict& iConflict, std::array<int, 2>& oDirections, bool& oWraps) {
  oWraps = false;
  for (int side = 1; side <= 2; ++side) {
    // For a run in conflict with itself both are the same object. The overlap test is then
    // skipped, and the gap sought is the one from its end round to its start.
    const ZorAutoBaseSubInterval &from = iConflict.First->GetSubInterval(side), &to = iConflict.Second->GetSubInterval(side);
    int& best = oDirections[static_cast<std::size_t>(side) - 1];
    best = 0;
    if (&from != &to && from.Intersects(&to, false)) {
      // Runs that overlap at both ends go all the way round together; the caller decides what to
      // do with that.
      if (from.OverlapsAtBothEnds(&to, false)) oWraps = true;
      continue;
    }
    int fewest = 0;
    for (const int direction : {-1, 1}) {
      ZorAutoBaseSubInterval gap = from;
      if (!from.GetGap(&to, direction, gap) || !AreAllGapPointsCoupled(gap, side)) continue;
      // The shorter way wins, and on a tie the direction tried first, -1. With 4 points one way
      // and 3 the other, the 3 are taken, provided that their couples allow it.
      if (best != 0 && gap.GetNbIndices() >= fewest) continue;
      best = direction;
      fewest = gap.GetNbIndices();
    }
    // Both sides need a bridge. On false oDirections may be filled in part and is not to be used.
    if (best == 0) return false;
  }
  return true;
}

void Unified::ResolveSelfConflicts() {
  const ZorAutoBaseSideCorrespondence identity{{1, 1}, {2, 2}};
  bool isChanged = true;
  // Merging can bring new neighbours together, so the search repeats until a pass changes nothing.
  // The limit stops runs that keep changing each other: 10 runs get 70 passes, after which the
  // trouble is reported and the runs stay as they are.
  for (std::size_t passes = 2 * _Runs.GetCouples().size() + 50; isChanged; --passes) {
    if (passes == 0) return ZorQelnull();
    isChanged = false;
    // Removal waits until the end of the pass, because the conflicts still point to the runs.
    ZorListPtr<Runs> seen, removed;
    for (const Conflict& conflict : CollectConflicts(*this, identity, false)) {
      const auto [first, second] = conflict;
      // Removed runs are out, and two runs already dealt with are not taken up again, which also
      // stops the same pair in reverse order. A run that has just grown may still meet one not yet
      // seen.
      if ((seen.Locate(first) && seen.Locate(second)) || removed.Locate(first) || removed.Locate(second)) continue;
      seen.Append(first);
      std::array<int, 2> directions{};
      bool wraps = false;
      // The bridge is sought anew for each conflict, as an earlier merge in this pass may have
      // changed the first run.
      if (FindBridge(conflict, directions, wraps)) {
        if (wraps && Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R17SP4))
          first->SetBothFull();
        else
          first->MergeWith(*second, directions);
        // A run that closes on itself is merged with itself and has to stay.
        if (second != first) removed.Append(second);
        isChanged = true;
      } else {
        // Marked only when no bridge was found; a merged second is in the removed list instead.
        seen.Append(second);
        bool removesFirst = false, removesSecond = false;
        if (first->ResolveConflict(*second, identity, removesFirst, removesSecond)) isChanged = true;
        if (removesFirst) removed.Append(first);
        if (removesSecond) removed.Append(second);
      }
    }
    _Runs.RemoveCouples(removed);
  }
}

// Here and there the search misses a partner. Runs with no more than a few points between them, none of which is coupled with
// anything else, are one.
void Unified::JoinAcrossGaps() {
  // If a run ends at 10 and the next begins at 14, the gap counts 10 to 14, five indices, and they
  // are joined; a start at 15 makes six and leaves them apart.
  constexpr int most = 5;  // with the last point of the one run and the first of the next
  const auto isShort = [&](const Conflict& pair, const std::array<int, 2>& directions) {
    for (int side = 1; side <= 2; ++side) {
      const int direction = directions[static_cast<std::size_t>(side) - 1];
      ZorAutoBaseSubInterval gap = pair.First->GetSubInterval(side);
      // Direction 0 means that the runs overlap on this side, so there is no gap to measure.
      if (direction != 0 && gap.GetGap(&pair.Second->GetSubInterval(side), direction, gap) && gap.GetNbIndices() > most)
        return false;
    }
    return true;
  };
  // Goes by index and reads the size anew each time, since joined runs are taken out during the
  // loop. Only runs behind i are removed, so i keeps its place.
  for (std::size_t i = 0; i < _Runs.GetCouples().size(); ++i)
    for (std::size_t j = i + 1; j < _Runs.GetCouples().size(); ++j) {
      const Conflict pair{_Runs.GetCouples()[i].get(), _Runs.GetCouples()[j].get()};
      std::array<int, 2> directions{};
      bool wraps = false;
      // Runs that would wrap round are left apart here.
      if (!FindBridge(pair, directions, wraps) || wraps || !isShort(pair, directions)) continue;
      // Has to come before the removal, as pair.Second is only a pointer into the runs.
      pair.First->MergeWith(*pair.Second, directions);
      _Runs.RemoveCouples(pair.Second);
      j = i;  // what it reaches now may go on
    }
}

void Unified::ResolveConflictsWith(Unified& ioOther) {
  const ZorAutoBaseSideCorrespondence sides = MatchSides(ioOther);
  if (sides.empty()) return;
  for (std::size_t passes = 2 * (_Runs.GetCouples().size() + ioOther._Runs.GetCouples().size()) + 50; passes > 0; --passes) {
    // Only intersections count between groups; runs of different groups may lie side by side.
    const std::vector<Conflict> conflicts = CollectConflicts(ioOther, sides, true);
    if (conflicts.empty()) return;
    ZorListPtr<Runs> seen, removed;
    for (const auto& [mine, others] : conflicts) {
      // Each run takes part in one conflict per pass, because resolving it changes the run. What
      // remains is collected again in the next pass.
      if (seen.Locate(mine) || seen.Locate(others)) continue;
      seen.Append(mine);
      seen.Append(others);
      bool removesMine = false, removesOthers = false;
      mine->ResolveConflict(*others, sides, removesMine, removesOthers);
      if (removesMine) removed.Append(mine);
      if (removesOthers) removed.Append(others);
    }
    // The list mixes runs of both groups, and each group is given all of it.
    _Runs.RemoveCouples(removed);
    ioOther._Runs.RemoveCouples(removed);
  }
  // Reached when the passes are used up; conflicts may then remain.
  ZorQelnull();
}

// A loop that faces an open run is opened between the partners of the run's ends.
void Unified::OpenLoop(Runs& ioRuns) const {
  // Expects exactly one side to be a full loop, which the caller has checked.
  const int loop = ioRuns.GetSubInterval(1).IsFullLoop() ? 1 : 2, open = 3 - loop;
  const ZorAutoBasePolyPoint* partners[2];
  for (const int direction : {1, -1})
    partners[direction > 0 ? 0 : 1] = GetPolyLine(open)->FindCoupledPointInSubInterval(
        &ioRuns.GetSubInterval(open), direction, _Roots[open - 1], _Roots[loop - 1], _Reference->GetKind());
  // On a loop of 100 points with partners 10 and 20, the part kept is the longer one, from 20 over
  // the closing to 10. If an end has no partner, the loop stays full.
  if (partners[0] && partners[1]) ioRuns.GetSubInterval(loop).SetToLongerArc(partners[0]->GetIndex(), partners[1]->GetIndex());
}

void Unified::CreateExtractCouples(const ZorAutoBaseExtractCoupleFactory& iFactory,
                                   ZorListPtr<ZorAutoBasePolyLineExtractCouple>& ioCouples) const {
  for (const auto& couple : _Runs.GetCouples()) {
    if (couple->HasSinglePointSide()) continue;
    ZorAutoBasePolyLineExtractCouple* const extracts = iFactory(_Reference);
    if (!extracts) return ZorQelnull();
    // A copy, so that moving a loop's start or opening it does not change the runs of the group.
    Runs runs = *couple;
    if (runs.AreBothFullLoops()) {
      // Two loops facing each other can begin anywhere; the points of the reference couple give
      // them starts that belong together.
      for (int side = 1; side <= 2; ++side) runs.GetSubInterval(side).SetLoopStart(_Reference->GetPoint(side)->GetIndex());
    } else if (ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle()) &&
               (runs.GetSubInterval(1).IsFullLoop() || runs.GetSubInterval(2).IsFullLoop())) {
      OpenLoop(runs);
    }
    for (int side = 1; side <= 2; ++side) {
      ZorAutoBasePolyLineExtractContainer* const container = GetPolyLine(side)->GetExtractContainer();
      auto extract = std::make_unique<ZorAutoBasePolyLineExtract>(Oracle(), container);
      extract->SetSubInterval(runs.GetSubInterval(side));
      // The couple gets a bare pointer and the container takes ownership in the next step, so the
      // pointer has to be read before the move.
      extracts->SetExtract(side, extract.get());
      container->AddExtract(std::move(extract));
    }
    // Called only when both sides have their extract.
    extracts->OnExtractsSet();
    ioCouples.Append(extracts);
  }
}

using UnifiedPointCouplesBuilder = ZorAutoBaseUnifiedPointCouplesBuilder;

bool UnifiedPointCouplesBuilder::GoesWith(const PointCouple& iCouple, const PointCouple& iReference) const {
  if (iReference.GetKind() != iCouple.GetKind()) return false;
  if (_SameOrientationCheck && iReference.GetOrientation() != iCouple.GetOrientation()) return false;
  if (!_NeighbourCheck) return true;
  // One side is enough to tell the order, since GatherCouples compares only couples of the same
  // link.
  const bool isStraight = iCouple.GetRootSegmentation(1) == iReference.GetRootSegmentation(1);
  for (int side = 1; side <= 2; ++side) {
    const ZorAutoBasePolyPoint *const point = iCouple.GetPoint(side), *const like =
                                                                          iReference.GetPoint(isStraight ? side : 3 - side);
    if (!point || !like) return false;
    const ZorListPtr<Segmentation> mine = point->GetCoupledRootSegmentations(), others = like->GetCoupledRootSegmentations();
    // The same neighbours in another order are accepted, but not a different number of them.
    if (!std::is_permutation(mine.begin(), mine.end(), others.begin(), others.end())) return false;
  }
  return true;
}

void UnifiedPointCouplesBuilder::GatherCouples() {
  // The indices start at 1, identify the links below and are what ResolveConflictsAround is called
  // with, so they have to be set before any couple is looked at.
  for (int i = 1; i <= _Segmentations.Size(); ++i) _Segmentations[i]->SetGraphIndex(i);
  for (PointCouple* const couple : _Couples) {
    if (!couple) return ZorQelnull();
    const int kind = couple->GetKind();
    // Kinds 1, 6 and 7 are kept even with a sharp turn near their points; couples of the other
    // kinds are dropped there.
    if (kind != 1 && kind != 6 && kind != 7 && couple->HasSharpTurnNearPoints()) continue;
    const Segmentation *const first = couple->GetRootSegmentation(1), *const second = couple->GetRootSegmentation(2);
    // Ends the gathering, not just this couple; Run goes on with the groups made so far.
    if (!first || !second) return;
    if (first == second) continue;
    // Ordered, so that couples from 5 to 2 and from 2 to 5 share the link 2, 5. The braces make
    // minmax return values; with two plain arguments it would return references to temporaries.
    const auto [low, high] = std::minmax({first->GetGraphIndex(), second->GetGraphIndex()});
    auto link = std::find_if(_Links.begin(), _Links.end(),
                             [&, from = low, to = high](const Link& known) { return known.First == from && known.Second == to; });
    if (link == _Links.end()) link = _Links.insert(link, Link{low, high, {}});
    // The search also adds: the first group that fits takes the couple, and the later ones are not
    // asked. GoesWith has to come first, as AddCouple checks only the segmentations and points.
    if (std::any_of(link->Couples.begin(), link->Couples.end(), [&](const auto& unified) {
          return GoesWith(*couple, *unified->GetReferenceCouple()) && unified->AddCouple(couple);
        }))
      continue;
    std::unique_ptr<Unified> unified = Unified::New(couple);
    if (!unified) return;
    unified->AddCouple(couple);
    // The pointer is listed before the move gives the group to the link.
    _Unified.Append(unified.get());
    link->Couples.push_back(std::move(unified));
  }
}

void UnifiedPointCouplesBuilder::ResolveConflictsAround(int iSegmentation) {
  ZorListPtr<Unified> meeting;
  for (const Link& link : _Links)
    if (link.First == iSegmentation || link.Second == iSegmentation)
      for (const auto& unified : link.Couples) meeting.Append(unified.get());
  // Each pair is taken once here. Two groups of the same link meet again at their other
  // segmentation, where a pair without conflicts returns at once.
  for (int i = 1; i <= meeting.Size(); ++i)
    for (int j = i + 1; j <= meeting.Size(); ++j) {
      const auto [low, high] =
          std::minmax({meeting[i]->GetReferenceCouple()->GetKind(), meeting[j]->GetReferenceCouple()->GetKind()});
      // Kinds 6 and 9 may overlap, whichever of the two comes first.
      if (low != 6 || high != 9) meeting[i]->ResolveConflictsWith(*meeting[j]);
    }
}

void UnifiedPointCouplesBuilder::Run(ZorListPtr<ZorAutoBasePolyLineExtractCouple>& oExtractCouples) {
  oExtractCouples.Empty();
  // Checked after emptying the result, so a missing factory leaves an empty list and no groups.
  if (!_Factory) return ZorQelnull();
  GatherCouples();
  for (Unified* const unified : _Unified) {
    unified->ResolveSelfConflicts();
    constexpr int ofFillets = 1;
    // Joining comes before the conflicts between groups, so that the longer runs are still checked
    // against the others.
    if (unified->GetReferenceCouple()->IsOfKind(ofFillets)) unified->JoinAcrossGaps();
  }
  for (int i = 1; i <= _Segmentations.Size(); ++i) ResolveConflictsAround(i);
  // Waits until all segmentations are done, because a later one may still cut or remove runs of an
  // earlier group.
  for (const Unified* const unified : _Unified) unified->CreateExtractCouples(_Factory, oExtractCouples);
  _Unified.Empty();
  _Links.clear();
}
