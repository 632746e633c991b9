/*
 * Tests a cone against one triangle, with the apex standing still or sliding along a straight way.
 * The standing test first marks which parts of the triangle lie within a radius of the apex, so
 * that a triangle the apex sits on is no hit, then tries corners, edges and the inside. The
 * sliding tests solve quadratics for where a corner or an edge touches the cone, and keep the
 * greatest param. Both use (axis * v)^2 - cos^2 * v^2, which is not below 0 in the cone and in its
 * mirror image; the sign of axis * v tells these apart.
 */
#include "AutoDraft/ZorAutoDraftConeTriangleIntersection.h"

#include <algorithm>
#include <cmath>

#include "math/ZorMathConstants.h"
#include "mesh/ZorPolyTriangleTests.h"
#include "stream/ZorQelOutput.h"

using Contact = ZorAutoDraftSlidingContact;
using Intersection = ZorAutoDraftConeTriangleIntersection;
using Sliding = ZorAutoDraftSlidingConeContact;
using Triangle = ZorAutoDraftTriangle;

namespace {
struct TriangleEdge {
  int From, To, Near;
};
constexpr TriangleEdge Edges[] = {{0, 1, Intersection::Edge01}, {0, 2, Intersection::Edge02}, {1, 2, Intersection::Edge12}};
}  // namespace

// Squaring loses the sign of the cosine, so the half angle must not exceed 90 degrees.
Intersection::ZorAutoDraftConeTriangleIntersection(double iCosAngle, const ZorMathDirection& iAxis, double iRadius,
                                                   double iLengthTolerance)
    : _Axis(iAxis), _SquaredCosine(iCosAngle * iCosAngle), _Radius(iRadius), _LengthTolerance(iLengthTolerance) {}

bool Intersection::IsDegenerate(const Triangle& iTriangle, double iLengthTolerance) {
  // The norm is twice the area. With a tolerance of 0.001, sides of 1 and 1e-7 at a right angle
  // give 1e-7, which is below 1e-6.
  return ((iTriangle[1] - iTriangle[0]) ^ (iTriangle[2] - iTriangle[0])).Norm() < iLengthTolerance * iLengthTolerance;
}

// Needs a triangle that isn't degenerate, as it divides by the lengths of the normal and of the
// edges.
void Intersection::FindNearFlags(const ZorMathPoint& iApex, const Triangle& iTriangle) {
  _NearFlags = 0;
  ZorMathVector normal = (iTriangle[1] - iTriangle[0]) ^ (iTriangle[2] - iTriangle[0]);
  normal.Normalize();
  // No edge is nearer than the plane, so the edges needn't be tried.
  if (std::abs((iApex - iTriangle[0]) * normal) >= _Radius) return;
  _NearFlags = Plane;
  for (const TriangleEdge& edge : Edges) {
    const ZorMathVector way = iTriangle[edge.To] - iTriangle[edge.From], toApex = iApex - iTriangle[edge.From];
    const double foot = std::clamp(toApex * way / way.SquareNorm(), 0., 1.);
    if ((toApex - foot * way).SquareNorm() < _Radius * _Radius) _NearFlags |= edge.Near;
  }
}

