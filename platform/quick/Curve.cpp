/*
 * Wraps Open CASCADE curves, surfaces and 2D curves as geometry objects and evaluates, inverts and
 * bounds them. Surface parameters are rescaled so that angles become lengths at a reference
 * radius, and every exchange with the engine has to convert between the two. A pcurve evaluates
 * its 2D curve and feeds the result through its surface, while an edge curve groups several
 * representations of one curve and works through the first. The factory inspects the engine
 * object's type to choose the class that wraps it.
 */
#include <BndLib_Add3dCurve.hxx>
#include <Bnd_Box.hxx>
#include <Extrema_ExtPC.hxx>
#include <Geom2d_Line.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <GeomAPI_ProjectPointOnSurf.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <BndLib_AddSurface.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Precision.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <TColgp_HArray1OfPnt.hxx>

#include "engine/ZorEngineAccess.h"
#include "system/ZorError.h"

ZorImplementClass(ZorCurve, 1, ZorGeometry, "ZorNull")
ZorImplementClass(ZorLine, 1, ZorCurve, "ZorNull")
ZorImplementClass(ZorCircle, 1, ZorCurve, "ZorNull")
ZorImplementClass(ZorPCurve, 1, ZorCurve, "ZorNull")
ZorImplementClass(ZorEdgeCurve, 1, ZorCurve, "ZorNull")
ZorImplementClass(ZorSurface, 1, ZorGeometry, "ZorNull")
ZorImplementClass(ZorPlane, 1, ZorSurface, "ZorNull")
ZorImplementClass(ZorQuadric, 1, ZorSurface, "ZorNull")
ZorImplementClass(ZorOffsetSurface, 1, ZorSurface, "ZorNull")
ZorImplementClass(ZorNurbsSurface, 1, ZorSurface, "ZorNull")
ZorImplementClass(ZorPoint, 1, ZorGeometry, "ZorNull")
ZorImplementClass(ZorPointOnCurve, 1, ZorPoint, "ZorNull")
ZorImplementClass(ZorPointOnEdgeCurve, 1, ZorPointOnCurve, "ZorNull")
ZorImplementClass(ZorPointOnSurface, 1, ZorPoint, "ZorNull")
ZorImplementClass(ZorMacroPoint, 1, ZorPoint, "ZorNull")
ZorImplementClass(ZorLaw, 1, ZorGeometry, "ZorNull")

ZorEngineRef::ZorEngineRef(void* iTransient) : _Transient(iTransient) {
  // Holds its own reference count, so a freshly allocated engine object can be passed as a raw
  // pointer and lives as long as the wrapper. Null is allowed and holds nothing.
  if (_Transient) static_cast<Standard_Transient*>(_Transient)->IncrementRefCounter();
}
ZorEngineRef::~ZorEngineRef() {
  // Whoever releases the last count must delete the object, as an Open CASCADE handle would.
  if (_Transient && static_cast<Standard_Transient*>(_Transient)->DecrementRefCounter() == 0) static_cast<Standard_Transient*>(_Transient)->Delete();
}
// Gives a null handle when the object is not a T, which lets callers use it as a type test through
// IsNull.
template <class T>
static Handle(T) As(const ZorEngineRef& iRef) {
  return Handle(T)::DownCast(Handle(Standard_Transient)(static_cast<Standard_Transient*>(iRef.Get())));
}
Handle(Geom_Curve) EngineCurveOf(const ZorCurve* iCurve) {
  while (const auto* edgeCurve = dynamic_cast<const ZorEdgeCurve*>(iCurve)) iCurve = edgeCurve->GetReferenceCurve();
  return iCurve ? As<Geom_Curve>(iCurve->GetEngineCurve()) : Handle(Geom_Curve)();
}
Handle(Geom2d_Curve) EnginePCurveOf(const ZorPCurve* iPCurve) { return As<Geom2d_Curve>(iPCurve->GetEnginePCurve()); }
Handle(Geom_Surface) EngineSurfaceOf(const ZorSurface* iSurface) { return As<Geom_Surface>(iSurface->GetEngineSurface()); }

// Runs an engine call and turns an Open CASCADE failure into this library's own error, carrying
// the name of the operation and the engine's message. Other exceptions pass through unchanged.
void CallEngine(const char* iWhat, const std::function<void()>& iCall) {
  try {
    iCall();
  } catch (const Standard_Failure& failure) {
    const char* texts[] = {iWhat, failure.GetMessageString()};
    auto* error = new TopologicalOperatorsInternalError(0x20018u, "TopOpIntAllGeo", "ZorTopologicalOperators");
    error->SetParameters(2, texts);
    error->Throw(__FILE__, __LINE__);
  }
}

