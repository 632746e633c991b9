#pragma once

#include <algorithm>
#include <array>
#include <vector>

#include "AutoBase/ZorAutoBaseSubInterval.h"

// Which side of one couple of runs lies on the poly-line of which side of another: one or two such pairs.
struct ZorAutoBaseSidePair {
  int First, Second;
};
using ZorAutoBaseSideCorrespondence = std::vector<ZorAutoBaseSidePair>;

// Two runs, on two poly-lines, whose points are coupled with one another. Sides are 1 and 2.
class ZorBrindleTested ZorAutoBaseSubIntervalCouple : public ZorOracleObject {
 public:
  ZorAutoBaseSubIntervalCouple(const ZorAutoBaseSubInterval& iFirst, const ZorAutoBaseSubInterval& iSecond)
      : ZorOracleObject(iFirst.Oracle()), _Sides{iFirst, iSecond} {}
  ZorAutoBaseSubInterval& GetSubInterval(int iSide) { return _Sides.at(static_cast<std::size_t>(iSide) - 1); }
  const ZorAutoBaseSubInterval& GetSubInterval(int iSide) const { return _Sides.at(static_cast<std::size_t>(iSide) - 1); }

  bool HasSinglePointSide() const;
  bool IsAllButClosingOnASide() const;
  bool AreBothFullLoops() const;
  void SetBothFull();
  bool IntersectsWith(const ZorAutoBaseSubIntervalCouple& iOther, const ZorAutoBaseSideCorrespondence& iSides) const;
  bool IsOneStepApartWith(const ZorAutoBaseSubIntervalCouple& iOther, const ZorAutoBaseSideCorrespondence& iSides) const;

  bool MergeIfOverlapping(const ZorAutoBaseSubIntervalCouple& iOther);  // on both sides
  // Grows each side across the gap in its direction as far as the other one covers; direction 0 is for sides that overlap. Merged
  // with itself it closes.
  void MergeWith(const ZorAutoBaseSubIntervalCouple& iOther, const std::array<int, 2>& iDirections);
  // One that covers no more than the other has to go; else they share out what they have in common. Answers whether there was
  // anything to do.
  bool ResolveConflict(ZorAutoBaseSubIntervalCouple& ioOther, const ZorAutoBaseSideCorrespondence& iSides, bool& oRemovesThis,
                       bool& oRemovesOther);

 private:
  int GetLargestCount() const { return std::max(_Sides[0].GetNbIndices(), _Sides[1].GetNbIndices()); }

  std::array<ZorAutoBaseSubInterval, 2> _Sides;
};

// Collects pairs of coupled indices of two poly-lines into couples of runs.
class ZorBrindleTested ZorAutoBaseSubIntervalCoupleSet {
 public:
  // The runs tell the poly-lines.
  ZorAutoBaseSubIntervalCoupleSet(const ZorAutoBaseSubInterval& iOfFirst, const ZorAutoBaseSubInterval& iOfSecond)
      : _OfFirst(iOfFirst), _OfSecond(iOfSecond) {}
  // Joins all couples that the pair continues or lies in; without any it begins a new one.
  void AddPointCouple(int iFirst, int iSecond);
  const std::vector<std::unique_ptr<ZorAutoBaseSubIntervalCouple>>& GetCouples() const { return _Couples; }
  void RemoveCouples(const ZorListPtr<ZorAutoBaseSubIntervalCouple>& iCouples);

 private:
  ZorAutoBaseSubInterval _OfFirst, _OfSecond;
  std::vector<std::unique_ptr<ZorAutoBaseSubIntervalCouple>> _Couples;
};
