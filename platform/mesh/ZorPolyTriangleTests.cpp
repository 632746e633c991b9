/*
 * Answers questions about a single triangle or box. The triangle tests hand the geometry to shared
 * kernels and turn the outcome into a result code, while the box test is worked out here.
 */
#include "mesh/ZorPolyTriangleTests.h"

#include "mesh/TriangleKernels.h"

HRESULT ZorPolyPointTriangleDistance::Run(const ZorMathPoint& iPoint, const ZorMathPoint& iFirst, const ZorMathPoint& iSecond,
                                          const ZorMathPoint& iThird, ZorPolyTriangleFoot& oFoot) const {
  return FootOnTriangle(iPoint, {iFirst, iSecond, iThird}, _Tolerance, oFoot) ? S_OK : E_FAIL;
}

HRESULT ZorPolyRayTriangleIntersector::Run(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection,
                                           const ZorMathPoint& iFirst, const ZorMathPoint& iSecond, const ZorMathPoint& iThird,
                                           ZorPolyRayTriangleCrossing& oCrossing, const void*) const {
  if (iDirection.SquareNorm() == 0) return S_FALSE;
  return RayFrame(iOrigin, iDirection).Cross({iFirst, iSecond, iThird}, oCrossing) ? S_OK : S_FALSE;
}

HRESULT ZorPolyRayAABBIntersector::Run(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection, const ZorMathBox& iBox,
                                       ZorPolyRayBoxEntry& oEntry) const {
  double low[3], high[3];
  if (!iBox.GetLimits(low, high) || iDirection.SquareNorm() == 0) return E_FAIL;
  const double origin[3] = {iOrigin.X, iOrigin.Y, iOrigin.Z}, direction[3] = {iDirection.X, iDirection.Y, iDirection.Z};
  // Starting at 0 rules out boxes behind the origin: their exit is negative and so below the
  // entry.
  double entry = 0, exit = ZordoubleMax;
  for (int axis = 0; axis < 3; axis++) {
    const double toLow = low[axis] - _Tolerance - origin[axis], toHigh = high[axis] + _Tolerance - origin[axis];
    if (direction[axis] == 0) {
      // A ray parallel to these two faces and outside them can't hit. A miss is also S_OK, and
      // oEntry then keeps what it held.
      if (toLow > 0 || toHigh < 0) return S_OK;
      continue;
    }
    // A negative direction meets the high face first: from 5 with direction -1, faces at 2 and 4
    // give 3 and 1, so the ray is between them from 1 to 3.
    const double first = toLow / direction[axis], second = toHigh / direction[axis];
    entry = std::max(entry, std::min(first, second));
    exit = std::min(exit, std::max(first, second));
  }
  if (entry <= exit) oEntry = {entry, true};
  return S_OK;
}
