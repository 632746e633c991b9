/*
 * Wraps surfaces of the engine so that angles become lengths for callers. The constructor picks a
 * scale for u and v by the kind of surface; parameters are divided by it on the way into the
 * engine and multiplied on the way out, and derivatives are divided. The limits are kept in scaled
 * parameters. Eval serves points, derivatives and normals. GetParam goes the other way, by formula
 * for elementary surfaces and through FindParam for the rest, whose search is kept between calls
 * and must go when the engine's surface is replaced.
 */
#include "geometry/ZorSurface.h"

#include <ElSLib.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Precision.hxx>
#include <algorithm>
#include <cmath>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorGeometryBox.h"
#include "geometry/ZorFootPoints.h"

ZorImplementClass(ZorSurface, 1, ZorGeometry, "QelGeom");
ZorImplementClass(ZorPlane, 1, ZorSurface, "QelGeom");
ZorImplementClass(ZorQuadric, 1, ZorSurface, "QelGeom");
ZorImplementClass(ZorOffsetSurface, 1, ZorSurface, "QelGeom");

ZorSurLimits::ZorSurLimits(const ZorSurParam& iFirst, const ZorSurParam& iSecond, int iVerificationMode)
    : _Low(iFirst), _High(iSecond), _IsSet(true) {
  // Only mode 1 puts the corners in order; other modes keep them as given, even when low exceeds
  // high.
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
  // Ratios 0 and 1 give the sides and others extrapolate: of 10 to 30, 0.25 gives 15 and 2 gives
  // 50.
  return {_Low.U + iRatioU * (_High.U - _Low.U), _Low.V + iRatioV * (_High.V - _Low.V)};
}
void ZorSurLimits::AddInside(const ZorSurParam& iParam) {
  // The first parameter of empty limits becomes both corners; mixing in the old ones would stretch
  // the limits to values that were never set.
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
  // Limits that lie apart leave crossed corners and become empty: 0 to 10 with 20 to 30 gives low
  // 20, high 10. Those that just touch stay set, with no width.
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
  // Two corners are enough, as limits are a rectangle along u and v.
  return iOther._IsSet && IsContaining(iOther._Low, iTolerance) && IsContaining(iOther._High, iTolerance);
}
int ZorSurLimits::IsIntersecting(const ZorSurLimits& iOther, double iTolerance) const {
  // Touching counts: 0 to 10 and 12 to 20 meet with a tolerance of 2.
  return _IsSet && iOther._IsSet && _Low.U <= iOther._High.U + iTolerance && iOther._Low.U <= _High.U + iTolerance &&
         _Low.V <= iOther._High.V + iTolerance && iOther._Low.V <= _High.V + iTolerance;
}

static const Geom_Surface& EngineSurfaceOf(const ZorEngineRef& iSurface) {
  // Unchecked, so the reference must hold a surface. The result lives only as long as something
  // keeps that surface.
  return *static_cast<const Geom_Surface*>(static_cast<Standard_Transient*>(iSurface.Get()));
}

