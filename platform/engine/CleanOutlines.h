#pragma once

#include <TopoDS_Shape.hxx>

// Outlines from files hold edges without length, and slits: they run along a line and back again, round nothing or round a sliver that
// is narrower than the tolerances of the two edges beside it. Faces come back without these, their neighbours at a slit with one edge in
// common.
TopoDS_Shape CleanOutlines(const TopoDS_Shape& iShape);
