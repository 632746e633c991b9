#pragma once

#include <limits>
#include <numbers>

inline constexpr double ZorPI = std::numbers::pi;
inline constexpr double Zor2PI = 2 * ZorPI;
inline constexpr double ZorPIBY2 = ZorPI / 2;
inline constexpr double ZorPIBY4 = ZorPI / 4;
inline constexpr double ZorSQRT2 = std::numbers::sqrt2;
inline constexpr double ZorSQRT3 = std::numbers::sqrt3;
inline constexpr double ZorDegreeToRadian = ZorPI / 180;  // factors
inline constexpr double ZorRadianToDegree = 180 / ZorPI;

// Larger than every length of a model, yet finite: it fits a float, and its square can be computed.
inline constexpr double ZorMathInfinite = 1e30;
inline constexpr double ZordoubleMax = std::numeric_limits<double>::max();
