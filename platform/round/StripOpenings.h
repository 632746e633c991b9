#pragma once

#include "round/RoundingPlan.h"
#include "round/SharpSolid.h"

// Where the strip runs past an opening of a wall, the faces within that one end it: what lies in the open goes. A chain whose end
// on a face lies there, too, is refused: it has to end otherwise.
void TrimAtOpenings(const SharpSolid& iSolid, StripChain& ioChain);
