#include "geometry/ZorPCurve.h"

#include <Adaptor3d_CurveOnSurface.hxx>
#include <BndLib_Add3dCurve.hxx>
#include <Bnd_Box.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2d_Line.hxx>
#include <GeomAdaptor_Surface.hxx>

#include "engine/ZorEngineAccess.h"

ZorImplementClass(ZorPCurve, 1, ZorCurve, "QelGeom");

ZorPCurve::ZorPCurve(ZorGeoFactory* iFactory, const ZorEngineRef& iEnginePCurve, ZorSurface* iSurface,
                     const ZorMathInterval& iLimits)
    : ZorCurve(iFactory, {}, iLimits), _EnginePCurve(iEnginePCurve), _Surface(iSurface) {}

static const Geom2d_Curve* EngineOf(const ZorEngineRef& iRef) {
  return static_cast<const Geom2d_Curve*>(static_cast<Standard_Transient*>(iRef.Get()));
}

int ZorPCurve::IsPLine() const { return EngineOf(_EnginePCurve)->IsKind(STANDARD_TYPE(Geom2d_Line)); }
int ZorPCurve::GetTypeCode() const { return IsPLine() ? ZorType::PLine : ZorType::PCurve; }

ZorSurParam ZorPCurve::EvalSurParam(const ZorCrvParam& iParam, int iDerivative) const {
  const Geom2d_Curve* const curve = EngineOf(_EnginePCurve);
  const double scaleU = _Surface->GetScaleU(), scaleV = _Surface->GetScaleV();
  if (iDerivative == 0) {
    gp_Pnt2d point;
    curve->D0(iParam.GetValue(), point);
    return {point.X() * scaleU, point.Y() * scaleV};
  }
  const gp_Vec2d derivative = curve->DN(iParam.GetValue(), iDerivative);
  return {derivative.X() * scaleU, derivative.Y() * scaleV};
}

ZorCrvEvalLocal ZorPCurve::Eval(const ZorCrvParam& iParam, int iCommand) const {
  const bool needsSecond = iCommand & ZorCrvEvalCommand::EvalSecondDerivative;
  const bool needsFirst = needsSecond || iCommand & ZorCrvEvalCommand::EvalFirstDerivative;
  ZorSurEvalLocal at;
  _Surface->Eval(
      EvalSurParam(iParam),
      ZorSurEvalCommand::Point | (needsFirst ? ZorSurEvalCommand::First : 0) | (needsSecond ? ZorSurEvalCommand::Second : 0), at);
  ZorCrvEvalLocal local;
  local.Point = at.Point;
  if (!needsFirst) return local;
  const ZorSurParam first = EvalSurParam(iParam, 1);
  local.First = at.U * first.U + at.V * first.V;
  if (!needsSecond) return local;
  const ZorSurParam second = EvalSurParam(iParam, 2);
  local.Second = at.UU * (first.U * first.U) + at.UV * (2 * first.U * first.V) + at.VV * (first.V * first.V) + at.U * second.U +
                 at.V * second.V;
  return local;
}

// Samples, then Newton steps from the nearest ones: only the nearest place is told.
int ZorPCurve::GetParam(const ZorMathPoint& iPoint, ZorCrvParam& oParam) const {
  constexpr int steps = 64;
  const double step = (_Limits.High - _Limits.Low) / steps;
  double nearest = _Limits.Low, distance = ZorMathInfinite;
  for (int i = 0; i <= steps; i++) {
    const double value = _Limits.Low + i * step;
    const double here = EvalPoint(value).DistanceTo(iPoint);
    if (here < distance) {
      distance = here;
      nearest = value;
    }
  }
  nearest = FindFootNear(iPoint, nearest, _Limits);
  if (EvalPoint(nearest).DistanceTo(iPoint) > GetFactory()->GetResolution()) return 0;
  oParam = CreateParam(nearest);
  return 1;
}

ZorMathBox ZorPCurve::ComputeBox(const ZorMathInterval& iPart) const {
  const Handle(Adaptor2d_Curve2d) curve = new Geom2dAdaptor_Curve(EnginePCurveOf(this), iPart.Low, iPart.High);
  const Handle(Adaptor3d_Surface) surface = new GeomAdaptor_Surface(EngineSurfaceOf(_Surface));
  Bnd_Box box;
  BndLib_Add3dCurve::Add(Adaptor3d_CurveOnSurface(curve, surface), iPart.Low, iPart.High, 0, box);
  return FromEngine(box);
}
