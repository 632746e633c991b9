/*
 * Describes a point by one number, its place on the circle through three others or, when these are
 * in line, on that line. To carry a point from a source curve to a target curve, its place among
 * three source points goes through a parabola to a place among the three matching target points,
 * and from there back into space. Where that fails, the point is carried by its share of the
 * straight segment. The same places serve to get a direction from three points, and Bracket finds
 * the segment of a point set in which a coordinate lies.
 */
#include <algorithm>
#include <cmath>

#include "ZorToolkitTools.h"
#include "ZorUnFoldedAeroGeomTools.h"
#include "ZorUnFoldedAeroOperator.h"
#include "ZorUnFoldedAeroTools/ZorPointOfSet.h"
#include "math/ZorMathCircleArc2D.h"
#include "math/ZorMathConstants.h"
#include "math/ZorMathPlane.h"

// Three points seen as a piece of a circle or line.

using GeomTools = ZorUnFoldedAeroGeomTools;

namespace {

// Places on the circle are angles, on the line lengths, both counted from the middle point.
class ThreePoints {
 public:
  ThreePoints(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond, const ZorMathPoint& iThird, double iResolution)
      : _Middle(iSecond), _Center(iSecond) {
    const ZorMathDirection back = iFirst - iSecond, onwards = iThird - iSecond;
    _Direction = back ^ onwards;
    // The norm is the sine of the angle between the two directions, near 0 when the points are in
    // line.
    _IsLine = _Direction.Norm() <= iResolution;
    if (!_IsLine) {
      const ZorMathPlane plane(iFirst, iSecond, iThird);
      const ZorMathCircleArc2D circle(plane.Project(iFirst), plane.Project(iSecond), plane.Project(iThird));
      // Points that pass the first test may still give no valid circle. They count as a line then,
      // and the axis is replaced by the line's direction below.
      _IsLine = !plane.IsValid() || !circle.IsValid();
      if (!_IsLine) _Center = plane.EvalPoint(circle.GetCenter().X, circle.GetCenter().Y);
    }
    if (_IsLine) _Direction = ZorMathDirection(iThird - iFirst);
    // Both need the final center and direction. With the neighbours less than half a turn away on
    // either side, the first place on a circle is positive and the third negative; on a line it is
    // the other way round. For (1,0), (0,1), (-1,0) the axis is -z and the places are pi/2, 0 and
    // -pi/2.
    _First = GetPlace(iFirst);
    _Third = GetPlace(iThird);
  }
  const ZorMathPoint& GetCenter() const { return _Center; }
  double GetFirst() const { return _First; }
  double GetThird() const { return _Third; }

  double GetPlace(const ZorMathPoint& iPoint) const {
    if (_IsLine) return (iPoint - _Middle) * _Direction;
    const double angle = (_Middle - _Center).GetAngleTo(iPoint - _Center, _Direction);
    // Angles above pi go to the negative side, so that the two sides of the middle point differ in
    // sign: 3 pi/2 becomes -pi/2.
    return angle > ZorPI ? angle - 2 * ZorPI : angle;
  }
  // The way back from GetPlace. A point that was off the circle or line comes back on it, as its
  // place doesn't hold the distance.
  ZorMathPoint GetPoint(double iPlace) const {
    if (_IsLine) return _Middle + _Direction * iPlace;
    return ZorMathTransformation(iPlace, ZorMathLine(_Center, _Direction)) * _Middle;
  }

