#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// The same body, on the origin's own cells wherever these lie in the same place: operations also renew the border of what they
// leave alone. Null when there is nothing to bring back.
ZorPlatformAPI ZorBody* ZorBringBackCells(ZorTopData* iTopData, ZorBody* iBody, ZorBody* iOrigin);
