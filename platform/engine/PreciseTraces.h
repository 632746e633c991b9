#pragma once

#include <TopoDS_Shape.hxx>

// A file tells how rough it is, often by far too much, and readers draw an edge on the surfaces beside it no better than that.
// Areas and volumes then go wrong, and the next file differs from the first one. Here such edges come back on their surfaces as
// precisely as they can be there, with the tolerances that they really need.
TopoDS_Shape DrawTracesPrecisely(const TopoDS_Shape& iShape);
