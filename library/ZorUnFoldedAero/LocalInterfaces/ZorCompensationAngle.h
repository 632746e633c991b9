#pragma once

#include "ZorUnFoldedAeroWireMapping.h"
#include "geometry/ZorLaw.h"
#include "math/ZorMathPlane.h"
#include "topology/ZorTopData.h"

// The shear of a plane along a reference wire by an angle that may change on the way.
class ZorCompensationAngle {
 public:
  enum Slope { Sine, Tangent };  // of the angle: how far points slide, as a share of their distance from the wire
  // Null when the support isn't flat, the reference is no wire, a number isn't finite, or there aren't as many angles as it
  // takes.
  static std::unique_ptr<ZorCompensationAngle> Create(const ZorBody* iSupport, ZorBody* iWire, const ZorRawColldouble& iAngles,
                                                      const ZorRawColldouble& iAbscissae, Slope iSlope);
  std::optional<ZorMathPoint> Eval(const ZorMathPoint& iPoint) const;  // none where the tangent of a right angle is asked for
  std::optional<ZorMathPoint> ReverseEval(const ZorMathPoint& iPoint) const;

  // A point or wire that has slid, or with the flag gone back. The journal, if any, tells of its cells, and places that a mapping
  // has left on a wire go with it. Null when it can't be.
  ZorBody* MoveBody(ZorBody* iBody, ZorBody* iSupport, bool iGoesBack, const ZorTopData& iTopData) const;

 private:
  ZorCompensationAngle(const ZorMathPlane& iPlane, std::unique_ptr<ZorUnFoldedAeroWireMapping> iWire, ZorLaw* iLaw, Slope iSlope)
      : _Plane(iPlane), _Wire(std::move(iWire)), _Law(iLaw), _Slope(iSlope) {}
  ZorMathPlane _Plane;
  std::unique_ptr<ZorUnFoldedAeroWireMapping> _Wire;
  ZorTemporary<ZorLaw> _Law;
  Slope _Slope;
};