 private:
  ZorMathPoint _Middle, _Center;
  ZorMathVector _Direction;  // of the line, or the axis of the circle
  bool _IsLine;
  double _First = 0, _Third = 0;
};

// Of the parabola through the three values, that of the middle one 0 at 0.
bool Interpolate(const ThreePoints& iFrom, const ThreePoints& iTo, double iPlace, double& oPlace) {
  const double first = iFrom.GetFirst(), third = iFrom.GetThird();
  constexpr double smallest = 1e-12;
  // These differences are divisors below; they vanish when two of the three places coincide.
  if (std::abs(first) < smallest || std::abs(third) < smallest || std::abs(first - third) < smallest) return false;
  // With places -1 and 1 going to -2 and 4, place 0.5 gives 0.25 + 1.5 = 1.75. One side may be
  // angles and the other lengths, since just the numbers at the three points have to agree.
  oPlace = iTo.GetFirst() * iPlace * (iPlace - third) / (first * (first - third)) +
           iTo.GetThird() * iPlace * (iPlace - first) / (third * (third - first));
  return true;
}

}  // namespace

long GeomTools::EvalInterpolation(const ZorMathPoint* iFirst, const ZorMathPoint* iSecond, const ZorMathPoint* iThird,
                                  const ZorMathPoint* iFourth, ZorMathPoint* oCenter, double& oFirst, double& oSecond,
                                  double& oThird, double& oFourth) const {
  if (!_Factory || !_TopData || !_TopData->GetJournal() || !iFirst || !iSecond || !iThird) return E_FAIL;
  const ThreePoints points(*iFirst, *iSecond, *iThird, _Factory->GetResolution());
  // On a line this is the middle point itself.
  if (oCenter) *oCenter = points.GetCenter();
  oFirst = points.GetFirst();
  oSecond = 0;
  oThird = points.GetThird();
  if (iFourth) oFourth = points.GetPlace(*iFourth);
  return S_OK;
}

long GeomTools::InterpolationFunction(const ZorMathPoint* iSource1, const ZorMathPoint* iSource2, const ZorMathPoint* iSource3,
                                      const ZorMathPoint* iPoint, const ZorMathPoint* iTarget1, const ZorMathPoint* iTarget2,
                                      const ZorMathPoint* iTarget3, ZorMathPoint* oResult) const {
  if (!_Factory || !_TopData || !_TopData->GetJournal()) return E_FAIL;
  for (const ZorMathPoint* const point : {iSource1, iSource2, iSource3, iPoint, iTarget1, iTarget2, iTarget3})
    if (!point) return E_FAIL;
  const double resolution = _Factory->GetResolution();
  const ThreePoints source(*iSource1, *iSource2, *iSource3, resolution), target(*iTarget1, *iTarget2, *iTarget3, resolution);
  double place = 0;
  // Source points with coinciding places end here with E_FAIL, which
  // FindEquivalentPointByInterpolation takes as the sign to go the straight way.
  if (!oResult || !Interpolate(source, target, source.GetPlace(*iPoint), place)) return E_FAIL;
  *oResult = target.GetPoint(place);
  return S_OK;
}

