#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "AutoBase/ZorAutoBaseSubInterval.h"

class ZorAutoBasePolyLine;
class ZorAutoBasePolyPoint;

// A run of points of one poly-line. One that is cut out of another remembers it.
class ZorBrindleTested ZorAutoBasePolyLineSegmentation : public ZorOracleObject {
 public:
  using List = std::vector<std::unique_ptr<ZorAutoBasePolyLineSegmentation>>;

  explicit ZorAutoBasePolyLineSegmentation(ZorTopOracle* iOracle) : ZorOracleObject(iOracle) {}
  const char* GetClassNameW() const override;

  void SetPolyLine(ZorAutoBasePolyLine* iPolyLine);
  ZorAutoBasePolyLine* GetPolyLine() const;
  void InitSubInterval();                                           // all points, once
  void SetSubInterval(const ZorAutoBaseSubInterval* iSubInterval);  // a copy, once
  const ZorAutoBaseSubInterval* GetSubInterval() const { return _SubInterval.get(); }
  bool IsClosed() const;
  int GetNbPolyPoints() const;
  ZorAutoBasePolyPoint* GetPolyPoint(int iPosition) const;  // from 1; null beyond the ends

  void SetNoCoupling(bool iIs) { _NoCoupling = iIs; }  // coupling passes it over
  bool IsNoCoupling() const { return _NoCoupling; }
  ZorAutoBasePolyLineSegmentation* GetRoot();  // that it was cut out of in the end, ten steps back at most
  void SetGraphIndex(int iIndex) { _GraphIndex = iIndex; }
  int GetGraphIndex() const { return _GraphIndex; }

  // Cut it into the runs of points without couples, with couples, and that confront the same side of the support. Lists are
  // filled anew. Runs by sides have no parent: they replace this one.
  void SplitUncoupled(List& oSegmentations);
  void SplitCoupled(List& oSegmentations);
  void SplitByConfrontation(List& oSegmentations);

 private:
  void AppendRuns(const std::function<bool(ZorAutoBasePolyPoint&)>& iIsWanted, ZorAutoBasePolyLineSegmentation* iParent,
                  List& ioSegmentations) const;

  std::unique_ptr<ZorAutoBaseSubInterval> _SubInterval;
  ZorAutoBasePolyLine* _PolyLine = nullptr;
  bool _NoCoupling = false;
  ZorAutoBasePolyLineSegmentation* _Parent = nullptr;
  int _GraphIndex = 0;
};
using ZorListPtrZorAutoBasePolyLineSegmentation = ZorListPtr<ZorAutoBasePolyLineSegmentation>;
