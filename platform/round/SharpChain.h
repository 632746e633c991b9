#pragma once

#include <TopoDS_Vertex.hxx>
#include <functional>

#include "round/FaceNet.h"

// Sharp edges that go on smoothly through their vertices, with one kind of angle: one ball rolls along all of them.
struct SharpChain {
  std::vector<int> Edges;     // of the net
  double Sign = 1;            // where the ball lies: 1 outside, in a hollow; -1 inside, along a rim
  TopoDS_Vertex Corner = {};  // of a ring that has one, else null
};
// Of the whole net, or those of some edges alone.
ZorPlatformAPI std::vector<SharpChain> FindSharpChains(const FaceNet& iNet, const std::function<bool(int)>& iIsLeftOut = {},
                                                       const std::vector<int>* iEdges = nullptr);
