/*
 * Ties warnings and input errors to an oracle: a warning goes out with a diagnosis of the faces
 * that it concerns, an error may carry one.
 */
#pragma once

#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "system/ZorNamedErrors.h"

inline void WarnOfFaces(ZorTopOracle* iOracle, const ZorNamedError& iWarning, const ZorListPtrZorCell& iFaces) {
  iOracle->SendWarning(ZorDiagnoseCells(iOracle, iWarning, iFaces));
}

// The first error of a run is raised at its end.
inline void AttachInputError(ZorTopOracle* iOracle, const ZorNamedError& iError, ZorQelDiagnosis* iDiagnosis = nullptr) {
  auto* const error = new ZorTopOpInError(iError.Id, iError.Key, iError.Catalog);
  if (iDiagnosis) {
    // The caller keeps its own reference; this one goes with the error.
    iDiagnosis->AddRef();
    error->SetDiagnosisList(iDiagnosis, 0);
  }
  iOracle->AttachError(error);
}
