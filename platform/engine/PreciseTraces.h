#pragma once

#include <TopoDS_Shape.hxx>

#include "system/ZorExport.h"

// A file tells how rough it is, often by far too much, and readers draw an edge on the surfaces beside it no better than that.
// Where the edge bends strongly they miss it by more than they tell. Areas and volumes then go wrong, and the next file differs
// from the first one. Here such edges come back on their surfaces as precisely as they can be there, with the tolerances that
// they need.
TopoDS_Shape DrawTracesPrecisely(const TopoDS_Shape& iShape);

// Where surfaces meet, the engine's intersections and sewing draw edges no better than some 1e-4, jagged where the surfaces
// hardly cross, and corners lie beside the ends of their edges. One such edge spoils a whole file: its readers draw everything as
// roughly as the average, and cut edges off beside the corners. Here edges that only the new shape has come to lie on both
// surfaces and to end in their corners, with the tolerances that they then need. Those that can't, as along surfaces that only
// touch, are cut off like that.
ZorPlatformAPI void DrawMeetingsPrecisely(const TopoDS_Shape& ioNew, const TopoDS_Shape& iOld);
