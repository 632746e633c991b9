#pragma once

#include <memory>
#include <vector>

#include "AutoBase/ZorAutoBasePolyLineExtract.h"

// The extracts into which a poly-line is cut, in order once they are sorted. Filled up with free ones they cover all of it, and
// each shares its ends with those beside it.
class ZorBrindleTested ZorAutoBasePolyLineExtractContainer : public ZorOracleObject {
 public:
  explicit ZorAutoBasePolyLineExtractContainer(ZorTopOracle* iOracle) : ZorOracleObject(iOracle) {}
  void SetPolyLine(ZorAutoBasePolyLine* iPolyLine);
  ZorAutoBasePolyLine* GetPolyLine() const;
  void InitSubInterval();  // all points, once
  const ZorAutoBaseSubInterval* GetSubInterval() const { return _SubInterval.get(); }

  bool CanAddExtract(const ZorAutoBasePolyLineExtract* iExtract) const;  // it overlaps none
  // One that overlaps another is left out of the list, but lives on: couples may point to it.
  void AddExtract(std::unique_ptr<ZorAutoBasePolyLineExtract> iExtract);
  void GetExtracts(ZorListPtrZorAutoBasePolyLineExtract& oExtracts) const { oExtracts = _Extracts; }
  std::unique_ptr<ZorAutoBasePolyLineExtract> CreateExtract(int iFrom, int iTo);  // free, with both ends
  void SortExtracts();
  void FillGaps();  // between sorted, coupled extracts, which then know each other

 private:
  ZorAutoBasePolyLineExtract* AddFreeExtract(int iFrom, int iTo);

  std::unique_ptr<ZorAutoBaseSubInterval> _SubInterval;
  ZorAutoBasePolyLine* _PolyLine = nullptr;
  ZorListPtrZorAutoBasePolyLineExtract _Extracts;
  std::vector<std::unique_ptr<ZorAutoBasePolyLineExtract>> _Owned;
};
