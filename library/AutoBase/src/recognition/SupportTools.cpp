#include "SupportTools.h"

#include "AutoBase/ZorAutoBaseUtilities.h"
#include "topology/ZorTopTools.h"

std::optional<ZorTopSharpness> FindSharpness(const ZorTopOracle* iOracle, const ZorEdge* iEdge, const ZorShell* iShell,
                                             const ZorBody* iBody) {
  ZorListPtrZorFace faces;
  if (ZorTopTools::GetBnddFacesOnShell(iEdge, iShell, iBody, faces) != 2) return std::nullopt;
  ZorTopSharpness sharpness;
  TopologicalBasic::GetGlobalSharpness(iOracle->GetSoftwareConfiguration(), iEdge, faces[1], faces[2], sharpness, nullptr,
                                       iShell);
  return sharpness;
}

ZorHandle<ZorQelDiagnosis> DiagnoseCells(ZorTopOracle* iOracle, const ZorNamedError& iMessage, const ZorListPtrZorCell& iCells) {
  const auto diagnosis = ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis(iMessage.Key, iMessage.Catalog));
  const ZorAutoBaseUtilities utilities(iOracle, iOracle->RetrieveThreadContext());
  diagnosis->SetLocation(utilities.CreateBodyFromCellPack(iCells), {}, 0);
  return diagnosis;
}

void AttachErrorOfCells(ZorTopOracle* iOracle, const ZorNamedError& iError, const ZorListPtrZorCell& iCells) {
  auto* const error = new ZorTopOpInError(iError.Id, iError.Key, iError.Catalog);
  const ZorHandle<ZorQelDiagnosis> diagnosis = DiagnoseCells(iOracle, iError, iCells);
  diagnosis->AddRef();
  error->SetDiagnosisList(ZorListPtr<ZorQelDiagnosis>(diagnosis), 0);
  iOracle->AttachError(error);
}