bool Intersection::ComputeConeTriangleIntersection(const ZorMathPoint& iApex, const Triangle& iTriangle) {
  _NearFlags = 0;
  if (IsDegenerate(iTriangle, _LengthTolerance)) {
    ZorQelOutput::GetOut() << "Lomzy Triangle invalide dans ZorAutoDraftConeTriangleIntersection::"
                              "ComputeConeTriangleIntersection\n";
    return false;
  }
  FindNearFlags(iApex, iTriangle);

  // A corner is inside where this is not below 0.
  ZorMathVector way[3];
  double height[3], inside[3];
  bool isAnyInFront = false;
  for (int corner = 0; corner < 3; corner++) {
    way[corner] = iTriangle[corner] - iApex;
    height[corner] = _Axis * way[corner];
    inside[corner] = height[corner] * height[corner] - _SquaredCosine * way[corner].SquareNorm();
    if (height[corner] < 0) continue;
    int bothEdges = 0;
    for (const TriangleEdge& edge : Edges)
      if (edge.From == corner || edge.To == corner) bothEdges |= edge.Near;
    // A corner in the cone is a hit unless both its edges are near the apex. With a squared cosine
    // of 0.25, a corner 1 ahead and 1 aside gives 1 - 0.25 * 2 = 0.5, inside; 3 aside gives 1 -
    // 0.25 * 10 = -1.5, outside.
    if (inside[corner] >= 0 && (_NearFlags & bothEdges) != bothEdges) return true;
    isAnyInFront = true;
  }
  if (!isAnyInFront) return false;

  // Between its ends an edge comes nearest to the axis where this quadratic has its maximum.
  for (const TriangleEdge& edge : Edges) {
    if ((_NearFlags & edge.Near) || (height[edge.From] < 0 && height[edge.To] < 0)) continue;
    const ZorMathVector along = iTriangle[edge.To] - iTriangle[edge.From];
    const double rise = height[edge.To] - height[edge.From];
    const double square = rise * rise - _SquaredCosine * along.SquareNorm();
    // The quadratic is then greatest at an end of the edge, and the corners were looked at above.
    if (square >= 0) continue;
    const double linear = height[edge.From] * rise - _SquaredCosine * (along * way[edge.From]);
    const double place = -linear / square;
    // The last term is the value at the maximum. The height there must not be below 0, or the edge
    // meets only the mirrored cone.
    if (place >= 0 && place <= 1 && height[edge.From] + place * rise >= 0 && inside[edge.From] + place * linear >= 0) return true;
  }
  // If corners and edges are all outside, the cone can meet only the inside of the triangle, and
  // then its axis goes through too.
  return _NearFlags == 0 && IsPiercedByRay(iApex, _Axis, iTriangle);
}

bool Intersection::IsPiercedByRay(const ZorMathPoint& iFrom, const ZorMathVector& iDirection, const Triangle& iTriangle) {
  ZorPolyRayTriangleCrossing crossing;
  return ZorPolyRayTriangleIntersector().Run(iFrom, iDirection, iTriangle[0], iTriangle[1], iTriangle[2], crossing) == 0 &&
         crossing.Parameter >= 0;
}

bool Intersection::IsPointInTubeAhead(const ZorMathPoint& iFrom, const ZorMathVector& iDirection, const ZorMathPoint& iPoint,
                                      const ZorMathVector& iOther, double iRadius, double& oOffset) {
  oOffset = 0;
  const ZorMathVector way = iPoint - iFrom, across = iDirection - (iDirection * iOther) * iOther;
  // The point may lie back by half the radius, measured square to iOther: by 1 for a radius of 2.
  if (across * way < -0.5 * iRadius * across.Norm()) return false;
  const double ahead = iDirection * way;
  if (ahead < 0 || (way - ahead * iDirection).Norm() >= iRadius) return false;
  // Signed distance from the plane of both directions, times the sine of the angle between them.
  oOffset = (iOther ^ iDirection) * way;
  return true;
}

// Solves iA x^2 + 2 iB x + iC = 0 and gives the roots from 0 to iMaximum, greatest first. For 1,
// -2.5 and 6 the discriminant is 0.25 and sum is 3, so the roots are 3 / 1 = 3 and 6 / 3 = 2.
int Sliding::SolveQuadratic(double iA, double iB, double iC, double iMaximum, double (&oRoots)[2]) {
  constexpr double rounding = 1e-9;
  double discriminant = iB * iB - iA * iC;
  if (discriminant < -rounding * (iB * iB + std::abs(iA * iC))) return 0;
  discriminant = std::sqrt(std::max(discriminant, 0.));
  const double sum = iB < 0 ? discriminant - iB : -discriminant - iB;  // without cancellation
  int count = 0;
  const auto add = [&](double numerator, double denominator) {
    const double root = numerator / denominator;
    if (!(root >= -rounding && root <= iMaximum + rounding)) return;  // nor is it a number where there is no such root
    oRoots[count++] = std::clamp(root, 0., iMaximum);
  };
  add(sum, iA);
  if (sum != 0) add(iC, sum);
  if (count == 2 && oRoots[0] < oRoots[1]) std::swap(oRoots[0], oRoots[1]);
  return count;
}

