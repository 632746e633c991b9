/*
 * Measures two bodies that each consist of one plane face or one straight edge by formula, without
 * a search. GetSupport reduces a body to its plane or line and raises an error for other bodies.
 * std::visit then picks the overload of InfiniteDistance for the two kinds, which returns the
 * distance and a site on each body in the order of the arguments. Where many pairs are equally
 * near, the reference point decides which one is returned.
 */
#include "ZorDistanceInfinite.h"

#include <variant>

#include "ZorDistanceUtilities.h"
#include "system/ZorError.h"

namespace {

// The default argument is evaluated where the call stands, so the error names the check in
// GetSupport that refused the body.
[[noreturn]] void RaiseNotImplemented(const std::source_location& iPlace = std::source_location::current()) {
  ZorRaiseNotImplemented("distance of infinite bodies that are more than one line or plane", iPlace);
}

struct EndlessPlane {
  ZorFace* Face;
  ZorMathPlane Math;
  ZorMathPoint Project(const ZorMathPoint& iPoint) const {
    const ZorMathPoint2D foot = Math.Project(iPoint);
    return Math.EvalPoint(foot.X, foot.Y);
  }
  // The point must lie on the plane already: it is stored as given, and its foot only supplies the
  // parameters.
  ZorDistancePointOnCell MakeSite(const ZorMathPoint& iPoint) const {
    const ZorMathPoint2D foot = Math.Project(iPoint);
    ZorDistancePointOnCell site = ZorDistancePointOnCell::OnFace(Face, {foot.X, foot.Y});
    site.Point = iPoint;
    return site;
  }
};

// Endless, or with one end within the model.
struct Line {
  ZorEdge* Edge;
  ZorMathLine Math;
  double Low, High;
  // Gives the signed length from the origin along the direction, which may lie beyond the ends.
  // For a line from (1, 0, 0) along x, the point (4, 5, 0) gives 3.
  double Project(const ZorMathPoint& iPoint) const { return (iPoint - Math.GetOrigin()) * Math.GetDirection(); }
  double ProjectWithin(const ZorMathPoint& iPoint) const { return std::clamp(Project(iPoint), Low, High); }
  ZorDistancePointOnCell MakeSite(double iParam) const {
    ZorDistancePointOnCell site = ZorDistancePointOnCell::OnEdge(Edge, iParam);
    site.Point = Math.EvalPoint(iParam);
    return site;
  }
};

using Support = std::variant<EndlessPlane, Line>;

Support GetSupport(const ZorBody* iBody) {
  int isUniform = 0, isFilled = 0;
  const int dimension = iBody->GetDimension(&isUniform, &isFilled);
  if (!isUniform || !isFilled || (dimension != 1 && dimension != 2)) RaiseNotImplemented();
  const ZorListPtrZorCell cells = iBody->GetCells(dimension);
  if (cells.Size() != 1) RaiseNotImplemented();
  if (dimension == 2) {
    auto* const face = static_cast<ZorFace*>(cells[1]);
    const auto* const plane = dynamic_cast<const ZorPlane*>(face->GetSurface()->GetBaseSurface());
    if (!plane) RaiseNotImplemented();
    return EndlessPlane{face, plane->GetMathPlane()};
  }
  // The parameter 0 is arbitrary here, since only the curve and the limits of the site are read.
  const ZorDistancePointOnCell site = ZorDistancePointOnCell::OnEdge(static_cast<ZorEdge*>(cells[1]), 0);
  const auto* const line = dynamic_cast<const ZorLine*>(site.Curve);
  if (!line) RaiseNotImplemented();
  return Line{static_cast<ZorEdge*>(cells[1]), line->GetMathLine(), site.Low[0], site.High[0]};
}

class InfiniteDistance {
 public:
  InfiniteDistance(const ZorGeoFactory* iFactory, const ZorMathPoint& iReference)
      : _Factory(iFactory), _Reference(iReference), _Angle(ZorDistanceUtilities::GetAngleTolerance(iFactory)) {}

  ZorDistanceBodyBodyResult FindPlanePlaneDistance(const EndlessPlane& iFirst, const EndlessPlane& iSecond) const {
    // This pair holds for parallel planes: for z = 0 and z = 5 with the reference (1, 2, 9) it is
    // (1, 2, 0) and (1, 2, 5), 5 apart. If the planes cross, both points become the foot of the
    // reference on the common line, and the distance is 0.
    ZorMathPoint first = iFirst.Project(_Reference), second = iSecond.Project(first);
    if (ZorMathLine common; ZorDistanceUtilities::PlanePlaneIntersection(iFirst.Math, iSecond.Math, _Angle, common)) {
      common.Project(_Reference, first);
      second = first;
    }
    return Join(iFirst.MakeSite(first), iSecond.MakeSite(second));
  }

