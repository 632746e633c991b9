#pragma once

#include "round/RoundingPlan.h"
#include "round/SharpSolid.h"

// The faces that strips put into the solid.

// The strip's own ones, between its ends.
void MakeCells(const SharpSolid& iSolid, StripChain& ioChain, StripCluster& ioCluster);
void AddCells(const SharpSolid& iSolid, const StripFaces& iCells, double iRadius, StripCluster& ioCluster);
// A face where strips meet.
void AddCorner(const SharpSolid& iSolid, const TopoDS_Face& iFace, const std::vector<TipRef>& iStrips, StripCluster& ioCluster);
std::vector<TopoDS_Shape> SupportsAt(const SharpSolid& iSolid, const StripChain& iChain, int iEnd);  // of its last piece there
