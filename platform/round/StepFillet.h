#pragma once

#include <TopoDS_Shell.hxx>
#include <optional>
#include <vector>

#include "round/BallRoller.h"

// An edge of a step with the faces beside it.
struct StepEdge {
  TopoDS_Edge Edge;
  int Wall, Floor;  // of the net; the wall is the step's own face
};
// A wall between two floors. Both of its rims run in one sense, the convex one comes first.
struct LowStep {
  std::vector<StepEdge> Rims[2];
  gp_Pnt Starts[2];  // one point where the step fades out
  double Radii[2];
  bool IsClosed = false;   // the rims are rings
  int Caps[2] = {-1, -1};  // faces of the net that it runs into at its ends; -1 where it fades out
};

// Where a step is too low for two fillets one above the other, two balls touch each other at its wall: one in the matter under
// the upper floor, one on the lower floor. The upper one comes first.
struct StepBalls {
  BallContact Floors[2], Wall;
  gp_Vec Centres[2], OnFloors[2], Between;
  bool IsBelowSteepRim = false;  // at the end, where the upper rim soon rises too steeply to lie above the lower one
};
// Where a step that fades out at its start is first as high as both radii: each ball touches the wall itself there, and two
// fillets go on. None where it doesn't become as high.
std::optional<StepBalls> FindStepBalls(const FaceNet& iNet, const LowStep& iStep);

// What both balls leave, faces for each of them, normals out of the matter. Empty where they find no place.
struct StepFaces {
  std::vector<TopoDS_Face> Faces[2];
  std::vector<TopoDS_Edge> Tracks[2];  // on the floors
  std::vector<TopoDS_Edge> Ends;       // on the caps
};
// The whole step, or as far as these balls: there the fillets beyond end with the sections given, or with new ones.
StepFaces MakeStepFaces(const FaceNet& iNet, const LowStep& iStep, const StepBalls* iEnd = nullptr,
                        const TopoDS_Edge (&iSections)[2] = {});

// The same as a skin, of a step that fades out at its start. Null where it neither becomes high enough nor fades out again.
ZorPlatformAPI TopoDS_Shell MakePointedFillet(const FaceNet& iNet, const LowStep& iStep);
