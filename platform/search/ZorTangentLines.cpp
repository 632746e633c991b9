/*
 * Finds the lines that touch two curves, or that pass through a point and touch one curve, as seen
 * in a plane. For two curves a grid over both parameters is scanned for cells where both tangency
 * conditions may vanish; Refine takes each such cell's middle to a solution, and repeats and
 * solutions outside the limits are dropped. For a point one condition is left, which goes to the
 * root finder. PlanarCurve supplies places and derivatives in plane coordinates to both.
 */
#include "search/ZorTangentLines.h"

#include <algorithm>
#include <cmath>

#include "math/ZorMathRoots.h"

// Steps of each curve in the search for starts. Two contacts on one curve closer together than a step may count as one start.
static constexpr int Steps = 96;
static constexpr int MaxIterations = 30;

namespace {
// Derivatives are by the curve's own parameter and are not normalised.
struct PlanarPoint {
  ZorMathPoint2D Point;
  ZorMathVector2D First, Second;
};

// A curve seen in a plane.
class PlanarCurve {
 public:
  PlanarCurve(const ZorCurve* iCurve, const ZorCrvLimits& iLimits, const ZorMathPlane& iPlane)
      : _Curve(iCurve), _Plane(iPlane), Low(iLimits.GetLow().GetValue()), High(iLimits.GetHigh().GetValue()) {}
  // Values outside the limits are evaluated as they are, because Refine may step past an end on
  // its way.
  PlanarPoint Eval(double iValue) const {
    const ZorCrvEvalLocal local = _Curve->Eval(_Curve->CreateParam(iValue), ZorCrvEvalCommand::EvalUpToSecondDerivative);
    const auto flat = [&](const ZorMathVector& vector) {
      return ZorMathVector2D(vector * _Plane.GetFirstDirection(), vector * _Plane.GetSecondDirection());
    };
    return {_Plane.Project(local.Point), flat(local.First), flat(local.Second)};
  }
  std::vector<PlanarPoint> Sample() const {
    std::vector<PlanarPoint> samples;
    for (int step = 0; step <= Steps; step++) samples.push_back(Eval(At(step)));
    return samples;
  }
  // Takes fractions of a step: with limits 0 and 9.6, step 0.5 is 0.05, the middle of the first
  // cell.
  double At(double iStep) const { return Low + (High - Low) * iStep / Steps; }
  // Clamps because a solution may overshoot an end by the slack that the search allows.
  ZorCrvParam ParamOf(double iValue) const { return _Curve->CreateParam(std::clamp(iValue, Low, High)); }

 private:
  const ZorCurve* _Curve;
  // Held by reference, so the plane must outlive this object.
  const ZorMathPlane& _Plane;

 public:
  const double Low, High;
};
}  // namespace

// Newton steps towards a line along both tangents; false when they leave the curves or don't settle.
static bool Refine(const PlanarCurve& iFirst, const PlanarCurve& iSecond, double& ioFirst, double& ioSecond) {
  const double range[] = {iFirst.High - iFirst.Low, iSecond.High - iSecond.Low};
  for (int iteration = 0; iteration < MaxIterations; iteration++) {
    const PlanarPoint first = iFirst.Eval(ioFirst), second = iSecond.Eval(ioSecond);
    const ZorMathVector2D span = second.Point - first.Point;
    // Each is zero when the span between the contacts runs along that curve's tangent; with both
    // zero, the span is the line sought.
    const double onFirst = first.First ^ span, onSecond = second.First ^ span;
    // Moving a contact along its own tangent leaves its condition as it is but for the turn of the tangent.
    const double a = first.Second ^ span, b = first.First ^ second.First, c = -(second.First ^ first.First),
                 d = second.Second ^ span;
    // The two equations are solved by Cramer's rule. Two parallel straight lines make all four
    // coefficients zero and have no single solution to step to.
    const double determinant = a * d - b * c;
    if (determinant == 0) return false;
    const double firstStep = (onFirst * d - onSecond * b) / determinant, secondStep = (onSecond * a - onFirst * c) / determinant;
    // NaN compares false in the range tests below and would keep the loop running to its end.
    if (!std::isfinite(firstStep) || !std::isfinite(secondStep)) return false;
    ioFirst -= firstStep;
    ioSecond -= secondStep;
    // A start lies within a few steps of its solution.
    if (ioFirst < iFirst.Low - range[0] / 8 || ioFirst > iFirst.High + range[0] / 8) return false;
    // An eighth of the range is 12 grid steps. Iterates may stray that far past an end and come
    // back; the caller tests the result against the real limits.
    if (ioSecond < iSecond.Low - range[1] / 8 || ioSecond > iSecond.High + range[1] / 8) return false;
    if (std::abs(firstStep) <= 1e-14 * range[0] + 1e-15 && std::abs(secondStep) <= 1e-14 * range[1] + 1e-15) return true;
    // From the tenth pass on a looser bound will do, for steps that rounding keeps from shrinking
    // further.
    if (iteration > 8 && std::abs(firstStep) <= 1e-10 * range[0] && std::abs(secondStep) <= 1e-10 * range[1]) return true;
  }
  return false;
}

