/*
 * Fits a smooth curve to a row of points and answers it as a body of one edge. The run merges
 * repeated points, gives each a parameter by the distance travelled, and searches for the greatest
 * stiffness that keeps all points within the tolerance. The points moved in this way are then
 * interpolated at the same parameters. The first and last point stay fixed, as do those set by
 * SetFixedPoint before the run.
 */
#include "curves/ZorCbtMultiSmoothing.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "system/ZorNamedErrors.h"
#include "topology/ZorTopBuilder.h"

namespace {

// The smoothing spline of Reinsch: of all curves with that balance between bending and deviation the best one at the points. The
// balance is a stiffness; 0 goes through all points. Points without slack stay where they are.
std::vector<ZorMathPoint> Smooth(const std::vector<ZorMathPoint>& iPoints, const std::vector<double>& iParams,
                                 const std::vector<bool>& iIsFixed, double iStiffness) {
  // Needs at least three points, as the unsigned count of inner ones would wrap below two, and
  // strictly increasing parameters, as the steps are divided by.
  const std::size_t count = iPoints.size(), inner = count - 2;
  const auto step = [&](std::size_t place) { return iParams[place + 1] - iParams[place]; };
  // Second differences at the inner points: three weights for each.
  std::vector<std::array<double, 3>> differences(inner);
  // For the parameters 0, 1 and 3 the weights are 1, -1.5 and 0.5. They give zero for points
  // evenly travelled on a straight line, such as 0, 1 and 3.
  for (std::size_t i = 0; i < inner; i++) differences[i] = {1 / step(i), -1 / step(i) - 1 / step(i + 1), 1 / step(i + 1)};
  const auto slack = [&](std::size_t point) { return iIsFixed[point] ? 0 : iStiffness; };
  // Rows that lie shift places apart share 3 - shift points, so rows further apart than two have
  // nothing in common, and the matrix is a narrow band.
  const auto overlap = [&](std::size_t row, std::size_t shift) {  // of two rows, weighted by the slack of their points
    double sum = 0;
    for (std::size_t i = shift; i < 3; i++) sum += differences[row][i] * differences[row + shift][i - shift] * slack(row + i);
    return sum;
  };

  // A band of five, solved without exchanges: it is positive definite.
  std::vector<std::array<double, 3>> band(inner);  // the diagonal and the two beside it
  std::vector<ZorMathVector> bends(inner);
  for (std::size_t i = 0; i < inner; i++) {
    // The first terms measure the bending of a cubic spline, 2/3 and 1/6 for steps of 1; the
    // overlap adds the freedom of the points to move. With no stiffness only the bending terms
    // remain.
    band[i][0] = (step(i) + step(i + 1)) / 3 + overlap(i, 0);
    band[i][1] = i + 1 < inner ? step(i + 1) / 6 + overlap(i, 1) : 0;
    band[i][2] = i + 2 < inner ? overlap(i, 2) : 0;
    for (std::size_t j = 0; j < 3; j++) bends[i] += (iPoints[i + j] - ZorMathPoint()) * differences[i][j];
  }
  // Eliminates downwards. The matrix is symmetric, so the upper half in the row also supplies the
  // factors for the rows below.
  for (std::size_t i = 0; i < inner; i++)
    for (std::size_t below = 1; below < 3 && i + below < inner; below++) {
      const double factor = band[i][below] / band[i][0];
      for (std::size_t j = below; j < 3; j++) band[i + below][j - below] -= factor * band[i][j];
      bends[i + below] -= bends[i] * factor;
    }
  // Solves from the last row up, as each bend needs the two after it already final.
  for (std::size_t i = inner; i-- > 0;) {
    for (std::size_t after = 1; after < 3 && i + after < inner; after++) bends[i] -= bends[i + after] * band[i][after];
    bends[i] = bends[i] / band[i][0];
  }
  // Each bend shifts its three points in proportion to their slack, so a fixed point is shifted by
  // zero.
  std::vector<ZorMathPoint> smooth = iPoints;
  for (std::size_t i = 0; i < inner; i++)
    for (std::size_t j = 0; j < 3; j++) smooth[i + j] += bends[i] * (-slack(i + j) * differences[i][j]);
  return smooth;
}

}  // namespace

ZorCbtMultiSmoothing::ZorCbtMultiSmoothing(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorMathSetOfPointsND& iPoints)
    : ZorTopOperator(iFactory, iTopData), _Tolerance(iFactory->GetResolution()) {
  for (int i = 0; i < iPoints.GetNumberOfPoints(); i++) {
    const double* const point = iPoints.GetPoint(i);
    _Points.emplace_back(point[0], point[1], point[2]);
  }
}

