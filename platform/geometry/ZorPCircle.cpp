/*
 * Represents a circle in a surface's parameter plane by a 2D circle or ellipse of the engine. Both
 * Create methods end in the constructor, which hands over to Set, and Set also redefines an
 * existing circle. Callers speak in angles, while _Limits holds the engine's parameters; GetShift
 * converts between the two.
 */
#include "geometry/ZorPCircle.h"

#include <Geom2d_Circle.hxx>
#include <Geom2d_Ellipse.hxx>
#include <cmath>
#include <gp_Circ2d.hxx>
#include <gp_Elips2d.hxx>

#include "engine/ZorEngineAccess.h"
#include "math/ZorMathCircleArc2D.h"

ZorImplementClass(ZorPCircle, 1, ZorPCurve, "QelGeom");

// In the engine's parameters the circle is an ellipse where the surface's two scales differ. An ellipse counts its parameter from
// its long axis: when that one stands along v, a quarter turn lies between the engine's parameter and the angle.
static bool IsLongAlongV(const ZorSurface* iSurface) { return iSurface->GetScaleU() > iSurface->GetScaleV(); }
double ZorPCircle::GetShift() const { return IsLongAlongV(_Surface) ? ZorPIBY2 : 0; }

ZorPCircle::ZorPCircle(ZorSurface* iSurface, const ZorSurParam& iCenter, double iRadius, double iStartAngle, double iEndAngle,
                       short iSense)
    : ZorPCurve(iSurface->GetFactory(), {}, iSurface, {}), _Center(iCenter), _Radius(iRadius), _Sense(iSense) {
  // Set reads the surface and the sense, so both must be initialised by now.
  Set(iCenter, iRadius, iStartAngle, iEndAngle);
}

void ZorPCircle::Set(const ZorSurParam& iCenter, double iRadius, double iStartAngle, double iEndAngle) {
  _Center = iCenter;
  _Radius = iRadius;
  // With scales 2 and 1 the shift is a quarter turn: angles 0 to pi are stored as -pi/2 to pi/2.
  _Limits = {iStartAngle - GetShift(), iEndAngle - GetShift()};
  // Comes after the new centre and radius, because MakeEngineCurve reads them from the members.
  _EnginePCurve = MakeEngineCurve();
  ForgetBoundingBox();
}

ZorEngineRef ZorPCircle::MakeEngineCurve() const {
  const double halfU = _Radius / _Surface->GetScaleU(), halfV = _Radius / _Surface->GetScaleV();
  const gp_Pnt2d center(_Center.U / _Surface->GetScaleU(), _Center.V / _Surface->GetScaleV());
  const double sense = _Sense;
  if (halfU == halfV)
    return MakeEngineRef(new Geom2d_Circle(gp_Circ2d(gp_Ax22d(center, gp_Dir2d(1, 0), gp_Dir2d(0, sense)), halfU)));
  // In units of the radius, parameter t lies at (-sin t, sense * cos t). That is (cos a, sense *
  // sin a) for a = t + pi/2, which is just what GetShift adds.
  const gp_Ax22d axes = IsLongAlongV(_Surface) ? gp_Ax22d(center, gp_Dir2d(0, sense), gp_Dir2d(-1, 0))
                                               : gp_Ax22d(center, gp_Dir2d(1, 0), gp_Dir2d(0, sense));
  return MakeEngineRef(new Geom2d_Ellipse(gp_Elips2d(axes, std::max(halfU, halfV), std::min(halfU, halfV))));
}

ZorPCircle* ZorPCircle::Create(ZorSurface* iSurface, const ZorSurParam& iCenter, double iRadius, double iStartAngle,
                               double iEndAngle) {
  return iRadius > 0 ? new ZorPCircle(iSurface, iCenter, iRadius, iStartAngle, iEndAngle, 1) : nullptr;
}

ZorPCircle* ZorPCircle::Create(ZorSurface* iSurface, const ZorSurParam& iFirst, const ZorSurParam& iSecond,
                               const ZorSurParam& iThird) {
  const ZorMathCircleArc2D arc({iFirst.U, iFirst.V}, {iSecond.U, iSecond.V}, {iThird.U, iThird.V});
  if (!arc.IsValid()) return nullptr;
  // Twice the signed area of the triangle: (1, 0), (0, 1), (-1, 0) give 2, so they run
  // counterclockwise.
  const double turn = (iSecond.U - iFirst.U) * (iThird.V - iFirst.V) - (iSecond.V - iFirst.V) * (iThird.U - iFirst.U);
  const short sense = turn > 0 ? 1 : -1;
  const ZorSurParam center{arc.GetCenter().X, arc.GetCenter().Y};
  // The sense mirrors V, so angles also rise from first to third on a clockwise arc.
  const auto angleOf = [&](const ZorSurParam& point) { return std::atan2(sense * (point.V - center.V), point.U - center.U); };
  const double start = angleOf(iFirst);
  double end = angleOf(iThird);
  // atan2 jumps at half a turn. Counterclockwise from (0, 1) over (-1, 0) to (0, -1), the end
  // comes out as -pi/2 and becomes 3 pi/2.
  if (end <= start) end += Zor2PI;
  return new ZorPCircle(iSurface, center, arc.GetRadius(), start, end, sense);
}
