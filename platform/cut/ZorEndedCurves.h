#pragma once

#include "topology/ZorBody.h"

// Files tell the curves of an edge from end to end, and where the edge lies on them by its vertices alone. Readers look for these
// on the curves, and may find them elsewhere when the curves run on: an edge comes back far too long then, or on the wrong side
// of its face. Here the splines of edges that a solid has come to end where these do.
ZorPlatformAPI void ZorEndCurvesWithEdges(ZorBody* ioSolid, const ZorBody* iOrigin);

// Where surfaces meet by more than 1e-4 beside an edge that the solid has come to, the edge comes to lie on both, if it still
// ends in its corners: readers of files, and quick integrals, would find another volume, or an outline that crosses itself. Edges
// stay as they are where a flat face would lose its mesh by that. The size is that of the smallest details that matter.
ZorPlatformAPI void ZorDrawRoughEdges(ZorBody* ioSolid, const ZorBody* iOrigin, double iSize);
