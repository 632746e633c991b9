/*
 * Converts between second derivative and curvature, given the first derivative.
 */
#include "math/ZorMathCurvature.h"

ZorMathVector ComputeCurvatureFromSecondDerivative(const ZorMathVector& iSecondDerivative, const ZorMathVector& iTangent,
                                                   double iResolution) {
  constexpr double straightLength = 1e4;
  constexpr double rounding = 1e-10;  // what a straight spline of uneven speed leaves beside its tangent
  const double squareSpeed = iTangent.SquareNorm();
  if (squareSpeed == 0) return {};
  // The part along the tangent only changes the speed; the rest bends the curve.
  const ZorMathVector across = iSecondDerivative - iTangent * (iSecondDerivative * iTangent / squareSpeed);
  const ZorMathVector curvature = across / squareSpeed;
  // Departure from the tangent after that length, by the parabola. With a resolution of 0.001,
  // curvatures below 2e-11 become zero.
  const double bend = curvature.Norm() * straightLength * straightLength / 2;
  if (bend < iResolution || across.Norm() <= rounding * iSecondDerivative.Norm()) return {};
  return curvature;
}

ZorMathVector ComputeSecondDerivativeFromCurvature(const ZorMathVector& iCurvature, const ZorMathVector& iTangent) {
  // Any part of the curvature along the tangent is dropped, so the result is square to it.
  return iCurvature * iTangent.SquareNorm() - iTangent * (iCurvature * iTangent);
}
