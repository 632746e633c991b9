/*
 * Finds how sharp an edge is between its two faces in a shell, and attaches errors that point at
 * cells to the run.
 */
#include "SupportTools.h"

#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "topology/ZorTopTools.h"

std::optional<ZorTopSharpness> FindSharpness(const ZorTopOracle* iOracle, const ZorEdge* iEdge, const ZorShell* iShell,
                                             const ZorBody* iBody) {
  ZorListPtrZorFace faces;
  // An edge on the border of the shell has one face, which gives no angle to judge.
  if (ZorTopTools::GetBnddFacesOnShell(iEdge, iShell, iBody, faces) != 2) return std::nullopt;
  ZorTopSharpness sharpness;
  TopologicalBasic::GetGlobalSharpness(iOracle->GetSoftwareConfiguration(), iEdge, faces[1], faces[2], sharpness, nullptr,
                                       iShell);
  return sharpness;
}

void AttachErrorOfCells(ZorTopOracle* iOracle, const ZorNamedError& iError, const ZorListPtrZorCell& iCells) {
  auto* const error = new ZorTopOpInError(iError.Id, iError.Key, iError.Catalog);
  const ZorHandle<ZorQelDiagnosis> diagnosis = ZorDiagnoseCells(iOracle, iError, iCells);
  // The handle gives up its reference at the end of the function, so the error's list needs one of
  // its own.
  diagnosis->AddRef();
  error->SetDiagnosisList(ZorListPtr<ZorQelDiagnosis>(diagnosis), 0);
  iOracle->AttachError(error);
}
