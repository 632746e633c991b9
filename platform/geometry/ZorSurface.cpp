#include "geometry/ZorSurface.h"

#include <BndLib_AddSurface.hxx>
#include <Bnd_Box.hxx>
#include <ElSLib.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Precision.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <algorithm>
#include <cmath>

#include "engine/ZorEngineAccess.h"

ZorImplementClass(ZorSurface, 1, ZorGeometry, "QelGeom");
ZorImplementClass(ZorPlane, 1, ZorSurface, "QelGeom");
ZorImplementClass(ZorQuadric, 1, ZorSurface, "QelGeom");
ZorImplementClass(ZorOffsetSurface, 1, ZorSurface, "QelGeom");
ZorImplementClass(ZorNurbsSurface, 1, ZorSurface, "QelGeom");

ZorSurLimits::ZorSurLimits(const ZorSurParam& iFirst, const ZorSurParam& iSecond, int iVerificationMode)
    : _Low(iFirst), _High(iSecond), _IsSet(true) {
  if (iVerificationMode != 1) return;
  if (_High.U < _Low.U) std::swap(_Low.U, _High.U);
  if (_High.V < _Low.V) std::swap(_Low.V, _High.V);
}
void ZorSurLimits::GetExtremities(double& oLowU, double& oHighU, double& oLowV, double& oHighV) const {
  oLowU = _Low.U;
  oHighU = _High.U;
  oLowV = _Low.V;
  oHighV = _High.V;
}
ZorSurParam ZorSurLimits::GetParam(double iRatioU, double iRatioV) const {
  return {_Low.U + iRatioU * (_High.U - _Low.U), _Low.V + iRatioV * (_High.V - _Low.V)};
}
void ZorSurLimits::AddInside(const ZorSurParam& iParam) {
  _Low = _IsSet ? ZorSurParam{std::min(_Low.U, iParam.U), std::min(_Low.V, iParam.V)} : iParam;
  _High = _IsSet ? ZorSurParam{std::max(_High.U, iParam.U), std::max(_High.V, iParam.V)} : iParam;
  _IsSet = true;
}
void ZorSurLimits::SetToUnion(const ZorSurLimits& iOther) {
  if (!iOther._IsSet) return;
  AddInside(iOther._Low);
  AddInside(iOther._High);
}
int ZorSurLimits::SetToIntersection(const ZorSurLimits& iOther) {
  _Low = {std::max(_Low.U, iOther._Low.U), std::max(_Low.V, iOther._Low.V)};
  _High = {std::min(_High.U, iOther._High.U), std::min(_High.V, iOther._High.V)};
  _IsSet = _IsSet && iOther._IsSet && _Low.U <= _High.U && _Low.V <= _High.V;
  return _IsSet;
}
int ZorSurLimits::IsContaining(const ZorSurParam& iParam, double iTolerance) const {
  return _IsSet && iParam.U >= _Low.U - iTolerance && iParam.U <= _High.U + iTolerance && iParam.V >= _Low.V - iTolerance &&
         iParam.V <= _High.V + iTolerance;
}
int ZorSurLimits::IsContaining(const ZorSurLimits& iOther, double iTolerance) const {
  return iOther._IsSet && IsContaining(iOther._Low, iTolerance) && IsContaining(iOther._High, iTolerance);
}
int ZorSurLimits::IsIntersecting(const ZorSurLimits& iOther, double iTolerance) const {
  return _IsSet && iOther._IsSet && _Low.U <= iOther._High.U + iTolerance && iOther._Low.U <= _High.U + iTolerance &&
         _Low.V <= iOther._High.V + iTolerance && iOther._Low.V <= _High.V + iTolerance;
}

template <class T>
static const T* EngineOf(const ZorEngineRef& iRef) {
  return dynamic_cast<const T*>(static_cast<Standard_Transient*>(iRef.Get()));
}

ZorSurface::ZorSurface(ZorGeoFactory* iFactory, const ZorEngineRef& iEngineSurface, const ZorSurLimits& iLimits)
    : ZorGeometry(iFactory), _Engine(iEngineSurface) {
  if (const auto* const cylinder = EngineOf<Geom_CylindricalSurface>(_Engine)) _ScaleU = cylinder->Radius();
  // A cone may start at its apex.
  if (const auto* const cone = EngineOf<Geom_ConicalSurface>(_Engine)) _ScaleU = cone->RefRadius() > 0 ? cone->RefRadius() : 1;
  if (const auto* const sphere = EngineOf<Geom_SphericalSurface>(_Engine)) _ScaleU = _ScaleV = sphere->Radius();
  if (const auto* const torus = EngineOf<Geom_ToroidalSurface>(_Engine)) {
    _ScaleU = torus->MajorRadius();
    _ScaleV = torus->MinorRadius();
  }
  const auto scaled = [&](const ZorSurParam& param) { return ZorSurParam{param.U * _ScaleU, param.V * _ScaleV}; };
  _Limits = ZorSurLimits(scaled(iLimits.GetLow()), scaled(iLimits.GetHigh()), 0);
}

