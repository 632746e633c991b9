#pragma once

#include <optional>

#include "geometry/ZorLimitedCurve.h"
#include "topology/ZorBody.h"
#include "topology/ZorCellPlace.h"

// The cell is an edge of the shell, or lies on one, or on an end of one.
bool ZorLiesOnEdge(ZorCell* iCell, const ZorBody* iShell);
// The part of an edge of the shell that runs through three points in their order, within the distance.
std::optional<ZorLimitedCurve> ZorFindShellCurve(const ZorBody* iShell, const ZorMathPoint& iStart, const ZorMathPoint& iMiddle,
                                                 const ZorMathPoint& iEnd, double iDistance);
