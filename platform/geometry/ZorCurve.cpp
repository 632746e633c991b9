/*
 * Wraps the engine's curves in space with parameters and limits of their own. A parameter carries
 * its arc and a bare pointer to its curve, and intervals of such parameters go in and out where
 * the curve itself keeps two plain numbers. Those own limits bound the box, the test for
 * closedness and the search for a point, while the engine's curve may reach farther. Closedness,
 * point search and foot search get their places through the virtual `Eval`, so a derived curve
 * that overrides it changes them as well.
 */
#include "geometry/ZorCurve.h"

#include <ElCLib.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <algorithm>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorFarEnds.h"
#include "engine/ZorGeometryBox.h"
#include "geometry/ZorFootPoints.h"

ZorImplementClass(ZorCurve, 1, ZorGeometry, "QelGeom");
ZorImplementClass(ZorLine, 1, ZorCurve, "QelGeom");
ZorImplementClass(ZorCircle, 1, ZorCurve, "QelGeom");

void ZorCrvParam::SetParam(double iRatio, const ZorCrvLimits& iLimits) {
  // Ratio 1 takes the high end as it is, since low + (high - low) may miss it by rounding. On
  // limits 2 to 10 a ratio of 0.25 gives 4; ratios outside 0 to 1 extrapolate.
  const double low = iLimits.GetLow().GetValue(), high = iLimits.GetHigh().GetValue();
  *this = ZorCrvParam(iRatio == 1 ? high : low + iRatio * (high - low), iLimits.GetLow().GetArc(), iLimits.GetLow().GetCurve());
}

int IsEqualForCrvParam(const ZorCrvParam& iFirst, const ZorCrvParam& iSecond, const ZorCurve* iCurve, const double* iTolerance) {
  // Equal arc and value suffice here, whatever the curves. Without a curve nothing more can be
  // compared; with one, the two ends of a closed curve count as equal too.
  if (iFirst == iSecond) return 1;
  if (!iCurve) iCurve = iFirst.GetCurve();
  if (!iCurve) return 0;
  const double tolerance = iTolerance ? *iTolerance : ZorGetTolerance(iCurve->GetFactory()).Length();
  return iCurve->Eval(iFirst).Point.DistanceTo(iCurve->Eval(iSecond).Point) <= tolerance;
}

