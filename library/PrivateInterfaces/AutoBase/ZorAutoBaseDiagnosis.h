#pragma once

#include "AutoBase/ZorAutoBaseUtilities.h"

// A message that shows these cells.
inline ZorHandle<ZorQelDiagnosis> ZorDiagnoseCells(ZorTopOracle* iOracle, const ZorNamedError& iMessage,
                                                   const ZorListPtrZorCell& iCells) {
  const auto diagnosis = ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis(iMessage.Key, iMessage.Catalog));
  const ZorAutoBaseUtilities utilities(iOracle, iOracle->RetrieveThreadContext());
  diagnosis->SetLocation(utilities.CreateBodyFromCellPack(iCells), {}, 0);
  return diagnosis;
}