// Ratio 0 gives the low limit and 1 the high one, without clamping: on limits 2 to 6, 0.25 gives
// 3. Arc and curve are taken from the low limit.
void ZorCrvParam::SetParam(double iRatio, const ZorCrvLimits& iLimits) {
  *this = ZorCrvParam(iLimits.GetLow().GetValue() + iRatio * (iLimits.GetHigh().GetValue() - iLimits.GetLow().GetValue()), iLimits.GetLow().GetArc(),
                      iLimits.GetLow().GetCurve());
}
// Different parameters also count as equal when their points lie within the tolerance, so both
// ends of a closed curve match. A null tolerance means the factory's resolution.
int IsEqualForCrvParam(const ZorCrvParam& iFirst, const ZorCrvParam& iSecond, const ZorCurve* iCurve, const double* iTolerance) {
  if (iFirst == iSecond) return 1;
  const double tolerance = iTolerance ? *iTolerance : iCurve->GetFactory()->GetResolution();
  return iCurve->Eval(iFirst).Point.DistanceTo(iCurve->Eval(iSecond).Point) <= tolerance;
}
ZorCrvLimits::ZorCrvLimits(const ZorCrvParam& iFirst, const ZorCrvParam& iSecond, int iVerificationMode) : _Low(iFirst), _High(iSecond), _IsSet(true) {
  // Mode 1 puts the two parameters in order; with any other mode the caller must pass the lower
  // one first.
  if (iVerificationMode == 1 && _High < _Low) std::swap(_Low, _High);
}
// On empty limits the first value sets both ends, so SetLow(3) gives 3 to 3 and a following
// SetHigh(8) gives 3 to 8.
void ZorCrvLimits::SetLow(const ZorCrvParam& iLow) { _Low = iLow; if (!_IsSet) _High = iLow; _IsSet = true; }
void ZorCrvLimits::SetHigh(const ZorCrvParam& iHigh) { _High = iHigh; if (!_IsSet) _Low = iHigh; _IsSet = true; }
void ZorCrvLimits::AddInside(const ZorCrvParam& iParam) {
  if (!_IsSet) { _Low = _High = iParam; _IsSet = true; return; }
  if (iParam < _Low) _Low = iParam;
  if (iParam > _High) _High = iParam;
}
// Empty limits are skipped because their stored values mean nothing.
void ZorCrvLimits::SetToUnion(const ZorCrvLimits& iOther) { if (iOther._IsSet) { AddInside(iOther._Low); AddInside(iOther._High); } }
int ZorCrvLimits::IsContaining(const ZorCrvParam& iParam) const { return _IsSet && iParam >= _Low && iParam <= _High; }
// Limits that merely touch still intersect: 0 to 4 with 4 to 9 leaves 4 to 4 and returns 1. With 5
// to 9 the low end would be 5 and the high end 4, so the limits become empty and the result is 0.
int ZorCrvLimits::SetToIntersection(const ZorCrvLimits& iOther) {
  if (!_IsSet || !iOther._IsSet) { _IsSet = false; return 0; }
  if (iOther._Low > _Low) _Low = iOther._Low;
  if (iOther._High < _High) _High = iOther._High;
  return _IsSet = !(_Low > _High);
}

ZorCurve::ZorCurve(ZorGeoFactory* iFactory, const ZorEngineRef& iEngineCurve, const ZorMathInterval& iLimits) : ZorGeometry(iFactory), _Engine(iEngineCurve), _Limits(iLimits) {}
ZorCrvLimits ZorCurve::GetLimits() const { return ZorCrvLimits(CreateParam(_Limits.Low), CreateParam(_Limits.High), 0); }
// Gives the engine curve's natural range instead of the current limits. Open CASCADE reports
// enormous bounds for a line, so they are cut to 1e9 either way to keep later arithmetic usable.
ZorCrvLimits ZorCurve::GetMaxLimits() const {
  const auto curve = EngineCurveOf(this);
  double low = _Limits.Low, high = _Limits.High;
  if (!curve.IsNull()) {
    low = std::max(curve->FirstParameter(), -1e9);
    high = std::min(curve->LastParameter(), 1e9);
  }
  return ZorCrvLimits(CreateParam(low), CreateParam(high), 0);
}
// The cached box covers the curve between its limits and so has to go when they change.
void ZorCurve::SetLimits(const ZorCrvLimits& iLimits) { _Limits = {iLimits.GetLow().GetValue(), iLimits.GetHigh().GetValue()}; ForgetBoundingBox(); }
ZorCrvParam ZorCurve::CreateParam(double iValue, int iArc) const { return ZorCrvParam(iValue, iArc, const_cast<ZorCurve*>(this)); }
// Returns how many parameters lie on the point within the resolution and stores the first in
// oParam, which is not written when the count is 0.
int ZorCurve::GetParam(const ZorMathPoint& iPoint, ZorCrvParam& oParam) const {
  GeomAdaptor_Curve curve(EngineCurveOf(this), _Limits.Low, _Limits.High);
  const double resolution = GetFactory()->GetResolution();
  int found = 0;
  const auto add = [&](double value, double distance) {
    if (distance > resolution) return;
    // Values within 1e-6 of the first hit are treated as the same solution and not counted again.
    if (!found || std::abs(value - oParam.GetValue()) > 1e-6) { if (!found) oParam = CreateParam(value); found++; }
  };
  // A line is solved directly: its direction has unit length, so the dot product is the parameter.
  // The result is not restricted to the limits.
  if (Handle(Geom_Line) line = Handle(Geom_Line)::DownCast(EngineCurveOf(this)); !line.IsNull()) {
    const double value = gp_Vec(line->Position().Location(), ToEngine(iPoint)) * gp_Vec(line->Position().Direction());
    add(value, EvalPoint(value).DistanceTo(iPoint));
    return found;
  }
  // Extrema looks for points where the connecting vector is perpendicular to the curve, and the
  // distance test in add then discards those that are too far away.
  Extrema_ExtPC feet(ToEngine(iPoint), curve);
  if (feet.IsDone())
    for (int i = 1; i <= feet.NbExt(); i++) add(feet.Point(i).Parameter(), std::sqrt(feet.SquareDistance(i)));
  // An end of the range need not be a perpendicular foot, so both are tried when nothing else
  // matched, the high end only if the low one failed.
  if (!found) { add(_Limits.Low, EvalPoint(_Limits.Low).DistanceTo(iPoint)); if (!found) add(_Limits.High, EvalPoint(_Limits.High).DistanceTo(iPoint)); }
  return found;
}
// Bit 2 requests the first derivative and bit 4 the second, so 1 runs D0, 3 runs D1 and 7 runs D2.
// Derivatives not requested come back as zero vectors. _Engine is cast without a check and must
// hold a Geom_Curve.
ZorCrvEvalLocal ZorCurve::Eval(const ZorCrvParam& iParam, int iCommand) const {
  ZorCrvEvalLocal local;
  const auto curve = static_cast<const Geom_Curve*>(static_cast<Standard_Transient*>(_Engine.Get()));
  gp_Pnt point; gp_Vec first, second;
  if (iCommand & 4) curve->D2(iParam.GetValue(), point, first, second);
  else if (iCommand & 2) curve->D1(iParam.GetValue(), point, first);
  else curve->D0(iParam.GetValue(), point);
  local.Point = FromEngine(point); local.First = FromEngine(first); local.Second = FromEngine(second);
  return local;
}
// Judged on the current limits: half a circle is not closed although its engine curve is periodic.
int ZorCurve::IsClosed() const { return EvalPoint(_Limits.Low).DistanceTo(EvalPoint(_Limits.High)) <= GetFactory()->GetResolution(); }
int ZorCurve::IsPeriodic() const { const auto curve = EngineCurveOf(this); return !curve.IsNull() && curve->IsPeriodic(); }
int ZorCurve::GetTypeCode() const { return EngineCurveOf(this)->IsKind(STANDARD_TYPE(Geom_BSplineCurve)) ? ZorType::NurbsCurve : ZorType::Curve; }
// Lines made by CreateLine from a ZorMathLine span 8 times the model size and pass this test. A
// segment between two points is finite unless it is at least twice the model size long.
int ZorCurve::IsInfinite() const { return GetTypeCode() == ZorType::Line && _Limits.High - _Limits.Low >= 2 * GetFactory()->GetModelSize(); }
// A void engine box becomes an empty one here; asking it for coordinates would raise an error. Get
// delivers the three minima first, then the three maxima.
static ZorMathBox BoxOf(const Bnd_Box& iBox) {
  ZorMathBox box;
  if (iBox.IsVoid()) return box;
  double a, b, c, d, e, f;
  iBox.Get(a, b, c, d, e, f);
  box.AddInside(ZorMathPoint(a, b, c));
  box.AddInside(ZorMathPoint(d, e, f));
  return box;
}
ZorMathBox ZorCurve::ComputeBoundingBox() const {
  Bnd_Box box;
  BndLib_Add3dCurve::Add(GeomAdaptor_Curve(EngineCurveOf(this)), _Limits.Low, _Limits.High, 0, box);
  return BoxOf(box);
}
ZorMathLine ZorLine::GetMathLine() const { const auto line = As<Geom_Line>(_Engine); return ZorMathLine(FromEngine(line->Position().Location()), FromEngine(line->Position().Direction())); }
ZorMathPoint ZorCircle::GetCenter() const { return FromEngine(As<Geom_Circle>(_Engine)->Location()); }
double ZorCircle::GetRadius() const { return As<Geom_Circle>(_Engine)->Radius(); }
ZorMathDirection ZorCircle::GetNormal() const { return FromEngine(As<Geom_Circle>(_Engine)->Position().Direction()); }

