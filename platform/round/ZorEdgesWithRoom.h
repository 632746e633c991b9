#pragma once

#include <vector>

#include "topology/ZorBody.h"

struct ZorEdgeOfBall {
  ZorEdge* Edge;
  double Radius;
};
// Whether each ball has room along its edge, or along one that meets it at a vertex, over at least so many radii. Others hardly
// ever become round.
ZorPlatformAPI std::vector<bool> ZorFindEdgesWithRoom(const ZorBody& iBody, const std::vector<ZorEdgeOfBall>& iEdges,
                                                      double iLeastRoom = 0);

// Those that lie beside an edge within the strip of a ball that has room there, as the walls of a hole that it passes.
ZorPlatformAPI ZorListPtrZorFace ZorFindFacesInStrips(const ZorBody& iBody, const std::vector<ZorEdgeOfBall>& iEdges,
                                                      const ZorListPtrZorFace& iFaces);
