/*
 * Measures a surface's unit normal against a fixed direction and finds the places along a p-curve
 * where that measure takes a given value, as roots of the difference.
 */
#include "geometry/ZorEquationNormalToSurface.h"

#include <limits>

#include "math/ZorMathRoots.h"

double ZorEquationNormalToSurface::Eval(const ZorSurParam& iParam) const {
  ZorMathDirection normal;
  // The direction keeps its length: with length 2 the values run from -2 to 2, and the value given
  // to Solve must be on that scale.
  return _Surface->GetNormal(iParam, normal) ? normal * _Direction : std::numeric_limits<double>::quiet_NaN();
}

std::vector<ZorCrvParam> ZorEquationNormalToSurface::Solve(const ZorPCurve* iCurve, const ZorCrvLimits& iLimits,
                                                           double iValue) const {
  std::vector<ZorCrvParam> solutions;
  // Value 0 finds where the normal is square to the direction.
  const auto difference = [&](double param) { return Eval(iCurve->EvalSurParam(iCurve->CreateParam(param))) - iValue; };
  for (const double root : ZorMathFindRoots(difference, {iLimits.GetLow().GetValue(), iLimits.GetHigh().GetValue()}))
    solutions.push_back(iCurve->CreateParam(root));
  return solutions;
}
