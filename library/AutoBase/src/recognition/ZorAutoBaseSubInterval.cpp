/*
 * Runs of consecutive point indices on an open or closed polyline are stored as a start and a
 * number of steps, and can be tested, grown, joined and cut. Indices go from 1 to the number of
 * points, and a run of length 3 holds 4 of them. On a closed polyline a run may cross the seam, so
 * positions are compared through GetOffset and Wrap rather than directly. Methods that change a
 * run end in CheckInvariants. The set at the end keeps a list of runs, growing or joining them as
 * indices arrive.
 */
#include "AutoBase/ZorAutoBaseSubInterval.h"

static bool IsDirection(int iDirection) {
  if (iDirection == 1 || iDirection == -1) return true;
  ZorQelnull();
  return false;
}

const char* ZorAutoBaseSubInterval::GetClassNameW() const { return "ZorAutoBaseSubInterval"; }

// An open polyline gives 0 outside its range, and callers rely on 0 being no index. On a closed
// one with 10 points, 11 becomes 1 and 0 becomes 10; the correction is needed because the
// remainder of a negative number is negative.
int ZorAutoBaseSubInterval::Wrap(int iIndex) const {
  if (!_Closed) return IsIndex(iIndex) ? iIndex : 0;
  const int rest = (iIndex - 1) % _NbPoints;
  return (rest < 0 ? rest + _NbPoints : rest) + 1;
}

// Steps forward from one index to the other, through the seam if need be: with 10 points, from 8
// to 2 is 4.
int ZorAutoBaseSubInterval::GetOffset(int iFrom, int iTo) const { return iTo >= iFrom ? iTo - iFrom : iTo + _NbPoints - iFrom; }

bool ZorAutoBaseSubInterval::Holds(int iIndex, bool iStrictly) const {
  if (!IsIndex(iIndex)) {
    ZorQelnull();
    return false;
  }
  if (IsFullLoop()) return true;
  const int offset = GetOffset(_Start, iIndex);
  // On an open polyline an index before the start gets an offset past the length, so it is
  // rejected without a special case. With 10 points and the run 4 to 7, index 2 has offset 8
  // against a length of 3. The strict form leaves out both ends.
  return iStrictly ? 0 < offset && offset < _Length : offset == 0 || offset <= _Length;
}

// Runs can be compared only on polylines with the same number of points and the same closure. A
// null is reported and answered with false, but a mismatch is an internal error.
bool ZorAutoBaseSubInterval::CheckOther(const ZorAutoBaseSubInterval* iOther) const {
  if (!iOther) {
    ZorQelnull();
    return false;
  }
  if (iOther->_NbPoints != _NbPoints || iOther->_Closed != _Closed) AutoFilletInternalError();
  return true;
}

void ZorAutoBaseSubInterval::CheckInvariants() const {
  // On an open polyline the last index must not pass the end: with 10 points, a run from 7 has at
  // most 3 steps.
  if (!IsIndex(_Start) || _Length > _NbPoints || (!_Closed && _Start + _Length > _NbPoints)) AutoFilletInternalError();
}

int ZorAutoBaseSubInterval::GetLast() const { return Wrap(_Start + _Length); }
// A full loop ends on the index it starts from, which is counted once.
int ZorAutoBaseSubInterval::GetNbIndices() const { return IsFullLoop() ? _NbPoints : _Length + 1; }
int ZorAutoBaseSubInterval::GetIndexAt(int iPosition) const { return iPosition == 1 ? _Start : Wrap(_Start + iPosition - 1); }

// Indices are appended to what the list already holds. A full loop adds its start twice, first and
// last.
void ZorAutoBaseSubInterval::GetIndices(ZorRawCollint& ioIndices) const {
  ioIndices.Append(_Start);
  for (int step = 1; step <= _Length; step++) ioIndices.Append(Wrap(_Start + step));
}

int ZorAutoBaseSubInterval::GetIndexFromEnd(int iDirection, int iOffset) const {
  if (!IsDirection(iDirection)) return 0;
  const int end = iDirection > 0 ? GetLast() : _Start;
  if (iOffset == 0) return end;
  return iOffset >= _Length ? 0 : Wrap(end + iOffset);
}

