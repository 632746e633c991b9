#pragma once

#include "ZorBrindleExport.h"
#include "geometry/ZorQelTransfo2D.h"
#include "math/ZorMathPlane.h"
#include "topology/ZorTopData.h"

class ZorBody;
class ZorFrFCompositeCurveMapping;
class ZorGeoFactory;
class ZorLaw;

// A transformation of a flat skin in the parameters of its plane.
class ZorBrindleAPI ZorUnFoldedAeroTransfo2D : public ZorQelTransfo2D {
 public:
  ZorUnFoldedAeroTransfo2D() : ZorQelTransfo2D(ZorGetDefaultTolerance()) {}
  virtual void SetPlane(ZorMathPlane* iPlane) = 0;  // now the transformation's
  virtual int GetPlane(ZorMathPlane*& oPlane) const = 0;
  virtual int SetSupport(ZorBody* iSupport) = 0;
  virtual int GetSupport(ZorBody*& oSupport) const = 0;
};

// Slides points along a reference wire by their distance from it times the sine of an angle, which a law tells along the wire.
// Points on both sides slide in opposite senses. Past the ends the distance is that from the wire's tangent.
class ZorBrindleAPI ZorCompensationAngle : public ZorUnFoldedAeroTransfo2D {
 public:
  virtual int SetLaw(ZorLaw* iLaw) = 0;
  virtual int GetLaw(ZorLaw*& oLaw) const = 0;
};

// The mapping is that of the wire, and the transformation's from now on. All arguments are needed; without one of them no point
// has an image.
ZorBrindleAPI ZorCompensationAngle* ZorCreateCompensationAngle(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                               const ZorMathPlane* iPlane, ZorBody* iSupport, ZorBody* iWire,
                                                               ZorFrFCompositeCurveMapping* iMapping, ZorLaw* iLaw);
