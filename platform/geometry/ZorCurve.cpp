#include "geometry/ZorCurve.h"

#include <BndLib_Add3dCurve.hxx>
#include <Bnd_Box.hxx>
#include <Extrema_ExtPC.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <algorithm>

#include "engine/ZorEngineAccess.h"

ZorImplementClass(ZorCurve, 1, ZorGeometry, "QelGeom");
ZorImplementClass(ZorLine, 1, ZorCurve, "QelGeom");
ZorImplementClass(ZorCircle, 1, ZorCurve, "QelGeom");

void ZorCrvParam::SetParam(double iRatio, const ZorCrvLimits& iLimits) {
  const double low = iLimits.GetLow().GetValue(), high = iLimits.GetHigh().GetValue();
  *this = ZorCrvParam(iRatio == 1 ? high : low + iRatio * (high - low), iLimits.GetLow().GetArc(), iLimits.GetLow().GetCurve());
}

int IsEqualForCrvParam(const ZorCrvParam& iFirst, const ZorCrvParam& iSecond, const ZorCurve* iCurve, const double* iTolerance) {
  if (iFirst == iSecond) return 1;
  const double tolerance = iTolerance ? *iTolerance : iCurve->GetFactory()->GetResolution();
  return iCurve->Eval(iFirst).Point.DistanceTo(iCurve->Eval(iSecond).Point) <= tolerance;
}

ZorCrvLimits::ZorCrvLimits(const ZorCrvParam& iFirst, const ZorCrvParam& iSecond, int iVerificationMode)
    : _Low(iFirst), _High(iSecond), _IsSet(true) {
  if (iVerificationMode == 1 && _High < _Low) std::swap(_Low, _High);
}
void ZorCrvLimits::SetLow(const ZorCrvParam& iLow) {
  _Low = iLow;
  if (!_IsSet) _High = iLow;
  _IsSet = true;
}
void ZorCrvLimits::SetHigh(const ZorCrvParam& iHigh) {
  _High = iHigh;
  if (!_IsSet) _Low = iHigh;
  _IsSet = true;
}
void ZorCrvLimits::AddInside(const ZorCrvParam& iParam) {
  if (!_IsSet || iParam < _Low) _Low = iParam;
  if (!_IsSet || iParam > _High) _High = iParam;
  _IsSet = true;
}
void ZorCrvLimits::SetToUnion(const ZorCrvLimits& iOther) {
  if (!iOther._IsSet) return;
  AddInside(iOther._Low);
  AddInside(iOther._High);
}
int ZorCrvLimits::IsContaining(const ZorCrvParam& iParam) const { return _IsSet && iParam >= _Low && iParam <= _High; }
int ZorCrvLimits::SetToIntersection(const ZorCrvLimits& iOther) {
  if (iOther._Low > _Low) _Low = iOther._Low;
  if (iOther._High < _High) _High = iOther._High;
  _IsSet = _IsSet && iOther._IsSet && _Low <= _High;
  return _IsSet;
}

ZorCurve::ZorCurve(ZorGeoFactory* iFactory, const ZorEngineRef& iEngineCurve, const ZorMathInterval& iLimits)
    : ZorGeometry(iFactory), _Engine(iEngineCurve), _Limits(iLimits) {}

ZorCrvParam ZorCurve::CreateParam(double iValue, int iArc) const {
  return ZorCrvParam(iValue, iArc, const_cast<ZorCurve*>(this));
}
ZorCrvLimits ZorCurve::GetLimits() const { return ZorCrvLimits(CreateParam(_Limits.Low), CreateParam(_Limits.High), 0); }
void ZorCurve::SetLimits(const ZorCrvLimits& iLimits) {
  _Limits = {iLimits.GetLow().GetValue(), iLimits.GetHigh().GetValue()};
  ForgetBoundingBox();
}
ZorCrvLimits ZorCurve::GetMaxLimits() const {
  const Handle(Geom_Curve) curve = EngineCurveOf(this);
  if (curve.IsNull()) return GetLimits();
  const double far = 2 * GetFactory()->GetModelSize();
  return ZorCrvLimits(CreateParam(std::max(curve->FirstParameter(), -far)), CreateParam(std::min(curve->LastParameter(), far)),
                      0);
}

