#pragma once

#include "geometry/ZorCurve.h"
#include "math/ZorMathPlane.h"

struct ZorPolarPlace {
  double Param = 0;   // on the curve
  double Radius = 0;  // mm
  double Angle = 0;   // radians; counted on along the curve, it may leave the first turn
};

// A curve in the polar coordinates of a plane in which it lies: radii from the plane's origin, angles from its first direction
// towards its second one.
class ZorPlatformAPI ZorPolarExtremumCoordPCrv {
 public:
  ZorPolarExtremumCoordPCrv(const ZorCurve* iCurve, const ZorCrvLimits& iLimits, const ZorMathPlane& iPolarPlane);

  // From one place to the next, radius and angle only grow or only fall: the smallest and largest of both are among them. Places
  // where the curve crosses the line of angle 0 are there too.
  // At the origin the angle jumps, and a new part begins. The angle there is the one from which, or to which, the curve runs. A
  // curve that stays at the origin has no part.
  using Part = std::vector<ZorPolarPlace>;
  std::vector<Part> FindParts() const;

 private:
  struct Sight {
    ZorMathVector2D Place, Speed;
  };
  Sight See(double iParam) const;
  std::vector<double> FindParams() const;
  double GetAngleBeside(double iParam, double iNeighbour) const;

  const ZorCurve* _Curve;
  ZorMathInterval _Limits;
  ZorMathPlane _Plane;
};