void ZorAutoBaseSubInterval::SetFullLoop() {
  if (!_Closed) AutoFilletInternalError();
  _Length = _NbPoints;
  CheckInvariants();
}

void ZorAutoBaseSubInterval::SetLoopStart(int iIndex) {
  // Only a full loop can begin elsewhere and still hold the same indices.
  if (!IsFullLoop()) AutoFilletInternalError();
  _Start = iIndex;
  CheckInvariants();
}

void ZorAutoBaseSubInterval::SetFull() {
  if (!_Closed) _Start = 1;
  _Length = _Closed ? _NbPoints : _NbPoints - 1;
  CheckInvariants();
}

// The two indices divide the loop into two arcs, and the longer one is taken. With 10 points, 2
// and 5 lie 3 apart directly and 7 through the seam, so the run starts at 5 and ends at 2. Equal
// arcs keep the one that doesn't cross the seam. For the same index twice, the present run loses
// one index at each end.
void ZorAutoBaseSubInterval::SetToLongerArc(int iFirst, int iSecond) {
  const int low = std::min(iFirst, iSecond), high = std::max(iFirst, iSecond);
  const int inside = high - low, throughSeam = _NbPoints - inside;
  if (low == high) {
    _Start = Wrap(_Start + 1);
    _Length -= 2;
  } else if (inside < throughSeam) {
    _Start = high;
    _Length = throughSeam;
  } else {
    _Start = low;
    _Length = inside;
  }
  CheckInvariants();
}

// The starts must agree too, so two full loops that begin at different indices are not equal.
bool ZorAutoBaseSubInterval::IsEqual(const ZorAutoBaseSubInterval* iOther) const {
  return CheckOther(iOther) && _Start == iOther->_Start && _Length == iOther->_Length;
}

bool ZorAutoBaseSubInterval::IsInside(const ZorAutoBaseSubInterval* iOther) const {
  // With 10 points, 9 to 2 lies inside 8 to 3: it starts 1 step in and has 3 steps, and 4 is
  // within 5. Equal runs also count as inside each other.
  return CheckOther(iOther) && GetOffset(iOther->_Start, _Start) + _Length <= iOther->_Length;
}

bool ZorAutoBaseSubInterval::Contains(int iIndex, int iDirection) const {
  if (!IsIndex(iIndex)) {
    ZorQelnull();
    return false;
  }
  // Only the end in the given direction counts as held. Of the run 3 to 6, index 6 is contained
  // forwards and index 3 is not.
  return Holds(iIndex, true) || iIndex == (iDirection > 0 ? GetLast() : _Start);
}

bool ZorAutoBaseSubInterval::CanAddIndex(int iIndex, int iDirection) const {
  if (!IsIndex(iIndex)) {
    ZorQelnull();
    return false;
  }
  if (!IsDirection(iDirection) || _Length >= _NbPoints) return false;
  // The index must directly follow the end or precede the start. Beyond the ends of an open
  // polyline Wrap gives 0, which matches no index. On a closed one with 10 points, the run 1 to 10
  // accepts index 1 again, and that makes it a full loop.
  return iIndex == (iDirection > 0 ? Wrap(_Start + _Length + 1) : Wrap(_Start - 1));
}

bool ZorAutoBaseSubInterval::AddIndex(int iIndex, int iDirection) {
  if (!CanAddIndex(iIndex, iDirection)) AutoFilletInternalError();
  if (iDirection < 0) _Start = iIndex;
  _Length++;
  CheckInvariants();
  return true;
}

void ZorAutoBaseSubInterval::ExtendTo(int iIndex, int iDirection) {
  if (!IsIndex(iIndex)) {
    ZorQelnull();
    return;
  }
  if (!IsDirection(iDirection) || Contains(iIndex, iDirection)) return;
  if (iDirection < 0) {
    // The length is worked out before the start moves, as it depends on the old start. Extending 5
    // to 7 back to 2 adds 3 steps to 2.
    _Length += GetOffset(iIndex, _Start);
    _Start = iIndex;
  } else {
    _Length += GetOffset(GetLast(), iIndex);
  }
  CheckInvariants();
}

