/*
 * Turns a chain of curves into as few as it can. Run measures the joints between neighbours and
 * cuts the chain where one is too wide or too sharp. AppendStretch then has Join lay one spline
 * over each stretch, and parts the stretch when that fails. Join puts the curves on a common time
 * through Piece, so that the fit sees one continuous motion. In space, Create puts a line or
 * circle in the spline's place once RunsAlong has confirmed it. Settings count only when made
 * before Run, which starts its results afresh.
 */
#include "curves/ZorConcatenationCurve.h"

#include <algorithm>

#include "curves/ZorCurveToCanonic.h"
#include "curves/ZorSpaceImage.h"
#include "engine/ZorEngineAccess.h"
#include "geometry/ZorFormulaCurve.h"

namespace {

constexpr double MarginOfJoin = 0.95;  // what the tests of a fit leave between their places

}  // namespace

// Also where the curve leaves its way for a short stretch.
bool ZorConcatenationCurve::RunsAlong(const ZorCurve& iCurve, const std::vector<double>& iKnots, const ZorCurve& iSimple,
                                      const ZorCrvLimits& iLimits) const {
  constexpr int samples = 4;  // in each span
  const ZorMathInterval part{iLimits.GetLow().GetValue(), iLimits.GetHigh().GetValue()};
  // Each span is tested at its start and three places inside: from 0 to 1 these are 0, 0.25, 0.5
  // and 0.75. The next span takes up at 1.
  for (std::size_t i = 1; i < iKnots.size(); i++)
    for (int sample = 0; sample < samples; sample++) {
      const double param = std::lerp(iKnots[i - 1], iKnots[i], static_cast<double>(sample) / samples);
      // The share of the way along the spline gives the share along the simple curve. With knots
      // from 0 to 10 and limits from 2 to 4, parameter 5 gives the guess 3. It starts the search
      // for the foot near the matching place, which matters where a circle closes on itself.
      const double guess = std::lerp(part.Low, part.High, (param - iKnots.front()) / (iKnots.back() - iKnots.front()));
      const ZorMathPoint point = iCurve.EvalPoint(param);
      if (iSimple.EvalPoint(iSimple.FindFootNear(point, guess, part)).DistanceTo(point) > _Factory->GetResolution()) return false;
    }
  return true;
}

// A curve of the chain in its parameters: time runs on from one to the next at an even pace.
struct ZorConcatenationCurve::Piece {
  const ZorCurve* Curve;
  bool IsOnSurface;
  double Low, High;
  short Orientation;
  // Pace is the curve's parameter gained per unit of time. A curve from 0 to 10 with Begin 3 and
  // Pace 2 ends at time 8; at time 4 it is at parameter 2, or at 8 when run backwards.
  double Begin = 0, Pace = 1;
  ZorMathVector Shift{};  // by whole turns of a closed surface, to go on where the one before ends

  double GetEnd() const { return Begin + (High - Low) / Pace; }
  ZorCrvEvalLocal Eval(double iTime) const {
    const double way = (iTime - Begin) * Pace, param = Orientation > 0 ? Low + way : High - way;
    ZorCrvEvalLocal local;
    if (IsOnSurface) {
      gp_Pnt2d place;
      gp_Vec2d first, second;
      EnginePCurveOf(static_cast<const ZorPCurve*>(Curve))->D2(param, place, first, second);
      local = {ZorMathPoint(place.X(), place.Y(), 0) + Shift, {first.X(), first.Y(), 0}, {second.X(), second.Y(), 0}};
    } else {
      local = Curve->Eval(ZorCrvParam(param, 1, const_cast<ZorCurve*>(Curve)), ZorCrvEvalCommand::EvalUpToSecondDerivative);
    }
    // By the chain rule the first derivative takes the pace and the sign of the direction. The
    // second takes the pace squared, in which the sign cancels.
    local.First *= Pace * Orientation;
    local.Second *= Pace * Pace;
    return local;
  }
};

ZorConcatenationCurve::ZorConcatenationCurve(ZorGeoFactory* iFactory, std::vector<ZorLimitedCurve> iCurves)
    : _Factory(iFactory), _Curves(std::move(iCurves)), _Tolerance(iFactory->GetResolution()) {}

void ZorConcatenationCurve::SetTolerance(double iTolerance) {
  // No spline follows a curve more closely than the numbers allow.
  _Tolerance = std::max(_Factory->GetResolution() / 100, iTolerance);
}

