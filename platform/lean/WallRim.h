#pragma once

#include <TopoDS_Face.hxx>
#include <vector>

#include "lean/DraftStrip.h"

// The outward normal that a flat wall gets, by whatever way it is drafted. It leans about its rim: the upper one to add matter,
// the foot to remove it. Where most of that is straight the wall keeps this line, also a slanting one. Else the line is level.
gp_Vec FindLeaningNormal(const std::vector<TopoDS_Face>& iWall, const gp_Vec& iNormal, const DraftWay& iWay);