// The runs must share their border index, which isn't checked here, so their lengths simply add
// up: 3 to 5 and 5 to 8 give 2 + 3 = 5 steps, or 3 to 8.
void ZorAutoBaseSubInterval::AppendAdjacent(const ZorAutoBaseSubInterval* iOther, int iDirection) {
  if (!iOther) {
    ZorQelnull();
    return;
  }
  _Length += iOther->_Length;
  if (iDirection < 0) _Start = iOther->_Start;
  CheckInvariants();
}

bool ZorAutoBaseSubInterval::Concatenate(const ZorAutoBaseSubInterval* iOther, int iDirection, bool iOnlyTests) {
  if (!IsDirection(iDirection) || !CheckOther(iOther)) return false;
  if (iDirection > 0 ? GetLast() != iOther->_Start : _Start != iOther->GetLast()) return false;
  if (!iOnlyTests) AppendAdjacent(iOther, iDirection);
  return true;
}

// The runs must share at least one index; 1 to 3 and 4 to 6 merely adjoin and are refused.
// Whichever begins in the other is taken as the second.
bool ZorAutoBaseSubInterval::Unite(const ZorAutoBaseSubInterval* iOther, bool iOnlyTests) {
  if (!CheckOther(iOther)) return false;
  const bool isSecond = iOther->Holds(_Start, false);
  if (!isSecond && !Holds(iOther->_Start, false)) return false;
  if (iOnlyTests) return true;
  const ZorAutoBaseSubInterval &first = isSecond ? *iOther : *this, &second = isSecond ? *this : *iOther;
  // For 2 to 5 and 4 to 8 this is 2 + 4 = 6 steps. The sum is capped at a full loop, and the first
  // length wins when the second run lies wholly within the first. The fields are written last
  // because one of the references is this run.
  int length = GetOffset(first._Start, second._Start) + second._Length;
  if (_Closed) length = std::min(length, _NbPoints);
  length = std::max(length, first._Length);
  _Start = first._Start;
  _Length = length;
  CheckInvariants();
  return true;
}

// The gap includes the border index of each run: between 3 to 5 and 8 to 9 it is 5 to 8, with 3
// steps. Touching runs give length 0. When the answer is false, ioGap is left as it was.
bool ZorAutoBaseSubInterval::GetGap(const ZorAutoBaseSubInterval* iOther, int iDirection, ZorAutoBaseSubInterval& ioGap) const {
  if (!IsDirection(iDirection) || !CheckOther(iOther)) return false;
  const ZorAutoBaseSubInterval &before = iDirection > 0 ? *this : *iOther, &after = iDirection > 0 ? *iOther : *this;
  const int start = before.GetLast();
  if (!_Closed && start > after._Start) return false;
  ioGap._Start = start;
  ioGap._Length = GetOffset(start, after._Start);
  ioGap._NbPoints = _NbPoints;
  ioGap._Closed = _Closed;
  ioGap.CheckInvariants();
  return true;
}

bool ZorAutoBaseSubInterval::Intersects(const ZorAutoBaseSubInterval* iOther, bool iStrictly) const {
  if (!iOther) {
    ZorQelnull();
    return false;
  }
  // Testing both runs' ends also finds a run wholly inside the other. The last condition is for
  // the strict test, where identical runs have no end strictly inside each other.
  return iOther->Holds(_Start, iStrictly) || iOther->Holds(GetLast(), iStrictly) || Holds(iOther->_Start, iStrictly) ||
         Holds(iOther->GetLast(), iStrictly) || (_Start == iOther->_Start && _Length == iOther->_Length && _Length >= 1);
}

bool ZorAutoBaseSubInterval::OverlapsAtBothEnds(const ZorAutoBaseSubInterval* iOther, bool iStrictly) const {
  if (!iOther) {
    ZorQelnull();
    return false;
  }
  if (IsFullLoop() || iOther->IsFullLoop()) return true;
  if (_Start == iOther->_Start && _Length == iOther->_Length) return false;
  // This happens where two runs together go round a closed polyline: with 10 points, 1 to 7 and 6
  // to 2 share indices at both ends.
  return iOther->Holds(_Start, iStrictly) && iOther->Holds(GetLast(), iStrictly) && Holds(iOther->_Start, iStrictly) &&
         Holds(iOther->GetLast(), iStrictly);
}

