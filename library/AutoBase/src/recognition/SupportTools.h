#pragma once

#include <optional>

#include "persistent/ZorTopOracle.h"
#include "topology/ZorBody.h"

// What supports and their graph share.

// Between the two faces that the edge has in the shell; none when it has another number of them.
std::optional<ZorTopSharpness> FindSharpness(const ZorTopOracle* iOracle, const ZorEdge* iEdge, const ZorShell* iShell,
                                             const ZorBody* iBody);

// A message that blames the cells, and the same as an error of the run.
ZorHandle<ZorQelDiagnosis> DiagnoseCells(ZorTopOracle* iOracle, const ZorNamedError& iMessage, const ZorListPtrZorCell& iCells);
void AttachErrorOfCells(ZorTopOracle* iOracle, const ZorNamedError& iError, const ZorListPtrZorCell& iCells);
