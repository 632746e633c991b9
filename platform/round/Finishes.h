#pragma once

#include "round/StripKind.h"

// How each strip ends, and which ones wait for others, by the edges that meet there: the way to end is chosen here, and made by
// the EndMaker of that kind.
void ChooseFinishes(const RoundingView& iView, const StripKind& iKind, RoundingPlan& ioPlan);
