#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// The same solid without faces that are narrower than its resolution: no mesher can work with them. Their neighbours meet in
// their place. Faces of the origin stay. Where they can't go together one goes, and the caller asks again. Null when there are
// none, or when their neighbours don't meet, or not soundly by the engine's own check.
ZorPlatformAPI ZorBody* ZorCloseSlivers(ZorTopData* iTopData, ZorBody* iSolid, const ZorBody* iOrigin);
