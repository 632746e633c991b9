#pragma once

#include "AutoBase/ZorVLXAutoBaseCheckData.h"
#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorTopOracle.h"

// The oracle of an automatic operation. It may count what the run does, for a replay to compare. A copy counts in the same place.
class ZorBrindleTested ZorAutoBaseOracle : public ZorTopOracle {
 public:
  using ZorTopOracle::ZorTopOracle;
  void OnProgress(int iState) override;
  ZorVLXAutoBaseCheckData* ReadCheckData() override;
  void SetCheckData(ZorVLXAutoBaseCheckData* iCheckData) { _CheckData = iCheckData; }  // takes its own reference; or null

 private:
  ZorHandle<ZorVLXAutoBaseCheckData> _CheckData;
};