// The base class receives an empty engine reference, because the engine object here is a 2D curve.
// Anything in ZorCurve that uses _Engine directly therefore needs its own version for pcurves.
ZorPCurve::ZorPCurve(ZorGeoFactory* iFactory, const ZorEngineRef& iEnginePCurve, ZorSurface* iSurface, const ZorMathInterval& iLimits) : ZorCurve(iFactory, {}, iLimits), _EnginePCurve(iEnginePCurve), _Surface(iSurface) {}
int ZorPCurve::IsPLine() const { return As<Geom2d_Curve>(_EnginePCurve)->IsKind(STANDARD_TYPE(Geom2d_Line)); }
int ZorPCurve::GetTypeCode() const { return IsPLine() ? ZorType::PLine : ZorType::PCurve; }
// Converts the engine's 2D coordinates into scaled surface parameters. On a cylinder of radius 10,
// an engine U of 0.5 radians becomes 5. The factors are constant, so derivatives of any order
// scale in the same way.
ZorSurParam ZorPCurve::EvalSurParam(const ZorCrvParam& iParam, int iDerivative) const {
  const auto curve = As<Geom2d_Curve>(_EnginePCurve);
  const double u = _Surface->GetScaleU(), v = _Surface->GetScaleV();
  if (iDerivative == 0) { const gp_Pnt2d p = curve->Value(iParam.GetValue()); return {p.X() * u, p.Y() * v}; }
  const gp_Vec2d d = curve->DN(iParam.GetValue(), iDerivative);
  return {d.X() * u, d.Y() * v};
}
// Evaluates the surface at the pcurve's 2D point and combines the derivatives by the chain rule.
// Any command above 1 needs the surface's first derivatives, even when just the second derivative
// is wanted.
ZorCrvEvalLocal ZorPCurve::Eval(const ZorCrvParam& iParam, int iCommand) const {
  ZorSurEvalLocal s; ZorCrvEvalLocal local;
  const ZorSurParam p = EvalSurParam(iParam);
  _Surface->Eval(p, ZorSurEvalCommand::Point | (iCommand > 1 ? ZorSurEvalCommand::First : 0) | (iCommand & 4 ? ZorSurEvalCommand::Second : 0), s);
  local.Point = s.Point;
  if (iCommand > 1) { const ZorSurParam d = EvalSurParam(iParam, 1); local.First = s.U * d.U + s.V * d.V;
    // The second derivative has a part from the surface's curvature along the path and a part from
    // the bending of the path in parameter space, which is why d and e are both needed.
    if (iCommand & 4) { const ZorSurParam e = EvalSurParam(iParam, 2); local.Second = s.UU * (d.U * d.U) + s.UV * (2 * d.U * d.V) + s.VV * (d.V * d.V) + s.U * e.U + s.V * e.V; } }
  return local;
}
// Returns at most one solution, unlike ZorCurve::GetParam. oParam is not written when the nearest
// point found is farther away than the resolution.
int ZorPCurve::GetParam(const ZorMathPoint& iPoint, ZorCrvParam& oParam) const {
  double best = 1e300, at = 0;
  // The best of 201 samples starts the iteration below, which would otherwise be able to settle on
  // a distant foot. On a tie the lower parameter wins.
  for (int i = 0; i <= 200; i++) { const double t = _Limits.Low + (_Limits.High - _Limits.Low) * i / 200; const double d = EvalPoint(t).DistanceTo(iPoint); if (d < best) { best = d; at = t; } }
  // Newton steps on f, the dot product of offset and tangent, which is zero where the offset is
  // perpendicular to the curve. Clamping keeps the parameter inside the limits, and the loop ends
  // early when a step changes nothing or g is 0.
  for (int i = 0; i < 30; i++) { const auto l = Eval(CreateParam(at), 7); const ZorMathVector r = l.Point - iPoint; const double f = r * l.First, g = l.First * l.First + r * l.Second; if (g == 0) break; const double n = std::clamp(at - f / g, _Limits.Low, _Limits.High); if (n == at) break; at = n; }
  if (EvalPoint(at).DistanceTo(iPoint) > GetFactory()->GetResolution()) return 0;
  oParam = CreateParam(at);
  return 1;
}
ZorMathBox ZorPCurve::ComputeBoundingBox() const {
  ZorMathBox box;
  // Takes 65 samples and then widens the box by 1/100 of its diagonal to cover the curve between
  // them.
  for (int i = 0; i <= 64; i++) box.AddInside(EvalPoint(_Limits.Low + (_Limits.High - _Limits.Low) * i / 64));
  box.Inflate((box.GetHigh() - box.GetLow()).Norm() / 100);
  return box;
}

