#pragma once

#include <Bnd_Box.hxx>
#include <TopoDS_Face.hxx>
#include <vector>

// Of a long spline the parts that come near the boxes, as faces of their own: to intersect one with others takes a time that
// grows with its length. The face itself where that is short, or isn't plain to cut.
std::vector<TopoDS_Face> PartsNear(const TopoDS_Face& iFace, const std::vector<Bnd_Box>& iPlaces);
