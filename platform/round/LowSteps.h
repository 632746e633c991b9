#pragma once

#include "round/RoundingView.h"

// The ball of one of the chains where the step has become high enough for both.
BallStation BallAtStep(const SharpSolid& iSolid, const ChainStep& iStep, int iWhich, BallStation iGuess = {});