// The order of the members matters: the first is the reference curve, which supplies the limits,
// the points and the box. A member with empty limits takes those of its curve.
ZorEdgeCurve::ZorEdgeCurve(ZorGeoFactory* iFactory, const ZorListVal<ZorEdgeCurveMember>& iMembers, double iTolerance) : ZorCurve(iFactory, {}, {}), _Tolerance(iTolerance) {
  for (const auto& m : iMembers) {
    const ZorCrvLimits l = m.Limits.IsEmpty() ? m.Curve->GetLimits() : m.Limits;
    _Members.push_back({m.Curve, {l.GetLow().GetValue(), l.GetHigh().GetValue()}, m.Orientation, true});
  }
  if (!_Members.empty()) _Limits = _Members[0].Limits;
}
ZorEdgeCurve::~ZorEdgeCurve() = default;
ZorCurve* ZorEdgeCurve::GetReferenceCurve() const { return _Members.empty() ? nullptr : _Members[0].Curve.Get(); }
ZorListVal<ZorEdgeCurveMember> ZorEdgeCurve::GetMembers() const {
  ZorListVal<ZorEdgeCurveMember> members;
  for (const auto& m : _Members) members.Append({m.Curve, ZorCrvLimits(m.Curve->CreateParam(m.Limits.Low), m.Curve->CreateParam(m.Limits.High)), m.Orientation});
  return members;
}
// Compares by identity, not by shape. The pointer leads into the member vector and becomes invalid
// when a member is added.
const ZorEdgeCurve::Member* ZorEdgeCurve::FindMember(const ZorCurve* iCurve) const { for (const auto& m : _Members) if (m.Curve.Get() == iCurve) return &m; return nullptr; }
short ZorEdgeCurve::GetOrientation(const ZorCurve* iCurve) const { const auto* m = FindMember(iCurve); return m ? m->Orientation : 0; }
// Returns the first pcurve lying on the given surface; a null surface accepts a pcurve on any
// surface.
ZorPCurve* ZorEdgeCurve::GetPCurve(const ZorSurface* iSurface, short) const { for (const auto& m : _Members) if (auto* p = dynamic_cast<ZorPCurve*>(m.Curve.Get())) if (!iSurface || p->GetSurface() == iSurface) return p; return nullptr; }
// The value is carried over unchanged, so all members must share one parametrisation: the same
// number has to give the same point on each curve.
ZorCrvParam ZorEdgeCurve::Convert(const ZorCrvParam& iParam, const ZorCurve* iTo) const { return iTo->CreateParam(iParam.GetValue()); }
// New members go to the end, which leaves an existing reference curve in place. Empty limits are
// filled in as in the constructor.
void ZorEdgeCurve::AddMember(const ZorEdgeCurveMember& m) { const ZorCrvLimits l = m.Limits.IsEmpty() ? m.Curve->GetLimits() : m.Limits; _Members.push_back({m.Curve, {l.GetLow().GetValue(), l.GetHigh().GetValue()}, m.Orientation, true}); }
// The reference curve does the search and labels the parameter with itself, so the value is
// wrapped again as a parameter of this edge curve. At least one member is required.
int ZorEdgeCurve::GetParam(const ZorMathPoint& iPoint, ZorCrvParam& oParam) const { const int n = GetReferenceCurve()->GetParam(iPoint, oParam); oParam = CreateParam(oParam.GetValue()); return n; }
ZorCrvEvalLocal ZorEdgeCurve::Eval(const ZorCrvParam& iParam, int iCommand) const { ZorCurve* c = GetReferenceCurve(); return c->Eval(c->CreateParam(iParam.GetValue()), iCommand); }
// The type depends on the member count, so adding a pcurve to a curve with a single member changes
// the code from SimCurve to EdgeCurve.
int ZorEdgeCurve::GetTypeCode() const { return _Members.size() == 1 ? ZorType::SimCurve : ZorType::EdgeCurve; }
ZorMathBox ZorEdgeCurve::ComputeBoundingBox() const { return GetReferenceCurve()->GetBoundingBox(); }
ZorEdgeCurveIterator::ZorEdgeCurveIterator(const ZorEdgeCurve* iEdgeCurve) : _EdgeCurve(iEdgeCurve) {}
void ZorEdgeCurveIterator::SetLeafScan(int iLeaves) { _Leaves = iLeaves; }
// Clearing _IsReady makes the following Next read the members afresh.
void ZorEdgeCurveIterator::Set(const ZorEdgeCurve* iEdgeCurve) { _EdgeCurve = iEdgeCurve; _Position = 0; _IsReady = false; _Found.clear(); }
ZorCurve* ZorEdgeCurveIterator::Next(short* oOrientation) {
  // The member list is copied on the first call, so members added during the scan do not show up
  // until Set is called again.
  if (!_IsReady) { for (const auto& m : _EdgeCurve->GetMembers()) _Found.emplace_back(m.Curve, m.Orientation); _IsReady = true; }
  if (_Position >= _Found.size()) return nullptr;
  if (oOrientation) *oOrientation = _Found[_Position].second;
  return _Found[_Position++].first;
}

