#include "flatten/SplineKnots.h"

#include <algorithm>
#include <cmath>

SplineKnots::SplineKnots(double iLow, double iHigh, std::vector<Break> iBreaks) : _Low(iLow), _High(iHigh) {
  const double same = 1e-6 * (iHigh - iLow);
  std::ranges::sort(iBreaks, {}, &Break::Param);
  for (const Break& place : iBreaks) {
    if (place.Param < iLow + same || place.Param > iHigh - same) continue;
    if (!_Breaks.empty() && place.Param - _Breaks.back().Param < same)
      _Breaks.back().Shared = std::min(_Breaks.back().Shared, place.Shared);
    else
      _Breaks.push_back(place);
  }
  Divide(1);
}

void SplineKnots::Divide(int iSpans) {
  _Knots = {_Low};
  _Multiplicities = {Degree + 1};
  std::vector<Break> ends = _Breaks;
  ends.push_back({_High, -1});
  for (const Break& end : ends) {
    const double start = _Knots.back(), length = end.Param - start;
    const int parts = std::max(1, static_cast<int>(std::ceil(iSpans * length / (_High - _Low) - 1e-9)));
    for (int i = 1; i < parts; i++) {
      _Knots.push_back(start + i * length / parts);
      _Multiplicities.push_back(1);
    }
    _Knots.push_back(end.Param);
    _Multiplicities.push_back(Degree - end.Shared);
  }
  _Flat.clear();
  for (std::size_t i = 0; i < _Knots.size(); i++)
    _Flat.insert(_Flat.end(), static_cast<std::size_t>(_Multiplicities[i]), _Knots[i]);
}

// The derivatives of the functions of a degree from those of the next lower one, which begin one place later.
SplineKnots::Values SplineKnots::Derive(const Values& iLower, int iDegree, std::size_t iFirst) const {
  const auto degree = static_cast<std::size_t>(iDegree);
  const auto slope = [&](double lower, std::size_t at) { return lower == 0 ? 0 : lower / (_Flat[at + degree] - _Flat[at]); };
  Values derived{};
  for (std::size_t i = 0; i <= degree; i++)
    derived[i] = iDegree * ((i > 0 ? slope(iLower[i - 1], iFirst + i) : 0) - (i < degree ? slope(iLower[i], iFirst + i + 1) : 0));
  return derived;
}

SplineKnots::Basis SplineKnots::GetBasis(double iParam) const {
  const double param = std::clamp(iParam, _Low, _High);
  const auto next = std::upper_bound(_Flat.begin() + Degree + 1, _Flat.end() - Degree - 1, param);
  const auto span = static_cast<std::size_t>(next - _Flat.begin()) - 1;
  const std::size_t first = span - Degree;
  Values values{1}, lower{}, lowest{}, before{}, after{};
  for (std::size_t degree = 1; degree <= Degree; degree++) {
    lowest = lower;
    lower = values;
    before[degree] = param - _Flat[span + 1 - degree];
    after[degree] = _Flat[span + degree] - param;
    double carried = 0;
    for (std::size_t i = 0; i < degree; i++) {
      const double part = values[i] / (after[i + 1] + before[degree - i]);
      values[i] = carried + after[i + 1] * part;
      carried = before[degree - i] * part;
    }
    values[degree] = carried;
  }
  return {static_cast<int>(first), values, Derive(lower, Degree, first),
          Derive(Derive(lowest, Degree - 1, first + 1), Degree, first)};
}