ZorConcatenationCurve::Joint ZorConcatenationCurve::MeasureJoint(std::size_t iBefore) const {
  const auto eval = [](const ZorLimitedCurve& curve, const ZorCrvParam& param) {
    ZorCrvEvalLocal local = curve.Curve->Eval(param, ZorCrvEvalCommand::EvalUpToSecondDerivative);
    // Both derivatives point along the travel of the chain, so a smooth joint has an angle near
    // zero even where one curve is run backwards.
    local.First *= curve.Orientation;
    return local;
  };
  const ZorLimitedCurve &first = _Curves[iBefore], &second = _Curves[iBefore + 1];
  const ZorCrvEvalLocal before = eval(first, first.GetLastParam()), after = eval(second, second.GetFirstParam());
  return {before.Point.DistanceTo(after.Point), before.First.GetAngleTo(after.First)};
}

int ZorConcatenationCurve::Run() {
  _Results.clear();
  _LargestGap = _LargestAngle = 0;
  // This is a coarse sieve that lets through gaps of up to four tolerances; whether a spline can
  // bridge them is left to the fit.
  const double nearest = 4 * std::max(_Tolerance, _Factory->GetResolution());
  std::vector<Joint> joints;
  for (std::size_t i = 0; i + 1 < _Curves.size(); i++) joints.push_back(MeasureJoint(i));
  if (_MakesOne && std::ranges::any_of(joints, [&](const Joint& joint) { return joint.Gap > nearest; })) return 1;

  std::size_t from = 0;
  for (std::size_t i = 0; i < _Curves.size(); i++) {
    // Going on lengthens the stretch. The last curve has no joint after it and so always closes
    // one. Of four curves with a corner after the second, i = 1 closes the stretch 0 to 1 and i =
    // 3 the stretch 2 to 3.
    if (i < joints.size() && (_MakesOne || (joints[i].Gap <= nearest && joints[i].Angle <= _Factory->GetResolution(1)))) continue;
    if (!AppendStretch(joints, from, i)) return 1;
    from = i + 1;
  }
  // Joint i lies behind curve i, so the last source of each result is left out: sources 2, 3 and 4
  // were joined at joints 2 and 3.
  for (const Result& result : _Results)
    for (std::size_t i = 0; i + 1 < result.Sources.size(); i++) {
      const Joint& joint = joints[static_cast<std::size_t>(result.Sources[i])];
      _LargestGap = std::max(_LargestGap, joint.Gap);
      _LargestAngle = std::max(_LargestAngle, joint.Angle);
    }
  return 0;
}

// Where no spline can follow all of it within the tolerance, it is parted at the widest gap.
bool ZorConcatenationCurve::AppendStretch(const std::vector<Joint>& iJoints, std::size_t iFrom, std::size_t iTo) {
  Result result = Join(iFrom, iTo);
  if (result.Curve) {
    _Results.push_back(std::move(result));
    return true;
  }
  if (_MakesOne) return false;
  // The first of equally wide gaps is taken. As widest stays below iTo, both parts hold at least
  // one curve, and the parting ends at single curves, which Join hands back as they are.
  std::size_t widest = iFrom;
  for (std::size_t i = iFrom; i < iTo; i++)
    if (iJoints[i].Gap > iJoints[widest].Gap) widest = i;
  return AppendStretch(iJoints, iFrom, widest) && AppendStretch(iJoints, widest + 1, iTo);
}

