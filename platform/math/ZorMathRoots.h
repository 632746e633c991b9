#pragma once

#include <functional>
#include <vector>

#include "math/ZorMathInterval.h"
#include "system/ZorExport.h"

struct ZorMathRootOptions {
  int Steps = 64;             // a pair of roots much closer together than one step may be missed
  double ParamTolerance = 0;  // 0: down to the last digits
  double ValueTolerance = 0;  // the function has a root where it turns back this near to zero; 0: but for rounding
};

// All roots of a continuous function on the closed interval, in ascending order. Where it is zero over a stretch, the first and
// the last sample there. Poles and places where the function is no number are passed over.
ZorPlatformAPI std::vector<double> ZorMathFindRoots(const std::function<double(double)>& iFunction,
                                                    const ZorMathInterval& iInterval, const ZorMathRootOptions& iOptions = {});
