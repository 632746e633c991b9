#pragma once

#include <cmath>

// Where a curve of the engine, in space or in a parameter plane, ends. One without end is cut at that distance from its
// parameter 0.
template <class EngineCurve>
double FindFarEnd(const EngineCurve& iCurve, double iEnd, double iDistance) {
  if (std::abs(iEnd) < 1e100) return iEnd;  // the engine writes 2e100 for no end
  const auto start = iCurve.Value(0);
  const auto reach = [&](double param) { return iCurve.Value(std::copysign(param, iEnd)).Distance(start); };
  double low = 0, high = 1;
  while (reach(high) < iDistance) high *= 2;
  if (std::abs(reach(high) - high) <= 1e-9 * high) return std::copysign(iDistance, iEnd);  // a line
  for (int halving = 0; halving < 60; halving++) {
    const double middle = (low + high) / 2;
    (reach(middle) < iDistance ? low : high) = middle;
  }
  return std::copysign(high, iEnd);
}
