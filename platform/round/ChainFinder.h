#pragma once

#include "round/RoundingNotes.h"
#include "round/StripKind.h"

// All chains that are asked for and not refused, with their ends: the plan that a round begins with. Some are left out for now,
// as the order wants.
RoundingPlan FindChains(const RoundingView& iView, const StripKind& iKind, RoundingNotes& ioNotes);

void AddChain(const SharpSolid& iSolid, const SharpChain& iChain, double iRadius, RoundingPlan& ioPlan);
void FindTips(const SharpSolid& iSolid, int iChain, RoundingPlan& ioPlan);