ZorSurLimits ZorSurface::GetLimits() const { return _Limits; }
void ZorSurface::SetLimits(const ZorSurLimits& iLimits) {
  _Limits = iLimits;
  ForgetBoundingBox();
}
ZorSurLimits ZorSurface::GetMaxLimits() const {
  const double far = 2 * GetFactory()->GetModelSize();
  double low[2], high[2];
  EngineOf<Geom_Surface>(_Engine)->Bounds(low[0], high[0], low[1], high[1]);
  return ZorSurLimits({std::max(low[0] * _ScaleU, -far), std::max(low[1] * _ScaleV, -far)},
                      {std::min(high[0] * _ScaleU, far), std::min(high[1] * _ScaleV, far)}, 0);
}

// The turn of a periodic parameter that lies in the limits, or next to them.
static double BringIntoLimits(double iValue, double iPeriod, double iLow, double iHigh) {
  const double turned = iValue - std::floor((iValue - iLow) / iPeriod) * iPeriod;  // from iLow on
  return turned > iHigh && turned - iHigh > iLow - (turned - iPeriod) ? turned - iPeriod : turned;
}

int ZorSurface::GetParam(const ZorMathPoint& iPoint, ZorSurParam& oParam) const {
  const auto* const surface = EngineOf<Geom_Surface>(_Engine);
  const gp_Pnt point = ToEngine(iPoint);
  double u = 0, v = 0;
  if (const auto* const plane = dynamic_cast<const Geom_Plane*>(surface)) {
    ElSLib::Parameters(plane->Pln(), point, u, v);
  } else if (const auto* const cylinder = dynamic_cast<const Geom_CylindricalSurface*>(surface)) {
    ElSLib::Parameters(cylinder->Cylinder(), point, u, v);
  } else if (const auto* const cone = dynamic_cast<const Geom_ConicalSurface*>(surface)) {
    ElSLib::Parameters(cone->Cone(), point, u, v);
  } else if (const auto* const sphere = dynamic_cast<const Geom_SphericalSurface*>(surface)) {
    ElSLib::Parameters(sphere->Sphere(), point, u, v);
  } else if (const auto* const torus = dynamic_cast<const Geom_ToroidalSurface*>(surface)) {
    ElSLib::Parameters(torus->Torus(), point, u, v);
  } else {
    CallEngine("parameters of a point on a surface", [&] {
      ShapeAnalysis_Surface analysis(EngineSurfaceOf(this));
      const gp_Pnt2d found = analysis.ValueOfUV(point, GetFactory()->GetResolution() / 10);
      u = found.X();
      v = found.Y();
    });
  }
  u *= _ScaleU;
  v *= _ScaleV;
  if (surface->IsUPeriodic()) u = BringIntoLimits(u, surface->UPeriod() * _ScaleU, _Limits.GetLow().U, _Limits.GetHigh().U);
  if (surface->IsVPeriodic()) v = BringIntoLimits(v, surface->VPeriod() * _ScaleV, _Limits.GetLow().V, _Limits.GetHigh().V);
  if (EvalPoint({u, v}).DistanceTo(iPoint) > GetFactory()->GetResolution()) return 0;
  oParam = {u, v};
  return 1;
}

int ZorSurface::Eval(const ZorSurParam& iParam, int iCommand, ZorSurEvalLocal& oLocal) const {
  const auto* const surface = static_cast<const Geom_Surface*>(static_cast<Standard_Transient*>(_Engine.Get()));
  const double u = iParam.U / _ScaleU, v = iParam.V / _ScaleV;
  gp_Pnt point;
  if (iCommand <= ZorSurEvalCommand::Point) {
    surface->D0(u, v, point);
    oLocal.Point = FromEngine(point);
    return 1;
  }
  gp_Vec firstU, firstV;
  if (iCommand & ZorSurEvalCommand::Second) {
    gp_Vec secondU, secondV, mixed;
    surface->D2(u, v, point, firstU, firstV, secondU, secondV, mixed);
    oLocal.UU = FromEngine(secondU) / (_ScaleU * _ScaleU);
    oLocal.VV = FromEngine(secondV) / (_ScaleV * _ScaleV);
    oLocal.UV = FromEngine(mixed) / (_ScaleU * _ScaleV);
  } else {
    surface->D1(u, v, point, firstU, firstV);
  }
  oLocal.Point = FromEngine(point);
  oLocal.U = FromEngine(firstU) / _ScaleU;
  oLocal.V = FromEngine(firstV) / _ScaleV;
  return iCommand & ZorSurEvalCommand::Normal ? GetNormal(iParam, oLocal.Normal) : 1;
}

