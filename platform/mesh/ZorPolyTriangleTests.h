#pragma once

#include "math/ZorMathBox.h"
#include "system/ZorBaseUnknown.h"

// Tests of one triangle or box, the same that ZorPolyMeshTree runs on whole meshes. They are light values and hold no memory.

// The point of a triangle nearest to a given one.
struct ZorPolyTriangleFoot {
  double SquareDistance = -1;
  int Feature = 7;  // 0 inside; 1, 2, 3 on the edge from corner 1, 2, 3 to the next; 4, 5, 6 at corner 1, 2, 3; 7 unset
  double Weight[3] = {2, 2, 2};  // of the corners, sum 1
};

class ZorPlatformAPI ZorPolyPointTriangleDistance {
 public:
  // Triangles whose height is not above the first tolerance (a length) are degenerate.
  explicit ZorPolyPointTriangleDistance(double iTolerance = 0, double /*iTouchingLength*/ = 0) : _Tolerance(iTolerance) {}
  // 0 done; E_FAIL for a degenerate triangle, the result then stays as it was.
  HRESULT Run(const ZorMathPoint& iPoint, const ZorMathPoint& iFirst, const ZorMathPoint& iSecond, const ZorMathPoint& iThird,
              ZorPolyTriangleFoot& oFoot) const;

 private:
  double _Tolerance;
};

// A crossing at origin + Parameter x direction.
struct ZorPolyRayTriangleCrossing {
  double Parameter = 0;
  double Weight[3] = {2, 2, 2};
};

class ZorPlatformAPI ZorPolyRayTriangleIntersector {
 public:
  explicit ZorPolyRayTriangleIntersector(double /*iTolerance*/ = 0) {}
  // 0 for a crossing, also behind the origin, where the parameter is negative; 1 for none. Of two triangles with a common edge, a
  // line through the edge crosses at least one. A triangle seen edge-on is not crossed.
  HRESULT Run(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection, const ZorMathPoint& iFirst,
              const ZorMathPoint& iSecond, const ZorMathPoint& iThird, ZorPolyRayTriangleCrossing& oCrossing,
              const void* = nullptr) const;
};

struct ZorPolyRayBoxEntry {
  double Parameter = -1;  // where the ray enters; 0 when it starts inside
  bool IsHit = false;
};

class ZorPlatformAPI ZorPolyRayAABBIntersector {
 public:
  // The first tolerance (a length) widens the box.
  explicit ZorPolyRayAABBIntersector(double iTolerance = 0, double = 0) : _Tolerance(iTolerance) {}
  // 0 when the question has an answer; E_FAIL for an empty box or a direction without length.
  HRESULT Run(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection, const ZorMathBox& iBox,
              ZorPolyRayBoxEntry& oEntry) const;

 private:
  double _Tolerance;
};
