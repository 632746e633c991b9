#pragma once

#include "round/ChamferStrip.h"
#include "round/SolidRounder.h"

struct EdgeToChamfer {
  TopoDS_Edge Edge;
  ChamferSize Size;   // with an angle the second length follows
  TopoDS_Face First;  // the first support; null where both lengths are the same
};

// Cuts edges of a solid off, each along its smooth continuations, or fills hollow ones. Three strips that meet end on a plane
// through the points where their tracks cross. For the rest, see RoundEdges.
ZorPlatformAPI RoundedSolid ChamferEdges(const TopoDS_Shape& iSolid, const std::vector<EdgeToChamfer>& iEdges);