// There is one set, number 1. Points count from 1 here and from 0 in the stored set, where they
// refer to the points as given, before any are merged.
void ZorCbtMultiSmoothing::SetFixedPoint(int iSet, int iPoint) {
  if (iSet != 1 || iPoint < 1 || iPoint > std::ssize(_Points)) ZorRaise(ZorErrors::TopOpInNbPoints);
  _FixedPoints.insert(static_cast<std::size_t>(iPoint) - 1);
}

int ZorCbtMultiSmoothing::RunOperator() {
  // Points in one place are one.
  std::vector<ZorMathPoint> points;
  std::vector<bool> isFixed;
  for (std::size_t i = 0; i < _Points.size(); i++) {
    const bool isRepeated = !points.empty() && points.back().DistanceTo(_Points[i]) <= GetFactory()->GetResolution();
    const bool isLast = i + 1 == _Points.size(), isHeld = i == 0 || isLast || _FixedPoints.contains(i);
    // A repeated point is dropped unless it is held; a held one takes the place of the point
    // before it. The very first point is never replaced, so a row lying all in one place ends with
    // one point and raises below.
    if (isRepeated && (!isHeld || points.size() == 1)) continue;
    if (isRepeated) {
      points.pop_back();
      isFixed.pop_back();
    }
    points.push_back(_Points[i]);
    isFixed.push_back(isHeld);
  }
  if (points.size() < 2) ZorRaise(ZorErrors::TopOpInNbPoints);
  // The points (0,0,0), (3,4,0) and (3,4,2) get the parameters 0, 5 and 7. Merging has to come
  // first, as two equal parameters would make a step of zero.
  std::vector<double> params{0};
  for (std::size_t i = 1; i < points.size(); i++) params.push_back(params.back() + points[i - 1].DistanceTo(points[i]));

  if (points.size() > 2) {
    const auto strays = [&](const std::vector<ZorMathPoint>& smooth) {
      // Written as a negated comparison so that a result that is not a number counts as straying
      // too.
      for (std::size_t i = 0; i < points.size(); i++)
        if (!(smooth[i].DistanceTo(points[i]) <= _Tolerance)) return true;
      return false;
    };
    // Stiffnesses by powers of ten, from next to nothing to a straight line; lengths to the third power.
    const double unit = std::pow(params.back() / static_cast<double>(points.size()), 3);
    // Exponents of ten: for 100 points the search runs from -6 to 8.
    double soft = -6, stiff = 2 + 3 * std::log10(static_cast<double>(points.size()));
    // Each halving moves soft up to a stiffness that passed or stiff down to one that failed.
    // Forty of them shrink a range of 14 to about 1e-11.
    for (int halving = 0; halving < 40; halving++) {
      const double middle = (soft + stiff) / 2;
      (strays(Smooth(points, params, isFixed, unit * std::pow(10, middle))) ? stiff : soft) = middle;
    }
    const std::vector<ZorMathPoint> smooth = Smooth(points, params, isFixed, unit * std::pow(10, soft));
    // Tested again because soft may still be the lower bound, which was never tried; if that
    // strays, the points stay as they were.
    if (!strays(smooth)) points = smooth;
  }
  ZorMathSetOfPointsND set(3);
  for (const ZorMathPoint& point : points) set.AddPoint(point);
  ZorGeoFactory* const factory = GetFactory();
  ZorCurve* const curve = factory->CreateCurve(&set, params.data());
  ZorEdgeCurve* const edgeCurve = factory->CreateSimCurve(curve);
  ZorTopBuilder builder(factory);
  const ZorCrvLimits limits = edgeCurve->GetLimits();
  // Ends that meet share one vertex, so the edge closes on itself.
  const bool isClosed = points.front().DistanceTo(points.back()) <= factory->GetResolution();
  ZorVertex* const start = builder.CreateVertex(points.front());
  ZorVertex* const end = isClosed ? start : builder.CreateVertex(points.back());
  SetResult(
      builder.CreateBody(ZorListPtr<ZorCell>(builder.CreateEdge(edgeCurve, 1, start, limits.GetLow(), end, limits.GetHigh()))));
  return 0;
}

ZorCbtMultiSmoothing* ZorCbtCreateMultiSmoothing(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iCount,
                                                 const ZorMathSetOfPointsND* const* iSets, int) {
  if (iCount > 1) ZorRaiseNotImplemented("smoothing of several sets of points at once");
  // The constructor reads three coordinates from each point, so sets of another dimension are
  // turned away here.
  if (!iFactory || iCount < 1 || !iSets || !iSets[0] || iSets[0]->GetDimension() != 3) return nullptr;
  return new ZorCbtMultiSmoothing(iFactory, iTopData, *iSets[0]);
}
