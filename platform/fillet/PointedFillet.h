#pragma once

#include <TopoDS_Shell.hxx>
#include <optional>
#include <vector>

#include "fillet/BallRoller.h"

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
// the upper floor, one on the lower floor. The upper one comes first.
struct StepBalls {
  BallContact Floors[2], Wall;
  gp_Vec Centres[2], OnFloors[2], Between;
};
// Where the step is first as high as both radii: each ball touches the wall itself there, and two fillets go on. None where the
// step doesn't become as high.
std::optional<StepBalls> FindStepBalls(const FaceNet& iNet, const FadingStep& iStep);

// What both balls leave from the tip on: a face for each of them, normals out of the matter. Without edges where they find no
// place.
struct StepFaces {
  TopoDS_Face Faces[2];
  TopoDS_Edge Tracks[2];  // on the floors
};
// As far as these balls, where the fillets beyond end with the sections given, or with new ones. Without balls it runs on to the
// other point where the rims meet.
StepFaces MakeStepFaces(const FaceNet& iNet, const FadingStep& iStep, const StepBalls* iEnd, const TopoDS_Edge (&iSections)[2]);

// These faces as a skin. Null where the step neither becomes as high nor fades out again, or the balls find no place.
ZorPlatformAPI TopoDS_Shell MakePointedFillet(const FaceNet& iNet, const FadingStep& iStep);
