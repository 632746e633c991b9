#pragma once

#include "topology/ZorDirectedEdge.h"

class ZorCurve;

// One new curve along both edges, which meet where the first ends: a line, a curve on the surface that both lie on, or one in
// space. Null when the second doesn't go on smoothly, within the angle in radians. The caller removes it.
ZorPlatformAPI ZorCurve* ZorJoinCurves(const ZorDirectedEdge& iFirst, const ZorDirectedEdge& iSecond, double iAngle = 1e-3);
