#pragma once

#include <TopoDS_Face.hxx>
#include <gp_Pln.hxx>

#include "system/ZorExport.h"

// The space between a flat wall and its new plane, straight out of the wall, whatever lies beside that. Where the two meet it
// narrows to an edge or a corner. Null where the plane crosses the wall.
ZorPlatformAPI TopoDS_Shape MakeStraightWedge(const TopoDS_Face& iWall, const gp_Pln& iNew);