// Zero counts as either sign, so a solution right on a corner is not lost; the cells that share
// the corner may then find it more than once.
static bool ChangesSign(double iA, double iB, double iC, double iD) {
  return std::min({iA, iB, iC, iD}) <= 0 && std::max({iA, iB, iC, iD}) >= 0;
}

std::vector<ZorTangentLine> ZorFindTangentLines(const ZorCurve* iFirst, const ZorCrvLimits& iFirstLimits, const ZorCurve* iSecond,
                                                const ZorCrvLimits& iSecondLimits, const ZorMathPlane& iPlane) {
  const PlanarCurve first(iFirst, iFirstLimits, iPlane), second(iSecond, iSecondLimits, iPlane);
  const std::vector<PlanarPoint> firsts = first.Sample(), seconds = second.Sample();
  // Lets a contact at the very end of a curve survive the rounding of the Newton steps.
  const double firstSlack = 1e-9 * (first.High - first.Low), secondSlack = 1e-9 * (second.High - second.Low);

  // Both conditions on the corners of each cell of the parameter square. A solution lies where both change sign.
  struct Conditions {
    double OnFirst, OnSecond;
  };
  // Row by row, the first curve's step choosing the row: with 97 corners to a row, i = 2 and j = 5
  // is entry 199. The corners are combined from the 97 samples of each curve, without further
  // evaluation.
  std::vector<Conditions> grid((Steps + 1) * (Steps + 1));
  for (std::size_t i = 0; i <= Steps; i++)
    for (std::size_t j = 0; j <= Steps; j++) {
      const ZorMathVector2D span = seconds[j].Point - firsts[i].Point;
      grid[i * (Steps + 1) + j] = {firsts[i].First ^ span, seconds[j].First ^ span};
    }
  std::vector<std::pair<double, double>> found;
  for (std::size_t i = 0; i < Steps; i++)
    for (std::size_t j = 0; j < Steps; j++) {
      const Conditions &a = grid[i * (Steps + 1) + j], &b = grid[i * (Steps + 1) + j + 1], &c = grid[(i + 1) * (Steps + 1) + j],
                       &d = grid[(i + 1) * (Steps + 1) + j + 1];
      // Both conditions must pass in the same cell; this spares most cells the costly Newton
      // steps.
      if (!ChangesSign(a.OnFirst, b.OnFirst, c.OnFirst, d.OnFirst) ||
          !ChangesSign(a.OnSecond, b.OnSecond, c.OnSecond, d.OnSecond))
        continue;
      double u = first.At(static_cast<double>(i) + 0.5), v = second.At(static_cast<double>(j) + 0.5);
      if (!Refine(first, second, u, v)) continue;
      if (u < first.Low - firstSlack || u > first.High + firstSlack || v < second.Low - secondSlack ||
          v > second.High + secondSlack)
        continue;
      // Newton may leave its cell, so several cells can reach one solution. Both parameters must
      // agree within 1e-7 of their ranges, so two lines that share a contact on one curve stay
      // apart.
      const bool isKnown = std::ranges::any_of(found, [&](const auto& other) {
        return std::abs(other.first - u) <= 100 * firstSlack && std::abs(other.second - v) <= 100 * secondSlack;
      });
      if (!isKnown) found.emplace_back(u, v);
    }
  // Orders by the parameter on the first curve, then by that on the second.
  std::ranges::sort(found);
  std::vector<ZorTangentLine> lines;
  for (const auto& [u, v] : found) lines.push_back({first.ParamOf(u), second.ParamOf(v)});
  return lines;
}

std::vector<ZorCrvParam> ZorFindTangentLines(const ZorMathPoint& iPoint, const ZorCurve* iCurve, const ZorCrvLimits& iLimits,
                                             const ZorMathPlane& iPlane) {
  const PlanarCurve curve(iCurve, iLimits, iPlane);
  const ZorMathPoint2D point = iPlane.Project(iPoint);
  ZorMathRootOptions options;
  options.Steps = 2 * Steps;
  std::vector<ZorCrvParam> contacts;
  // With a unit tangent this is the signed distance of the point from the tangent line, so the
  // 1e-9 below is a length. For a unit circle about the origin and the point (2, 0), it measures 1
  // at (1, 0) and vanishes at the contacts.
  const auto condition = [&](double value) {
    const PlanarPoint at = curve.Eval(value);
    return ZorMathDirection2D(at.First) ^ (at.Point - point);
  };
  // Zero all along a straight stretch that runs through the point: its far end stands for all of it.
  if (std::abs(condition(curve.Low)) < 1e-9 && std::abs(condition(curve.At(Steps * 0.37))) < 1e-9 &&
      std::abs(condition(curve.High)) < 1e-9) {
    // For a point at 0 on the line and a stretch from 2 to 5, the end at 5 is returned. Equal
    // distances give the high end.
    const auto distance = [&](double value) { return curve.Eval(value).Point.DistanceTo(point); };
    contacts.push_back(curve.ParamOf(distance(curve.Low) > distance(curve.High) ? curve.Low : curve.High));
    return contacts;
  }
  for (const double root : ZorMathFindRoots(condition, {curve.Low, curve.High}, options)) contacts.push_back(curve.ParamOf(root));
  return contacts;
}
