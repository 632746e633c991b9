#pragma once

#include "topology/ZorBody.h"

// Changes of living cells. They show at once in every body that holds the cells.

struct ZorSplitPieces {
  ZorEdge* First = nullptr;   // the edge itself, which ends at the vertex now
  ZorEdge* Second = nullptr;  // the rest, a new edge on the same edge curve
  explicit operator bool() const { return First != nullptr; }
};
// The edge ends at the vertex, and both pieces stand where it stood: in loops, in wires, in every body. The parameter lies on the
// edge curve or one of its curves; without it the vertex's own place on the edge is taken. No pieces, and no change, when the
// vertex lies farther away than the tolerance, or at an end of the edge.
ZorPlatformAPI ZorSplitPieces SplitEdge(ZorEdge* ioEdge, ZorVertex* iVertex, const ZorCrvParam* iParam = nullptr);

// The vertex lies inside the face from now on, away from its border. 0 when it bounds the face already.
ZorPlatformAPI int BindVertex(ZorFace* ioFace, ZorVertex* iVertex);

struct ZorMergedVertices {
  ZorListPtr<ZorEdge> Moved;   // they end at the kept vertex now
  ZorListPtr<ZorEdge> Closed;  // of these, the ones that ran from one vertex to the other
};
// The first vertex takes the place of the other one, which nothing uses afterwards. Edges keep their parameters.
ZorPlatformAPI ZorMergedVertices MergeVertices(ZorVertex* iKept, ZorVertex* iGone);

// In every domain that holds the cell these stand in its place, in their order along it. Orientations are those against the cell.
ZorPlatformAPI void ReplaceCell(ZorCell* iOld, std::span<const ZorCellUse> iNew);

// Points or curves have changed behind these cells: what was worked out from them is forgotten, from the vertices upwards.
ZorPlatformAPI void TouchCells(const ZorDomain* iDomain);
