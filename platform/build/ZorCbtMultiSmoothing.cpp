/*
 * Fits a cubic spline to a row of points and makes it the one edge of a wire. RunOperator skips
 * points that fall on the one kept before, gives the others their chord length as parameter, and
 * repeats the fit to find the greatest stiffness that stays within the tolerance. A fit yields
 * points and second derivatives, which CreateSpline turns into the poles of a NURBS curve.
 * Tolerance and fixed points must be set before the run to have an effect.
 */
#include "build/ZorCbtMultiSmoothing.h"

#include <algorithm>
#include <cmath>

#include "system/ZorNamedErrors.h"
#include "topology/ZorBody.h"
#include "topology/ZorTopBuilder.h"

namespace {

struct SplineRow {
  std::vector<double> Params;
  std::vector<ZorMathPoint> Points;
  std::vector<ZorMathVector> Bends;  // second derivatives; none at the ends
};

// The natural cubic spline that balances its bending against the distance from the points (Reinsch). Stiffness 0 runs through all
// of them. Fixed points are met whatever it is.
class SmoothingSpline {
 public:
  SmoothingSpline(std::vector<double> iParams, std::vector<ZorMathPoint> iPoints, std::vector<bool> iFixed)
      : _Params(std::move(iParams)), _Points(std::move(iPoints)), _IsFixed(std::move(iFixed)) {}

  // Solves for the second derivatives at the inner points, then moves the points by them. The
  // matrix is split into a lower triangle, a diagonal and the triangle's mirror image: next and
  // second hold the triangle's two lines, and the right side is eliminated in the same pass.
  // Parameters must rise strictly, because their steps are divisors.
  SplineRow Fit(double iStiffness) const {
    const std::size_t last = _Points.size() - 1, inner = last - 1;
    // A symmetric matrix with two lines beside the diagonal, factorised on the way.
    std::vector<double> diagonal(inner), next(inner), second(inner);
    std::vector<ZorMathVector> bends(inner);
    for (std::size_t i = 0; i < inner; i++) {
      const double before = Step(i), after = Step(i + 1);
      const double own = (before + after) / 3 + iStiffness * Overlap(i, i);
      const double toNext = i + 1 < inner ? after / 6 + iStiffness * Overlap(i, i + 1) : 0;
      const double toSecond = i + 2 < inner ? iStiffness * Overlap(i, i + 2) : 0;
      diagonal[i] = own;
      double shared = 0;
      // Change of slope around point i + 1. For heights 0, 1, 0 at parameters 0, 1, 2 and
      // stiffness 0 it is -2, own is 2/3, and the bend becomes -3.
      bends[i] = (_Points[i + 2] - _Points[i + 1]) / after - (_Points[i + 1] - _Points[i]) / before;
      if (i > 0) {
        diagonal[i] -= next[i - 1] * next[i - 1] * diagonal[i - 1];
        shared = next[i - 1] * second[i - 1] * diagonal[i - 1];
        bends[i] = bends[i] - next[i - 1] * bends[i - 1];
      }
      if (i > 1) {
        diagonal[i] -= second[i - 2] * second[i - 2] * diagonal[i - 2];
        bends[i] = bends[i] - second[i - 2] * bends[i - 2];
      }
      next[i] = (toNext - shared) / diagonal[i];
      second[i] = toSecond / diagonal[i];
    }
    // Back substitution starts at the last row, since a row needs up to two solved rows after it.
    // The index is unsigned, hence the test before the decrement.
    for (std::size_t i = inner; i-- > 0;) {
      bends[i] = bends[i] / diagonal[i];
      if (i + 1 < inner) bends[i] = bends[i] - next[i] * bends[i + 1];
      if (i + 2 < inner) bends[i] = bends[i] - second[i] * bends[i + 2];
    }

    SplineRow row{_Params, _Points, std::vector<ZorMathVector>(last + 1, ZorMathVector(0, 0, 0))};
    for (std::size_t i = 0; i < inner; i++) {
      row.Bends[i + 1] = bends[i];
      // A bend pulls on the three points of its second difference. Fixed points are left out of
      // Overlap too, so matrix and points agree.
      for (std::size_t at = i; at <= i + 2; at++)
        if (!_IsFixed[at]) row.Points[at] = row.Points[at] - iStiffness * Weight(at, i) * bends[i];
    }
    return row;
  }

  double Deviation(const SplineRow& iRow) const {
    double most = 0;
    for (std::size_t i = 0; i < _Points.size(); i++) most = std::max(most, (iRow.Points[i] - _Points[i]).Norm());
    return most;
  }

 private:
  double Step(std::size_t iPos) const { return _Params[iPos + 1] - _Params[iPos]; }
  // Of a point in the second difference around the inner point iInner + 1.
  double Weight(std::size_t iPoint, std::size_t iInner) const {
    if (iPoint == iInner) return 1 / Step(iInner);
    if (iPoint == iInner + 2) return 1 / Step(iInner + 1);
    return -1 / Step(iInner) - 1 / Step(iInner + 1);
  }
  double Overlap(std::size_t iFirst, std::size_t iSecond) const {
    double sum = 0;
    // Needs iFirst <= iSecond <= iFirst + 2. The two differences share just the points in this
    // range.
    for (std::size_t at = iSecond; at <= iFirst + 2; at++)
      if (!_IsFixed[at]) sum += Weight(at, iFirst) * Weight(at, iSecond);
    return sum;
  }

