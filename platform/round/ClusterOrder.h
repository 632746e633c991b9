#pragma once

#include "round/RoundingView.h"

std::vector<StripCluster> FindClusters(const RoundingPlan& iPlan);

// Whether the ends of two strips take each other's place on a short edge between them, at a ledge: the later one then goes on
// over the fillet of the first. One that takes all of it waits for the other.
bool IsLedgeTaken(const SharpSolid& iSolid, const RoundingPlan& iPlan, const StripCluster& iCluster,
                  const std::vector<StripCluster>& iReady);
// A rim that takes the faces from a longer strip, which would then have no room: it waits too.
bool IsRimInTheWay(const SharpSolid& iSolid, const RoundingPlan& iPlan, const StripCluster& iCluster, const StripChain& iLater);
// Whether a strip would take the foot of what a longer one passes: that would no longer get past it, and goes first.
bool IsFootInTheWay(const RoundingView& iView, const StripCluster& iCluster);
// Whether a strip ends beside the edge of a longer one of the other kind, on what that takes: it can end there as well later, but
// the longer one wouldn't get on past its end.
bool EndsInPlaceOfLonger(const RoundingView& iView, const StripCluster& iCluster);

// Strips may all wait for each other: one turns round a corner on the strip that ends there, whose other end waits for the first.
// The longest such strip, with the end that waits, can be made from the corner to its middle.
std::optional<ChainEnd> FindStripToPart(const RoundingView& iView);
