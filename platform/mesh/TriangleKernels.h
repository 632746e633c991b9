#pragma once

#include <array>
#include <cmath>
#include <tuple>

#include "mesh/ZorPolyTriangleTests.h"

// The arithmetic of the tests on triangles, inline for the trees. Include it in sources alone.

// Neighbours must compute the very same numbers at their common edge: no product may be fused into a sum on one side of it.
#ifdef __FP_FAST_FMA
#pragma GCC optimize("fp-contract=off")
#endif

// Nearest point of the edge from corner `iEdge` to the next one. Two triangles with this edge answer the same distance to the
// last bit, whichever way they run it.
inline void FootOnEdge(const ZorMathPoint& iPoint, const ZorMathPoint (&iCorners)[3], int iEdge, ZorPolyTriangleFoot& oFoot) {
  int start = iEdge, end = (iEdge + 1) % 3;
  const auto key = [&](int corner) { return std::tie(iCorners[corner].X, iCorners[corner].Y, iCorners[corner].Z); };
  if (key(end) < key(start)) std::swap(start, end);
  const ZorMathVector edge = iCorners[end] - iCorners[start];
  const double weight = ((iPoint - iCorners[start]) * edge) / edge.SquareNorm();
  oFoot = {(iCorners[start] + weight * edge - iPoint).SquareNorm(), iEdge + 1, {0, 0, 0}};
  oFoot.Weight[start] = 1 - weight;
  oFoot.Weight[end] = weight;
}

inline void FootAtCorner(const ZorMathPoint& iPoint, const ZorMathPoint (&iCorners)[3], int iCorner, ZorPolyTriangleFoot& oFoot) {
  oFoot = {(iCorners[iCorner] - iPoint).SquareNorm(), iCorner + 4, {0, 0, 0}};
  oFoot.Weight[iCorner] = 1;
}

// False for a triangle without height.
inline bool FootOnTriangle(const ZorMathPoint& iPoint, const ZorMathPoint (&iCorners)[3], double iLeastHeight,
                           ZorPolyTriangleFoot& oFoot) {
  const ZorMathVector ab = iCorners[1] - iCorners[0], ac = iCorners[2] - iCorners[0], bc = iCorners[2] - iCorners[1];
  const double longest = std::max({ab.SquareNorm(), ac.SquareNorm(), bc.SquareNorm()});
  const double least = std::max(iLeastHeight * iLeastHeight, 1e-24 * longest);
  const ZorMathVector normal = ab ^ ac;
  const double squareNormal = normal.SquareNorm();
  if (!(squareNormal > least * longest)) return false;

  // Which of the regions around the triangle holds the point: first the corners, then the edges.
  const ZorMathVector ap = iPoint - iCorners[0];
  const double d1 = ab * ap, d2 = ac * ap;
  if (d1 <= 0 && d2 <= 0) return FootAtCorner(iPoint, iCorners, 0, oFoot), true;
  const ZorMathVector bp = iPoint - iCorners[1];
  const double d3 = ab * bp, d4 = ac * bp;
  if (d3 >= 0 && d4 <= d3) return FootAtCorner(iPoint, iCorners, 1, oFoot), true;
  const ZorMathVector cp = iPoint - iCorners[2];
  const double d5 = ab * cp, d6 = ac * cp;
  if (d6 >= 0 && d5 <= d6) return FootAtCorner(iPoint, iCorners, 2, oFoot), true;
  // Twice the signed areas over each edge, seen along the normal, times its length.
  const double overAB = (ab ^ ap) * normal, overBC = (bc ^ bp) * normal, overCA = (ap ^ ac) * normal;
  if (overAB <= 0 && d1 >= 0 && d3 <= 0) return FootOnEdge(iPoint, iCorners, 0, oFoot), true;
  if (overCA <= 0 && d2 >= 0 && d6 <= 0) return FootOnEdge(iPoint, iCorners, 2, oFoot), true;
  if (overBC <= 0 && d4 - d3 >= 0 && d5 - d6 >= 0) return FootOnEdge(iPoint, iCorners, 1, oFoot), true;

  const double height = ap * normal;
  oFoot = {height * height / squareNormal, 0, {0, overCA / squareNormal, overAB / squareNormal}};
  oFoot.Weight[0] = 1 - oFoot.Weight[1] - oFoot.Weight[2];
  return true;
}

