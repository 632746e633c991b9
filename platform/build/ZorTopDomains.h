#pragma once

#include "topology/ZorTopOperator.h"

// Fills the body with domains of these very cells: connected faces make one shell, edges one wire even if unordered or
// branching, vertices one domain each. No orientations mean +1. Runs at once.
ZorPlatformAPI void ZorCreateTopCreateDomains(ZorBody* ioBody, const ZorListPtr<ZorCell>& iCells, const short* iOrientations,
                                              ZorListPtr<ZorDomain>* oDomains, ZorTopData* iTopData);