bool ZorAutoBaseSubInterval::IsOneStepApart(const ZorAutoBaseSubInterval* iOther) const {
  if (!CheckOther(iOther)) return false;
  ZorAutoBaseSubInterval gap = *this;
  for (const int direction : {1, -1})
    if (GetGap(iOther, direction, gap) && gap._Length == 1) return true;
  return false;
}

bool ZorAutoBaseSubInterval::ResolveOverlap(ZorAutoBaseSubInterval* ioOther) {
  if (!CheckOther(ioOther)) return false;
  const bool beginsInside = ioOther->Holds(_Start, false);
  if (beginsInside) SplitOverlap(*ioOther, *this);
  // The second test sees the runs as already shortened, since on a closed polyline they may
  // overlap at the other end as well.
  const bool holdsBegin = Holds(ioOther->_Start, false);
  if (holdsBegin) SplitOverlap(*this, *ioOther);
  return beginsInside || holdsBegin;
}

// The second one begins in the first. The longer one gives up an index in the middle, the second where they are equal.
void ZorAutoBaseSubInterval::SplitOverlap(ZorAutoBaseSubInterval& ioFirst, ZorAutoBaseSubInterval& ioSecond) {
  // For 1 to 6 and 4 to 9, 5 - 3 + 1 = 3 indices are shared. Each run gives up one, leaving 1 to 5
  // and 5 to 9, and the odd one is then taken from the second because the lengths are equal. The
  // result is 1 to 5 and 6 to 9.
  const int shared = ioFirst._Length - ioFirst.GetOffset(ioFirst._Start, ioSecond._Start) + 1;
  if (shared < 1) ioFirst.AutoFilletInternalError();
  const int half = shared / 2;
  const auto shorten = [&ioSecond](int steps) {
    ioSecond._Start = ioSecond._Closed ? ioSecond.Wrap(ioSecond._Start + steps) : ioSecond._Start + steps;
    ioSecond._Length -= steps;
  };
  ioFirst._Length -= half;
  shorten(half);
  if (shared % 2 == 1) {
    if (ioFirst._Length <= ioSecond._Length)
      shorten(1);
    else
      ioFirst._Length--;
  }
  ioFirst.CheckInvariants();
  ioSecond.CheckInvariants();
}

void ZorAutoBaseSubIntervalSet::AddIndex(int iIndex, int iDirection) {
  if (iIndex < 1 || iIndex > _NbPoints) {
    ZorQelnull();
    return;
  }
  int grown = 0;
  for (int i = 1; i <= _SubIntervals.Size(); i++) {
    if (!_SubIntervals[i].CanAddIndex(iIndex, iDirection)) continue;
    // Two runs ready to take the same index at the same end would break the set, so this is an
    // internal error.
    if (grown) AutoFilletInternalError();
    grown = i;
  }
  if (!grown) {
    _SubIntervals.Append(ZorAutoBaseSubInterval(Oracle(), iIndex, _NbPoints, _Closed));
    return;
  }
  _SubIntervals[grown].AddIndex(iIndex, iDirection);
  for (int i = 1; i <= _SubIntervals.Size(); i++) {
    // The new index may be where another run begins. After adding 4 forwards to 1 to 3, the run 4
    // to 6 shares it and is absorbed to give 1 to 6.
    if (i == grown || !_SubIntervals[grown].Concatenate(&_SubIntervals[i], iDirection, false)) continue;
    _SubIntervals.RemoveAt(i);
    // Removal shifts the later positions down, so both the grown run's position and the loop
    // counter are corrected.
    if (i < grown) grown--;
    i--;
  }
}

void ZorAutoBaseSubIntervalSet::GetIndices(int iPosition, ZorRawCollint& ioIndices) const {
  if (iPosition < 1 || iPosition > _SubIntervals.Size())
    ZorQelnull();
  else
    _SubIntervals[iPosition].GetIndices(ioIndices);
}