// These limits come in the engine's own parameters and are scaled here, whereas SetLimits takes
// them scaled: a full turn on a cylinder of radius 5 becomes 0 to 31.4.
ZorSurface::ZorSurface(ZorGeoFactory* iFactory, const ZorEngineRef& iEngineSurface, const ZorSurLimits& iLimits)
    : ZorGeometry(iFactory), _Engine(iEngineSurface) {
  const Geom_Surface& surface = EngineSurfaceOf(_Engine);
  if (const auto* const cylinder = dynamic_cast<const Geom_CylindricalSurface*>(&surface)) {
    _ScaleU = cylinder->Radius();
  } else if (const auto* const cone = dynamic_cast<const Geom_ConicalSurface*>(&surface)) {
    // A radius of 0 must not become the scale, because Eval divides by it.
    if (cone->RefRadius() > Precision::Confusion()) _ScaleU = cone->RefRadius();  // a cone may start at its apex
  } else if (const auto* const sphere = dynamic_cast<const Geom_SphericalSurface*>(&surface)) {
    _ScaleU = _ScaleV = sphere->Radius();
  } else if (const auto* const torus = dynamic_cast<const Geom_ToroidalSurface*>(&surface)) {
    // Lengths in u are measured on the circle through the middle of the tube, those in v round the
    // tube.
    _ScaleU = torus->MajorRadius();
    _ScaleV = torus->MinorRadius();
  }
  const auto scaled = [&](const ZorSurParam& param) { return ZorSurParam{param.U * _ScaleU, param.V * _ScaleV}; };
  _Limits = ZorSurLimits(scaled(iLimits.GetLow()), scaled(iLimits.GetHigh()), 0);
}
ZorSurface::~ZorSurface() { delete _Feet.load(); }
void ZorSurface::ReplaceEngineSurface(const ZorEngineRef& iEngineSurface, const ZorSurLimits& iLimits) {
  _Engine = iEngineSurface;
  // The kept search was built on the old geometry and would go on answering for it.
  delete _Feet.exchange(nullptr);
  SetLimits(iLimits);
}

ZorSurLimits ZorSurface::GetLimits() const { return _Limits; }
void ZorSurface::SetLimits(const ZorSurLimits& iLimits) {
  // Empty limits are ignored, so the surface keeps the ones it has.
  if (iLimits.IsEmpty()) return;
  _Limits = iLimits;
  ForgetBoundingBox();
}
ZorSurLimits ZorSurface::GetMaxLimits() const {
  const Geom_Surface& surface = EngineSurfaceOf(_Engine);
  const double far = 2 * ZorGetFarLength(GetFactory());
  // A periodic direction gets one full turn from its own low limit. Others get the engine's
  // bounds, cut at the far length but never inside the own limits: endless bounds with far 1000
  // and own limits -10 to 5000 give -1000 to 5000.
  const auto widen = [&](double low, double high, double scale, bool isPeriodic, double ownLow, double ownHigh) {
    if (isPeriodic) return std::pair(ownLow, ownLow + (high - low) * scale);
    return std::pair(std::min(ownLow, std::max(low * scale, -far)), std::max(ownHigh, std::min(high * scale, far)));
  };
  double lowU, highU, lowV, highV;
  surface.Bounds(lowU, highU, lowV, highV);
  const auto u = widen(lowU, highU, _ScaleU, surface.IsUPeriodic(), _Limits.GetLow().U, _Limits.GetHigh().U);
  const auto v = widen(lowV, highV, _ScaleV, surface.IsVPeriodic(), _Limits.GetLow().V, _Limits.GetHigh().V);
  return ZorSurLimits({u.first, v.first}, {u.second, v.second}, 0);
}

// The turn of a periodic parameter that lies in the limits, or next to them.
static double BringIntoLimits(double iValue, double iPeriod, double iLow, double iHigh) {
  // The first turn at or above the low limit. If it is beyond the high one, the turn before is
  // taken when it lies nearer: with period 360 and limits 100 to 200, 50 becomes 410, which is 210
  // too high, and goes back to 50, which is 50 too low.
  const double turned = iValue - std::floor((iValue - iLow) / iPeriod) * iPeriod;  // from iLow on
  return turned > iHigh && turned - iHigh > iLow - (turned - iPeriod) ? turned - iPeriod : turned;
}

