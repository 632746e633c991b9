#pragma once

#include "round/ClusterMaker.h"

// Round holes that are narrower than the ball, and bosses: their floor, or top, goes for half a ball of their own radius. Turns
// tighter than the ball get its radius, between the same walls. Where that can't be done the edge between them is refused. Their
// clusters have chains of their own, at the plan's end.
std::vector<StripCluster> WidenTurns(const RoundingView& iView, const ClusterMaker& iMaker, RoundingPlan& ioPlan,
                                     TopTools_MapOfShape& ioRefused);