ZorCrvLimits::ZorCrvLimits(const ZorCrvParam& iFirst, const ZorCrvParam& iSecond, int iVerificationMode)
    : _Low(iFirst), _High(iSecond), _IsSet(true) {
  if (iVerificationMode == 1 && _High < _Low) std::swap(_Low, _High);
}
void ZorCrvLimits::SetLow(const ZorCrvParam& iLow) {
  _Low = iLow;
  // The first end set on an empty interval becomes both ends, so it is never half set. The order
  // isn't checked here: a low end above the high one leaves an interval that contains nothing.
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
// The union also covers a gap between the two: 0 to 1 and 3 to 4 give 0 to 4.
void ZorCrvLimits::SetToUnion(const ZorCrvLimits& iOther) {
  if (!iOther._IsSet) return;
  AddInside(iOther._Low);
  AddInside(iOther._High);
}
int ZorCrvLimits::IsContaining(const ZorCrvParam& iParam) const { return _IsSet && iParam >= _Low && iParam <= _High; }
int ZorCrvLimits::SetToIntersection(const ZorCrvLimits& iOther) {
  if (iOther._Low > _Low) _Low = iOther._Low;
  if (iOther._High < _High) _High = iOther._High;
  // Intervals that only touch leave one value and aren't empty: 0 to 2 with 2 to 5 leaves 2 to 2.
  _IsSet = _IsSet && iOther._IsSet && _Low <= _High;
  return _IsSet;
}

ZorCurve::ZorCurve(ZorGeoFactory* iFactory, const ZorEngineRef& iEngineCurve, const ZorMathInterval& iLimits)
    : ZorGeometry(iFactory), _Engine(iEngineCurve), _Limits(iLimits) {}

static const Geom_Curve& EngineCurveOf(const ZorEngineRef& iCurve) {
  return *static_cast<const Geom_Curve*>(static_cast<Standard_Transient*>(iCurve.Get()));
}

ZorCrvParam ZorCurve::CreateParam(double iValue, int iArc) const {
  return ZorCrvParam(iValue, iArc, const_cast<ZorCurve*>(this));
}
ZorCrvLimits ZorCurve::GetLimits() const { return ZorCrvLimits(CreateParam(_Limits.Low), CreateParam(_Limits.High), 0); }
void ZorCurve::SetLimits(const ZorCrvLimits& iLimits) {
  if (iLimits.IsEmpty()) return;
  _Limits = {iLimits.GetLow().GetValue(), iLimits.GetHigh().GetValue()};
  // The box is computed from the limits, and `GetParam` turns points away by it, so an old box
  // would lose solutions on a lengthened curve.
  ForgetBoundingBox();
}

ZorCurve::Domain ZorCurve::GetDomain(double iFar) const {
  const Geom_Curve& curve = EngineCurveOf(_Engine);
  return {FindFarEnd(curve, curve.FirstParameter(), iFar), FindFarEnd(curve, curve.LastParameter(), iFar),
          curve.IsPeriodic() != 0};
}
ZorCrvLimits ZorCurve::GetMaxLimits() const {
  const Domain domain = GetDomain(2 * ZorGetFarLength(GetFactory()));
  // A periodic curve gets one period from its own low end: a circle limited to 1 to 2 gives 1 to 1
  // + 2 pi. Others never get less than their own limits.
  const double low = domain.IsPeriodic ? _Limits.Low : std::min(domain.Low, _Limits.Low);
  const double high = domain.IsPeriodic ? low + domain.High - domain.Low : std::max(domain.High, _Limits.High);
  return ZorCrvLimits(CreateParam(low), CreateParam(high), 0);
}
int ZorCurve::IsPeriodic() const { return GetDomain(1).IsPeriodic; }

int ZorCurve::GetParam(const ZorMathPoint& iPoint, ZorCrvParam& oParam) const {
  const double resolution = ZorGetTolerance(GetFactory()).Length();
  if (const auto line = Handle(Geom_Line)::DownCast(EngineCurveOf(this)); !line.IsNull()) {
    const double value = ElCLib::Parameter(line->Lin(), ToEngine(iPoint));
    // The projection yields a parameter for any point, so the distance decides whether the point
    // is on the line.
    if (EvalPoint(value).DistanceTo(iPoint) > resolution) return 0;
    oParam = CreateParam(value);
    return 1;
  }
  if (!GetBoundingBox().IsContaining(iPoint, resolution)) return 0;
  std::vector<ZorCurveMinimum> minima;
  std::vector<ZorMathInterval> stretches;
  ZorCurveFeet(this, _Limits, resolution).FindMinima(iPoint, minima, stretches);
  // A curve shorter than the resolution is at one distance all along.
  for (const ZorMathInterval& stretch : stretches)
    minima.push_back({stretch.Low, EvalPoint(stretch.Low).DistanceTo(iPoint), true});
  // The search also returns minima far from the point, ends of the curve among them. Without a
  // solution oParam stays untouched.
  std::erase_if(minima, [&](const ZorCurveMinimum& minimum) { return minimum.Distance > resolution; });
  if (!minima.empty()) oParam = CreateParam(minima.front().Param);
  return static_cast<int>(minima.size());
}

ZorCrvEvalLocal ZorCurve::Eval(const ZorCrvParam& iParam, int iCommand) const {
  const Geom_Curve& curve = EngineCurveOf(_Engine);
  gp_Pnt point;
  gp_Vec first, second;
  try {
    // The highest derivative asked for decides, and the lower ones come with it. Those not
    // evaluated stay zero vectors.
    if (iCommand & ZorCrvEvalCommand::EvalSecondDerivative)
      curve.D2(iParam.GetValue(), point, first, second);
    else if (iCommand & ZorCrvEvalCommand::EvalFirstDerivative)
      curve.D1(iParam.GetValue(), point, first);
    else
      curve.D0(iParam.GetValue(), point);
  } catch (const Standard_Failure& failure) {
    RaiseGeometryFailure("evaluation of a curve", failure);
  }
  return {FromEngine(point), FromEngine(first), FromEngine(second)};
}

int ZorCurve::IsClosed() const {
  return EvalPoint(_Limits.Low).DistanceTo(EvalPoint(_Limits.High)) <= ZorGetTolerance(GetFactory()).Length();
}
int ZorCurve::GetTypeCode() const { return ZorType::Curve; }
int ZorCurve::IsInfinite() const {
  return ZorIsBeyondModel(GetFactory(), EvalPoint(_Limits.Low)) || ZorIsBeyondModel(GetFactory(), EvalPoint(_Limits.High));
}

// Newton steps on half the square distance, whose slope is gap * First and whose bend is First *
// First + gap * Second. After 30 steps the last place is returned without a sign of failure, so a
// caller who needs a true foot must check it.
double ZorCurve::FindFootNear(const ZorMathPoint& iPoint, double iStart, const ZorMathInterval& iPart) const {
  constexpr double still = 1e-12;  // mm
  double foot = iStart;
  for (int iteration = 0; iteration < 30; iteration++) {
    const ZorCrvEvalLocal local = Eval(CreateParam(foot), ZorCrvEvalCommand::EvalUpToSecondDerivative);
    const ZorMathVector gap = local.Point - iPoint;
    // Where the distance bends the wrong way the plain step towards the foot of the tangent still goes downhill.
    const double bend = std::max(local.First.SquareNorm() + gap * local.Second, local.First.SquareNorm() / 2);
    // Stops where the first derivative vanishes and leaves no bend to divide by; not-a-number ends
    // here too.
    if (!(bend > 0)) break;
    const double next = std::clamp(foot - gap * local.First / bend, iPart.Low, iPart.High);
    // Times the speed, the step is a length, whatever the parametrisation. It is measured after
    // the clamp, so a foot pressed against an end of the part counts as still.
    const bool isStill = std::abs(next - foot) * local.First.Norm() <= still;
    foot = next;
    if (isStill) break;
  }
  return foot;
}

ZorMathBox ZorCurve::ComputeBox(const ZorMathInterval& iPart) const {
  ZorMathBox box;
  CallEngine("box of a curve", [&] { box = FindBox(EngineCurveOf(this), iPart); });
  return box;
}

ZorMathLine ZorLine::GetMathLine() const {
  const gp_Ax1& position = static_cast<const Geom_Line&>(EngineCurveOf(_Engine)).Position();
  return ZorMathLine(FromEngine(position.Location()), FromEngine(position.Direction()));
}

static const gp_Circ CircleOf(const ZorEngineRef& iCurve) {
  // The cast checks nothing: the engine's curve must be a Geom_Circle itself, not a trimmed curve
  // around one.
  return static_cast<const Geom_Circle&>(EngineCurveOf(iCurve)).Circ();
}
ZorMathPoint ZorCircle::GetCenter() const { return FromEngine(CircleOf(_Engine).Location()); }
double ZorCircle::GetRadius() const { return CircleOf(_Engine).Radius(); }
ZorMathDirection ZorCircle::GetNormal() const { return FromEngine(CircleOf(_Engine).Axis().Direction()); }
