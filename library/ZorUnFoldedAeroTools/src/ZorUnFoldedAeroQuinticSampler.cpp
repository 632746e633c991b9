#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroQuinticSampler.h"

#include <algorithm>
#include <cmath>

#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroStatistics.h"
#include "curves/ZorQuinticInterpolation.h"
#include "system/ZorError.h"

namespace {

ZorMathVector VectorOf(const ZorMathSetOfPointsND& iSet, int iIndex) {
  const double* const at = iSet.GetPoint(iIndex);
  return {at[0], at[1], at[2]};
}

// The quintic between two points of an interpolation, over a parameter from 0.
class Piece {
 public:
  Piece(const ZorMathSetOfPointsND& iPoints, const ZorQuinticInterpolation& iInterpolation, int iFrom, int iTo)
      : _Length(iInterpolation.GetParameters()[static_cast<std::size_t>(iTo)] -
                iInterpolation.GetParameters()[static_cast<std::size_t>(iFrom)]) {
    const double h = _Length;
    const ZorMathVector slope = VectorOf(iInterpolation.GetTangents(), iFrom);
    const ZorMathVector bend = VectorOf(iInterpolation.GetSecondDerivatives(), iFrom);
    const ZorMathVector way = VectorOf(iPoints, iTo) - VectorOf(iPoints, iFrom) - slope * h - bend * (h * h / 2);
    const ZorMathVector turn = (VectorOf(iInterpolation.GetTangents(), iTo) - slope - bend * h) * h;
    const ZorMathVector twist = (VectorOf(iInterpolation.GetSecondDerivatives(), iTo) - bend) * (h * h);
    _Coefficients[0] = VectorOf(iPoints, iFrom);
    _Coefficients[1] = slope;
    _Coefficients[2] = bend / 2;
    _Coefficients[3] = (way * 10 - turn * 4 + twist / 2) / std::pow(h, 3);
    _Coefficients[4] = (way * -15 + turn * 7 - twist) / std::pow(h, 4);
    _Coefficients[5] = (way * 6 - turn * 3 + twist / 2) / std::pow(h, 5);
  }
  // To the piece's point below the part of it that is given.
  double GetDistance(const ZorMathPoint& iPoint, double iRatio) const {
    const ZorMathVector point = iPoint - ZorMathPoint();
    double at = iRatio * _Length;
    double smallest = (Eval(at, false) - point).Norm();
    for (int i = 0; i < 5; i++) {
      const ZorMathVector slope = Eval(at, true);
      if (!(slope.SquareNorm() > 0)) break;
      at = std::clamp(at - (Eval(at, false) - point) * slope / slope.SquareNorm(), 0.0, _Length);
      smallest = std::min(smallest, (Eval(at, false) - point).Norm());
    }
    return smallest;
  }

 private:
  ZorMathVector Eval(double iParam, bool iIsSlope) const {
    ZorMathVector value;
    for (int power = 5; power >= (iIsSlope ? 1 : 0); power--)
      value = value * iParam + _Coefficients[power] * (iIsSlope ? power : 1);
    return value;
  }
  double _Length;
  ZorMathVector _Coefficients[6];
};

}  // namespace

ZorUnFoldedAeroQuinticSampler::ZorUnFoldedAeroQuinticSampler(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                             ZorCurve* iCurve, const ZorCrvLimits&, double)
    : _Configuration(iConfiguration), _Factory(iFactory), _Curve(iCurve) {}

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
      const std::unique_ptr<ZorQuinticInterpolation> interpolation(
          ZorCreateCrvQuinticInterpolation(_Configuration, _Points, nullptr, nullptr, nullptr, nullptr, 0));
      if (!interpolation) {
        ZorQelnull();
        return 0;
      }
      if (round < mostRounds && _Points->GetNumberOfPoints() <= mostPoints && Refine(*interpolation)) continue;
      if (!mustThin) break;
      Thin(*interpolation);  // where that went too far, points come back
      mustThin = false;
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
    if (Piece(*_Points, iInterpolation, i, i + 1).GetDistance(middle, 0.5) <= resolution) continue;
    points.AddPoint(middle);
    const double param = (*_Parameters->GetPoint(i) + *_Parameters->GetPoint(i + 1)) / 2;
    parameters.AddPoint(&param);
  }
  const bool hasMore = points.GetNumberOfPoints() > last + 1;
  if (hasMore) {
    *_Points = points;
    *_Parameters = parameters;
  }
  return hasMore;
}

// Leaves out the points between two whose own quintic keeps to the curve.
void ZorUnFoldedAeroQuinticSampler::Thin(const ZorQuinticInterpolation& iInterpolation) {
  constexpr int mostLeftOut = 16;
  const double resolution = _Factory->GetResolution();
  const int last = _Points->GetNumberOfPoints() - 1;
  ZorMathSetOfPointsND points(3), parameters(1);
  for (int from = 0, to = 0; from <= last; from = to) {
    points.AddPoint(_Points->GetPoint(from));
    parameters.AddPoint(_Parameters->GetPoint(from));
    if (from == last) break;
    const auto keepsToCurve = [&](int end) {
      const Piece piece(*_Points, iInterpolation, from, end);
      const int samples = 2 * (end - from);
      for (int i = 1; i < samples; i++) {
        const double ratio = static_cast<double>(i) / samples;
        if (piece.GetDistance(EvalBetween(from, end, ratio), ratio) > resolution) return false;
      }
      return true;
    };
    to = from + 1;
    while (to < last && to - from < mostLeftOut && keepsToCurve(to + 1)) to++;
  }
  *_Points = points;
  *_Parameters = parameters;
}
