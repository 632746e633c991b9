/*
 * Passes progress on to the check data, if there is any.
 */
#include "AutoBase/ZorAutoBaseOracle.h"

void ZorAutoBaseOracle::OnProgress(int iState) {
  if (_CheckData) _CheckData->ReportNewProgressBarState(iState);
}
ZorVLXAutoBaseCheckData* ZorAutoBaseOracle::ReadCheckData() { return _CheckData; }
