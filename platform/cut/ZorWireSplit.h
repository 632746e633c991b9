#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// The part of a wire between cuts, on the wire's own cells and with the cutting vertices as its new ends; null when a vertex does
// not lie on the wire, or nothing is left. `iKeepsLater`: after one vertex, or between two; else the rest.
ZorBody* ZorSplitWire(ZorBody* iWire, ZorBody* iVertices, bool iKeepsLater, const ZorTopData& iTopData);
