#pragma once

#include "AutoBase/ZorAutoBaseUtilities.h"
#include "system/ZorNamedErrors.h"

// A message that shows these cells.
inline ZorHandle<ZorQelDiagnosis> DiagnoseCells(ZorTopOracle* iOracle, const ZorNamedError& iMessage,
                                                const ZorListPtrZorCell& iCells) {
  const auto diagnosis = ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis(iMessage.Key, iMessage.Catalog));
  const ZorAutoBaseUtilities utilities(iOracle, iOracle->RetrieveThreadContext());
  diagnosis->SetLocation(utilities.CreateBodyFromCellPack(iCells), {}, 0);
  return diagnosis;
}

inline void WarnOfFaces(ZorTopOracle* iOracle, const ZorNamedError& iWarning, const ZorListPtrZorCell& iFaces) {
  iOracle->SendWarning(DiagnoseCells(iOracle, iWarning, iFaces));
}

// The first error of a run is raised at its end.
inline void AttachInputError(ZorTopOracle* iOracle, const ZorNamedError& iError, ZorQelDiagnosis* iDiagnosis = nullptr) {
  auto* const error = new ZorTopOpInError(iError.Id, iError.Key, iError.Catalog);
  if (iDiagnosis) {
    iDiagnosis->AddRef();
    error->SetDiagnosisList(iDiagnosis, 0);
  }
  iOracle->AttachError(error);
}