// Answers 1 and the parameter if the point lies on the surface within the tolerance, else 0 with
// the output untouched. The limits only choose the turn; the parameter may lie outside them.
int ZorSurface::GetParam(const ZorMathPoint& iPoint, ZorSurParam& oParam) const {
  const Geom_Surface& surface = EngineSurfaceOf(_Engine);
  const gp_Pnt point = ToEngine(iPoint);
  double u = 0, v = 0;
  if (const auto* const plane = dynamic_cast<const Geom_Plane*>(&surface)) {
    ElSLib::Parameters(plane->Pln(), point, u, v);
  } else if (const auto* const cylinder = dynamic_cast<const Geom_CylindricalSurface*>(&surface)) {
    ElSLib::Parameters(cylinder->Cylinder(), point, u, v);
  } else if (const auto* const cone = dynamic_cast<const Geom_ConicalSurface*>(&surface)) {
    ElSLib::Parameters(cone->Cone(), point, u, v);
  } else if (const auto* const sphere = dynamic_cast<const Geom_SphericalSurface*>(&surface)) {
    ElSLib::Parameters(sphere->Sphere(), point, u, v);
  } else if (const auto* const torus = dynamic_cast<const Geom_ToroidalSurface*>(&surface)) {
    ElSLib::Parameters(torus->Torus(), point, u, v);
  } else {
    return FindParam(iPoint, oParam);
  }
  // Scaled before the turn is chosen, since the limits and the periods passed below are lengths.
  u *= _ScaleU;
  v *= _ScaleV;
  if (surface.IsUPeriodic()) u = BringIntoLimits(u, surface.UPeriod() * _ScaleU, _Limits.GetLow().U, _Limits.GetHigh().U);
  if (surface.IsVPeriodic()) v = BringIntoLimits(v, surface.VPeriod() * _ScaleV, _Limits.GetLow().V, _Limits.GetHigh().V);
  // The formulas also give a parameter for points off the surface, so the way back decides.
  if (EvalPoint({u, v}).DistanceTo(iPoint) > ZorGetTolerance(GetFactory()).Length()) return 0;
  oParam = {u, v};
  return 1;
}

int ZorSurface::FindParam(const ZorMathPoint& iPoint, ZorSurParam& oParam) const {
  const double resolution = ZorGetTolerance(GetFactory()).Length();
  // The search is worth keeping, but serves one thread at a time: whoever finds none makes another one.
  std::unique_ptr<ZorSurfaceFeet> feet(_Feet.exchange(nullptr));
  // Searches the widest limits rather than the current ones, so that points beyond the limits are
  // found too.
  if (!feet) feet = std::make_unique<ZorSurfaceFeet>(this, GetMaxLimits(), resolution);
  ZorSurfaceMinimum nearest = feet->FindNearest(iPoint);
  // An endless one is searched by its lines, each from where the point stands beside it.
  if (const auto* const extruded = dynamic_cast<const Geom_SurfaceOfLinearExtrusion*>(&EngineSurfaceOf(_Engine))) {
    constexpr int lines = 24;
    for (int line = 0; line <= lines && nearest.Distance > resolution; line++) {
      const ZorSurParam start = _Limits.GetParam(static_cast<double>(line) / lines, 0.5);
      const gp_Vec gap(ToEngine(EvalPoint({start.U, 0})), ToEngine(iPoint));
      // The line's point at v = 0 is the start of the gap, and the gap's part along the unit
      // direction is the engine's v of the foot.
      const ZorSurfaceMinimum found = feet->FindFrom(iPoint, {start.U, gap * gp_Vec(extruded->Direction()) * _ScaleV});
      if (found.Distance < nearest.Distance) nearest = found;
    }
  }
  // Another thread may have left its own search meanwhile; the exchange hands that one back to be
  // deleted, so one stays and none leaks.
  delete _Feet.exchange(feet.release());
  if (nearest.Distance > resolution) return 0;
  oParam = nearest.Param;
  return 1;
}

