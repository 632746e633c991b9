#pragma once

#include "round/RoundingView.h"

// Where a wall between two edges is for a while a little narrower than both strips need, they cross each other: a low ridge stays
// between them, which fades out at its ends. A smaller ball takes it away.

// New edges where new faces nearly go on into what is beside them.
std::vector<int> FindRidges(const RoundingView& iView);
// Rings of one patch are closed faces, which can't be cut. Without a shape where there are none.
TrimSewResult CutClosedFaces(const RoundingView& iView);
