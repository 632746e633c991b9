#pragma once

#include "round/RoundingNotes.h"
#include "round/RoundingView.h"

// A wall between a convex and a concave edge may be too low for two strips one above the other: all along, or near the place
// where it fades out.

// Puts those that fade out into the plan; answers the ones to be rounded as a whole.
std::vector<ChainStep> FindSteps(const RoundingView& iView, RoundingPlan& ioPlan, RoundingNotes& ioNotes);
// The chain and another one with nothing but a wall between them; none where that was tried before.
std::optional<ChainStep> FindStepOf(const RoundingView& iView, int iChain);
// Whether a wall is just as high as the ball: nothing of it is left for the strip along its other rim.
bool UsesUpWall(const SharpSolid& iSolid, const StripChain& iChain);

// Steps whose floor was too narrow may go on over the fillets that were made beside them since. False when there is nothing new.
bool ReviveSteps(const SharpSolid& iSolid, RoundingProgress& ioProgress);

// The ball of one of the chains where the step has become high enough for both.
BallStation BallAtStep(const SharpSolid& iSolid, const ChainStep& iStep, int iWhich, BallStation iGuess = {});