// At a pole one derivative vanishes, and what it is a step further inside gives the limit.
template <class GetTwist>
static int FindNormal(const ZorMathVector& iU, const ZorMathVector& iV, const GetTwist& iGetTwist, double iInwardsU,
                      double iInwardsV, ZorMathDirection& oNormal) {
  constexpr double smallestSine = 1e-9;
  const auto across = [&](const ZorMathVector& u, const ZorMathVector& v) {
    const ZorMathVector normal = u ^ v;
    // The sine is compared relative to both lengths, so the size of the derivatives doesn't
    // matter. Two parallel vectors, a zero vector or NaN give no normal.
    if (!(normal.Norm() > smallestSine * u.Norm() * v.Norm())) return 0;
    oNormal = normal;
    return 1;
  };
  const double lengthU = iU.Norm(), lengthV = iV.Norm();
  // Neither derivative vanishes beside the other, so the second derivatives needn't be computed.
  if (lengthU > smallestSine * lengthV && lengthV > smallestSine * lengthU) return across(iU, iV);
  const ZorMathVector twist = iGetTwist();
  // A small step inwards changes the vanished derivative by the twist times the sign of that step,
  // so this product has its direction. At a sphere's upper pole the twist points against the u
  // direction and inwards is -1, which turns it back; without the sign the normal would flip.
  if (lengthU < lengthV) return across(twist * iInwardsV, iV);
  return across(iU, twist * iInwardsU);
}

// Answers 0 only when a normal was asked for and none exists; the point and first derivatives are
// filled in even then.
int ZorSurface::Eval(const ZorSurParam& iParam, int iCommand, ZorSurEvalLocal& oLocal) const {
  const Geom_Surface& surface = EngineSurfaceOf(_Engine);
  const double u = iParam.U / _ScaleU, v = iParam.V / _ScaleV;
  gp_Pnt point;
  gp_Vec alongU, alongV, bendU, bendV, twist;
  const auto takeSecond = [&](ZorSurEvalLocal& local) {
    surface.D2(u, v, point, alongU, alongV, bendU, bendV, twist);
    // By the chain rule each derivative is divided by its scale once per order: on a cylinder of
    // radius 5 the first by u has length 5 per radian, thus 1 per unit of length.
    local.UU = FromEngine(bendU) / (_ScaleU * _ScaleU);
    local.VV = FromEngine(bendV) / (_ScaleV * _ScaleV);
    local.UV = FromEngine(twist) / (_ScaleU * _ScaleV);
  };
  try {
    if (iCommand & ZorSurEvalCommand::Second)
      takeSecond(oLocal);
    else if (iCommand & (ZorSurEvalCommand::First | ZorSurEvalCommand::Normal))
      surface.D1(u, v, point, alongU, alongV);
    else
      surface.D0(u, v, point);
    oLocal.Point = FromEngine(point);
    // When just the point was asked for, these vectors are still zero and so are the outputs.
    oLocal.U = FromEngine(alongU) / _ScaleU;
    oLocal.V = FromEngine(alongV) / _ScaleV;
    if (!(iCommand & ZorSurEvalCommand::Normal)) return 1;
    // A pole is expected on a side of the limits, so inwards is towards their middle.
    const ZorSurParam middle = _Limits.GetParam(0.5, 0.5);
    const auto getTwist = [&] {
      // Goes into a local of its own, so that second derivatives nobody asked for don't reach the
      // caller.
      ZorSurEvalLocal second;
      takeSecond(second);
      return second.UV;
    };
    return FindNormal(oLocal.U, oLocal.V, getTwist, middle.U < iParam.U ? -1 : 1, middle.V < iParam.V ? -1 : 1, oLocal.Normal);
  } catch (const Standard_Failure& failure) {
    RaiseGeometryFailure("evaluation of a surface", failure);
  }
}

ZorMathPoint ZorSurface::EvalPoint(const ZorSurParam& iParam) const {
  ZorSurEvalLocal local;
  // The result can be ignored, as only a request for a normal can answer 0.
  Eval(iParam, ZorSurEvalCommand::Point, local);
  return local.Point;
}
int ZorSurface::GetNormal(const ZorSurParam& iParam, ZorMathDirection& oNormal) const {
  ZorSurEvalLocal local;
  const int found = Eval(iParam, ZorSurEvalCommand::Normal, local);
  if (found) oNormal = local.Normal;
  return found;
}

