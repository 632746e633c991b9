#pragma once

#include "topology/ZorDomain.h"

// Gives edges the curves on a face's surface that they lack, so that every loop closes in the parameter plane: round a periodic
// surface it may run past the limits, and where the surface meets itself an edge has two curves. Raises an input error when an
// edge does not lie on the surface.
ZorPlatformAPI void ZorCompleteLoopCurves(ZorSurface* iSurface, short iOrientation, const ZorListPtr<ZorDomain>& iLoops);

// Beside the curve that a neighbour on the same surface keeps (null: there is none). That of the left side stands first.
ZorPlatformAPI void ZorAddSideCurve(ZorEdgeCurve* ioCurve, const ZorEdgeCurveMember& iMember, ZorPCurve* iNeighbour,
                                    bool iIsRight);
