#pragma once

#include "round/BallRoller.h"

// What is cut off: from the sharp edge so far along the first support, and so far along the second; with an angle (radians),
// there to where the strip meets it that makes the angle with the first, and the second length only says about where that is.
struct ChamferSize {
  double Lengths[2];
  double Angle = 0;
  double Largest() const { return std::max(Lengths[0], Lengths[1]); }
};

// One edge on the way along a chain, as border of its two supports.
struct ChamferEdge {
  int Borders[2];
  bool IsReversed;  // passed from its end to its start
};

// The strip along edges that go on smoothly, in order. Lengths are taken straight, in the plane across the edge. Its centre lies
// where the edge would, mirrored at the section. An open one goes on past its ends, for a later cut. Without patches where it
// can't follow the edges.
BallStrip MakeChamferStrip(const FaceNet& iNet, const std::vector<ChamferEdge>& iEdges, const ChamferSize& iSize, bool iIsClosed);
