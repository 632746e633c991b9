#pragma once

#include "round/RoundingPlan.h"
#include "round/SharpSolid.h"

// Where the strip runs past an opening of a wall, the faces within that one end it: what lies in the open goes.
void TrimAtOpenings(const SharpSolid& iSolid, StripChain& ioChain);
