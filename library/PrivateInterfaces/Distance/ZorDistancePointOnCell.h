#pragma once

#include "Distance/ZorDistanceTree.h"
#include "topology/ZorBody.h"

// A place on a vertex, edge or face that may move there: parameters within a box. On an edge the first parameter alone counts.
struct ZorDistancePointOnCell {
  ZorCell* Cell = nullptr;
  const ZorSurface* Surface = nullptr;  // of a face
  const ZorCurve* Curve = nullptr;      // of an edge, the innermost reference curve: it has the edge curve's parameters
  int Freedom = 0;                      // number of parameters that may change
  double Param[2] = {0, 0}, Low[2] = {0, 0}, High[2] = {0, 0};
  ZorMathPoint Point;  // in the body's own frame

  static ZorDistancePointOnCell OnVertex(ZorVertex* iVertex);
  static ZorDistancePointOnCell OnEdge(ZorEdge* iEdge, double iParam);
  static ZorDistancePointOnCell OnFace(ZorFace* iFace, const ZorSurParam& iParam);
  ZorSurParam GetSurParam() const { return {Param[0], Param[1]}; }
};

struct ZorDistanceBodyBodyResult {
  double Distance = ZorMathInfinite;
  ZorDistancePointOnCell Sites[2];  // on the lowest cells that carry the points, or in a volume
  bool IsFound() const { return Sites[0].Cell != nullptr; }
};

// Moves both sites down to where their distance no longer shrinks within the boxes, and answers it. Neither moves farther than
// the given length in one step, so that the way ends in the valley where it began.
double ZorConvergeSites(ZorDistancePointOnCell& ioFirst, ZorDistancePointOnCell& ioSecond, const ZorDistancePlacement& iPlacement,
                        double iLongestStep);

// Moves the site up to where it no longer gets farther in the direction, a unit vector of its body's frame. Answers how far that
// is from the frame's origin.
double ZorClimbSite(ZorDistancePointOnCell& ioSite, const ZorMathVector& iDirection, double iLongestStep);

// Puts the site on the lowest cell that is there. False outside its face.
bool ZorSettleSite(ZorDistancePointOnCell& ioSite);

// Solves a symmetric system of up to four equations whose diagonal is about 1. False when the matrix isn't positive.
bool ZorSolvePositive(double (&ioMatrix)[4][4], double (&ioValues)[4], int iSize);
