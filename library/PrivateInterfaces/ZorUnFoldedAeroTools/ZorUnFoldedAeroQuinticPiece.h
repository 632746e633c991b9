#pragma once

#include "curves/ZorQuinticInterpolation.h"

// The quintic between two points in space of an interpolation, neighbours or not, with the derivatives that they have there.
class ZorUnFoldedAeroQuinticPiece {
 public:
  ZorUnFoldedAeroQuinticPiece(const ZorQuinticInterpolation& iInterpolation, int iFrom, int iTo);
  ZorMathPoint EvalPoint(double iRatio) const { return ZorMathPoint() + Eval(iRatio * _Length, false); }
  // To the piece's point next to the part of it that is given.
  double GetDistance(const ZorMathPoint& iPoint, double iRatio) const;

 private:
  ZorMathVector Eval(double iParam, bool iIsSlope) const;
  double _Length;
  ZorMathVector _Coefficients[6];
};