ZorMathPoint ZorSurface::EvalPoint(const ZorSurParam& iParam) const {
  ZorSurEvalLocal local;
  Eval(iParam, ZorSurEvalCommand::Point, local);
  return local.Point;
}

int ZorSurface::GetNormal(const ZorSurParam& iParam, ZorMathDirection& oNormal) const {
  constexpr double smallestSine = 1e-9;
  const auto across = [&](const ZorMathVector& first, const ZorMathVector& second) {
    const ZorMathVector normal = first ^ second;
    const double size = first.Norm() * second.Norm();
    if (!(size > 0) || normal.Norm() <= smallestSine * size) return false;
    oNormal = normal;
    return true;
  };
  ZorSurEvalLocal local;
  Eval(iParam, ZorSurEvalCommand::First, local);
  const double lengthU = local.U.Norm(), lengthV = local.V.Norm();
  const bool isPoleU = lengthU <= smallestSine * lengthV, isPoleV = lengthV <= smallestSine * lengthU;
  if (!isPoleU && !isPoleV) return across(local.U, local.V);
  if (isPoleU && isPoleV) return 0;
  // At a pole one derivative vanishes: what it is a step further inside gives the limit.
  Eval(iParam, ZorSurEvalCommand::First | ZorSurEvalCommand::Second, local);
  const ZorSurParam middle = _Limits.GetParam(0.5, 0.5);
  if (isPoleU) return across(local.UV * (middle.V < iParam.V ? -1.0 : 1.0), local.V);
  return across(local.U, local.UV * (middle.U < iParam.U ? -1.0 : 1.0));
}

int ZorSurface::IsClosedU() const { return EngineOf<Geom_Surface>(_Engine)->IsUClosed(); }
int ZorSurface::IsClosedV() const { return EngineOf<Geom_Surface>(_Engine)->IsVClosed(); }
ZorSurface* ZorSurface::GetBaseSurface() const { return const_cast<ZorSurface*>(this); }
int ZorSurface::IsInfinite() const {
  const double size = GetFactory()->GetModelSize();
  const ZorSurParam &low = _Limits.GetLow(), &high = _Limits.GetHigh();
  return std::max(high.U - low.U, high.V - low.V) >= size;
}

ZorMathBox ZorSurface::ComputeBox(const ZorSurLimits& iPart) const {
  const ZorSurParam &low = iPart.GetLow(), &high = iPart.GetHigh();
  Bnd_Box box;
  BndLib_AddSurface::Add(GeomAdaptor_Surface(EngineSurfaceOf(this)), low.U / _ScaleU, high.U / _ScaleU, low.V / _ScaleV,
                         high.V / _ScaleV, 0, box);
  return FromEngine(box);
}

ZorMathPlane ZorPlane::GetMathPlane() const {
  const gp_Ax3& frame = EngineOf<Geom_Plane>(_Engine)->Position();
  return ZorMathPlane(FromEngine(frame.Location()), FromEngine(frame.XDirection()), FromEngine(frame.YDirection()));
}

int ZorQuadric::GetTypeCode() const {
  if (EngineOf<Geom_CylindricalSurface>(_Engine)) return ZorType::Cylinder;
  return EngineOf<Geom_ConicalSurface>(_Engine) ? ZorType::Cone : ZorType::Sphere;
}
ZorMathAxis ZorQuadric::GetAxis() const {
  const gp_Ax3& frame = EngineOf<Geom_ElementarySurface>(_Engine)->Position();
  return {FromEngine(frame.Location()), FromEngine(frame.XDirection()), FromEngine(frame.YDirection()),
          FromEngine(frame.Direction())};
}
double ZorQuadric::GetRadius() const {
  const auto* const cone = EngineOf<Geom_ConicalSurface>(_Engine);
  return cone ? cone->RefRadius() : _ScaleU;
}
double ZorQuadric::GetHalfAngle() const {
  const auto* const cone = EngineOf<Geom_ConicalSurface>(_Engine);
  return cone ? cone->SemiAngle() : 0;
}

ZorOffsetSurface::ZorOffsetSurface(ZorGeoFactory* iFactory, const ZorEngineRef& iEngineSurface, const ZorSurLimits& iLimits,
                                   ZorSurface* iBase)
    : ZorSurface(iFactory, iEngineSurface, iLimits), _Base(iBase) {}
double ZorOffsetSurface::GetOffset() const { return EngineOf<Geom_OffsetSurface>(_Engine)->Offset(); }