// Mode 1 orders U and V independently, so any two opposite corners may be passed.
ZorSurLimits::ZorSurLimits(const ZorSurParam& a, const ZorSurParam& b, int m) : _Low(a), _High(b), _IsSet(true) { if (m == 1) { if (_High.U < _Low.U) std::swap(_Low.U, _High.U); if (_High.V < _Low.V) std::swap(_Low.V, _High.V); } }
// The values come out as low U, high U, low V, high V, not corner by corner.
void ZorSurLimits::GetExtremities(double& a, double& b, double& c, double& d) const { a = _Low.U; b = _High.U; c = _Low.V; d = _High.V; }
// Takes fractions of the box: 0.5 and 0.5 give its middle, and values outside 0 to 1 lie beyond
// it.
ZorSurParam ZorSurLimits::GetParam(double u, double v) const { return {_Low.U + u * (_High.U - _Low.U), _Low.V + v * (_High.V - _Low.V)}; }
void ZorSurLimits::AddInside(const ZorSurParam& p) { if (!_IsSet) { _Low = _High = p; _IsSet = true; return; } _Low = {std::min(_Low.U, p.U), std::min(_Low.V, p.V)}; _High = {std::max(_High.U, p.U), std::max(_High.V, p.V)}; }
void ZorSurLimits::SetToUnion(const ZorSurLimits& o) { if (o._IsSet) { AddInside(o._Low); AddInside(o._High); } }
int ZorSurLimits::SetToIntersection(const ZorSurLimits& o) { _Low = {std::max(_Low.U, o._Low.U), std::max(_Low.V, o._Low.V)}; _High = {std::min(_High.U, o._High.U), std::min(_High.V, o._High.V)}; return _IsSet = _Low.U <= _High.U && _Low.V <= _High.V; }
int ZorSurLimits::IsContaining(const ZorSurParam& p, double t) const { return _IsSet && p.U >= _Low.U - t && p.U <= _High.U + t && p.V >= _Low.V - t && p.V <= _High.V + t; }
// Testing the two extreme corners is enough, since both regions are boxes aligned with U and V.
int ZorSurLimits::IsContaining(const ZorSurLimits& o, double t) const { return IsContaining(o._Low, t) && IsContaining(o._High, t); }
// The boxes overlap if neither begins beyond the other's end in U or in V, with t as slack: 0 to 4
// and 5 to 9 miss at t = 0 and meet at t = 1.
int ZorSurLimits::IsIntersecting(const ZorSurLimits& o, double t) const { return _Low.U <= o._High.U + t && o._Low.U <= _High.U + t && _Low.V <= o._High.V + t && o._Low.V <= _High.V + t; }

