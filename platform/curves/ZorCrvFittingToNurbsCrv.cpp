/*
 * Fits a spline to part of a curve so that equal parameters give neighbouring points. Run first
 * asks whether the curve is already such a spline and then answers it unchanged. Otherwise it fits
 * in space, or in the surface's parameters for a curve on a surface. Both ways gather the places
 * where the curve isn't smooth and the passages, put them in order as knots and hand them to
 * ZorFitFormula with a formula for the point and two derivatives. Straight lines skip the fit.
 * Bounds must be set before Run succeeds, for after that it does nothing more.
 */
#include "curves/ZorCrvFittingToNurbsCrv.h"

#include <Adaptor3d_CurveOnSurface.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_BezierCurve.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BezierCurve.hxx>
#include <algorithm>
#include <cmath>

#include "curves/ZorSpaceImage.h"
#include "engine/ZorEngineAccess.h"
#include "geometry/ZorFormulaCurve.h"

namespace {

// The tolerance is tested at a few places of each arc; between them the deviation is hardly greater.
constexpr double MarginOfFit = 0.95;

// Zero or fewer arcs means that their number isn't bounded.
struct Bounds {
  int Degree, Arcs;
  bool IsRationalAllowed;
};

template <class BSpline, class Bezier, class EngineCurve>
bool IsSplineWithin(const Handle(EngineCurve) & iCurve, const Bounds& iBounds) {
  // The engine counts each distinct knot once, so five knots bound four arcs.
  if (const auto spline = Handle(BSpline)::DownCast(iCurve); !spline.IsNull())
    return spline->Degree() <= iBounds.Degree && (iBounds.Arcs <= 0 || spline->NbKnots() - 1 <= iBounds.Arcs) &&
           (iBounds.IsRationalAllowed || !spline->IsRational());
  // A Bezier curve is a single arc and so meets any bound on arcs; only degree and rational form
  // are tested.
  const auto arc = Handle(Bezier)::DownCast(iCurve);
  return !arc.IsNull() && arc->Degree() <= iBounds.Degree && (iBounds.IsRationalAllowed || !arc->IsRational());
}

// Where the curve isn't smooth, over as many turns as the part covers.
template <class Adaptor>
void AddBreaks(const Adaptor& iCurve, const ZorMathInterval& iPart, std::vector<double>& ioKnots) {
  // There is one more end than there are intervals.
  TColStd_Array1OfReal breaks(1, iCurve.NbIntervals(GeomAbs_C2) + 1);
  iCurve.Intervals(breaks, GeomAbs_C2);
  if (!iCurve.IsPeriodic()) {
    ioKnots.insert(ioKnots.end(), breaks.begin(), breaks.end());
    return;
  }
  const double period = iCurve.Period();
  // Each break is moved by whole periods to its first place in the part and then repeated. With
  // period 10, a break at 2 and a part from 15 to 37, the ceiling of 1.3 is 2, which gives 22 and
  // 32.
  for (const double place : breaks)
    for (double turned = place + period * std::ceil((iPart.Low - place) / period); turned < iPart.High; turned += period)
      ioKnots.push_back(turned);
}

// In order, from end to end of the part.
std::vector<double> Arrange(std::vector<double> iKnots, const ZorMathInterval& iPart, double iClosest) {
  // The loop compares a knot with the last one kept and no other, so they must be sorted first.
  std::ranges::sort(iKnots);
  std::vector<double> arranged{iPart.Low};
  // This drops duplicates, knots outside the part and those too close to a neighbour or an end.
  // For a part from 0 to 10 and a closest distance of 0.1, the knots 3, 3.05 and 9.95 leave 0, 3
  // and 10.
  for (const double knot : iKnots)
    if (knot > arranged.back() + iClosest && knot < iPart.High - iClosest) arranged.push_back(knot);
  arranged.push_back(iPart.High);
  return arranged;
}

}  // namespace