ZorConcatenationCurve::Result ZorConcatenationCurve::Join(std::size_t iFrom, std::size_t iTo) const {
  Result result;
  for (std::size_t i = iFrom; i <= iTo; i++) result.Sources.push_back(static_cast<int>(i));
  if (iFrom == iTo) {
    // Only the part that describes the curve is assigned, which leaves the sources filled in
    // above.
    static_cast<ZorLimitedCurve&>(result) = _Curves[iFrom];
    return result;
  }

  std::vector<Piece> pieces;
  std::vector<double> knots;
  for (std::size_t i = iFrom; i <= iTo; i++) {
    const auto& [curve, limits, orientation] = _Curves[i];
    Piece piece{curve, _Surface != nullptr, limits.GetLow().GetValue(), limits.GetHigh().GetValue(), orientation};
    if (!pieces.empty()) {
      // The order matters here: Eval(0) finds the start of the new piece only while Begin is 0 and
      // Pace is 1. If the chain arrives with speed 2 and the curve starts with speed 1, Pace
      // becomes 2 and the speeds agree. Where either speed is zero, Pace stays 1.
      const double before = pieces.back().Eval(pieces.back().GetEnd()).First.Norm(), after = piece.Eval(0).First.Norm();
      if (before > 0 && after > 0) piece.Pace = before / after;
      piece.Begin = pieces.back().GetEnd();
      // The end before already has its own shift in it, so turns add up along the chain.
      if (_Surface) piece.Shift = FindTurns(pieces.back().Eval(piece.Begin).Point - piece.Eval(piece.Begin).Point);
    }
    knots.push_back(piece.Begin);
    pieces.push_back(piece);
  }
  knots.push_back(pieces.back().GetEnd());
  const auto formula = [&](double time) {
    // The piece before the first that begins later holds the time. At a joint this is the later of
    // the two.
    const auto after = std::ranges::upper_bound(pieces, time, {}, &Piece::Begin);
    return (after == pieces.begin() ? after : after - 1)->Eval(time);
  };
  ZorFormulaFit fit;
  fit.Tolerance = MarginOfJoin * _Tolerance;
  // The fit runs in the parameters of the surface, but the tolerance is a length, so both places
  // are compared in space.
  if (_Surface)
    fit.Distance = [surface = EngineSurfaceOf(_Surface)](const ZorMathPoint& exact, const ZorMathPoint& fitted) {
      return surface->Value(exact.X, exact.Y).Distance(surface->Value(fitted.X, fitted.Y));
    };
  const std::optional<ZorFormulaSpline> spline = ZorFitFormula(_Factory, formula, knots, fit);
  if (!spline) return result;
  result.Curve = _Surface ? ZorMakeSplineOnSurface(_Surface, *spline) : Create(*spline);
  // The first circle goes only once a closer fit exists; otherwise it remains the result.
  if (dynamic_cast<ZorCircle*>(result.Curve)) {
    fit.Tolerance = _Factory->GetResolution() / 1000;  // the radius is to be that of the arcs
    if (const std::optional<ZorFormulaSpline> closer = ZorFitFormula(_Factory, formula, knots, fit)) {
      _Factory->Remove(result.Curve, 1);
      result.Curve = Create(*closer);
    }
  }
  result.Limits = result.Curve->GetLimits();
  return result;
}

ZorMathVector ZorConcatenationCurve::FindTurns(const ZorMathVector& iJump) const {
  const Handle(Geom_Surface) surface = EngineSurfaceOf(_Surface);
  // With a period of 6.283, a jump of 6.2 rounds to one turn and one of 0.01 to none, so small
  // gaps stay for the fit to bridge.
  const auto round = [](double jump, double period) { return period * std::round(jump / period); };
  return {surface->IsUPeriodic() ? round(iJump.X, surface->UPeriod()) : 0,
          surface->IsVPeriodic() ? round(iJump.Y, surface->VPeriod()) : 0, 0};
}

// Lines and circles stay what they are.
ZorCurve* ZorConcatenationCurve::Create(const ZorFormulaSpline& iSpline) const {
  ZorCurve* const curve = _Factory->CreateNurbsCurve(iSpline.Knots, iSpline.Points);
  const std::unique_ptr<ZorCurveToCanonic> recognition(
      ZorCreateCurveToCanonic(_Factory, nullptr, curve, curve->GetLimits(), nullptr, 1));
  // A wide tolerance for the joining must not turn a curve into a line or circle that it merely
  // resembles, so recognition never gets more than the resolution.
  recognition->SetTolerance(std::min(_Tolerance, _Factory->GetResolution()));
  recognition->Run();
  ZorCurve* simple = nullptr;
  ZorCrvLimits limits;
  recognition->GetResult(simple, limits);
  if (!simple || simple == curve) return curve;
  // Whichever of the two curves isn't returned is removed from the factory, here and below.
  if (!RunsAlong(*curve, iSpline.Knots.GetKnots(), *simple, limits)) {
    _Factory->Remove(simple, 1);
    return curve;
  }
  simple->SetLimits(limits);
  _Factory->Remove(curve, 1);
  return simple;
}

ZorConcatenationCurve* ZorCreateConcatenationCurve(ZorGeoFactory* iFactory, std::vector<ZorLimitedCurve> iCurves) {
  // The constructor doesn't test this, and Run evaluates the curves without asking.
  if (!iFactory || iCurves.empty() || std::ranges::find(iCurves, nullptr, &ZorLimitedCurve::Curve) != iCurves.end())
    return nullptr;
  return new ZorConcatenationCurve(iFactory, std::move(iCurves));
}
