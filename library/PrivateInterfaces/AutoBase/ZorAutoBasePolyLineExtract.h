#pragma once

#include <memory>
#include <optional>

#include "AutoBase/ZorAutoBaseSubInterval.h"

class ZorAutoBasePolyLine;
class ZorAutoBasePolyLineExtract;
class ZorAutoBasePolyLineExtractContainer;
class ZorAutoBasePolyLineExtractCouple;
class ZorAutoBasePolyLineSupport;
class ZorAutoBasePolyPoint;
class ZorAutoBaseUVContext;
struct ZorAutoBaseColor;

using ZorListPtrZorAutoBasePolyLineExtract = ZorListPtr<ZorAutoBasePolyLineExtract>;

// A run of points of one poly-line, either coupled with a run that faces it or free between such runs. Ends, sides and directions
// are -1 for the first point of the run and +1 for the last. Points that have lost their context are inactive: queries about
// places pass them over.
class ZorBrindleTested ZorAutoBasePolyLineExtract : public ZorOracleObject {
 public:
  ZorAutoBasePolyLineExtract(ZorTopOracle* iOracle, ZorAutoBasePolyLineExtractContainer* iOwner)
      : ZorOracleObject(iOracle), _Owner(iOwner) {}
  ZorAutoBasePolyLineExtract(const ZorAutoBasePolyLineExtract&) = delete;
  ZorAutoBasePolyLineExtract& operator=(const ZorAutoBasePolyLineExtract&) = delete;
  const char* GetClassNameW() const override;

  void AddIndex(int iIndex, int iDirection);                        // the first one begins the run
  void SetSubInterval(const ZorAutoBaseSubInterval& iSubInterval);  // once
  void GetIndexRange(int& oFirst, int& oLast) const;
  ZorAutoBasePolyLine* GetPolyLine() const;
  ZorAutoBasePolyLineSupport* GetSupport() const;
  bool IsClosed() const;                                          // all round a closed poly-line
  bool Overlaps(const ZorAutoBasePolyLineExtract* iOther) const;  // sharing an end alone doesn't count

  void SetCouple(ZorAutoBasePolyLineExtractCouple* iCouple) { _Couple = iCouple; }
  ZorAutoBasePolyLineExtractCouple* GetCouple() const { return _Couple; }  // null for a free one
  // The coupled extract that comes next on that side; of a coupled one also the free extract between the two.
  void SetNeighbourExtract(int iSide, ZorAutoBasePolyLineExtract* iExtract);
  ZorAutoBasePolyLineExtract* GetNeighbourExtract(int iSide) const;
  void SetAdjacentExtract(int iSide, ZorAutoBasePolyLineExtract* iFree);  // which then knows this one as its neighbour
  ZorAutoBasePolyLineExtract* GetAdjacentExtract(int iSide) const;
  void SetMarked() { _Marked = true; }
  bool IsMarked() const { return _Marked; }

  void GetPolyPoints(ZorListPtr<ZorAutoBasePolyPoint>& ioPoints) const;  // appends, also inactive ones
  ZorAutoBasePolyPoint* GetPolyPointAt(int iPosition) const;             // from 1; one after the last is the point beyond
  ZorAutoBasePolyPoint* GetExtremity(int iEnd, ZorAutoBasePolyPoint** oBeyond = nullptr) const;
  int GetNbPolyPoints() const { return _SubInterval ? _SubInterval->GetNbIndices() : 0; }
  int GetHalfPointCount() const;  // of the points that count as near an end
  double GetLength() const;
  bool GetMiddlePoint(ZorMathPoint& ioPoint) const;
  double SquareDistanceTo(const ZorMathPoint& iPoint) const;  // -1 when no point is active
  // From that end inwards: the points that lie before the place, by the tangents of the poly-line, or by the way back to the end.
  int CountPointsBefore(const ZorAutoBaseThreadContext* iContext, const ZorMathPoint& iPoint, int iDirection) const;
  int CountPointsToPoint(const ZorAutoBaseThreadContext* iContext, const ZorMathPoint& iPoint, int iDirection) const;
  // Appends those between the two places; null is no limit.
  void GetPolyPointsBetween(const ZorAutoBaseThreadContext* iContext, ZorListPtr<ZorAutoBasePolyPoint>& ioPoints,
                            const ZorMathPoint* iFirst, const ZorMathPoint* iLast) const;
  // The place at that distance from an end, but no farther than a third of the length, on a face that the points beside it share.
  // None on runs that are hardly longer than a point.
  std::optional<ZorAutoBaseUVContext> CreateUVContextAtDistance(int iEnd, double iDistance) const;
  void DeactivateInnerPoints();                     // all but two at each end
  void Show(const ZorAutoBaseColor& iColor) const;  // for debugging: lines from point to point

 private:
  std::unique_ptr<ZorAutoBaseSubInterval> _SubInterval;
  ZorAutoBasePolyLineExtractContainer* _Owner;
  ZorAutoBasePolyLineExtractCouple* _Couple = nullptr;
  ZorAutoBasePolyLineExtract* _NeighbourMinus = nullptr;
  ZorAutoBasePolyLineExtract* _NeighbourPlus = nullptr;
  ZorAutoBasePolyLineExtract* _AdjacentMinus = nullptr;
  ZorAutoBasePolyLineExtract* _AdjacentPlus = nullptr;
  bool _Marked = false;
};
