/*
 * Adapts a list of points on a curve until the quintic interpolation through them keeps to the
 * curve within the factory's resolution. Run interpolates the points, lets Refine add middles and
 * starts again until nothing is added or a limit is met. Then Thin may drop points once, after
 * which refining resumes. Points and curve parameters are kept in two sets that must stay paired
 * index by index.
 */
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroQuinticSampler.h"

#include <algorithm>
#include <cmath>

#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroQuinticPiece.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroStatistics.h"
#include "curves/ZorQuinticInterpolation.h"
#include "system/ZorError.h"

ZorUnFoldedAeroQuinticSampler::ZorUnFoldedAeroQuinticSampler(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                             ZorCurve* iCurve, const ZorCrvLimits&, double)
    : _Configuration(iConfiguration), _Factory(iFactory), _Curve(iCurve) {}

// The sets are kept as pointers and Run rewrites them in place, so they must outlive it. Points
// have three coordinates, parameters one.
void ZorUnFoldedAeroQuinticSampler::SetPointSets(ZorMathSetOfPointsND* ioPoints, ZorMathSetOfPointsND* ioParameters) {
  _Points = ioPoints;
  _Parameters = ioParameters;
}

int ZorUnFoldedAeroQuinticSampler::Run() {
  constexpr int mostRounds = 10, mostPoints = 10000;
  if (!_Factory || !_Curve || !_Points || !_Parameters || _Points->GetNumberOfPoints() != _Parameters->GetNumberOfPoints()) {
    ZorQelnull();
    return 0;
  }
  ZorUnFoldedAeroStatistics& statistics = ZorGetUnFoldedAeroStatistics();
  statistics.NbInitialPoints += _Points->GetNumberOfPoints();
  try {
    bool mustThin = _Refines;
    for (int round = 1;; round++) {
      // The points have changed since the last round, so the interpolation is made anew. It is not
      // given the curve's parameters, which is why a ratio on the curve is just a first guess on
      // the piece.
      const std::unique_ptr<ZorQuinticInterpolation> interpolation(
          ZorCreateCrvQuinticInterpolation(_Configuration, _Points, nullptr, nullptr, nullptr, nullptr, 0));
      if (!interpolation) {
        ZorQelnull();
        return 0;
      }
      // A pass refines at most nine times. The point limit is tested before refining, so 10000
      // points can still grow to 19999. When this line falls through, the points are untouched and
      // still match the interpolation that Thin needs.
      if (round < mostRounds && _Points->GetNumberOfPoints() <= mostPoints && Refine(*interpolation)) continue;
      if (!mustThin) break;
      Thin(*interpolation);  // where that went too far, points come back
      mustThin = false;
      // The loop's increment makes this 1, which gives the thinned points a full pass of their
      // own.
      round = 0;
    }
  } catch (const ZorXHContext&) {  // points that coincide: what has been refined so far stays
    ZorQelnull();
  }
  statistics.NbQuinticPoints += _Points->GetNumberOfPoints();
  return 0;
}

ZorMathPoint ZorUnFoldedAeroQuinticSampler::EvalBetween(int iFrom, int iTo, double iRatio) const {
  return _Curve->EvalPoint(std::lerp(*_Parameters->GetPoint(iFrom), *_Parameters->GetPoint(iTo), iRatio));
}

// Adds the middle of each piece that strays from the curve there. False when there was none.
bool ZorUnFoldedAeroQuinticSampler::Refine(const ZorQuinticInterpolation& iInterpolation) {
  const double resolution = _Factory->GetResolution();
  ZorMathSetOfPointsND points(3), parameters(1);
  const int last = _Points->GetNumberOfPoints() - 1;
  for (int i = 0; i <= last; i++) {
    points.AddPoint(_Points->GetPoint(i));
    parameters.AddPoint(_Parameters->GetPoint(i));
    if (i == last) break;
    const ZorMathPoint middle = EvalBetween(i, i + 1, 0.5);
    // Half the curve's parameter step need not be half the piece's, so GetDistance searches from
    // there for the nearest place.
    if (ZorUnFoldedAeroQuinticPiece(iInterpolation, i, i + 1).GetDistance(middle, 0.5) <= resolution) continue;
    points.AddPoint(middle);
    const double param = (*_Parameters->GetPoint(i) + *_Parameters->GetPoint(i + 1)) / 2;
    parameters.AddPoint(&param);
  }
  // Without an addition the sets stay as they are. An empty set gives last = -1 and 0 > 0, hence
  // false.
  const bool hasMore = points.GetNumberOfPoints() > last + 1;
  if (hasMore) {
    *_Points = points;
    *_Parameters = parameters;
  }
  return hasMore;
}

// Leaves out the points between two whose own quintic keeps to the curve.
void ZorUnFoldedAeroQuinticSampler::Thin(const ZorQuinticInterpolation& iInterpolation) {
  // Limits the steps from one kept point to the next, so at most 15 points go between two.
  constexpr int mostLeftOut = 16;
  const double resolution = _Factory->GetResolution();
  const int last = _Points->GetNumberOfPoints() - 1;
  ZorMathSetOfPointsND points(3), parameters(1);
  for (int from = 0, to = 0; from <= last; from = to) {
    points.AddPoint(_Points->GetPoint(from));
    parameters.AddPoint(_Parameters->GetPoint(from));
    if (from == last) break;
    const auto keepsToCurve = [&](int end) {
      const ZorUnFoldedAeroQuinticPiece piece(iInterpolation, from, end);
      // Tests at the old points and halfway between them: bridging two steps gives 4 samples, at
      // ratios 1/4, 1/2 and 3/4.
      const int samples = 2 * (end - from);
      for (int i = 1; i < samples; i++) {
        const double ratio = static_cast<double>(i) / samples;
        if (piece.GetDistance(EvalBetween(from, end, ratio), ratio) > resolution) return false;
      }
      return true;
    };
    // The next point is accepted untested, so the loop moves on in any case. It then reaches
    // further until the first bridge that strays. First and last point stay.
    to = from + 1;
    while (to < last && to - from < mostLeftOut && keepsToCurve(to + 1)) to++;
  }
  *_Points = points;
  *_Parameters = parameters;
}
