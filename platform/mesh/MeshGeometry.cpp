#include "mesh/MeshGeometry.h"

#include <algorithm>
#include <cmath>

#include "math/ZorMathConstants.h"

namespace {

// Pieces are planned a little shorter than allowed, so that rounding and higher terms seldom make one fail its test.
constexpr double PlannedCurveSag = 0.95;
constexpr int MostHalvings = 24;
constexpr double MostPieces = 1e7;

// Pieces per unit of the parameter that the limits ask for.
double PieceDensity(const MeshCurve& iCurve, double iParam, const MeshLimits& iLimits) {
  const CurveDerivatives local = iCurve.Derivatives(iParam);
  const double speed = local.First.Norm();
  double density = speed / iLimits.Step;
  if (speed == 0) return density;
  const double bend = (local.First ^ local.Second).Norm() / speed;  // of the second derivative across the curve
  density = std::max(density, std::sqrt(bend / (8 * PlannedCurveSag * iLimits.Sag)));
  return std::max(density, bend / speed / iLimits.Angle);
}

// Whether the piece between two points keeps the limits, tried in its middle.
bool IsFine(const CurveDerivatives& iFrom, const CurveDerivatives& iMiddle, const CurveDerivatives& iTo,
            const MeshLimits& iLimits) {
  const ZorMathVector chord = iTo.Point - iFrom.Point;
  const double length = chord.Norm();
  if (length > iLimits.Step) return false;
  if (std::max(length, 2 * (iMiddle.Point - iFrom.Point).Norm()) <= iLimits.LeastLength) return true;
  const ZorMathVector offset = iMiddle.Point - iFrom.Point;
  const double sag = length > 0 ? (offset ^ chord).Norm() / length : offset.Norm();
  if (sag > iLimits.Sag) return false;
  return iFrom.First.GetAngleTo(iTo.First) <= iLimits.Angle * (1 + 1e-9) || length <= 0;
}

void Refine(const MeshCurve& iCurve, double iFrom, double iTo, const CurveDerivatives& iAtFrom, const CurveDerivatives& iAtTo,
            const MeshLimits& iLimits, int iDepth, std::vector<double>& ioParams) {
  const double middle = (iFrom + iTo) / 2;
  const CurveDerivatives atMiddle = iCurve.Derivatives(middle);
  if (iDepth < MostHalvings && !IsFine(iAtFrom, atMiddle, iAtTo, iLimits)) {
    Refine(iCurve, iFrom, middle, iAtFrom, atMiddle, iLimits, iDepth + 1, ioParams);
    ioParams.push_back(middle);
    Refine(iCurve, middle, iTo, atMiddle, iAtTo, iLimits, iDepth + 1, ioParams);
  }
}

// Appends the points after the low end of a stretch without kinks. False when they are too many.
bool DivideStretch(const MeshCurve& iCurve, double iLow, double iHigh, const std::vector<double>& iBreaks,
                   const MeshLimits& iLimits, std::vector<double>& ioParams) {
  // How many pieces are needed up to each of some places along the curve.
  constexpr int Samples = 4;
  std::vector<std::pair<double, double>> sums = {{iLow, 0}};
  double low = iLow;
  const auto addInterval = [&](double high) {
    const double width = (high - low) / Samples;
    for (int sample = 0; sample < Samples; sample++) {
      const double density = PieceDensity(iCurve, low + (sample + 0.5) * width, iLimits);
      sums.emplace_back(low + (sample + 1) * width, sums.back().second + density * width);
    }
    low = high;
  };
  for (const double next : iBreaks)
    if (next > low && next < iHigh) addInterval(next);
  addInterval(iHigh);

  const double total = sums.back().second, pieces = std::max(1.0, std::ceil(total * (1 - 1e-9)));
  if (!(pieces <= MostPieces)) return false;
  // At a kink the tangent is that of the stretch, not of the one beyond.
  const double inside = 1e-9 * (iHigh - iLow);
  std::size_t place = 1;
  double from = iLow;
  CurveDerivatives atFrom = iCurve.Derivatives(iLow + inside);
  for (double piece = 1; piece <= pieces; piece++) {
    const double wanted = total * piece / pieces;
    while (place + 1 < sums.size() && sums[place].second < wanted) place++;
    const auto [lowParam, lowSum] = sums[place - 1];
    const auto [highParam, highSum] = sums[place];
    const double to = piece == pieces ? iHigh : lowParam + (highParam - lowParam) * (wanted - lowSum) / (highSum - lowSum);
    const CurveDerivatives atTo = iCurve.Derivatives(piece == pieces ? iHigh - inside : to);
    Refine(iCurve, from, to, atFrom, atTo, iLimits, 0, ioParams);
    ioParams.push_back(to);
    from = to;
    atFrom = atTo;
  }
  return true;
}

// Halves a piece until it is short enough for its place. A little shorter than allowed: the mesher measures along its chord.
void Halve(const MeshCurve& iCurve, double iFrom, double iTo, const MeshLimits& iLimits, int iDepth,
           std::vector<double>& ioParams) {
  const double middle = (iFrom + iTo) / 2;
  const double length = (iCurve.Derivatives(iTo).Point - iCurve.Derivatives(iFrom).Point).Norm();
  if (iDepth < MostHalvings && length > iLimits.Step &&
      iLimits.IsTooLong(length / PlannedCurveSag, iCurve.Derivatives(middle).Point)) {
    Halve(iCurve, iFrom, middle, iLimits, iDepth + 1, ioParams);
    Halve(iCurve, middle, iTo, iLimits, iDepth + 1, ioParams);
  } else {
    ioParams.push_back(iTo);
  }
}

// Where the step changes from place to place: first what sag and angle ask for, then each piece by itself.
std::vector<double> DivideByPlace(const MeshCurve& iCurve, double iLow, double iHigh, const MeshLimits& iLimits) {
  MeshLimits withoutStep = iLimits;
  withoutStep.Step = ZorMathInfinite;
  withoutStep.StepAt = nullptr;
  const std::vector<double> coarse = DivideCurve(iCurve, iLow, iHigh, withoutStep);
  if (coarse.empty()) return {};
  std::vector<double> params = {iLow};
  for (std::size_t place = 1; place < coarse.size(); place++) {
    const double from = coarse[place - 1], to = coarse[place];
    const double pieces = std::ceil((iCurve.Derivatives(to).Point - iCurve.Derivatives(from).Point).Norm() / iLimits.Step);
    if (!(pieces <= MostPieces)) return {};
    // As many equal ones as lead to lengths just below the step when they are halved.
    double first = std::max(pieces, 1.);
    while (first > 8) first /= 2;
    first = std::ceil(first);
    for (double piece = 0; piece < first; piece++)
      Halve(iCurve, from + (to - from) * (piece / first), piece + 1 == first ? to : from + (to - from) * ((piece + 1) / first),
            iLimits, 0, params);
  }
  return params;
}

}  // namespace

std::vector<double> DivideCurve(const MeshCurve& iCurve, double iLow, double iHigh, const MeshLimits& iLimits) {
  if (iLimits.StepAt) return DivideByPlace(iCurve, iLow, iHigh, iLimits);
  std::vector<double> params = {iLow};
  if (iCurve.IsStraight()) {
    const double length = (iCurve.Derivatives(iHigh).Point - iCurve.Derivatives(iLow).Point).Norm();
    const double pieces = std::max(1.0, std::ceil(length / iLimits.Step * (1 - 1e-12)));
    if (!(pieces <= MostPieces)) return {};
    for (double piece = 1; piece <= pieces; piece++) params.push_back(iLow + (iHigh - iLow) * (piece / pieces));
    return params;
  }
  std::vector<double> kinks, breaks;
  iCurve.FindBreaks(iLow, iHigh, kinks, breaks);
  kinks.push_back(iHigh);
  for (const double kink : kinks)
    if (!DivideStretch(iCurve, params.back(), kink, breaks, iLimits, params)) return {};
  return params;
}
