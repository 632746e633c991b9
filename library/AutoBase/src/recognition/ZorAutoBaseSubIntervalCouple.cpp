/*
 * Two runs are paired, one on each of two polylines, and such pairs are grown, merged and kept
 * from conflicting. Both sides of a couple have to agree before it takes a point couple or merges
 * on overlap. A side correspondence tells which side of one couple is compared with which side of
 * another. The set owns its couples and builds them up through AddPointCouple, which extends those
 * that fit, merges the ones that then overlap, and starts a new couple when none fits.
 */
#include "AutoBase/ZorAutoBaseSubIntervalCouple.h"

using SubIntervalCouple = ZorAutoBaseSubIntervalCouple;
using Run = ZorAutoBaseSubInterval;

// Length counts steps, so 0 is a single index.
bool SubIntervalCouple::HasSinglePointSide() const { return _Sides[0].GetLength() == 0 || _Sides[1].GetLength() == 0; }
bool SubIntervalCouple::IsAllButClosingOnASide() const { return _Sides[0].IsAllButClosing() || _Sides[1].IsAllButClosing(); }
bool SubIntervalCouple::AreBothFullLoops() const { return _Sides[0].IsFullLoop() && _Sides[1].IsFullLoop(); }
void SubIntervalCouple::SetBothFull() {
  for (Run& side : _Sides) side.SetFull();
}
bool SubIntervalCouple::IntersectsWith(const SubIntervalCouple& iOther, const ZorAutoBaseSideCorrespondence& iSides) const {
  // One intersecting pair of sides is enough, and sharing just an end index counts.
  return std::any_of(iSides.begin(), iSides.end(), [&](const ZorAutoBaseSidePair& pair) {
    return GetSubInterval(pair.First).Intersects(&iOther.GetSubInterval(pair.Second), false);
  });
}
bool SubIntervalCouple::IsOneStepApartWith(const SubIntervalCouple& iOther, const ZorAutoBaseSideCorrespondence& iSides) const {
  return std::any_of(iSides.begin(), iSides.end(), [&](const ZorAutoBaseSidePair& pair) {
    return GetSubInterval(pair.First).IsOneStepApart(&iOther.GetSubInterval(pair.Second));
  });
}

bool SubIntervalCouple::MergeIfOverlapping(const SubIntervalCouple& iOther) {
  // Both sides are tried without change first, so a refusal by the second can't leave the first
  // already merged.
  if (!_Sides[0].Unite(&iOther._Sides[0], true) || !_Sides[1].Unite(&iOther._Sides[1], true)) return false;
  for (std::size_t i = 0; i < 2; ++i) _Sides[i].Unite(&iOther._Sides[i], false);
  return true;
}

void SubIntervalCouple::MergeWith(const SubIntervalCouple& iOther, const std::array<int, 2>& iDirections) {
  for (std::size_t i = 0; i < 2; ++i) {
    Run& side = _Sides[i];
    const Run& other = iOther._Sides[i];
    // Direction 0 means that the sides overlap. A side joined to itself closes into a full loop.
    // Otherwise the space between is appended first, so that the other run then starts where this
    // one ends: 1 to 3 with 6 to 8 becomes 1 to 6, then 1 to 8.
    if (iDirections[i] == 0) {
      side.Unite(&other, false);
    } else if (&side == &other) {
      side.SetFullLoop();
    } else {
      Run gap = side;
      if (side.GetGap(&other, iDirections[i], gap) && gap.GetNbIndices() > 1) side.AppendAdjacent(&gap, iDirections[i]);
      side.AppendAdjacent(&other, iDirections[i]);
    }
  }
}

bool SubIntervalCouple::ResolveConflict(SubIntervalCouple& ioOther, const ZorAutoBaseSideCorrespondence& iSides,
                                        bool& oRemovesThis, bool& oRemovesOther) {
  oRemovesThis = oRemovesOther = false;
  for (const ZorAutoBaseSidePair& pair : iSides) {
    const Run &mine = GetSubInterval(pair.First), &others = ioOther.GetSubInterval(pair.Second);
    // Equality is asked first because equal runs are also inside each other. The couple with the
    // smaller largest count goes, and on a tie the other one. Different pairs may set both flags.
    if (mine.IsEqual(&others))
      (GetLargestCount() >= ioOther.GetLargestCount() ? oRemovesOther : oRemovesThis) = true;
    else if (mine.IsInside(&others))
      oRemovesThis = true;
    else if (others.IsInside(&mine))
      oRemovesOther = true;
  }
  // Removal is left to the caller, and no run is shortened in that case.
  if (oRemovesThis || oRemovesOther) return true;
  bool isChanged = false;
  for (const ZorAutoBaseSidePair& pair : iSides)
    if (GetSubInterval(pair.First).ResolveOverlap(&ioOther.GetSubInterval(pair.Second))) isChanged = true;
  return isChanged;
}

void ZorAutoBaseSubIntervalCoupleSet::AddPointCouple(int iFirst, int iSecond) {
  // An index already held at that end or inside counts as fitting, so a point couple can advance
  // one side while the other stays.
  const auto takes = [](const Run& run, int index, int direction) {
    return run.CanAddIndex(index, direction) || run.Contains(index, direction);
  };
  const auto add = [](Run& run, int index, int direction) {
    if (!run.Contains(index, direction)) run.AddIndex(index, direction);
  };
  bool isTaken = false;
  // Each side may grow at either end, so the four combinations of directions are tried in turn,
  // and several couples may take the same points.
  for (const auto& [first, second] : {std::pair(-1, -1), std::pair(-1, 1), std::pair(1, -1), std::pair(1, 1)}) {
    ZorListPtr<SubIntervalCouple> joined, merged;
    for (const auto& couple : _Couples)
      if (takes(couple->GetSubInterval(1), iFirst, first) && takes(couple->GetSubInterval(2), iSecond, second))
        joined.Append(couple.get());
    for (SubIntervalCouple* const couple : joined) {
      add(couple->GetSubInterval(1), iFirst, first);
      add(couple->GetSubInterval(2), iSecond, second);
      isTaken = true;
    }
    // Growth can close the space between couples. With sides 1 to 3 and 5 to 6 on both polylines,
    // adding 4 and 4 extends both couples, which then overlap at 4 and merge into 1 to 6. Absorbed
    // couples are collected and removed after the loops, which still hold pointers to them.
    for (SubIntervalCouple* const couple : joined) {
      if (merged.Locate(couple)) continue;
      for (const auto& other : _Couples)
        if (other.get() != couple && !merged.Locate(other.get()) && couple->MergeIfOverlapping(*other))
          merged.Append(other.get());
    }
    RemoveCouples(merged);
  }
  if (isTaken) return;
  // The new run copies the point count and closure of its polyline, without which later
  // comparisons would fail.
  const auto begin = [](const Run& like, int index) {
    return Run(like.Oracle(), index, like.GetNbPoints(), like.IsOnClosedPolyLine());
  };
  _Couples.push_back(std::make_unique<SubIntervalCouple>(begin(_OfFirst, iFirst), begin(_OfSecond, iSecond)));
}
// Erasing destroys the couples, so the pointers in the given list must not be used afterwards.
void ZorAutoBaseSubIntervalCoupleSet::RemoveCouples(const ZorListPtr<SubIntervalCouple>& iCouples) {
  std::erase_if(_Couples, [&](const auto& couple) { return iCouples.Locate(couple.get()) > 0; });
}