// Tells of the engine's whole surface, whatever part the limits leave.
int ZorSurface::IsClosedU() const { return EngineSurfaceOf(_Engine).IsUClosed(); }
int ZorSurface::IsClosedV() const { return EngineSurfaceOf(_Engine).IsVClosed(); }
ZorSurface* ZorSurface::GetBaseSurface() const { return const_cast<ZorSurface*>(this); }
int ZorSurface::GetTypeCode() const {
  return dynamic_cast<const Geom_ToroidalSurface*>(&EngineSurfaceOf(_Engine)) ? ZorType::Torus : ZorType::Surface;
}
int ZorSurface::IsInfinite() const {
  // Only the four corners of the limits are tried, so an endless plane with near limits counts as
  // finite.
  for (const double u : {0, 1})
    for (const double v : {0, 1})
      if (ZorIsBeyondModel(GetFactory(), EvalPoint(_Limits.GetParam(u, v)))) return 1;
  return 0;
}

ZorMathBox ZorSurface::ComputeBox(const ZorSurLimits& iPart) const {
  // The box is computed in the engine's parameters, hence the way back from lengths.
  const ZorMathInterval u{iPart.GetLow().U / _ScaleU, iPart.GetHigh().U / _ScaleU};
  const ZorMathInterval v{iPart.GetLow().V / _ScaleV, iPart.GetHigh().V / _ScaleV};
  ZorMathBox box;
  CallEngine("box of a surface", [&] { box = FindBox(EngineSurfaceOf(this), u, v); });
  return box;
}

ZorMathPlane ZorPlane::GetMathPlane() const {
  // The cast is unchecked: a plane must be made with an engine plane.
  const gp_Ax3& frame = static_cast<const Geom_Plane&>(EngineSurfaceOf(_Engine)).Position();
  return ZorMathPlane(FromEngine(frame.Location()), FromEngine(frame.XDirection()), FromEngine(frame.YDirection()));
}

int ZorQuadric::GetTypeCode() const {
  if (dynamic_cast<const Geom_CylindricalSurface*>(&EngineSurfaceOf(_Engine))) return ZorType::Cylinder;
  // What is neither cylinder nor cone is taken for a sphere, so no other kind may be wrapped in
  // this class.
  return dynamic_cast<const Geom_ConicalSurface*>(&EngineSurfaceOf(_Engine)) ? ZorType::Cone : ZorType::Sphere;
}
ZorMathAxis ZorQuadric::GetAxis() const {
  const gp_Ax3& frame = static_cast<const Geom_ElementarySurface&>(EngineSurfaceOf(_Engine)).Position();
  return {FromEngine(frame.Location()), FromEngine(frame.XDirection()), FromEngine(frame.YDirection()),
          FromEngine(frame.Direction())};
}
double ZorQuadric::GetRadius() const {
  const auto* const cone = dynamic_cast<const Geom_ConicalSurface*>(&EngineSurfaceOf(_Engine));
  // For cylinders and spheres the scale is the radius. A cone is asked itself, since one that
  // starts at its apex doesn't take its radius as the scale.
  return cone ? cone->RefRadius() : _ScaleU;
}
double ZorQuadric::GetHalfAngle() const {
  const auto* const cone = dynamic_cast<const Geom_ConicalSurface*>(&EngineSurfaceOf(_Engine));
  // 0 stands for a surface that isn't a cone; ZorIsPointedSurface relies on it before dividing by
  // the sine.
  return cone ? cone->SemiAngle() : 0;
}

ZorOffsetSurface::ZorOffsetSurface(ZorGeoFactory* iFactory, const ZorEngineRef& iEngineSurface, const ZorSurLimits& iLimits,
                                   ZorSurface* iBase)
    : ZorSurface(iFactory, iEngineSurface, iLimits), _Base(iBase) {}
// Read from the engine's surface, so it can't differ from the geometry; that must be an offset
// surface, as the cast is unchecked.
double ZorOffsetSurface::GetOffset() const { return static_cast<const Geom_OffsetSurface&>(EngineSurfaceOf(_Engine)).Offset(); }