int ZorCurve::GetParam(const ZorMathPoint& iPoint, ZorCrvParam& oParam) const {
  const double resolution = GetFactory()->GetResolution();
  const Handle(Geom_Curve) curve = EngineCurveOf(this);
  if (const auto line = Handle(Geom_Line)::DownCast(curve); !line.IsNull()) {
    // A line goes on beyond its limits.
    const double value = gp_Vec(line->Position().Location(), ToEngine(iPoint)) * gp_Vec(line->Position().Direction());
    if (EvalPoint(value).DistanceTo(iPoint) > resolution) return 0;
    oParam = CreateParam(value);
    return 1;
  }
  std::vector<double> found;
  const auto add = [&](double iValue) {
    if (EvalPoint(iValue).DistanceTo(iPoint) > resolution) return;
    // One place may be found twice: as a foot and as an end, or in two spans of a spline.
    const bool isKnown = std::ranges::any_of(found, [&](double other) {
      return EvalPoint((other + iValue) / 2).DistanceTo(iPoint) <= 2 * resolution &&
             EvalPoint(other).DistanceTo(EvalPoint(iValue)) <= resolution &&
             std::abs(other - iValue) < (_Limits.High - _Limits.Low) / 2;
    });
    if (!isKnown) found.push_back(iValue);
  };
  add(_Limits.Low);
  add(_Limits.High);
  CallEngine("parameter of a point on a curve", [&] {
    const GeomAdaptor_Curve adaptor(curve, _Limits.Low, _Limits.High);
    const Extrema_ExtPC feet(ToEngine(iPoint), adaptor);
    for (int foot = 1; feet.IsDone() && foot <= feet.NbExt(); foot++) add(feet.Point(foot).Parameter());
  });
  std::ranges::sort(found);
  if (!found.empty()) oParam = CreateParam(found.front());
  return static_cast<int>(found.size());
}

ZorCrvEvalLocal ZorCurve::Eval(const ZorCrvParam& iParam, int iCommand) const {
  const auto* const curve = static_cast<const Geom_Curve*>(static_cast<Standard_Transient*>(_Engine.Get()));
  gp_Pnt point;
  gp_Vec first, second;
  if (iCommand & ZorCrvEvalCommand::EvalSecondDerivative)
    curve->D2(iParam.GetValue(), point, first, second);
  else if (iCommand & ZorCrvEvalCommand::EvalFirstDerivative)
    curve->D1(iParam.GetValue(), point, first);
  else
    curve->D0(iParam.GetValue(), point);
  return {FromEngine(point), FromEngine(first), FromEngine(second)};
}

int ZorCurve::IsClosed() const {
  return EvalPoint(_Limits.Low).DistanceTo(EvalPoint(_Limits.High)) <= GetFactory()->GetResolution();
}
int ZorCurve::IsPeriodic() const {
  const Handle(Geom_Curve) curve = EngineCurveOf(this);
  return !curve.IsNull() && curve->IsPeriodic();
}
int ZorCurve::GetTypeCode() const {
  return EngineCurveOf(this)->IsKind(STANDARD_TYPE(Geom_BSplineCurve)) ? ZorType::NurbsCurve : ZorType::Curve;
}
int ZorCurve::IsInfinite() const {
  const double size = GetFactory()->GetModelSize();
  return GetTypeCode() == ZorType::Line && (_Limits.Low <= -size || _Limits.High >= size);
}

double ZorCurve::FindFootNear(const ZorMathPoint& iPoint, double iStart, const ZorMathInterval& iPart) const {
  double foot = iStart;
  for (int iteration = 0; iteration < 20; iteration++) {
    const ZorCrvEvalLocal local = Eval(CreateParam(foot), ZorCrvEvalCommand::EvalUpToSecondDerivative);
    const ZorMathVector gap = local.Point - iPoint;
    // Where the distance bends the wrong way the plain step towards the foot of the tangent still goes downhill.
    const double bend = std::max(local.First.SquareNorm() + gap * local.Second, local.First.SquareNorm() / 2);
    if (!(bend > 0)) break;
    const double next = std::clamp(foot - gap * local.First / bend, iPart.Low, iPart.High);
    if (next == foot) break;
    foot = next;
  }
  return foot;
}

ZorMathBox ZorCurve::ComputeBox(const ZorMathInterval& iPart) const {
  Bnd_Box box;
  BndLib_Add3dCurve::Add(GeomAdaptor_Curve(EngineCurveOf(this)), iPart.Low, iPart.High, 0, box);
  return FromEngine(box);
}

template <class T>
static const T* EngineOf(const ZorEngineRef& iRef) {
  return static_cast<const T*>(static_cast<Standard_Transient*>(iRef.Get()));
}
ZorMathLine ZorLine::GetMathLine() const {
  const gp_Ax1& position = EngineOf<Geom_Line>(_Engine)->Position();
  return ZorMathLine(FromEngine(position.Location()), FromEngine(position.Direction()));
}
ZorMathPoint ZorCircle::GetCenter() const { return FromEngine(EngineOf<Geom_Circle>(_Engine)->Location()); }
double ZorCircle::GetRadius() const { return EngineOf<Geom_Circle>(_Engine)->Radius(); }
ZorMathDirection ZorCircle::GetNormal() const { return FromEngine(EngineOf<Geom_Circle>(_Engine)->Position().Direction()); }
