#pragma once

#include "round/RoundingPlan.h"
#include "round/SharpSolid.h"

// The ball may have room along a part of a chain alone. That part goes on, with stops where it was cut off; what is left of the
// chain becomes chains of its own. False where no part does.
bool KeepRolled(const SharpSolid& iSolid, int iChain, RoundingPlan& ioPlan);
