#pragma once

#include "ZorUnFoldedAeroWireMapping.h"
#include "geometry/ZorLaw.h"
#include "math/ZorMathPlane.h"

// The shear of a plane along a reference wire by an angle that may change on the way.
class ZorCompensationAngle {
 public:
  // Null when the support isn't flat, the reference is no wire, or the numbers of angles and abscissae don't fit.
  static std::unique_ptr<ZorCompensationAngle> Create(const ZorBody* iSupport, ZorBody* iWire, const ZorRawColldouble& iAngles,
                                                      const ZorRawColldouble& iAbscissae);
  ZorMathPoint Eval(const ZorMathPoint& iPoint) const;
  std::optional<ZorMathPoint> ReverseEval(const ZorMathPoint& iPoint) const;

 private:
  ZorCompensationAngle(const ZorMathPlane& iPlane, std::unique_ptr<ZorUnFoldedAeroWireMapping> iWire, ZorLaw* iLaw)
      : _Plane(iPlane), _Wire(std::move(iWire)), _Law(iLaw) {}
  ZorMathPlane _Plane;
  std::unique_ptr<ZorUnFoldedAeroWireMapping> _Wire;
  ZorTemporary<ZorLaw> _Law;
};
