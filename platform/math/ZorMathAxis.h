#pragma once

#include "math/ZorMathPoint.h"

// A frame as callers give it: the directions need not be unit vectors.
struct ZorMathAxis {
  ZorMathPoint Origin;
  ZorMathVector First{1, 0, 0};
  ZorMathVector Second{0, 1, 0};
  ZorMathVector Third{0, 0, 1};
};
