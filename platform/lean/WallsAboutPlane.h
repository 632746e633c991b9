#pragma once

#include <gp_Pln.hxx>
#include <vector>

#include "lean/DraftStrip.h"
#include "offset/Resurfaced.h"

// A solid whose walls, all on one side of a plane, have turned where that meets them, until they lean by the angle. What lies
// beside them goes on, or ends, at their new places. Null when a wall is neither flat nor upright and round, or when what lies
// beside can't follow.
Resurfaced TurnAboutPlane(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iWalls, const gp_Pln& iPlane,
                          const DraftWay& iWay);

// The plane that all faces of a neutral shape lie in, if there is one.
std::optional<gp_Pln> FindPlaneOf(const TopoDS_Shape& iNeutral);
