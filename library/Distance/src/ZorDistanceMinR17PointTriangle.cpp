/*
 * Finds the place on a triangle nearest to a point by trying its corners, then its sides, then its
 * inside.
 */
#include "ZorDistanceMinR17PointTriangle.h"

#include <algorithm>

ZorDistanceMinR17Triangle::ZorDistanceMinR17Triangle(const ZorDistanceFacet& iFacet) {
  std::copy_n(iFacet.Corner, 3, _Corners);
  _Normal = (_Corners[2] - _Corners[0]) ^ (_Corners[1] - _Corners[0]);
  // These lie in the plane of the triangle and point outwards.
  for (int side = 0; side < 3; side++) _EdgeNormals[side] = (GetCorner(side) - GetCorner(side + 1)) ^ _Normal;
}

ZorMathPoint ZorDistanceMinR17PointTriangle::FindFoot() const {
  for (int corner = 0; corner < 3; corner++)
    if (IsBeyondVertex(corner, corner + 2) && IsBeyondVertex(corner, corner + 1)) return _Triangle.GetCorner(corner);
  for (int side = 0; side < 3; side++) {
    if (IsBeyondVertex(side, side + 1) || IsBeyondVertex(side + 1, side)) continue;
    const ZorMathPoint& start = _Triangle.GetCorner(side);
    // A negative product puts the point on the inner side of this edge. For corners (0,0), (1,0),
    // (0,1) and the point (0.5,-1), side 0 gives 1, and the foot is (0.5,0).
    if ((_Point - start) * _Triangle.GetEdgeNormal(side) < 0) continue;
    const ZorMathVector along = _Triangle.GetCorner(side + 1) - start;
    return start + along * ((_Point - start) * along / along.SquareNorm());
  }
  // Neither a corner nor a side holds the foot, so it is the point's projection onto the plane.
  const ZorMathVector& normal = _Triangle.GetNormal();
  return _Point - normal * ((_Point - _Triangle.GetCorner(0)) * normal / normal.SquareNorm());
}

double ZorDistanceMinR17PointTriangle::ComputeSquareDistance(ZorMathPoint& oFoot) const {
  oFoot = FindFoot();
  return (_Point - oFoot).SquareNorm();
}
