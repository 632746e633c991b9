#pragma once

#include <TopoDS_Shell.hxx>
#include <optional>
#include <vector>

#include "fillet/FaceNet.h"

// An edge of a step, seen from the point where the step fades out, with the faces beside it.
struct StepEdge {
  TopoDS_Edge Edge;
  int Wall, Floor;  // of the net; the wall is the step's own face
};
// Both rims of a step, from that point on: the convex one first.
struct FadingStep {
  std::vector<StepEdge> Rims[2];
  gp_Pnt Tip;
  double Radii[2];
};

// Where a step is too low for two fillets one above the other, two balls touch each other at its wall: one in the matter under
// the upper floor, one on the lower floor. What they leave narrows to a point where the step fades out, and goes on smoothly into
// both fillets where the step is as high as both radii. One face for each ball, normals out of the matter; null where the step
// doesn't become as high, or the balls find no place.
ZorPlatformAPI TopoDS_Shell MakePointedFillet(const FaceNet& iNet, const FadingStep& iStep);
