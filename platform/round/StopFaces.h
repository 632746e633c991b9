#pragma once

#include <optional>

#include "round/RoundingPlan.h"
#include "round/SharpSolid.h"

// The flat face across a strip's end, from which the edge goes on sharp.

// Where its plane meets the sharp edge that the ball rolls along.
struct StopPlace {
  int Edge;
  double Param;
  gp_Pnt Point;
  int Borders[2];  // of the edge, on the sides of both contacts
};
std::optional<StopPlace> FindStopPlace(const SharpSolid& iSolid, const StripChain& iChain, const StopSection& iStop);

struct StopLines {
  gp_Pnt Corner;  // on the sharp edge
  std::vector<std::vector<gp_Pnt>> Sides[2];
};
// From each contact to the sharp edge, by way of the edges between where the contact has left the edge's own face.
std::optional<StopLines> TraceStop(const SharpSolid& iSolid, const StripChain& iChain, const StopSection& iStop);
// On a face, in a plane: from a contact to a point of a border. Empty where there is no such line, or where it leaves the face.
std::vector<gp_Pnt> LineInPlane(const FaceNet& iNet, const BallContact& iFrom, const gp_Pnt2d& iTo, const gp_Vec& iNormal,
                                double iSlack);

TopoDS_Face MakeStopFace(const StripChain& iChain, int iEnd, const StopLines& iLines, const gp_Vec& iAt, const gp_Vec& iAlong);
