#pragma once

#include "topology/ZorBody.h"

// Files tell the curves of an edge from end to end, and where the edge lies on them by its vertices alone. Readers look for these
// on the curves, and may find them elsewhere when the curves run on: an edge comes back far too long then, or on the wrong side
// of its face. Here the splines of edges that a solid has come to end where these do.
ZorPlatformAPI void ZorEndCurvesWithEdges(ZorBody* ioSolid, const ZorBody* iOrigin);