  std::vector<double> _Params;
  std::vector<ZorMathPoint> _Points;
  std::vector<bool> _IsFixed;
};

// Each control point is the polar form of a piece beside it, at the three knots that belong to the point.
ZorCurve* CreateSpline(ZorGeoFactory* iFactory, const SplineRow& iRow) {
  const std::size_t last = iRow.Points.size() - 1;
  // Four equal knots at either end make the curve start and stop on its outer poles. Four points
  // give 4, 1, 1, 4, in sum 10: six poles plus the degree plus one.
  std::vector<int> multiplicities(last + 1, 1);
  multiplicities.front() = multiplicities.back() = 4;
  std::vector<ZorMathPoint> poles;
  for (std::size_t pole = 0; pole < last + 3; pole++) {
    const std::size_t piece = std::clamp<std::size_t>(pole, 1, last) - 1;
    const double width = iRow.Params[piece + 1] - iRow.Params[piece];
    const ZorMathVector bend = iRow.Bends[piece], change = (iRow.Bends[piece + 1] - bend) / width;
    const ZorMathVector slope =
        (iRow.Points[piece + 1] - iRow.Points[piece]) / width - width * bend / 2 - width * width * change / 6;
    // Looks up a knot in the list with repeats, measured from the start of the piece. The clamp
    // covers the repeats at both ends: for pole 0 the values a, b and c are all 0, so the pole is
    // the first point.
    const auto knot = [&](std::size_t flat) {
      return iRow.Params[std::clamp<std::size_t>(flat, 3, last + 3) - 3] - iRow.Params[piece];
    };
    const double a = knot(pole + 1), b = knot(pole + 2), c = knot(pole + 3);
    poles.push_back(iRow.Points[piece] + (a + b + c) / 3 * slope + (a * b + b * c + c * a) / 6 * bend + a * b * c / 6 * change);
  }
  return iFactory->CreateNurbsCurve(ZorKnotVector(3, iRow.Params, multiplicities), poles);
}

}  // namespace

// The factory is used at once for the first tolerance, so it must not be null.
ZorCbtMultiSmoothing::ZorCbtMultiSmoothing(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorMathSetOfPointsND& iPoints)
    : ZorTopOperator(iFactory, iTopData), _Points(iPoints), _Tolerance(iFactory->GetResolution()) {}

void ZorCbtMultiSmoothing::SetFixedPoint(int iSet, int iPoint) {
  if (iSet != 1 || iPoint < 1 || iPoint > _Points.GetNumberOfPoints()) ZorRaise(ZorErrors::TopOpInNbPoints);
  _Fixed.insert(iPoint - 1);
}

int ZorCbtMultiSmoothing::RunOperator() {
  std::vector<double> params;
  std::vector<ZorMathPoint> points;
  std::vector<bool> isFixed;
  const int count = _Points.GetNumberOfPoints();
  for (int i = 0; i < count; i++) {
    const double* const at = _Points.GetPoint(i);
    const ZorMathPoint point(at[0], at[1], at[2]);
    const bool isEnd = i == 0 || i == count - 1;
    const double step = points.empty() ? 0 : (point - points.back()).Norm();
    if (!points.empty() && step < GetFactory()->GetResolution()) {  // stands for the one before it
      // The last point must be met exactly, so it replaces the kept one, unless that is the first
      // point.
      if (isEnd && points.size() > 1) points.back() = point;
      isFixed.back() = isFixed.back() || isEnd || _Fixed.contains(i);
      continue;
    }
    // Points 3 and then 4 apart get the parameters 0, 3 and 7.
    params.push_back(points.empty() ? 0 : params.back() + step);
    points.push_back(point);
    isFixed.push_back(isEnd || _Fixed.contains(i));
  }
  if (points.size() < 2) ZorRaise(ZorErrors::TopOpInNbPoints);

  const double length = params.back();
  const SmoothingSpline spline(params, points, isFixed);
  SplineRow row{params, points, std::vector<ZorMathVector>(points.size(), ZorMathVector(0, 0, 0))};
  if (points.size() > 2) {
    row = spline.Fit(0);
    // Bisects the exponent: the range of 18 falls below 0.01 after eleven halvings. Stiffness
    // scales with the cube of a length, hence the factor. The search relies on the deviation
    // growing with the stiffness; row keeps the stiffest fit accepted so far, or the one through
    // all points.
    double low = -12, high = 6;  // powers of ten, in parts of the length's cube
    while (high - low > 0.01) {
      const double middle = (low + high) / 2;
      const SplineRow stiffer = spline.Fit(std::pow(10, middle) * std::pow(length, 3));
      if (spline.Deviation(stiffer) <= _Tolerance) {
        row = stiffer;
        low = middle;
      } else
        high = middle;
    }
  }
  ZorCurve* const curve = CreateSpline(GetFactory(), row);
  ZorEdgeCurve* const edgeCurve = GetFactory()->CreateSimCurve(curve);
  ZorTopBuilder builder(GetFactory());
  ZorVertex* const start = builder.CreateVertex(points.front());
  // Ends that fall together share one vertex, which closes the wire.
  ZorVertex* const end =
      (points.back() - points.front()).Norm() < GetFactory()->GetResolution() ? start : builder.CreateVertex(points.back());
  SetResult(builder.CreateBody(ZorListPtr<ZorCell>(
      builder.CreateEdge(edgeCurve, 1, start, edgeCurve->CreateParam(0), end, edgeCurve->CreateParam(length)))));
  return 0;
}

ZorCbtMultiSmoothing* ZorCbtCreateMultiSmoothing(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iCount,
                                                 const ZorMathSetOfPointsND* const* iPointSets, int) {
  if (!iFactory || iCount != 1 || !iPointSets || !iPointSets[0] || iPointSets[0]->GetDimension() != 3) return nullptr;
  return new ZorCbtMultiSmoothing(iFactory, iTopData, *iPointSets[0]);
}