// Expects limits in engine parameters and stores them scaled. Each engine angle is multiplied by a
// radius: on a cylinder of radius 10, U from 0 to 2 pi becomes 0 to about 62.8, while V is already
// a length.
ZorSurface::ZorSurface(ZorGeoFactory* f, const ZorEngineRef& e, const ZorSurLimits& l) : ZorGeometry(f), _Engine(e), _Limits(l) {
  const auto s = As<Geom_Surface>(e);
  if (const auto c = Handle(Geom_CylindricalSurface)::DownCast(s); !c.IsNull()) _ScaleU = c->Radius();
  // The reference radius of a cone can be 0, and 1 then stands in because Eval divides by the
  // scale.
  if (const auto c = Handle(Geom_ConicalSurface)::DownCast(s); !c.IsNull()) _ScaleU = c->RefRadius() > 0 ? c->RefRadius() : 1;
  if (const auto c = Handle(Geom_SphericalSurface)::DownCast(s); !c.IsNull()) _ScaleU = _ScaleV = c->Radius();
  if (const auto c = Handle(Geom_ToroidalSurface)::DownCast(s); !c.IsNull()) { _ScaleU = c->MajorRadius(); _ScaleV = c->MinorRadius(); }
  _Limits = ZorSurLimits({l.GetLow().U * _ScaleU, l.GetLow().V * _ScaleV}, {l.GetHigh().U * _ScaleU, l.GetHigh().V * _ScaleV}, 0);
}
ZorSurLimits ZorSurface::GetLimits() const { return _Limits; }
ZorSurLimits ZorSurface::GetMaxLimits() const { return _Limits; }
// Unlike the constructor, this takes limits that are already scaled.
void ZorSurface::SetLimits(const ZorSurLimits& l) { _Limits = l; ForgetBoundingBox(); }
// Projects the point onto the engine surface and accepts the nearest foot if it lies within the
// resolution. The engine's angles are scaled before they are returned; o is not written on
// failure.
int ZorSurface::GetParam(const ZorMathPoint& iPoint, ZorSurParam& o) const {
  GeomAPI_ProjectPointOnSurf p(ToEngine(iPoint), As<Geom_Surface>(_Engine));
  if (p.NbPoints() == 0 || p.LowerDistance() > GetFactory()->GetResolution()) return 0;
  double u, v; p.LowerDistanceParameters(u, v); o = {u * _ScaleU, v * _ScaleV}; return 1;
}
// Bit 2 requests first derivatives, 4 the normal and 8 second derivatives. The parameters are
// divided by the scales on the way in, and each derivative is divided once per differentiation: on
// a cylinder of radius 10 the engine's U derivative has length 10 and the result has length 1.
int ZorSurface::Eval(const ZorSurParam& p, int c, ZorSurEvalLocal& l) const {
  const auto s = static_cast<const Geom_Surface*>(static_cast<Standard_Transient*>(_Engine.Get()));
  const double u = p.U / _ScaleU, v = p.V / _ScaleV; gp_Pnt q; gp_Vec a, b, d, e, f;
  if (c & 8) { s->D2(u, v, q, a, b, d, e, f); l.UU = FromEngine(d) / (_ScaleU * _ScaleU); l.VV = FromEngine(e) / (_ScaleV * _ScaleV); l.UV = FromEngine(f) / (_ScaleU * _ScaleV); }
  else if (c & 6) s->D1(u, v, q, a, b); else s->D0(u, v, q);
  l.Point = FromEngine(q);
  if (c > 1) { l.U = FromEngine(a) / _ScaleU; l.V = FromEngine(b) / _ScaleV; }
  // Where the derivatives vanish or are parallel, as at the pole of a sphere, there is no normal:
  // the result is 0 and Normal is not set. U and V must be filled in before this step.
  if (c & 4) { const ZorMathVector n = l.U ^ l.V; if (n.Norm() < 1e-12) return 0; l.Normal = n; }
  return 1;
}
ZorMathPoint ZorSurface::EvalPoint(const ZorSurParam& p) const { ZorSurEvalLocal l; Eval(p, 1, l); return l.Point; }
// Command 7 asks for the point, the first derivatives and the normal. n is assigned even when the
// result is 0, so the return value has to be checked.
int ZorSurface::GetNormal(const ZorSurParam& p, ZorMathDirection& n) const { ZorSurEvalLocal l; const int r = Eval(p, 7, l); n = l.Normal; return r; }
int ZorSurface::IsClosedU() const { return As<Geom_Surface>(_Engine)->IsUClosed(); }
int ZorSurface::IsClosedV() const { return As<Geom_Surface>(_Engine)->IsVClosed(); }
ZorSurface* ZorSurface::GetBaseSurface() const { return const_cast<ZorSurface*>(this); }
int ZorSurface::IsInfinite() const { return GetTypeCode() == ZorType::Plane; }
// The stored limits are scaled and must be divided back, because the engine expects its own
// parameters.
ZorMathBox ZorSurface::ComputeBoundingBox() const { Bnd_Box b; BndLib_AddSurface::Add(GeomAdaptor_Surface(As<Geom_Surface>(_Engine)), _Limits.GetLow().U / _ScaleU, _Limits.GetHigh().U / _ScaleU, _Limits.GetLow().V / _ScaleV, _Limits.GetHigh().V / _ScaleV, 0, b); return BoxOf(b); }
ZorMathPlane ZorPlane::GetMathPlane() const { const gp_Ax3 a = As<Geom_Plane>(_Engine)->Position(); return ZorMathPlane(FromEngine(a.Location()), FromEngine(a.XDirection()), FromEngine(a.YDirection())); }
// Sphere is what remains after the other two tests, which holds because the factory builds a
// quadric for cylinders, cones and spheres alone.
int ZorQuadric::GetTypeCode() const { const auto s = As<Geom_Surface>(_Engine); return s->IsKind(STANDARD_TYPE(Geom_CylindricalSurface)) ? ZorType::Cylinder : s->IsKind(STANDARD_TYPE(Geom_ConicalSurface)) ? ZorType::Cone : ZorType::Sphere; }
ZorMathAxis ZorQuadric::GetAxis() const { const gp_Ax3 a = As<Geom_ElementarySurface>(_Engine)->Position(); return {FromEngine(a.Location()), FromEngine(a.XDirection()), FromEngine(a.YDirection()), FromEngine(a.Direction())}; }
// For cylinders and spheres the U scale is the radius. A cone has to be asked directly, since its
// scale is 1 when its reference radius is 0.
double ZorQuadric::GetRadius() const { const auto s = As<Geom_ConicalSurface>(_Engine); return s.IsNull() ? _ScaleU : s->RefRadius(); }
double ZorQuadric::GetHalfAngle() const { const auto s = As<Geom_ConicalSurface>(_Engine); return s.IsNull() ? 0 : s->SemiAngle(); }
ZorOffsetSurface::ZorOffsetSurface(ZorGeoFactory* f, const ZorEngineRef& e, const ZorSurLimits& l, ZorSurface* b) : ZorSurface(f, e, l), _Base(b) {}
double ZorOffsetSurface::GetOffset() const { return As<Geom_OffsetSurface>(_Engine)->Offset(); }

