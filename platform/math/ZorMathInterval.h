#pragma once

struct ZorMathInterval {
  double Low = 0, High = 0;

  friend constexpr bool operator==(const ZorMathInterval&, const ZorMathInterval&) = default;
};
