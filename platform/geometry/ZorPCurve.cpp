/*
 * Evaluates a 2D curve of the engine through the surface it lies on, so that it acts as a curve in
 * space. The 2D curve gives a place in the engine's surface parameters, the surface turns that
 * into a point, and the chain rule joins their derivatives. EvalSurParam stops at the first step
 * and applies the surface's scales. Engine exceptions during evaluation are passed to
 * RaiseGeometryFailure.
 */
#include "geometry/ZorPCurve.h"

#include <Adaptor3d_CurveOnSurface.hxx>
#include <BndLib_Add3dCurve.hxx>
#include <Bnd_Box.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2d_Line.hxx>
#include <GeomAdaptor_Surface.hxx>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorFarEnds.h"

ZorImplementClass(ZorPCurve, 1, ZorCurve, "QelGeom");

// The base class gets an empty engine curve, since there is none in space. A derived class may
// pass an empty 2D curve too, but must set it before anything is evaluated.
ZorPCurve::ZorPCurve(ZorGeoFactory* iFactory, const ZorEngineRef& iEnginePCurve, ZorSurface* iSurface,
                     const ZorMathInterval& iLimits)
    : ZorCurve(iFactory, {}, iLimits), _EnginePCurve(iEnginePCurve), _Surface(iSurface) {}

static const Geom2d_Curve* EnginePCurveOf(const ZorEngineRef& iRef) {
  return static_cast<const Geom2d_Curve*>(static_cast<Standard_Transient*>(iRef.Get()));
}

ZorCurve::Domain ZorPCurve::GetDomain(double iFar) const {
  const Geom2d_Curve& curve = *EnginePCurveOf(_EnginePCurve);
  return {FindFarEnd(curve, curve.FirstParameter(), iFar), FindFarEnd(curve, curve.LastParameter(), iFar),
          curve.IsPeriodic() != 0};
}
// A line wrapped in a trimmed curve doesn't count.
int ZorPCurve::IsPLine() const { return EnginePCurveOf(_EnginePCurve)->IsKind(STANDARD_TYPE(Geom2d_Line)); }
int ZorPCurve::GetTypeCode() const { return IsPLine() ? ZorType::PLine : ZorType::PCurve; }

ZorSurParam ZorPCurve::EvalSurParam(const ZorCrvParam& iParam, int iDerivative) const {
  gp_XY value;
  try {
    // DN accepts orders from 1 up, so the point itself needs a call of its own.
    value = iDerivative == 0 ? EnginePCurveOf(_EnginePCurve)->Value(iParam.GetValue()).XY()
                             : EnginePCurveOf(_EnginePCurve)->DN(iParam.GetValue(), iDerivative).XY();
  } catch (const Standard_Failure& failure) {
    RaiseGeometryFailure("evaluation of a p-curve", failure);
  }
  // The scales are constant factors, so they apply to derivatives just as to the parameter itself.
  return {value.X() * _Surface->GetScaleU(), value.Y() * _Surface->GetScaleV()};
}

// All in the engine's parameters of the surface: the scales would cancel out.
ZorCrvEvalLocal ZorPCurve::Eval(const ZorCrvParam& iParam, int iCommand) const {
  const Geom2d_Curve& curve = *EnginePCurveOf(_EnginePCurve);
  const auto& surface = *static_cast<const Geom_Surface*>(static_cast<Standard_Transient*>(_Surface->GetEngineSurface().Get()));
  const double value = iParam.GetValue();
  gp_Pnt2d at;
  gp_Vec2d along, bend;
  gp_Pnt point;
  gp_Vec first, second;
  try {
    // The highest derivative asked for picks the branch, and the lower ones come along. Those not
    // computed stay zero vectors.
    if (iCommand & ZorCrvEvalCommand::EvalSecondDerivative) {
      gp_Vec u, v, uu, vv, uv;
      curve.D2(value, at, along, bend);
      surface.D2(at.X(), at.Y(), point, u, v, uu, vv, uv);
      first = u * along.X() + v * along.Y();
      // Chain rule of second order. Even a straight p-curve can bend in space: along U on a
      // cylinder of radius 5 at unit speed, bend is zero, but the uu term has length 5.
      second = uu * (along.X() * along.X()) + uv * (2 * along.X() * along.Y()) + vv * (along.Y() * along.Y()) + u * bend.X() +
               v * bend.Y();
    } else if (iCommand & ZorCrvEvalCommand::EvalFirstDerivative) {
      gp_Vec u, v;
      curve.D1(value, at, along);
      surface.D1(at.X(), at.Y(), point, u, v);
      first = u * along.X() + v * along.Y();
    } else {
      curve.D0(value, at);
      surface.D0(at.X(), at.Y(), point);
    }
  } catch (const Standard_Failure& failure) {
    RaiseGeometryFailure("evaluation of a p-curve", failure);
  }
  return {FromEngine(point), FromEngine(first), FromEngine(second)};
}

ZorMathBox ZorPCurve::ComputeBox(const ZorMathInterval& iPart) const {
  const Handle(Adaptor2d_Curve2d) curve = new Geom2dAdaptor_Curve(EnginePCurveOf(this), iPart.Low, iPart.High);
  const Handle(Adaptor3d_Surface) surface = new GeomAdaptor_Surface(EngineSurfaceOf(_Surface));
  Bnd_Box box;
  // The tolerance of 0 asks for no margin around the curve.
  CallEngine("box of a p-curve",
             [&] { BndLib_Add3dCurve::Add(Adaptor3d_CurveOnSurface(curve, surface), iPart.Low, iPart.High, 0, box); });
  return FromEngine(box);
}
