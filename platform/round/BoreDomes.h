#pragma once

#include "round/RoundingPlan.h"
#include "round/SharpSolid.h"

// Half a ball in place of the floor of a bore as wide as the ball, or of the top of a pin. Holes in the wall below it, and what
// interrupts the ring on which the ball rests, or the rim itself, go on through it. False where the chain isn't the rim of such a
// floor.
bool MakeDome(const SharpSolid& iSolid, const StripChain& iChain, StripCluster& ioCluster);