ZorCrvFittingToNurbsCrv::ZorCrvFittingToNurbsCrv(ZorGeoFactory* iFactory, ZorCurve* iCurve, const ZorCrvLimits& iLimits,
                                                 double iTolerance, bool iIsRationalAllowed)
    : _Factory(iFactory), _Curve(iCurve), _Tolerance(iTolerance), _IsRationalAllowed(iIsRationalAllowed) {
  while (const auto* const edgeCurve = dynamic_cast<const ZorEdgeCurve*>(_Curve)) _Curve = edgeCurve->GetReferenceCurve();
  // This has to follow the unwrapping above, because empty limits are taken from the curve that is
  // fitted.
  SetLimits(iLimits);
}

void ZorCrvFittingToNurbsCrv::SetLimits(const ZorCrvLimits& iLimits) {
  const ZorCrvLimits limits = iLimits.IsEmpty() ? _Curve->GetLimits() : iLimits;
  _Limits = {limits.GetLow().GetValue(), limits.GetHigh().GetValue()};
}

int ZorCrvFittingToNurbsCrv::Run() {
  // A fit that succeeded isn't repeated. An empty or reversed part leaves the status at 1, and so
  // does one whose limits aren't numbers, since the comparison is negated.
  if (_Status == 0 || !(_Limits.Low < _Limits.High)) return _Status;
  CallEngine("fitting of a spline", [&] {
    const auto* const pCurve = dynamic_cast<const ZorPCurve*>(_Curve);
    if (IsFitAlready())
      _Result = _Curve;
    else
      _Result = pCurve && !_Is3D ? FitOnSurface(pCurve) : FitInSpace();
  });
  return _Status = _Result ? 0 : 1;
}

bool ZorCrvFittingToNurbsCrv::IsFitAlready() const {
  const Bounds bounds{_MaxDegree, _MaxArcs, _IsRationalAllowed};
  // When a result in space is asked for, a curve on a surface never counts as fitted, however
  // simple it is.
  if (const auto* const pCurve = dynamic_cast<const ZorPCurve*>(_Curve))
    return !_Is3D && IsSplineWithin<Geom2d_BSplineCurve, Geom2d_BezierCurve>(EnginePCurveOf(pCurve), bounds);
  return IsSplineWithin<Geom_BSplineCurve, Geom_BezierCurve>(EngineCurveOf(_Curve), bounds);
}

// Without the second derivative a lower degree does.
static int ChooseDegree(int iMaxDegree, int iContinuity) {
  // Degree 5 has six coefficients, enough for point, first and second derivative at both ends;
  // degree 3 has four, enough for point and first. A largest degree of 4 thus gives 3 with
  // continuity 1, but 0 with continuity 2, and 0 means that no fit is tried.
  return iMaxDegree >= 5 ? 5 : iMaxDegree >= 3 && iContinuity < 2 ? 3 : 0;
}

ZorCurve* ZorCrvFittingToNurbsCrv::FitInSpace() const {
  std::vector<double> knots = _Passages;
  if (const auto* const pCurve = dynamic_cast<const ZorPCurve*>(_Curve)) {
    // The breaks come from the curve and the surface together, as a crease in either one shows in
    // space. The adaptor is already limited to the part, so no turns need adding.
    const Handle(Geom2dAdaptor_Curve) along = new Geom2dAdaptor_Curve(EnginePCurveOf(pCurve), _Limits.Low, _Limits.High);
    const Handle(GeomAdaptor_Surface) surface = new GeomAdaptor_Surface(EngineSurfaceOf(pCurve->GetSurface()));
    const Adaptor3d_CurveOnSurface curve(along, surface);
    TColStd_Array1OfReal breaks(1, curve.NbIntervals(GeomAbs_C2) + 1);
    curve.Intervals(breaks, GeomAbs_C2);
    knots.insert(knots.end(), breaks.begin(), breaks.end());
  } else {
    const GeomAdaptor_Curve curve(EngineCurveOf(_Curve));
    // Two points give a line exactly. This comes before the test of the degree, so it works with a
    // largest degree below 3 as well. Knots at the limits keep the parameters equal.
    if (curve.GetType() == GeomAbs_Line)
      return _Factory->CreateNurbsCurve(ZorKnotVector(1, _Limits.Low, _Limits.High),
                                        {_Curve->EvalPoint(_Limits.Low), _Curve->EvalPoint(_Limits.High)});
    AddBreaks(curve, _Limits, knots);
  }
  const ZorFormulaFit fit{_Tolerance * MarginOfFit, ChooseDegree(_MaxDegree, _Continuity), _MaxArcs, {}};
  if (fit.Degree == 0) return nullptr;
  const auto formula = [&](double param) {
    return _Curve->Eval(_Curve->CreateParam(param), ZorCrvEvalCommand::EvalUpToSecondDerivative);
  };
  const auto spline =
      ZorFitFormula(_Factory, formula, Arrange(std::move(knots), _Limits, ZorGetTolerance(_Factory).Parameter()), fit);
  return spline ? _Factory->CreateNurbsCurve(spline->Knots, spline->Points) : nullptr;
}