// Curves count from 1, points from 0. When either set is missing for the curve, the answer is S_OK
// and oResult stays as it was. The two indices may change on the straight way.
long GeomTools::FindEquivalentPointByInterpolation(int iCurve, const ZorListPtrZorMathSetOfPointsND* iSources,
                                                   const ZorListPtrZorMathSetOfPointsND* iTargets, int& ioFirst, int& ioSecond,
                                                   const ZorMathPoint& iPoint, ZorMathPoint& oResult) const {
  if (!_Factory || !_TopData || !_TopData->GetJournal()) return E_FAIL;
  const ZorMathSetOfPointsND* const source = iSources ? iSources->GetOrNull(iCurve) : nullptr;
  const ZorMathSetOfPointsND* const target = iTargets ? iTargets->GetOrNull(iCurve) : nullptr;
  if (!source || !target) return S_OK;
  const int count = std::min(source->GetNumberOfPoints(), target->GetNumberOfPoints());
  if (std::min(ioFirst, ioSecond) < 0 || std::max(ioFirst, ioSecond) >= count) return E_FAIL;

  // The third point is the one before the first, or at the start of the set the one after the
  // second: 4 and 5 take 3, 0 and 1 take 2. A set of two points has none and goes the straight
  // way.
  const int third = ioFirst > 0 ? ioFirst - 1 : ioSecond + 1;
  if (third < count) {
    const ZorMathPoint from[] = {PointOf(*source, third), PointOf(*source, ioFirst), PointOf(*source, ioSecond)};
    const ZorMathPoint to[] = {PointOf(*target, third), PointOf(*target, ioFirst), PointOf(*target, ioSecond)};
    if (InterpolationFunction(&from[0], &from[1], &from[2], &iPoint, &to[0], &to[1], &to[2], &oResult) == S_OK) return S_OK;
  }
  // Straight between the two.
  const ZorMathPoint from = PointOf(*source, ioFirst), to = PointOf(*source, ioSecond);
  const double resolution = _Factory->GetResolution(), length = from.DistanceTo(to);
  // A point on one end makes both indices that end, and the result is then the matching target
  // point.
  if (from.DistanceTo(iPoint) <= resolution)
    ioSecond = ioFirst;
  else if (to.DistanceTo(iPoint) <= resolution)
    ioFirst = ioSecond;
  const ZorMathPoint start = PointOf(*target, ioFirst), end = PointOf(*target, ioSecond);
  // The share is the distance from the first source point: 4 of a length of 10 gives 0.4 of the
  // way on the target. A segment within the resolution gives its start, as its length can't serve
  // as a divisor.
  oResult = ioFirst == ioSecond || length <= resolution ? start : start + (end - start) * (from.DistanceTo(iPoint) / length);
  return S_OK;
}

long GeomTools::EvalDirectionFromPoints(const ZorGeoFactory_var& iFactory, const ZorMathPoint* iFirst,
                                        const ZorMathPoint* iSecond, const ZorMathPoint* iThird, ZorMathDirection& oDirection) {
  if (!iFactory || !iFirst || !iSecond || !iThird) return E_FAIL;
  const ThreePoints points(*iFirst, *iSecond, *iThird, iFactory->GetResolution());
  // Makes the places rise from the first point to the third on circles as on lines: pi/2, 0, -pi/2
  // becomes -pi/2, 0, pi/2.
  const double sense = points.GetFirst() > 0 ? -1 : 1;  // from the first point to the second
  ZorMathVector tangent;
  if (ZorUnFoldedAeroOperator::EvalOneSidedTangent(*iFirst, *iSecond, *iThird, sense * points.GetFirst(), 0,
                                                   sense * points.GetThird(), tangent) != 0)
    return E_FAIL;
  oDirection = tangent;
  return S_OK;
}

// The value lies between the points oIndex and oIndex + 1, which both exist on success. The
// coordinate should run one way through the set, rising or falling. Values outside are accepted
// within the tolerance at the two ends.
long GeomTools::Bracket(const ZorMathSetOfPointsND* iPoints, int iCoordinate, double iValue, int& oIndex, double iTolerance) {
  if (!iPoints || iCoordinate < 0 || iCoordinate >= iPoints->GetDimension() || iPoints->GetNumberOfPoints() < 2) return E_FAIL;
  const int last = iPoints->GetNumberOfPoints() - 1;
  const auto get = [&](int index) { return iPoints->GetPoint(index)[iCoordinate]; };
  const double sense = get(last) >= get(0) ? 1 : -1;
  if (std::abs(iValue - get(0)) <= iTolerance) {
    oIndex = 0;
  } else if (std::abs(iValue - get(last)) <= iTolerance) {
    oIndex = last - 1;
  } else if ((iValue - get(0)) * sense >= 0 && (iValue - get(last)) * sense <= 0) {
    // For 0, 2, 5, 9 the value 6 gives 2, and 5 gives 1, since a value on an inner point belongs
    // to the span before it. The sense lets a falling coordinate be compared like a rising one.
    oIndex = 0;
    while (oIndex < last - 1 && (iValue - get(oIndex + 1)) * sense > 0) oIndex++;
  } else {
    return E_FAIL;
  }
  return S_OK;
}
