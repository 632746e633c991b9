#include "geometry/ZorMassProperties1D.h"

#include <BSplCLib.hxx>
#include <Geom_BSplineCurve.hxx>
#include <algorithm>
#include <array>
#include <cmath>

#include "engine/ZorEngineAccess.h"
#include "geometry/ZorEdgeCurve.h"

namespace {
struct GaussNode {
  double Place, Weight;
};
}  // namespace
// Gauss and Legendre's rule with ten points, the half with positive places.
static constexpr std::array<GaussNode, 5> Nodes = {{{0.1488743389816312, 0.2955242247147529},
                                                    {0.4333953941292472, 0.2692667193099963},
                                                    {0.6794095682990244, 0.2190863625159820},
                                                    {0.8650633666889845, 0.1494513491505806},
                                                    {0.9739065285171717, 0.0666713443086881}}};
static constexpr double RelativeError = 1e-13;
// Where a spline has no more continuous derivatives than that, both halves of an interval may agree and be wrong: a joint near
// its end lies beyond the last place.
static constexpr int MostRoughSmoothness = 2;
static constexpr int MaxDepth = 24;          // halvings around a corner of the curve
static constexpr int MostIntervals = 20000;  // where rounding keeps the halves from agreeing, small curves far out

// The curve whose parameters an edge curve has; null where they run the other way.
static const ZorCurve* FindReference(const ZorCurve* iCurve) {
  while (const auto* edgeCurve = dynamic_cast<const ZorEdgeCurve*>(iCurve)) {
    const ZorCurve* const reference = edgeCurve->GetReferenceCurve();
    if (!reference || edgeCurve->GetOrientation(reference) != 1) return nullptr;
    iCurve = reference;
  }
  return iCurve;
}

ZorMassProperties1D::ZorMassProperties1D(ZorSoftwareConfiguration*, const ZorCurve* iCurve) : _Curve(iCurve) {
  const ZorCurve* const reference = FindReference(iCurve);
  if (dynamic_cast<const ZorLine*>(reference)) _ConstantSpeed = 1;
  if (const auto* circle = dynamic_cast<const ZorCircle*>(reference)) _ConstantSpeed = circle->GetRadius();
  if (const auto* spline = dynamic_cast<const ZorNurbsCurve*>(reference)) {
    const ZorKnotVector knots = spline->GetKnots();
    for (std::size_t i = 1; i + 1 < knots.GetKnots().size(); i++)
      if (knots.GetDegree() - knots.GetMultiplicities()[i] <= MostRoughSmoothness) _Joints.push_back(knots.GetKnots()[i]);
  }
}

double ZorMassProperties1D::Speed(double iValue) const {
  return _Curve->Eval(_Curve->CreateParam(iValue), ZorCrvEvalCommand::EvalFirstDerivative).First.Norm();
}

template <class Function>
static double Integrate(const Function& iFunction, double iLow, double iHigh) {
  const double middle = (iLow + iHigh) / 2, half = (iHigh - iLow) / 2;
  double sum = 0;
  for (const GaussNode& node : Nodes)
    sum += node.Weight * (iFunction(middle - half * node.Place) + iFunction(middle + half * node.Place));
  return sum * half;
}

// Halves the interval until both halves agree with the whole.
template <class Function>
static double IntegrateAdaptively(const Function& iFunction, double iLow, double iHigh, double iWhole, double iScale, int iDepth,
                                  int& ioIntervals) {
  const double middle = (iLow + iHigh) / 2;
  const double left = Integrate(iFunction, iLow, middle), right = Integrate(iFunction, middle, iHigh);
  if (iDepth == 0 || --ioIntervals < 0 || std::abs(left + right - iWhole) <= RelativeError * iScale) return left + right;
  return IntegrateAdaptively(iFunction, iLow, middle, left, iScale, iDepth - 1, ioIntervals) +
         IntegrateAdaptively(iFunction, middle, iHigh, right, iScale, iDepth - 1, ioIntervals);
}

double ZorMassProperties1D::GetLengthFromParams(const ZorCrvParam& iFrom, const ZorCrvParam& iTo) const {
  const double from = iFrom.GetValue(), to = iTo.GetValue();
  if (_ConstantSpeed > 0) return (to - from) * _ConstantSpeed;
  if (from > to) return -GetLengthFromParams(iTo, iFrom);
  // Without the knots written out one by one, the engine counts a spline's control points up to each place.
  const ZorCurve* const reference = FindReference(_Curve);
  const auto spline = Handle(Geom_BSplineCurve)::DownCast(reference ? EngineCurveOf(reference) : nullptr);
  const bool isCounted = !spline.IsNull() && !spline->IsPeriodic();
  const auto speed = [&](double value) {
    if (!isCounted) return Speed(value);
    gp_Pnt point;
    gp_Vec first;
    BSplCLib::D1(value, 0, spline->Degree(), false, spline->Poles(), spline->Weights(), spline->KnotSequence(),
                 BSplCLib::NoMults(), point, first);
    return first.Magnitude();
  };
  int intervals = MostIntervals;
  double length = 0, last = from;
  const auto add = [&](double next) {
    const double whole = Integrate(speed, last, next);
    length += IntegrateAdaptively(speed, last, next, whole, std::abs(whole), MaxDepth, intervals);
    last = next;
  };
  for (auto joint = std::ranges::upper_bound(_Joints, from); joint != _Joints.end() && *joint < to; ++joint) add(*joint);
  add(to);
  return length;
}

ZorCrvParam ZorMassProperties1D::GetParamFromLength(const ZorCrvParam& iFrom, double iLength) const {
  if (_ConstantSpeed > 0) return _Curve->CreateParam(iFrom.GetValue() + iLength / _ConstantSpeed);
  const ZorCrvLimits limits = _Curve->GetLimits();
  const double range = limits.GetHigh().GetValue() - limits.GetLow().GetValue();
  // Newton on the length walked so far; each step measures only what it adds.
  double value = iFrom.GetValue(), left = iLength;
  double low = -ZorMathInfinite, high = ZorMathInfinite;
  for (int iteration = 0; iteration < 60 && std::abs(left) > 1e-13 * std::abs(iLength); iteration++) {
    (left > 0 ? low : high) = value;
    const double speed = Speed(value);
    double next = speed > 0 ? value + std::clamp(left / speed, -range / 2, range / 2) : value + std::copysign(range / 64, left);
    if (next == value) break;  // the rest is below rounding
    if (next <= low || next >= high) next = (low + high) / 2;
    left -= GetLengthFromParams(_Curve->CreateParam(value), _Curve->CreateParam(next));
    value = next;
  }
  return _Curve->CreateParam(value);
}
