#pragma once

#include "round/RoundingView.h"

// What has to change on faces that strips end on, before these can be sewn in. Without images where nothing has to.

// A strip widens the face that it ends on where the edges round that are of the other kind. Where that one is split from the
// strip's edge on, and both parts lie in one plane, they become one first.
TrimSewResult JoinCaps(const RoundingView& iView, const std::vector<StripCluster>& iClusters);
// A spline surface may end where its face does. Where a strip ends beyond that it has to go on first.
TrimSewResult ExtendCaps(const RoundingView& iView, const std::vector<StripCluster>& iClusters);
