/*
 * Stores a spline's degree, knots and multiplicities and judges whether they fit together.
 * Construction from given knots checks nothing, so IsValid has to be asked before the knots are
 * used to build a spline.
 */
#include "geometry/ZorKnotVector.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <numeric>

// What the engine can handle.
static constexpr int highestDegree = 25;

ZorKnotVector::ZorKnotVector(int iDegree, std::vector<double> iKnots, std::vector<int> iMultiplicities)
    : _Degree(iDegree), _Knots(std::move(iKnots)), _Multiplicities(std::move(iMultiplicities)) {}

ZorKnotVector::ZorKnotVector(int iDegree, double iLow, double iHigh)
    : ZorKnotVector(iDegree, {iLow, iHigh}, {iDegree + 1, iDegree + 1}) {}

ZorKnotVector::ZorKnotVector(const ZorKnotVector& iOther, double iScale, double iShift, const ZorTolerance& iTolerance)
    : ZorKnotVector(iOther) {
  for (double& knot : _Knots) knot = iScale * knot + iShift;
  const auto isShort = [&](double low, double high) { return !(high - low > iTolerance.Parameter()); };
  // The negated test also catches NaN, and knots that fall or coincide after a scale of zero or
  // less. The result is then empty with degree 0, which IsValid refuses.
  if (std::ranges::adjacent_find(_Knots, isShort) != _Knots.end()) *this = {};
}

int ZorKnotVector::IsValid() const {
  if (_Degree < 1 || _Degree > highestDegree || _Knots.size() < 2 || _Knots.size() != _Multiplicities.size()) return 0;
  const auto isRising = [](double low, double high) { return low < high; };
  if (std::ranges::adjacent_find(_Knots, std::not_fn(isRising)) != _Knots.end()) return 0;
  if (_Multiplicities.front() != _Degree + 1 || _Multiplicities.back() != _Degree + 1) return 0;
  const auto isInner = [&](int multiplicity) { return multiplicity >= 1 && multiplicity <= _Degree; };
  // Keeps the number of control points within the 16 bits in which it is returned.
  return std::all_of(_Multiplicities.begin() + 1, _Multiplicities.end() - 1, isInner) &&
         std::accumulate(_Multiplicities.begin(), _Multiplicities.end(), 0L) <= std::numeric_limits<std::uint16_t>::max();
}

std::uint16_t ZorKnotVector::GetNumberOfControlPoints() const {
  // Degree 3 with multiplicities 4, 1, 4 gives 9 - 3 - 1 = 5 points; an empty vector gives -1,
  // raised to 0.
  const int sum = std::accumulate(_Multiplicities.begin(), _Multiplicities.end(), 0);
  return static_cast<std::uint16_t>(std::max(sum - _Degree - 1, 0));
}
