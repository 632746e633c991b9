#pragma once

#include "round/FaceNet.h"

// Between two faces each: others are free, or shrink to a tip.
inline int CountSharpEdges(const TopoDS_Shape& iShape, double iDeflection) {
  const FaceNet net(iShape, iDeflection);
  int sharp = 0;
  for (int edge = 0; edge < net.GetEdgeCount(); ++edge)
    if (net.BordersOf(edge).size() == 2) sharp += !net.IsSmooth(net.BordersOf(edge)[0]);
  return sharp;
}
