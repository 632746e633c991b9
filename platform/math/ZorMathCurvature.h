#pragma once

#include "math/ZorMathVector.h"

// Points from the curve to the centre of its osculating circle, and is as long as 1 / radius. Takes both derivatives by the same
// parameter, whatever that is. Exactly zero where ten metres of such a bend leave the tangent by less than the resolution.
ZorPlatformAPI ZorMathVector ComputeCurvatureFromSecondDerivative(const ZorMathVector& iSecondDerivative,
                                                                  const ZorMathVector& iTangent, double iResolution = 0.001);

// With a tolerance set, such as the factory's.
template <class Tolerance>
requires requires(const Tolerance& tolerance) { tolerance.Length(); }
ZorMathVector ComputeCurvatureFromSecondDerivative(const ZorMathVector& iSecondDerivative, const ZorMathVector& iTangent,
                                                   const Tolerance& iTolerance) {
  return ComputeCurvatureFromSecondDerivative(iSecondDerivative, iTangent, iTolerance.Length());
}

// The other way round: of a curve that bends so and runs on at an even speed.
ZorPlatformAPI ZorMathVector ComputeSecondDerivativeFromCurvature(const ZorMathVector& iCurvature, const ZorMathVector& iTangent);
