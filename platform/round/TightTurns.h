#pragma once

#include "round/RoundingPlan.h"
#include "round/SharpSolid.h"

// What is left between a wall and the ball that rolls along its rim, as a share of the way: 0 where both are equally round. Tells
// the wall where there is less than all.
double RoomAt(const SharpSolid& iSolid, int iEdge, double iSign, double iRadius, int& oFace);

// The rim without the turns where the ball stays in its place.
std::vector<SharpChain> PartAtTurns(const SharpSolid& iSolid, const SharpChain& iChain, double iRadius,
                                    std::vector<TightTurn>& ioTurns);
