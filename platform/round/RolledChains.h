#pragma once

#include "round/RoundingView.h"

// The ball may have room along a part of a chain alone. That part goes on, with stops where it was cut off; what is left of the
// chain becomes chains of its own. False where no part does.
bool KeepRolled(const SharpSolid& iSolid, int iChain, RoundingPlan& ioPlan);

// Where something interrupts the edge alone, as a bore at the foot of a wall does, the strip may run on to the next chain beyond
// the gap. Those that run past openings of any kind, or could only stop there, take that with them.
void JoinPastGaps(const RoundingView& iView, RoundingPlan& ioPlan);

// Whether the ball of a chain passes beside the place on its edges.
bool ComesBy(const StripChain& iChain, const gp_Vec& iPoint);
// The vertex of a ring that lies between both ends of the ball's way; null where it passes all.
TopoDS_Vertex FindVertexInGap(const SharpSolid& iSolid, const StripChain& iChain);