// The apex is at t, a point of an edge at s. That point is on the cone where e s^2 + 2 (h + g t) s + a t^2 + 2 b t + c is 0, and
// the edge touches the cone where both roots s are one.
Contact Sliding::ComputeLastContact(const ZorMathPoint& iFrom, const ZorMathVector& iWay, double iMaximum,
                                    const Triangle& iTriangle) const {
  const auto product = [&](const ZorMathVector& first, const ZorMathVector& second) {
    return (_Axis * first) * (_Axis * second) - _SquaredCosine * (first * second);
  };
  Contact last;
  const auto meet = [&](Contact::Type type, int first, int second, double param, const ZorMathPoint& point) {
    // Drops what touches the mirrored cone. On equal params the contact found first stays.
    if (_Axis * (point - (iFrom + param * iWay)) < 0 || (last.Is != Contact::None && param <= last.Param)) return;
    last = {type, first, second, param, point};
  };
  const double a = product(iWay, iWay);
  double roots[2];
  for (int corner = 0; corner < 3; corner++) {
    const ZorMathVector toCorner = iTriangle[corner] - iFrom;
    const double b = -product(toCorner, iWay), c = product(toCorner, toCorner);
    for (int count = SolveQuadratic(a, b, c, iMaximum, roots); count > 0; count--)
      meet(Contact::Vertex, corner, -1, roots[count - 1], iTriangle[corner]);

    const int next = (corner + 1) % 3;
    const ZorMathVector edge = iTriangle[next] - iTriangle[corner];
    const double e = product(edge, edge), g = -product(edge, iWay), h = product(toCorner, edge);
    // Such an edge is parallel to a ruling of the cone: the equation in s is no longer quadratic,
    // and place would divide by nearly 0.
    if (std::abs(e) <= 1e-12 * edge.SquareNorm()) continue;
    // These are the coefficients in t of (h + g t)^2 - e (a t^2 + 2 b t + c), which is 0 where
    // both roots s are one.
    for (int count = SolveQuadratic(g * g - e * a, g * h - e * b, h * h - e * c, iMaximum, roots); count > 0; count--) {
      const double place = -(g * roots[count - 1] + h) / e;
      if (place >= 0 && place <= 1) meet(Contact::Edge, corner, next, roots[count - 1], iTriangle[corner] + place * edge);
    }
  }
  return last;
}

Contact Sliding::ComputeLastContactOnSegment(const ZorMathPoint& iFrom, const ZorMathPoint& iTo,
                                             const Triangle& iTriangle) const {
  // Param is a share of the way here: 0.25 is a quarter of it from iFrom.
  return ComputeLastContact(iFrom, iTo - iFrom, 1, iTriangle);
}

Contact Sliding::ComputeLastContactAlongAxis(const ZorMathPoint& iFrom, const Triangle& iTriangle) const {
  Contact last = ComputeLastContact(iFrom, _Axis, ZorMathInfinite, iTriangle);
  // The apex itself may go through the triangle.
  ZorPolyRayTriangleCrossing crossing;
  if (ZorPolyRayTriangleIntersector().Run(iFrom, _Axis, iTriangle[0], iTriangle[1], iTriangle[2], crossing) == 0 &&
      crossing.Parameter > last.Param) {
    last.Param = crossing.Parameter;
    last.Point = iFrom + crossing.Parameter * _Axis;
  }
  return last;
}
