/*
 * Keeps the knots of one spline direction twice, once with multiplicities and once flat with
 * repetitions, and evaluates the functions on them with two derivatives. Divide and Halve both end
 * with SetFlat, because the evaluation reads the flat list. Divide starts again from the breaks
 * and forgets earlier halving, whereas Halve refines the knots that are there.
 */
#include "flatten/SplineKnots.h"

#include <algorithm>
#include <cmath>

SplineKnots::SplineKnots(double iLow, double iHigh, std::vector<Break> iBreaks) : _Low(iLow), _High(iHigh) {
  const double same = 1e-6 * (iHigh - iLow);
  // Sorted first, since each break is compared only with the last one kept. From 0 to 1, breaks at
  // 0.5 sharing 2 derivatives and at 0.5000005 sharing 1 become one at 0.5 sharing 1.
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
    // At least one part per stretch, so there can be more spans than asked for.
    const int parts = std::max(1, static_cast<int>(std::ceil(iSpans * length / (_High - _Low) - 1e-9)));
    for (int i = 1; i < parts; i++) {
      _Knots.push_back(start + i * length / parts);
      _Multiplicities.push_back(1);
    }
    _Knots.push_back(end.Param);
    _Multiplicities.push_back(Degree - end.Shared);
  }
  SetFlat();
}

void SplineKnots::SetFlat() {
  _Flat.clear();
  for (std::size_t i = 0; i < _Knots.size(); i++)
    _Flat.insert(_Flat.end(), static_cast<std::size_t>(_Multiplicities[i]), _Knots[i]);
}

void SplineKnots::Halve() {
  // Going backwards keeps the places still to come valid. Knots 0, 1, 4 become 0, 0.5, 1, 2.5, 4,
  // and the old ones keep their multiplicity.
  for (std::size_t i = _Knots.size() - 1; i > 0; i--) {
    _Knots.insert(_Knots.begin() + static_cast<std::ptrdiff_t>(i), (_Knots[i - 1] + _Knots[i]) / 2);
    _Multiplicities.insert(_Multiplicities.begin() + static_cast<std::ptrdiff_t>(i), 1);
  }
  SetFlat();
}

int SplineKnots::FindSpan(double iParam) const {
  // Leaving out both end knots keeps the result a valid span. With knots 0, 1, 4 the parameters 1
  // and 4 both give span 1.
  return static_cast<int>(std::upper_bound(_Knots.begin() + 1, _Knots.end() - 1, iParam) - _Knots.begin()) - 1;
}

std::pair<int, int> SplineKnots::GetSupport(int iControlPoint) const {
  const auto find = [&](int flat) {
    // Finds exact matches, as the flat list holds copies of these very numbers. The support runs
    // over the spans from the first result up to, but without, the second.
    return static_cast<int>(std::ranges::lower_bound(_Knots, _Flat[static_cast<std::size_t>(flat)]) - _Knots.begin());
  };
  return {find(iControlPoint), find(iControlPoint + Degree + 1)};
}

std::vector<double> SplineKnots::GetMiddles() const {
  std::vector<double> middles;
  for (int i = 0; i < GetCount(); i++) {
    double sum = 0;
    for (int k = 1; k <= Degree; k++) sum += _Flat[static_cast<std::size_t>(i + k)];
    // Rounding in the mean of equal end knots could otherwise step outside the range.
    middles.push_back(std::clamp(sum / Degree, _Low, _High));
  }
  return middles;
}

// The derivatives of the functions of a degree from those of the next lower one, which begin one place later.
SplineKnots::Values SplineKnots::Derive(const Values& iLower, int iDegree, std::size_t iFirst) const {
  const auto degree = static_cast<std::size_t>(iDegree);
  // Where all knots of a lower function coincide it is zero, and dividing would give 0 / 0.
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
    // After the last round, lower holds the functions of degree Degree - 1 and lowest those of
    // Degree - 2, which the derivatives start from.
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
  // The functions in lowest begin at first + 2, so the inner call derives those beginning at first
  // + 1 and the outer one those at first.
  return {static_cast<int>(first), values, Derive(lower, Degree, first),
          Derive(Derive(lowest, Degree - 1, first + 1), Degree, first)};
}
