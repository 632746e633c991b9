#pragma once

#include "geometry/ZorCurve.h"

// A curve between limits as a way runs it: with orientation -1 from the high one to the low one. First and last follow the way.
struct ZorLimitedCurve {
  ZorCurve* Curve = nullptr;
  ZorCrvLimits Limits;
  short Orientation = 1;

  const ZorCrvParam& GetFirstParam() const { return Orientation < 0 ? Limits.GetHigh() : Limits.GetLow(); }
  const ZorCrvParam& GetLastParam() const { return Orientation < 0 ? Limits.GetLow() : Limits.GetHigh(); }
};