// In the engine's parameters of the surface; deviations are measured in space.
ZorCurve* ZorCrvFittingToNurbsCrv::FitOnSurface(const ZorPCurve* iPCurve) const {
  const Handle(Geom2d_Curve) curve = EnginePCurveOf(iPCurve);
  const Handle(Geom_Surface) surface = EngineSurfaceOf(iPCurve->GetSurface());
  const Geom2dAdaptor_Curve adaptor(curve);
  ZorFormulaSpline spline;
  // A line in the parameters stays a line there, even where the surface bends it in space, so its
  // two ends suffice.
  if (adaptor.GetType() == GeomAbs_Line) {
    const auto placeAt = [&](double param) {
      const gp_Pnt2d place = curve->Value(param);
      return ZorMathPoint{place.X(), place.Y(), 0};
    };
    spline = {ZorKnotVector(1, _Limits.Low, _Limits.High), {placeAt(_Limits.Low), placeAt(_Limits.High)}};
  } else {
    std::vector<double> knots = _Passages;
    AddBreaks(adaptor, _Limits, knots);
    // A difference in parameters isn't a length: on a cylinder of radius 100, an angle of 0.001 is
    // 0.1 mm.
    const auto toSpace = [&](const ZorMathPoint& place) { return surface->Value(place.X, place.Y); };
    const ZorFormulaFit fit{
        _Tolerance * MarginOfFit, ChooseDegree(_MaxDegree, _Continuity), _MaxArcs,
        [&](const ZorMathPoint& exact, const ZorMathPoint& fitted) { return toSpace(exact).Distance(toSpace(fitted)); }};
    if (fit.Degree == 0) return nullptr;
    // The two parameters of the surface travel as X and Y, with Z at 0, so that the fit for space
    // serves here too.
    const auto formula = [&](double param) {
      gp_Pnt2d place;
      gp_Vec2d first, second;
      curve->D2(param, place, first, second);
      return ZorCrvEvalLocal{{place.X(), place.Y(), 0}, {first.X(), first.Y(), 0}, {second.X(), second.Y(), 0}};
    };
    auto fitted =
        ZorFitFormula(_Factory, formula, Arrange(std::move(knots), _Limits, ZorGetTolerance(_Factory).Parameter()), fit);
    if (!fitted) return nullptr;
    spline = std::move(*fitted);
  }
  return ZorMakeSplineOnSurface(iPCurve->GetSurface(), spline);
}

ZorCrvFittingToNurbsCrv* ZorCreateCrvFittingToNurbsCrv(ZorGeoFactory* iFactory, ZorSoftwareConfiguration*, ZorCurve* iCurve,
                                                       const ZorCrvLimits& iLimits, double iTolerance, int iRational,
                                                       int iSkill) {
  // The negated comparison also turns away a tolerance that is not a number.
  if (!iFactory || !iCurve || !(iTolerance > 0)) return nullptr;
  auto fitting = std::make_unique<ZorCrvFittingToNurbsCrv>(iFactory, iCurve, iLimits, iTolerance, iRational != 0);
  // With any other skill the caller can still set degree, arcs or passages and must call Run
  // itself.
  if (iSkill == 0) fitting->Run();
  return fitting.release();
}