ZorPoint::ZorPoint(ZorGeoFactory* f, const ZorMathPoint& p) : ZorGeometry(f), _Position(p) {}
void ZorPoint::Set(const ZorPoint* p) { Set(p->_Position); }
void ZorPoint::Set(const ZorMathPoint& p) { _Position = p; ForgetBoundingBox(); }
ZorListPtr<ZorPoint> ZorPoint::GetPoints() { return this; }
ZorPoint* ZorPoint::GetPointOn(const ZorGeometry*) { return nullptr; }
// One coordinate reaching the model size is enough to make the point infinite.
int ZorPoint::IsInfinite() const { const double s = GetFactory()->GetModelSize(); return std::abs(_Position.X) >= s || std::abs(_Position.Y) >= s || std::abs(_Position.Z) >= s; }
ZorMathBox ZorPoint::ComputeBoundingBox() const { ZorMathBox b; b.AddInside(_Position); return b; }
// The position is evaluated once here and stored, so it does not follow later changes to the
// curve.
ZorPointOnCurve::ZorPointOnCurve(ZorGeoFactory* f, ZorCurve* c, const ZorCrvParam& p) : ZorPoint(f, c->Eval(p).Point), _Curve(c), _Param(p) {}
ZorPoint* ZorPointOnCurve::GetPointOn(const ZorGeometry* g) { return g == _Curve ? this : nullptr; }
// The base class stores the reference curve with the converted parameter, and the edge curve is
// kept beside it. That is why GetPointOn below accepts either of the two. The edge curve needs at
// least one member.
ZorPointOnEdgeCurve::ZorPointOnEdgeCurve(ZorGeoFactory* f, ZorEdgeCurve* c, const ZorCrvParam& p) : ZorPointOnCurve(f, c->GetReferenceCurve(), c->Convert(p, c->GetReferenceCurve())), _EdgeCurve(c) {}
ZorPoint* ZorPointOnEdgeCurve::GetPointOn(const ZorGeometry* g) { return g == _EdgeCurve || g == _Curve ? this : nullptr; }
ZorPointOnSurface::ZorPointOnSurface(ZorGeoFactory* f, ZorSurface* s, const ZorSurParam& p) : ZorPoint(f, s->EvalPoint(p)), _Surface(s), _Param(p) {}
ZorPoint* ZorPointOnSurface::GetPointOn(const ZorGeometry* g) { return g == _Surface ? this : nullptr; }
// Takes its position from the first point in the list, or a default position if the list is empty;
// the others are expected to coincide with it.
ZorMacroPoint::ZorMacroPoint(ZorGeoFactory* f, const ZorListPtr<ZorPoint>& l) : ZorPoint(f, l.Size() ? l[1]->GetMathPoint() : ZorMathPoint()) { for (ZorPoint* p : l) _Points.emplace_back(p); }
ZorListPtr<ZorPoint> ZorMacroPoint::GetPoints() { ZorListPtr<ZorPoint> l; for (const auto& p : _Points) l.Append(p.Get()); return l; }
// Asks the points in order and returns the first match, so a macro point inside another is
// searched too.
ZorPoint* ZorMacroPoint::GetPointOn(const ZorGeometry* g) { for (const auto& p : _Points) if (ZorPoint* q = p->GetPointOn(g)) return q; return nullptr; }
ZorLaw::ZorLaw(ZorGeoFactory* f, const ZorListVal<ZorMathPoint2D>& l) : ZorGeometry(f), _Pairs(l.begin(), l.end()) {}
double ZorLaw::Eval(double) const { return 0; }
ZorMathInterval ZorLaw::GetLimits() const { return {}; }