// A ray turned and sheared so that it runs from the origin along an axis. The test of a triangle is then one in the plane, with
// edge functions that are exact opposites for the two neighbours of an edge: one of them always takes the ray.
class RayFrame {
 public:
  RayFrame(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection) : _Origin{iOrigin.X, iOrigin.Y, iOrigin.Z} {
    const double direction[3] = {iDirection.X, iDirection.Y, iDirection.Z};
    _Along = 0;
    for (int axis = 1; axis < 3; axis++)
      if (std::abs(direction[axis]) > std::abs(direction[_Along])) _Along = axis;
    _First = (_Along + 1) % 3;
    _Second = (_Along + 2) % 3;
    _Scale = 1 / direction[_Along];
    _ShearFirst = direction[_First] * _Scale;
    _ShearSecond = direction[_Second] * _Scale;
  }
  // The axes of that plane, the one along the ray, and how far the ray leans from that one towards each of the others.
  std::array<int, 3> GetAxes() const { return {_First, _Second, _Along}; }
  std::array<double, 2> GetShears() const { return {_ShearFirst, _ShearSecond}; }

  bool Cross(const ZorMathPoint (&iCorners)[3], ZorPolyRayTriangleCrossing& oCrossing) const {
    const Seen a = See(iCorners[0]), b = See(iCorners[1]), c = See(iCorners[2]);
    const double first = c.X * b.Y - c.Y * b.X, second = a.X * c.Y - a.Y * c.X, third = b.X * a.Y - b.Y * a.X;
    if ((first < 0 || second < 0 || third < 0) && (first > 0 || second > 0 || third > 0)) return false;
    const double sum = first + second + third;
    if (sum == 0) return false;
    oCrossing = {(first * a.Z + second * b.Z + third * c.Z) / sum * _Scale, {first / sum, second / sum, third / sum}};
    return true;
  }

 private:
  struct Seen {
    double X, Y, Z;
  };
  Seen See(const ZorMathPoint& iPoint) const {
    const double point[3] = {iPoint.X - _Origin[0], iPoint.Y - _Origin[1], iPoint.Z - _Origin[2]};
    return {point[_First] - _ShearFirst * point[_Along], point[_Second] - _ShearSecond * point[_Along], point[_Along]};
  }
  double _Origin[3];
  double _ShearFirst, _ShearSecond, _Scale;
  int _First, _Second, _Along;
};

// Where the sphere through the origin with its centre in the unit direction, growing from there, first meets the triangle. The
// spheres lie inside one another, so a contact beyond the triangle's sides means one on a side between. Only what lies before the
// plane at the origin is ever met: false when there is nothing.
inline bool MeetTangentSphere(const ZorMathVector& iDirection, const ZorMathVector (&iCorners)[3], double& oRadius,
                              double (&oWeight)[3]) {
  const double heights[3] = {iCorners[0] * iDirection, iCorners[1] * iDirection, iCorners[2] * iDirection};
  if (heights[0] <= 0 && heights[1] <= 0 && heights[2] <= 0) return false;

  const ZorMathVector normal = (iCorners[1] - iCorners[0]) ^ (iCorners[2] - iCorners[0]);
  const double length = normal.Norm(), offset = normal * iCorners[0], side = offset < 0 ? -1 : 1;
  const double closing = length + side * (normal * iDirection);
  bool isOpen[3] = {true, true, true};  // sides on which the contact may lie
  if (closing > 1e-12 * length) {
    oRadius = side * offset / closing;
    const ZorMathVector contact = oRadius * (iDirection + (side / length) * normal);
    double sum = 0;
    for (int corner = 0; corner < 3; corner++) {
      const ZorMathVector from = iCorners[(corner + 1) % 3] - contact, to = iCorners[(corner + 2) % 3] - contact;
      oWeight[corner] = (from ^ to) * normal;
      isOpen[(corner + 1) % 3] = oWeight[corner] < 0;
      sum += oWeight[corner];
    }
    if (!isOpen[0] && !isOpen[1] && !isOpen[2]) {
      for (double& weight : oWeight) weight /= sum;
      return oRadius > 0;
    }
  }

  oRadius = ZorMathInfinite;
  for (int edge = 0; edge < 3; edge++) {
    if (!isOpen[edge]) continue;
    const int next = (edge + 1) % 3;
    const ZorMathVector along = iCorners[next] - iCorners[edge], &start = iCorners[edge];
    const double rise = along * iDirection, height = heights[edge], square = along.SquareNorm();
    // The height of the contact over the plane at the origin, times the length of the side; then its place on the side, written
    // so that nothing cancels where the side runs along that plane.
    const double top = std::sqrt((height * along - rise * start).SquareNorm() / square);
    double place = height >= 0 ? (rise * start.SquareNorm() - 2 * height * (start * along)) / (square * (top + height))
                               : (top - height) / rise;
    place = place >= 1 ? 1 : place > 0 ? place : 0;
    const ZorMathVector contact = start + place * along;
    const double contactHeight = contact * iDirection, radius = contact.SquareNorm() / (2 * contactHeight);
    if (!(contactHeight > 0) || !(radius < oRadius)) continue;
    oRadius = radius;
    oWeight[edge] = 1 - place;
    oWeight[next] = place;
    oWeight[(edge + 2) % 3] = 0;
  }
  return oRadius < ZorMathInfinite;
}
