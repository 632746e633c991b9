#pragma once

#include <TopoDS_Face.hxx>
#include <gp_Pln.hxx>
#include <gp_Vec.hxx>

#include "offset/Resurfaced.h"
#include "system/ZorExport.h"

// The space between a flat wall and its new plane, straight out of the wall, whatever lies beside that. Where the two meet it
// narrows to an edge or a corner. Null where the plane crosses the wall.
ZorPlatformAPI TopoDS_Shape MakeStraightWedge(const TopoDS_Face& iWall, const gp_Pln& iNew);

// The same wedge, to add, with what it takes to end on slopes beyond the wall's level borders. Straight out of the wall it has
// ledges over bevels, and hangs over valleys and the rounds at its foot.
ZorPlatformAPI TopoDS_Shape EndOnSlopes(const TopoDS_Shape& iWedge, const TopoDS_Face& iWall, const gp_Pln& iNew,
                                        const FaceMaps& iMaps, const gp_Vec& iPull);
