#pragma once

#include <optional>

#include "round/BallStrip.h"
#include "round/RadiusLaw.h"

// Something that ends a ribbon. A flat face across the strip ends it at a section, any other skin cuts it.
struct RibbonLimit {
  TopoDS_Shape Skin;
  int Side = 0;  // the part kept lies where the engine's normals point to, for 1, or behind, for -1; 0: where the help point is
};

struct RibbonRequest {
  // From which the ball goes on over smooth edges: of both walls, and those that the ribbon takes the place of, if any.
  std::vector<int> Faces[3];
  double Radius = 0;                // follows from the faces where some are consumed
  std::vector<RadiusPlace> Places;  // of a ribbon along edges whose radius varies; then the other is one of its size
  bool IsLinear = false;            // between these
  double Sign = 0;                  // 1 outside of the faces, -1 inside; 0: where the edges between them are convex or concave
  std::vector<RibbonLimit> Limits;
  std::optional<gp_Vec> Help;                  // near the part that is wanted
  double Overrun = 0;                          // past the ends of the supports, in radii, for limits that lie there
  bool EndsOnNeighbours = false;               // goes on to the face beyond the support that ends, as far as Overrun
  std::function<bool(const gp_Vec&)> IsClear;  // see BallRoller
};

struct Ribbon {
  StripFaces Cells;
  BallStrip Way;
  double Sign = 0;
  struct Border {
    TopoDS_Edge Edge;
    int Limit;  // of the request; -1: a face of the net
    int Face = -1;
  };
  std::vector<Border> Borders;  // where it was cut
};

// The ribbon of a ball that rolls between the faces; without cells where there is none.
ZorPlatformAPI Ribbon MakeRibbon(const FaceNet& iNet, const RibbonRequest& iRequest);
