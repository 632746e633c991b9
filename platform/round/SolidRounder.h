#pragma once

#include <TopoDS_Edge.hxx>
#include <TopoDS_Shape.hxx>
#include <TopoDS_Vertex.hxx>
#include <functional>
#include <gp_Pnt.hxx>
#include <memory>
#include <optional>
#include <vector>

#include "round/ZorOtherWays.h"
#include "system/ZorExport.h"

class KnownFaces;

// A radius that changes along a chain of edges, through what it is at some vertices.
struct VaryingRadius {
  struct Place {
    TopoDS_Vertex Vertex;
    double Radius;
  };
  std::vector<Place> Places;
  double AtOtherEnds = 0;  // of the chain; 0: as at the nearest place
  bool IsLinear = false;   // else it levels out at the ends
};

struct EdgeToRound {
  TopoDS_Edge Edge;
  double Radius;                                           // the largest, where it varies
  std::shared_ptr<const VaryingRadius> Varying = nullptr;  // one for all edges of a chain
  bool IsFollowed = true;                                  // over its smooth continuations
};

struct RoundedSolid {
  TopoDS_Shape Shape;             // with all that could be rounded
  std::vector<TopoDS_Edge> Left;  // of those asked for: stayed sharp, or did so over more than their corners
  // What became of the solid's faces and edges, and which supports the new cells have.
  struct Link {
    TopoDS_Shape Origin, Image;
    bool IsNew;
    int Wall;  // of a new edge, 1 or 2 where it runs on the first or second support of a ribbon, else 0
  };
  std::vector<Link> Links;
  struct Strip {  // the edges that were asked for, and the faces in their place
    std::vector<TopoDS_Shape> Edges, Faces;
  };
  std::vector<Strip> Strips = {};
  std::shared_ptr<const RoundedSolid> Former = nullptr;  // without the last strips, for a body that can't be made with them
  bool IsSound = false;                                  // as the caller's check says
  std::size_t Effort = 0;                                // how long that took, on any machine
};

// Where the skin isn't as it should be, as far as that can be told by places; nothing when all is well.
using SkinCheck = std::function<std::optional<std::vector<gp_Pnt>>(const TopoDS_Shape&)>;

// Rounds edges of a solid, along their smooth continuations, with the ball's own sphere where three ribbons meet. Where convex
// and concave edges meet the odd one is rounded first, so that the others become one smooth chain. The solid must be free of
// closed faces and locations; it isn't altered. Where a ribbon ends in the middle of things a flat face closes it, whose borders
// are sharp: on request ribbons are left out that would take away less sharp edge than they bring, and odd edges go last
// where that leaves less sharp. Then a ball that is too large by a hair gives way to the largest one that fits, too.
// A skin is rounded in the same way: where it has a border, ribbons end as far out as the ball touches both of their walls.
// Ribbons that spoil the skin in the eyes of a check are taken back, and the others go on without them. What is found out about
// faces helps the check, too, if it shares them.
ZorPlatformAPI RoundedSolid RoundEdges(const TopoDS_Shape& iSolid, const std::vector<EdgeToRound>& iEdges,
                                       bool iIsGainWanted = false, const SkinCheck& iFindFaults = {},
                                       const std::shared_ptr<KnownFaces>& ioKnown = nullptr,
                                       ZorOtherWays iOthers = ZorOtherWays::All);
