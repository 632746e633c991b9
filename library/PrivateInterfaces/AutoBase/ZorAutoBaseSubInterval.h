#pragma once

#include <memory>

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorTopOracle.h"

// A run of points of one poly-line, by their indices from 1: the first one and a number of steps. On a closed poly-line it may
// run on from the last point to the first, and as a full loop it comes back to where it began.
//
// Directions are +1, towards the last index, and -1, towards the first. What breaks the rules of a run, or mixes poly-lines of
// different sizes, is an internal error; an index that the poly-line doesn't have is a null notice.
class ZorBrindleTested ZorAutoBaseSubInterval : public ZorOracleObject {
 public:
  ZorAutoBaseSubInterval(ZorTopOracle* iOracle, int iStart, int iNbPoints, bool iIsClosed)
      : ZorOracleObject(iOracle), _Start(iStart), _NbPoints(iNbPoints), _Closed(iIsClosed) {}  // that point alone
  const char* GetClassNameW() const override;
  std::unique_ptr<ZorAutoBaseSubInterval> Clone() const { return std::make_unique<ZorAutoBaseSubInterval>(*this); }

  int GetStart() const { return _Start; }
  int GetLast() const;
  int GetLength() const { return _Length; }      // steps
  int GetNbPoints() const { return _NbPoints; }  // of the poly-line
  bool IsOnClosedPolyLine() const { return _Closed; }
  int GetNbIndices() const;
  int GetIndexAt(int iPosition) const;                     // from 1; 0 beyond the ends of an open poly-line
  void GetIndices(ZorRawCollint& ioIndices) const;         // appends; a full loop ends with its first index again
  int GetIndexFromEnd(int iDirection, int iOffset) const;  // the offset is signed; 0 for none
  bool IsFullLoop() const { return _Closed && _Length >= _NbPoints; }
  bool IsAllButClosing() const { return _Closed && _Length == _NbPoints - 1; }  // every point, without the closing step

  void SetFullLoop();
  void SetLoopStart(int iIndex);
  void SetFull();  // every point: a full loop on a closed poly-line
  // The longer way round from one index to the other; of equal ones that which doesn't pass the first point.
  void SetToLongerArc(int iFirst, int iSecond);

  bool IsEqual(const ZorAutoBaseSubInterval* iOther) const;
  bool IsInside(const ZorAutoBaseSubInterval* iOther) const;
  bool Contains(int iIndex, int iDirection) const;     // all its indices but the end opposite to the direction
  bool CanAddIndex(int iIndex, int iDirection) const;  // it is the next one there
  bool AddIndex(int iIndex, int iDirection);
  void ExtendTo(int iIndex, int iDirection);
  void AppendAdjacent(const ZorAutoBaseSubInterval* iOther, int iDirection);  // they share an end
  // They answer whether the two join, and change nothing when they are only asked: Concatenate where one ends as the other
  // begins, Unite also where they overlap.
  bool Concatenate(const ZorAutoBaseSubInterval* iOther, int iDirection, bool iOnlyTests);
  bool Unite(const ZorAutoBaseSubInterval* iOther, bool iOnlyTests);
  // What lies between them, with the last index of one and the first of the other.
  bool GetGap(const ZorAutoBaseSubInterval* iOther, int iDirection, ZorAutoBaseSubInterval& ioGap) const;
  // Strictly: sharing an end alone doesn't count.
  bool Intersects(const ZorAutoBaseSubInterval* iOther, bool iStrictly) const;
  bool OverlapsAtBothEnds(const ZorAutoBaseSubInterval* iOther, bool iStrictly) const;
  bool IsOneStepApart(const ZorAutoBaseSubInterval* iOther) const;
  // Shares out the common indices, half to each. Answers whether there were any.
  bool ResolveOverlap(ZorAutoBaseSubInterval* ioOther);

 private:
  bool IsIndex(int iIndex) const { return iIndex >= 1 && iIndex <= _NbPoints; }
  int Wrap(int iIndex) const;               // 0 beyond the ends of an open poly-line
  int GetOffset(int iFrom, int iTo) const;  // steps forwards
  bool Holds(int iIndex, bool iStrictly) const;
  bool CheckOther(const ZorAutoBaseSubInterval* iOther) const;
  void CheckInvariants() const;
  static void SplitOverlap(ZorAutoBaseSubInterval& ioFirst, ZorAutoBaseSubInterval& ioSecond);

  int _Start;
  int _Length = 0;
  int _NbPoints;
  bool _Closed;
};

// Collects indices, given in the order of the poly-line, into runs.
class ZorBrindleTested ZorAutoBaseSubIntervalSet : public ZorOracleObject {
 public:
  ZorAutoBaseSubIntervalSet(ZorTopOracle* iOracle, int iNbPoints, bool iIsClosed)
      : ZorOracleObject(iOracle), _NbPoints(iNbPoints), _Closed(iIsClosed) {}
  void AddIndex(int iIndex, int iDirection);
  int GetNbSubIntervals() const { return _SubIntervals.Size(); }
  const ZorAutoBaseSubInterval& GetSubInterval(int iPosition) const { return _SubIntervals[iPosition]; }
  void GetIndices(int iPosition, ZorRawCollint& ioIndices) const;

 private:
  ZorListVal<ZorAutoBaseSubInterval> _SubIntervals;
  int _NbPoints;
  bool _Closed;
};
