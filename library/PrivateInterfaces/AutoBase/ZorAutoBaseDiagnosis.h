#pragma once

#include "AutoBase/ZorAutoBaseUtilities.h"
#include "topology/ZorBody.h"

// A message that shows these cells.
inline ZorHandle<ZorQelDiagnosis> ZorDiagnoseCells(ZorTopOracle* iOracle, const ZorNamedError& iMessage,
                                                   const ZorListPtrZorCell& iCells) {
  const auto diagnosis = ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis(iMessage.Key, iMessage.Catalog));
  const ZorAutoBaseUtilities utilities(iOracle, iOracle->RetrieveThreadContext());
  diagnosis->SetLocation(utilities.CreateBodyFromCellPack(iCells), {}, 0);
  return diagnosis;
}

// The bodies that the error shows.
inline ZorListPtrZorBody ZorGetLocations(const ZorError& iError) {
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  if (const auto* const error = dynamic_cast<const ZorTopOpInError*>(&iError)) error->GetDiagnosisList(diagnoses, 1);
  ZorListPtrZorBody located;
  for (const ZorQelDiagnosis* const diagnosis : diagnoses) {
    ZorListPtrZorBody first, second;
    diagnosis->GetLocation(first, second, 1);
    located.Append(first);
    located.Append(second);
  }
  return located;
}

// A fillet or draft that fails makes a body to show where. Nobody is told of it when the error is caught and another way makes up
// for it. Not for errors that show the bodies of their caller.
inline void ZorRemoveLocations(const ZorError& iError) {
  for (ZorBody* const body : ZorGetLocations(iError)) body->GetFactory()->Remove(body, 1);
}
