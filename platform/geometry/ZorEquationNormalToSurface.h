#pragma once

#include "geometry/ZorPCurve.h"

// How far a surface's unit normal leans towards a direction.
class ZorPlatformAPI ZorEquationNormalToSurface {
 public:
  ZorEquationNormalToSurface(const ZorSurface* iSurface, const ZorMathVector& iDirection)
      : _Surface(iSurface), _Direction(iDirection) {}
  double Eval(const ZorSurParam& iParam) const;  // normal * direction; no number at a place without normal
  // Where it has that value along a curve of the surface, in parameter order. Ends count.
  std::vector<ZorCrvParam> Solve(const ZorPCurve* iCurve, const ZorCrvLimits& iLimits, double iValue) const;

 private:
  const ZorSurface* _Surface;
  ZorMathVector _Direction;
};
