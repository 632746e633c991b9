#pragma once

#include <TopoDS_Face.hxx>
#include <vector>

#include "round/RoundingPlan.h"

// In the surface's parameters, from the borders alone: exact where these are lines and arcs.
double AreaOfFlat(const TopoDS_Face& iForward);
// What a solid's volume grows by when faces take the place of others. No number where one can't be measured.
double VolumeChange(const std::vector<TopoDS_Shape>& iGone, const std::vector<TopoDS_Shape>& iNew,
                    const std::vector<MissingFace>& iMissing);