ZorPoint* ZorGeoFactory::CreatePoint(const ZorMathPoint& p) { return new ZorPoint(this, p); }
// Edge curves are tested first because they are curves as well; ZorEdge relies on this when it
// casts its end points.
ZorPoint* ZorGeoFactory::CreatePoint(ZorCurve* c, const ZorCrvParam& p) { if (auto* e = dynamic_cast<ZorEdgeCurve*>(c)) return new ZorPointOnEdgeCurve(this, e, p); return new ZorPointOnCurve(this, c, p); }
ZorPoint* ZorGeoFactory::CreatePoint(ZorSurface* s, const ZorSurParam& p) { return new ZorPointOnSurface(this, s, p); }
ZorPoint* ZorGeoFactory::CreateMacroPoint(const ZorListPtr<ZorPoint>& l) { return new ZorMacroPoint(this, l); }
// An unbounded line is represented by limits of 4 model sizes either way from its origin.
ZorLine* ZorGeoFactory::CreateLine(const ZorMathLine& l) { const double s = 4 * _ModelSize; return new ZorLine(this, MakeEngineRef(new Geom_Line(ToEngine(l.GetOrigin()), gp_Dir(ToEngine(ZorMathVector(l.GetDirection()))))), {-s, s}); }
// The engine line has a unit direction and starts at a, so the parameter is the distance from a
// and the limits run from 0 to the distance to b. The two points must differ for a direction to
// exist.
ZorLine* ZorGeoFactory::CreateLine(const ZorPoint* a, const ZorPoint* b) { ZorLine* l = CreateLine(ZorMathLine(a->GetMathPoint(), b->GetMathPoint() - a->GetMathPoint())); l->_Limits = {0, a->GetMathPoint().DistanceTo(b->GetMathPoint())}; return l; }
// The plane's first direction marks where parameter 0 lies, and the limits cover one full turn.
ZorCircle* ZorGeoFactory::CreateCircle(const ZorMathPlane& p, double r) { return new ZorCircle(this, MakeEngineRef(new Geom_Circle(gp_Ax2(ToEngine(p.GetOrigin()), gp_Dir(ToEngine(ZorMathVector(p.GetNormal()))), gp_Dir(ToEngine(ZorMathVector(p.GetFirstDirection())))), r)), {0, Zor2PI}); }
ZorPCurve* ZorGeoFactory::CreatePLine(ZorSurface* s, const ZorSurParam& a, const ZorSurParam& b) {
  // Goes back to engine parameters, in which the line's length is then measured. On a cylinder of
  // radius 10, a line from (0, 0) to (30, 4) becomes (0, 0) to (3, 4), so its limits are 0 to 5.
  // The ends must differ, since a zero vector has no direction.
  const gp_Pnt2d p(a.U / s->_ScaleU, a.V / s->_ScaleV), q(b.U / s->_ScaleU, b.V / s->_ScaleV);
  return new ZorPCurve(this, MakeEngineRef(new Geom2d_Line(p, gp_Dir2d(gp_Vec2d(p, q)))), s, {0, p.Distance(q)});
}
ZorEdgeCurve* ZorGeoFactory::CreateEdgeCurve(const ZorListVal<ZorEdgeCurveMember>& m, double t) { return new ZorEdgeCurve(this, m, t); }
// The cast holds because CreateEngineSurface wraps a Geom_Plane as a ZorPlane.
ZorPlane* ZorGeoFactory::CreatePlane(const ZorMathPlane& p) { return static_cast<ZorPlane*>(CreateEngineSurface(MakeEngineRef(new Geom_Plane(gp_Ax3(ToEngine(p.GetOrigin()), gp_Dir(ToEngine(ZorMathVector(p.GetNormal()))), gp_Dir(ToEngine(ZorMathVector(p.GetFirstDirection())))))))); }
ZorLaw* ZorGeoFactory::CreateLaw(const ZorListVal<ZorMathPoint2D>& l) { return new ZorLaw(this, l); }
ZorCurve* ZorGeoFactory::CreateEngineCurve(const ZorEngineRef& r, const ZorMathInterval& l) {
  const auto c = As<Geom_Curve>(r);
  // A trimmed curve shares its parameters with its basis curve, so l stays valid. Unwrapping it
  // first lets the type tests below recognise a trimmed line or circle.
  if (const auto t = Handle(Geom_TrimmedCurve)::DownCast(c); !t.IsNull()) return CreateEngineCurve(MakeEngineRef(t->BasisCurve()), l);
  if (c->IsKind(STANDARD_TYPE(Geom_Line))) return new ZorLine(this, r, l);
  if (c->IsKind(STANDARD_TYPE(Geom_Circle))) return new ZorCircle(this, r, l);
  return new ZorCurve(this, r, l);
}
ZorPCurve* ZorGeoFactory::CreateEnginePCurve(const ZorEngineRef& r, ZorSurface* s, const ZorMathInterval& l) { return new ZorPCurve(this, r, s, l); }
// Picks the class from the engine type. Types without a class of their own, such as a torus,
// become a plain ZorSurface.
ZorSurface* ZorGeoFactory::CreateEngineSurface(const ZorEngineRef& r) {
  const auto s = As<Geom_Surface>(r);
  double a, b, c, d; s->Bounds(a, b, c, d);
  // Planes and cylinders are unbounded in the engine, so the bounds are cut to twice the model
  // size either way. Bounds delivers both U values before the V values, hence the regrouping into
  // corners below.
  const double m = 2 * _ModelSize; a = std::max(a, -m); b = std::min(b, m); c = std::max(c, -m); d = std::min(d, m);
  const ZorSurLimits l({a, c}, {b, d}, 0);
  // The trimming is dropped: the surface is rebuilt from its basis and takes the bounds of that.
  if (const auto t = Handle(Geom_RectangularTrimmedSurface)::DownCast(s); !t.IsNull()) return CreateEngineSurface(MakeEngineRef(t->BasisSurface()));
  if (s->IsKind(STANDARD_TYPE(Geom_Plane))) return new ZorPlane(this, r, l);
  if (s->IsKind(STANDARD_TYPE(Geom_CylindricalSurface)) || s->IsKind(STANDARD_TYPE(Geom_ConicalSurface)) || s->IsKind(STANDARD_TYPE(Geom_SphericalSurface))) return new ZorQuadric(this, r, l);
  // The base surface becomes an object of its own through the same selection, so an offset of a
  // plane has a ZorPlane as its base.
  if (const auto o = Handle(Geom_OffsetSurface)::DownCast(s); !o.IsNull()) return new ZorOffsetSurface(this, r, l, CreateEngineSurface(MakeEngineRef(o->BasisSurface())));
  if (s->IsKind(STANDARD_TYPE(Geom_BSplineSurface))) return new ZorNurbsSurface(this, r, l);
  return new ZorSurface(this, r, l);
}
ZorCurve* ZorGeoFactory::CreateCurve(const ZorMathSetOfPointsND*, const double*) { ZorRaiseNotImplemented("curve through points", __FILE__, __LINE__); }
ZorGeoFactoryProtected* ZorGeoFactoryProtected::GetFactoryProtectedInterface(ZorGeoFactory* f) { return reinterpret_cast<ZorGeoFactoryProtected*>(f); }
// Wraps one curve as an edge curve with a single member, which is what makes GetTypeCode report
// SimCurve. A null l takes the curve's own limits.
ZorEdgeCurve* ZorGeoFactoryProtected::CreateSimCurve(ZorCurve* c, const ZorCrvLimits* l, short o) { ZorListVal<ZorEdgeCurveMember> m; m.Append({c, l ? *l : c->GetLimits(), o}); return reinterpret_cast<ZorGeoFactory*>(this)->CreateEdgeCurve(m, 0); }
