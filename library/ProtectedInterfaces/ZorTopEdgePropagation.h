#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

// Follows the edges that continue an edge, both ways, as long as there is one way on and it is continuous enough. The result is a
// wire of the body's own edges. In a wire body it follows the wire; in a skin the border of the reference face, the free border,
// or, when tangents or curvatures must match, any edge of the shell.
class ZorBrindleAPI ZorTopEdgePropagation : public ZorTopOperator {
 public:
  ZorTopEdgePropagation(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}

  // Needed where the edge has several faces. The orientation, 1 or -1, turns the result's sense.
  virtual void SetReferenceFace(ZorFace* iFace, short iOrientation) = 0;
  virtual void SetBoundaryMode(int iOnlyFreeEdges) = 0;
  virtual void SetContinuity(int iContinuity) = 0;  // 0 in position, 1 in tangency, 2 in curvature
  // Kind 0: the largest gap (mm), 1: the largest turn (radians), 2: the least ratio of curvatures. A value out of range is
  // refused, and stays.
  virtual void SetTolerance(int iKind, const double& iTolerance) = 0;

  // Why the start (first) and the end of the result don't go on, each with a value that belongs to it.
  enum Diagnosis {
    NothingThere = 0,
    Closed = 1,
    Gap = 2,        // the smallest (mm)
    Corner = 3,     // the smallest turn (radians)
    Curvature = 4,  // the best ratio
    SeveralWays = 5,
    LeavesDomain = 6
  };
  virtual void GetDiagnoses(int (&oCodes)[2], double* oValues) = 0;  // room for two values, or null
};

// Null when an argument is missing. Raises "TopOpIntInvalidInput" when the edge is none of the body's.
ZorBrindleAPI ZorTopEdgePropagation* ZorCreateTopEdgePropagation(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                                 ZorEdge* iEdge);
extern "C" ZorBrindleAPI ZorTopEdgePropagation* ZorLoadTopEdgePropagation(ZorQelStream& ioStream);
