#pragma once

#include <vector>

#include "round/BallRoller.h"
#include "round/SolidRounder.h"

// A radius that passes through given values along a way, with continuous growth and swell.
class ZorPlatformAPI RadiusLaw {
 public:
  struct Knot {
    double Length, Radius;
  };
  // Linear: straight from knot to knot, and on past the last ones; only beside inner knots it bends. Else it levels out at both
  // ends. A period above 0 makes it a ring.
  RadiusLaw(std::vector<Knot> iKnots, bool iIsLinear, double iPeriod = 0);
  BallSize operator()(double iLength) const;

 private:
  struct Piece {
    Knot From, To;
    double Slopes[2], Bends[2];  // the bends' lengths, of linear pieces
    double Slope = 0;            // between them
  };
  BallSize Evaluate(const Piece& iPiece, double iAt) const;

  bool _IsLinear;
  double _Period;
  std::vector<Piece> _Pieces;
};

// Where on its way the ball has a given radius: as its centre passes the plane across the edges there. Held, it has the same a
// little before and after.
struct RadiusPlace {
  gp_Vec Point, Along;
  double Radius, Hold = 0;
};

// The places of a radius that varies along edges, in any order. The vertices where it is given may be those of edges that these
// have come from.
ZorPlatformAPI std::vector<RadiusPlace> FindRadiusPlaces(const VaryingRadius& iRadius, const std::vector<TopoDS_Edge>& iEdges,
                                                         const std::vector<TopoDS_Edge>& iOrigins);

// Rolls a ball whose radius varies between the places. The start is asked for with any radius, in one plane. Without patches
// where it doesn't get along.
ZorPlatformAPI BallStrip RollThrough(BallRoller& ioRoller, const std::function<BallStation(double iRadius)>& iStart,
                                     const std::vector<RadiusPlace>& iPlaces, bool iIsLinear);
