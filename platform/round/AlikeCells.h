#pragma once

#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>

// Whether cells that were made at different times have the same place, so that what was found for one does for the other.
bool AreAlike(const TopoDS_Edge& iFirst, const TopoDS_Edge& iSecond);
bool AreAlike(const TopoDS_Face& iFirst, const TopoDS_Face& iSecond);  // by their borders
