#pragma once

#include <memory>

#include "AutoBase/ZorAutoBaseSubInterval.h"

class ZorAutoBasePolyLine;

// The stretches into which a poly-line is cut.
class ZorBrindleTested ZorAutoBasePolyLineExtractContainer : public ZorOracleObject {
 public:
  explicit ZorAutoBasePolyLineExtractContainer(ZorTopOracle* iOracle) : ZorOracleObject(iOracle) {}
  void SetPolyLine(ZorAutoBasePolyLine* iPolyLine);
  ZorAutoBasePolyLine* GetPolyLine() const;
  void InitSubInterval();  // all points, once
  const ZorAutoBaseSubInterval* GetSubInterval() const { return _SubInterval.get(); }

 private:
  std::unique_ptr<ZorAutoBaseSubInterval> _SubInterval;
  ZorAutoBasePolyLine* _PolyLine = nullptr;
};
