#pragma once

#include "geometry/ZorPCurve.h"
#include "math/ZorMathFunctionX.h"

// A curve (u(x), v(x)) on a surface, with x as its parameter, very close to the exact one.
ZorPlatformAPI ZorPCurve* ZorCreateFunctionPCurve(ZorSurface* iSurface, const ZorMathFunctionX& iU, const ZorMathFunctionX& iV,
                                                  double iFrom, double iTo);
