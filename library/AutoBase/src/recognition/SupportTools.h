#pragma once

#include <optional>

#include "persistent/ZorTopOracle.h"
#include "topology/ZorBody.h"

// What supports and their graph share.

// Between the two faces that the edge has in the shell; none when it has another number of them.
std::optional<ZorTopSharpness> FindSharpness(const ZorTopOracle* iOracle, const ZorEdge* iEdge, const ZorShell* iShell,
                                             const ZorBody* iBody);

// An error of the run that blames the cells.
void AttachErrorOfCells(ZorTopOracle* iOracle, const ZorNamedError& iError, const ZorListPtrZorCell& iCells);
