#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

struct ZorCutSelection;

// The part of a wire between cuts, on the wire's own cells and with the cutting vertices as its new ends; null when a vertex does
// not lie on the wire, or nothing is left. `iKeepsLater`: after one vertex, or between two; else the rest.
ZorBody* ZorSplitWire(ZorBody* iWire, ZorBody* iVertices, bool iKeepsLater, const ZorTopData& iTopData);

// The parts of wires between all vertices of a cutter, or between all places where another wire crosses them, chosen by cells.
// Null when the cutter misses or nothing stays.
ZorBody* ZorSplitWireByCells(ZorBody* iWire, ZorBody* iCutter, const ZorCutSelection& iSelection, const ZorTopData& iTopData);
