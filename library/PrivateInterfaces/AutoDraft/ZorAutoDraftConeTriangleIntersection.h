#pragma once

#include "Registration/ZorBrindleTested.h"
#include "math/ZorMathPoint.h"

// Corners of a triangle.
struct ZorAutoDraftTriangle {
  ZorMathPoint Corner[3];
  const ZorMathPoint& operator[](int iCorner) const { return Corner[iCorner]; }
};

// Tests of a cone, one half of it, against triangles.
class ZorBrindleTested ZorAutoDraftConeTriangleIntersection {
 public:
  // What lies within the radius of the apex doesn't count.
  ZorAutoDraftConeTriangleIntersection(double iCosAngle, const ZorMathDirection& iAxis, double iRadius, double iLengthTolerance);
  bool ComputeConeTriangleIntersection(const ZorMathPoint& iApex, const ZorAutoDraftTriangle& iTriangle);

  // Where the apex of the last test was within the radius: the triangle's plane, its edges 0-1, 0-2 and 1-2.
  enum Near : int { Plane = 1, Edge01 = 2, Edge02 = 4, Edge12 = 8 };
  int GetNearFlags() const { return _NearFlags; }

  // Twice its area is below the square of the length tolerance: it meets nothing.
  static bool IsDegenerate(const ZorAutoDraftTriangle& iTriangle, double iLengthTolerance);
  // Whether the ray meets the inside of the triangle.
  static bool IsPiercedByRay(const ZorMathPoint& iFrom, const ZorMathVector& iDirection, const ZorAutoDraftTriangle& iTriangle);
  // Whether a point lies within the radius of the ray from another one along the unit direction, and hardly before it. The offset
  // is signed, across the plane of the two directions.
  static bool IsPointInTubeAhead(const ZorMathPoint& iFrom, const ZorMathVector& iDirection, const ZorMathPoint& iPoint,
                                 const ZorMathVector& iOther, double iRadius, double& oOffset);

 private:
  void FindNearFlags(const ZorMathPoint& iApex, const ZorAutoDraftTriangle& iTriangle);

  ZorMathDirection _Axis;
  double _SquaredCosine;
  double _Radius;
  double _LengthTolerance;
  int _NearFlags = 0;
};

// The last contact of a sliding cone with a triangle.
struct ZorAutoDraftSlidingContact {
  enum Type { Vertex = 0, Edge = 1, None = 2 } Is = None;
  int First = -1, Second = -1;  // corners, 0 to 2: the vertex, or the ends of the edge
  double Param = 0;             // of the apex on its way
  ZorMathPoint Point;           // of the contact, when the cone slides along its axis
};

// Slides the apex of a cone and finds where it touches a triangle last.
class ZorBrindleTested ZorAutoDraftSlidingConeContact {
 public:
  ZorAutoDraftSlidingConeContact(double iCosAngle, const ZorMathDirection& iAxis)
      : _Axis(iAxis), _SquaredCosine(iCosAngle * iCosAngle) {}

  // Roots of a t^2 + 2 b t + c from 0 to the maximum, the larger one first; how many. One that is beyond by rounding counts as
  // the limit.
  static int SolveQuadratic(double iA, double iB, double iC, double iMaximum, double (&oRoots)[2]);
  // The parameter runs from 0 to 1. Without contact it is 0.
  ZorAutoDraftSlidingContact ComputeLastContactOnSegment(const ZorMathPoint& iFrom, const ZorMathPoint& iTo,
                                                         const ZorAutoDraftTriangle& iTriangle) const;
  // The parameter is the way from the point along the axis.
  ZorAutoDraftSlidingContact ComputeLastContactAlongAxis(const ZorMathPoint& iFrom, const ZorAutoDraftTriangle& iTriangle) const;

 private:
  ZorAutoDraftSlidingContact ComputeLastContact(const ZorMathPoint& iFrom, const ZorMathVector& iWay, double iMaximum,
                                                const ZorAutoDraftTriangle& iTriangle) const;

  ZorMathDirection _Axis;
  double _SquaredCosine;
};