  ZorDistanceBodyBodyResult FindLineLineDistance(const Line& iFirst, const Line& iSecond) const {
    double first = 0, second = 0;
    // Without a definite pair of parameters the foot of the reference on the first line is taken,
    // and from there the foot on the second.
    if (!ZorDistanceUtilities::LineLineDistance(iFirst.Math, iSecond.Math, _Angle, first, second)) {
      first = iFirst.Project(_Reference);
      second = iSecond.Project(iFirst.Math.EvalPoint(first));
    }
    // Beyond an end: from there to the other line, and once more when that one has ended too.
    double firstWithin = std::clamp(first, iFirst.Low, iFirst.High);
    // Say the first line runs along x from 0 on, and the second runs along y from 2 on, at x = -3
    // and z = 4. Then -3 is cut to 0, the foot 0 on the second is cut to 2, and projecting back
    // gives -3, cut to 0 again.
    const double foot = iSecond.Project(iFirst.Math.EvalPoint(firstWithin));
    const double secondWithin = std::clamp(foot, iSecond.Low, iSecond.High);
    if (secondWithin != foot) firstWithin = iFirst.ProjectWithin(iSecond.Math.EvalPoint(secondWithin));
    // Ends outside the model are none.
    if (IsInModel(iFirst.Math.EvalPoint(firstWithin)) || IsInModel(iSecond.Math.EvalPoint(secondWithin))) {
      // Both parameters change together, since they form one pair; one of the two points within
      // the model is enough. Otherwise the lines count as endless.
      first = firstWithin;
      second = secondWithin;
    }
    return Join(iFirst.MakeSite(first), iSecond.MakeSite(second));
  }

  // Starts where the line meets the plane or, if there is no such place, at the foot of the
  // reference on the line. For the plane z = 0 and a line up the z axis that begins at 3, the
  // distance is 3 if that end is in the model, and 0 otherwise.
  ZorDistanceBodyBodyResult FindPlaneLineDistance(const EndlessPlane& iPlane, const Line& iLine) const {
    double param = 0;
    if (!ZorDistanceUtilities::PlaneLineRelation(iPlane.Math, iLine.Math, _Angle, param)) param = iLine.Project(_Reference);
    const double within = std::clamp(param, iLine.Low, iLine.High);
    if (IsInModel(iLine.Math.EvalPoint(within))) param = within;
    const ZorMathPoint point = iLine.Math.EvalPoint(param);
    return Join(iPlane.MakeSite(iPlane.Project(point)), iLine.MakeSite(param));
  }

  // The same for std::visit.
  ZorDistanceBodyBodyResult operator()(const EndlessPlane& iFirst, const EndlessPlane& iSecond) const {
    return FindPlanePlaneDistance(iFirst, iSecond);
  }
  ZorDistanceBodyBodyResult operator()(const Line& iFirst, const Line& iSecond) const {
    return FindLineLineDistance(iFirst, iSecond);
  }
  ZorDistanceBodyBodyResult operator()(const EndlessPlane& iFirst, const Line& iSecond) const {
    return FindPlaneLineDistance(iFirst, iSecond);
  }
  ZorDistanceBodyBodyResult operator()(const Line& iFirst, const EndlessPlane& iSecond) const {
    // The plane has to come first in that call, so the sites are swapped back into the order of
    // the bodies.
    ZorDistanceBodyBodyResult pair = FindPlaneLineDistance(iSecond, iFirst);
    std::swap(pair.Sites[0], pair.Sites[1]);
    return pair;
  }

 private:
  static ZorDistanceBodyBodyResult Join(const ZorDistancePointOnCell& iFirst, const ZorDistancePointOnCell& iSecond) {
    return {iFirst.Point.DistanceTo(iSecond.Point), {iFirst, iSecond}};
  }
  bool IsInModel(const ZorMathPoint& iPoint) const { return ZorDistanceUtilities::IsInModel(_Factory, iPoint); }

  const ZorGeoFactory* _Factory;
  const ZorMathPoint _Reference;
  const double _Angle;
};

}  // namespace

ZorDistanceBodyBodyResult ZorMeasureInfiniteBodies(const ZorBody* iFirst, const ZorBody* iSecond,
                                                   const ZorMathPoint& iReference) {
  // The factory of the first body supplies the angle tolerance and the test for the model's extent
  // for both bodies.
  return std::visit(InfiniteDistance(iFirst->GetFactory(), iReference), GetSupport(iFirst), GetSupport(iSecond));
}
