#pragma once

#include <cmath>

struct ZorMathInterval {
  double Low = 0, High = 0;

  friend constexpr bool operator==(const ZorMathInterval&, const ZorMathInterval&) = default;
};

// By what a parameter of something round moves to come into the period round a middle. One at either end of that period, which
// both stand for the same place, stays where it is: a face of one whole turn has a border at both.
inline double ZorFindTurn(double iParam, double iMiddle, double iPeriod) {
  constexpr double rounding = 1e-9;  // of a period
  const double turns = iPeriod > 0 ? (iMiddle - iParam) / iPeriod : 0;
  return std::abs(turns) <= 0.5 + rounding ? 0 : iPeriod * std::round(turns);
}
