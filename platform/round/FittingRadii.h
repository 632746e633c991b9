#pragma once

#include "round/RoundingTask.h"

// Where the ball is too large by a hair, as in a rib hardly thinner than two of them, or on a ledge hardly narrower than one, the
// largest one that has room rounds the edge, and all that are joined to it by corners: there strips of one radius go together.
std::vector<EdgeToRound> FitRadii(const TopoDS_Shape& iSolid, const std::vector<EdgeToRound>& iEdges);
