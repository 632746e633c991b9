#pragma once

#include <set>

#include "round/DividedEdges.h"
#include "round/SharpSolid.h"

// Something that stands beside an edge, or a strip that stopped before it, leaves the rest of the edge sharp, though the ball may
// have room there again.

struct Stretch {  // of an edge, as shares
  double From, To;
};
constexpr double LeastStretch = 0.1;  // in radii: for a strip of its own

// Where a ball that touches both faces beside the edge has room; in thin walls, where it reaches out behind, it may do without.
// Near the ends that are corners others end it in their own ways.
struct EdgeCorners {
  bool IsAtStart, IsAtEnd;
  bool operator==(const EdgeCorners&) const = default;
};
struct BallRoom {
  bool MayGoOn = false;  // beyond the edge: then a short stretch counts at its ends
  bool IsInThinWall = false;
  bool IsPastGrooves = false;  // also where it rests on what goes on beyond them
  // Where one strip gets past what interrupts a support, as a letter does, both sides are one stretch.
  bool IsPastOpenings = false;
  // Shares of the edge at which no ball grows from it, found by one call for the next ones.
  std::set<double>* WithoutBall = nullptr;
};
std::vector<Stretch> FindStretches(const SharpSolid& iSolid, int iEdge, double iRadius, const EdgeCorners& iCorners,
                                   const BallRoom& iRoom = {});

// Where the edge has one kind of angle: convex here, it may be concave there, or smooth.
std::vector<Stretch> FindPartsOfOneKind(const SharpSolid& iSolid, int iEdge, double iRadius);

struct Division {  // of edges, at the ends of their stretches
  EdgeParams At;
  struct Piece {
    TopoDS_Edge Edge;
    int Number;
  };
  std::vector<Piece> WithRoom;
};
void AddStretches(const SharpSolid& iSolid, int iEdge, const std::vector<Stretch>& iStretches, Division& ioDivision);
