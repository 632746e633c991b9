/*
 * Rebuilds one stretch of a quintic interpolation as a polynomial of its own and measures how far
 * a point lies from it. The constructor turns point, tangent and second derivative at two
 * interpolation points into six coefficients, which Eval reads for both position and slope.
 * GetDistance walks along the piece with Eval. Parameters inside the piece start at 0 and end at
 * its length, whatever they were in the interpolation.
 */
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroQuinticPiece.h"

#include <algorithm>
#include <cmath>

static ZorMathVector VectorOf(const ZorMathSetOfPointsND& iSet, int iIndex) {
  const double* const at = iSet.GetPoint(iIndex);
  return {at[0], at[1], at[2]};
}

// The indices count from 0 and need not be neighbours, so one piece can bridge several points.
// Their parameters must differ, because the coefficients are divided by powers of h.
ZorUnFoldedAeroQuinticPiece::ZorUnFoldedAeroQuinticPiece(const ZorQuinticInterpolation& iInterpolation, int iFrom, int iTo)
    : _Length(iInterpolation.GetParameters()[static_cast<std::size_t>(iTo)] -
              iInterpolation.GetParameters()[static_cast<std::size_t>(iFrom)]) {
  const double h = _Length;
  const ZorMathVector start = VectorOf(iInterpolation.GetPoints(), iFrom);
  const ZorMathVector slope = VectorOf(iInterpolation.GetTangents(), iFrom);
  const ZorMathVector bend = VectorOf(iInterpolation.GetSecondDerivatives(), iFrom);
  // These three hold what the start's own terms leave to be made up at the end. For t^3 over h = 1
  // they are 1, 3 and 6, so the cubic coefficient is 10 - 12 + 3 = 1 and the next two are 0.
  const ZorMathVector way = VectorOf(iInterpolation.GetPoints(), iTo) - start - slope * h - bend * (h * h / 2);
  const ZorMathVector turn = (VectorOf(iInterpolation.GetTangents(), iTo) - slope - bend * h) * h;
  const ZorMathVector twist = (VectorOf(iInterpolation.GetSecondDerivatives(), iTo) - bend) * (h * h);
  _Coefficients[0] = start;
  _Coefficients[1] = slope;
  _Coefficients[2] = bend / 2;
  _Coefficients[3] = (way * 10 - turn * 4 + twist / 2) / std::pow(h, 3);
  _Coefficients[4] = (way * -15 + turn * 7 - twist) / std::pow(h, 4);
  _Coefficients[5] = (way * 6 - turn * 3 + twist / 2) / std::pow(h, 5);
}

double ZorUnFoldedAeroQuinticPiece::GetDistance(const ZorMathPoint& iPoint, double iRatio) const {
  const ZorMathVector point = iPoint - ZorMathPoint();
  double at = iRatio * _Length;
  double smallest = (Eval(at, false) - point).Norm();
  // A step projects the gap onto the tangent and stays within the piece. It may overshoot, so the
  // smallest distance met so far is kept; the answer can exceed the true distance but not fall
  // below it.
  for (int i = 0; i < 5; i++) {
    const ZorMathVector slope = Eval(at, true);
    if (!(slope.SquareNorm() > 0)) break;
    at = std::clamp(at - (Eval(at, false) - point) * slope / slope.SquareNorm(), 0.0, _Length);
    smallest = std::min(smallest, (Eval(at, false) - point).Norm());
  }
  return smallest;
}

ZorMathVector ZorUnFoldedAeroQuinticPiece::Eval(double iParam, bool iIsSlope) const {
  ZorMathVector value;
  // Horner's scheme from the highest power down. The slope stops at power 1 and weights each
  // coefficient with its power.
  for (int power = 5; power >= (iIsSlope ? 1 : 0); power--)
    value = value * iParam + _Coefficients[power] * (iIsSlope ? power : 1);
  return value;
}
