#pragma once

#include <functional>
#include <vector>

#include "offset/Resurfaced.h"

// Moves walls of a solid as if nothing stood on them or were sunk into them. What lies within their borders alone, such as
// letters, bosses and bores, comes back afterwards: there it goes on up to the new place, or ends. So does what hangs over a
// border, as a hook beside a wall does, and what is sunk into level ground beside them where they would pass it. Null where there
// is nothing of that kind, or where it can't come back.
using WallMover =
    std::function<Resurfaced(const TopoDS_Shape& iSolid, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls)>;
ZorPlatformAPI Resurfaced MoveBare(const TopoDS_Shape& iSolid, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls,
                                   const gp_Vec& iPull, const WallMover& iMover);
