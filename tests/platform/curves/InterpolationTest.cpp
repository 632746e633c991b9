/*
 * Interpolates points by quintic curves, with or without given parameters and derivatives, and
 * compares the outcome with curves known in closed form or with the values imposed. Quintic,
 * Parabola and Circle return a position or a derivative at a parameter, and Sample turns these
 * into the point sets that the interpolation takes. Norms and periodicity are set before Run,
 * which Make calls before it creates the curve. Parameters and derivatives can then be read from
 * the interpolation as well.
 */
#include <cmath>

#include "curves/ZorQuinticInterpolation.h"
#include "support/Operators.h"

namespace {

using Kind = ZorQuinticInterpolation::Kind;

// A curve known in closed form, with its derivatives.
using Known = ZorMathVector (*)(double iParam, int iDerivative);

// Sums the derivatives of coefficient times t^power. The inner loop builds the factor that
// differentiation brings down: for power 3 and the second derivative it is 3 * 2 = 6, and t^1
// remains.
ZorMathVector Polynomial(std::initializer_list<ZorMathVector> iCoefficients, double iParam, int iDerivative) {
  ZorMathVector value;
  int power = 0;
  for (const ZorMathVector& coefficient : iCoefficients) {
    double factor = 1;
    for (int i = 0; i < iDerivative; i++) factor *= power - i;
    // Powers below the order of the derivative vanish. They have to be skipped rather than
    // multiplied by their factor of 0, because at t = 0 a negative exponent gives infinity, and 0
    // times infinity is not a number.
    if (power >= iDerivative) value += coefficient * factor * std::pow(iParam, power - iDerivative);
    power++;
  }
  return value;
}
ZorMathVector Quintic(double iParam, int iDerivative) {
  return Polynomial({{1, 2, 0}, {3, 0, 1}, {0, 1, -2}, {0.5, -0.3, 0.2}, {-0.1, 0.2, 0}, {0.02, -0.05, 0.03}}, iParam,
                    iDerivative);
}
ZorMathVector Parabola(double iParam, int iDerivative) {
  return Polynomial({{1, 2, 0}, {3, 0, 1}, {0, 1, -2}}, iParam, iDerivative);
}
ZorMathVector Circle(double iParam, int iDerivative) {  // radius 10, by length
  // A derivative by length turns the vector a quarter further and divides it by the radius: the
  // position has length 10, the tangent 1 and the second derivative 0.1.
  const double angle = iParam / 10 + iDerivative * ZorPIBY2;
  return ZorMathVector(std::cos(angle), std::sin(angle), 0) * std::pow(10, 1 - iDerivative);
}

// A set takes points, so a vector goes in as the origin moved by it. That way the same function
// serves for tangents and second derivatives.
ZorMathSetOfPointsND Sample(Known iCurve, const std::vector<double>& iParams, int iDerivative = 0) {
  ZorMathSetOfPointsND set(3);
  for (const double param : iParams) set.AddPoint(ZorMathPoint() + iCurve(param, iDerivative));
  return set;
}

// Compares at equal parameters, which makes sense only if the interpolation was given the
// parameters of iKnown.
double GetWorstGap(const ZorCurve* iCurve, Known iKnown) {
  double worst = 0;
  const ZorCrvLimits limits = iCurve->GetLimits();
  for (int i = 0; i <= 200; i++) {
    ZorCrvParam param;
    param.SetParam(i / 200.0, limits);
    worst = std::max(worst, iCurve->EvalPoint(param.GetValue()).DistanceTo(ZorMathPoint() + iKnown(param.GetValue(), 0)));
  }
  return worst;
}

class Interpolation : public Operators {
 protected:
  // For interpolations that are expected to succeed. Run keeps its outcome in ioInterpolation,
  // where the tests read parameters and derivatives later.
  ZorCurve* Make(ZorQuinticInterpolation& ioInterpolation) const {
    EXPECT_EQ(ioInterpolation.Run(), 0);
    return ioInterpolation.CreateCurve(Factory);
  }
};

}  // namespace

TEST_F(Interpolation, PolynomialsComeBack) {
  const std::vector<double> even = {-1, -0.5, 0, 0.5, 1, 1.5}, uneven = {-1, -0.4, 0.1, 1, 1.3, 2};
  // Tangent and second derivative are imposed at the first and last of the six points. What is
  // checked at the four between them has to come out of the interpolation.
  const std::vector<int> clamped = {Kind::TangentAndCurvature, 0, 0, 0, 0, Kind::TangentAndCurvature};
  const struct {
    Known Curve;
    const int* Kinds;
    const std::vector<double>& Params;
  } cases[] = {{Quintic, clamped.data(), even}, {Parabola, nullptr, uneven}};
  for (const auto& one : cases) {
    const std::vector<double>& params = one.Params;
    const auto points = Sample(one.Curve, params), tangents = Sample(one.Curve, params, 1),
               seconds = Sample(one.Curve, params, 2);
    ZorQuinticInterpolation interpolation(points, params.data(), &tangents, &seconds, one.Kinds);
    const ZorCurve* const curve = Make(interpolation);
    EXPECT_EQ(curve->GetLimits().GetLow().GetValue(), params.front());
    EXPECT_EQ(curve->GetLimits().GetHigh().GetValue(), params.back());
    EXPECT_LE(GetWorstGap(curve, one.Curve), 1e-12);
    // Given parameters are handed back unchanged, so equality is exact.
    EXPECT_EQ(interpolation.GetParameters(), params);
    for (int i = 0; i < 6; i++) {
      const auto at = static_cast<std::size_t>(i);
      const double *const first = interpolation.GetTangents().GetPoint(i), *const second =
                                                                               interpolation.GetSecondDerivatives().GetPoint(i);
      // The bounds widen by a factor of ten with each derivative, from 1e-12 for points to 1e-10
      // for second derivatives, as rounding errors grow with the order.
      EXPECT_LE((ZorMathVector(first[0], first[1], first[2]) - one.Curve(params[at], 1)).Norm(), 1e-11);
      EXPECT_LE((ZorMathVector(second[0], second[1], second[2]) - one.Curve(params[at], 2)).Norm(), 1e-10);
    }
  }
}

// Uneven chords: what is imposed is met, and first and second derivatives go on through every point.
TEST_F(Interpolation, ImposedDerivativesAreMet) {
  ZorMathSetOfPointsND points(3), tangents(3), seconds(3);
  // The chords differ widely: 0.5 from the third point to the fourth, then about 38 to the last.
  const ZorMathPoint places[] = {{0, 0, 0}, {10, 3, 0}, {12, 20, 5}, {12.5, 20, 5}, {40, 10, 30}};
  const ZorMathVector wanted(0, 2, 0), bend(0.3, 0, 0);
  for (const ZorMathPoint& place : places) {
    points.AddPoint(place);
    tangents.AddPoint(ZorMathPoint() + wanted);
    seconds.AddPoint(ZorMathPoint() + bend);
  }
  const int kinds[] = {Kind::Tangent, Kind::TangentAndCurvature, Kind::Free, Kind::TangentAndCurvature, Kind::Tangent};
  // 1 imposes the length along with the direction, 0 the direction alone. So the tangent at the
  // last point and the second derivative at the fourth may have whatever length suits the curve.
  // Where the kind does not impose a derivative, its norm is not checked.
  const int tangentNorms[] = {1, 1, 0, 1, 0}, curvatureNorms[] = {1, 1, 1, 0, 1};
  ZorQuinticInterpolation interpolation(points, nullptr, &tangents, &seconds, kinds);
  interpolation.SetTangentNorms(tangentNorms);
  interpolation.SetCurvatureNorms(curvatureNorms);
  const ZorCurve* const curve = Make(interpolation);
  for (int i = 0; i < 5; i++) {
    const double param = interpolation.GetParameters()[static_cast<std::size_t>(i)];
    const auto at = [&](double place) {
      return curve->Eval(curve->CreateParam(place), ZorCrvEvalCommand::EvalUpToSecondDerivative);
    };
    const ZorCrvEvalLocal here = at(param);
    EXPECT_LE(here.Point.DistanceTo(places[i]), 1e-12);
    if (i > 0 && i < 4) {
      // Just the inner points have curve on both sides. The derivatives are taken 2e-9 apart, so
      // even a smooth curve shows a tiny difference, for which the bounds leave room.
      constexpr double step = 1e-9;
      EXPECT_LE((at(param + step).First - at(param - step).First).Norm(), 1e-7);
      EXPECT_LE((at(param + step).Second - at(param - step).Second).Norm(), 1e-6);
    }
    // Free imposes nothing and Tangent no second derivative, so these points leave the loop before
    // the checks that do not concern them.
    if (kinds[i] == Kind::Free) continue;
    EXPECT_LE(here.First.GetAngleTo(wanted), 1e-10);
    if (tangentNorms[i]) {
      EXPECT_NEAR(here.First.Norm(), 2, 1e-12);
    }
    if (kinds[i] == Kind::Tangent) continue;
    EXPECT_LE(here.Second.GetAngleTo(bend), 1e-9);
    if (curvatureNorms[i]) {
      EXPECT_NEAR(here.Second.Norm(), 0.3, 1e-12);
    }
  }
}

// Two long straight ways with a rounded corner between them: the curve follows them however narrow the corner is.
TEST_F(Interpolation, NarrowBendsStayWhereTheyAre) {
  for (const double radius : {30., 3., 0.1}) {
    // The corner is a quarter circle about (0, radius) from (0, 0) to (radius, radius), and its
    // middle lies at 45 degrees. For radius 30 that is about (21.2, 8.8).
    const double middle = radius * std::sqrt(0.5);
    ZorMathSetOfPointsND points(3);
    for (const ZorMathPoint& point :
         {ZorMathPoint(-100, 0, 0), {0, 0, 0}, {middle, radius - middle, 0}, {radius, radius, 0}, {radius, radius + 100, 0}})
      points.AddPoint(point);
    ZorQuinticInterpolation interpolation(points, nullptr, nullptr, nullptr, nullptr);
    const ZorCurve* const curve = Make(interpolation);
    for (int i = 0; i <= 300; i++) {
      ZorCrvParam param;
      param.SetParam(i / 300.0, curve->GetLimits());
      const ZorMathPoint point = curve->Eval(param).Point;
      // Distance to the nearer of the lines Y = 0 and X = radius, along which the straight ways
      // run. At radius 30 the middle of the corner is itself 8.8 away from both, so the bound
      // cannot be much tighter than 10.
      EXPECT_LE(std::min(std::abs(point.Y), std::abs(point.X - radius)), 10);
    }
  }
}

// A sixth of a turn between the points of a circle of radius 10.
TEST_F(Interpolation, CirclesFromFewPoints) {
  std::vector<double> params;
  // Parameters are lengths: 10 PI / 3 is a sixth of the circumference of 20 PI. Seven points
  // result, and the last falls on the first.
  for (int i = 0; i <= 6; i++) params.push_back(i * 10 * ZorPI / 3);
  const auto points = Sample(Circle, params), tangents = Sample(Circle, params, 1);
  const auto getWorstRadius = [](const ZorCurve* curve) {
    double worst = 0;
    for (int i = 0; i <= 300; i++) {
      ZorCrvParam param;
      param.SetParam(i / 300.0, curve->GetLimits());
      worst = std::max(worst, std::abs(curve->Eval(param).Point.DistanceTo({}) - 10));
    }
    return worst;
  };
  // No parameters are passed, so they follow the chords, 10 for a sixth of a turn against about
  // 10.47 along the arc. The sampled tangents have the length that belongs to the arc, hence only
  // their directions are imposed.
  const std::vector<int> directions(7, Kind::Tangent), noNorms(7, 0);
  ZorQuinticInterpolation guided(points, nullptr, &tangents, nullptr, directions.data());
  guided.SetTangentNorms(noNorms.data());
  EXPECT_LE(getWorstRadius(Make(guided)), 2e-2);

  ZorQuinticInterpolation closed(points, nullptr, nullptr, nullptr, nullptr);
  // Possible because the last point meets the first up to rounding. An open row of points is
  // turned down, as BadPoints shows.
  EXPECT_TRUE(closed.SetPeriodic());
  const ZorCurve* const circle = Make(closed);
  EXPECT_LE(getWorstRadius(circle), 2e-3);
  const auto end = [&](const ZorCrvParam& param) { return circle->Eval(param, ZorCrvEvalCommand::EvalUpToSecondDerivative); };
  // At the place where a periodic curve closes, first and second derivatives must agree as they do
  // at an inner point.
  const ZorCrvEvalLocal low = end(circle->GetLimits().GetLow()), high = end(circle->GetLimits().GetHigh());
  EXPECT_LE((low.First - high.First).Norm(), 1e-12);
  EXPECT_LE((low.Second - high.Second).Norm(), 1e-12);
  // It looks the same from every point.
  const double* const second = closed.GetSecondDerivatives().GetPoint(2);
  // The points are evenly spread, so the second derivative has the same length at the third point
  // as at the start. Z can be left out because the circle lies in the XY plane.
  EXPECT_NEAR(std::hypot(second[0], second[1]), low.Second.Norm(), 1e-12);
}

TEST_F(Interpolation, OnASurface) {
  ZorSurface* const plane = Factory->CreatePlane(LevelPlane({1, 0, 0}));
  // Points of two coordinates are U and V on a surface, not places in space.
  ZorMathSetOfPointsND points(2), tangents(2);
  for (const auto& [u, v] : {std::pair(0., 0.), {3., 1.}, {5., 4.}}) {
    const double place[] = {u, v}, up[] = {0, 1};
    points.AddPoint(place);
    tangents.AddPoint(up);
  }
  // Tangents are given for all three points, but the kinds impose the first one alone.
  const int kinds[] = {Kind::Tangent, Kind::Free, Kind::Free};
  const std::unique_ptr<ZorQuinticInterpolation> interpolation(
      ZorCreateCrvQuinticInterpolation(Factory, nullptr, &points, nullptr, &tangents, nullptr, kinds, 0));
  const ZorPCurve* const curve = interpolation->CreatePCurve(plane);
  ASSERT_TRUE(curve);
  // Two coordinates do not make a curve in space, so this answers null while CreatePCurve
  // succeeds.
  EXPECT_FALSE(interpolation->CreateCurve(Factory));
  // Without given parameters the second point is reached at its chord length in U and V: from (0,
  // 0) to (3, 1) it is the root of 9 + 1.
  const ZorSurParam middle = curve->EvalSurParam(curve->CreateParam(std::sqrt(10)));
  EXPECT_NEAR(middle.U, 3, 1e-12);
  EXPECT_NEAR(middle.V, 1, 1e-12);
  // The 1 asks for the first derivative, which must be the imposed (0, 1).
  const ZorSurParam start = curve->EvalSurParam(curve->CreateParam(0), 1);
  EXPECT_NEAR(start.U, 0, 1e-12);
  EXPECT_NEAR(start.V, 1, 1e-12);
}

TEST_F(Interpolation, BadPoints) {
  // The repeated 1 is used twice: to sample two equal points in a row, and as parameters that do
  // not grow for points that are good.
  const std::vector<double> params = {0, 1, 1, 2};
  const auto repeated = Sample(Parabola, params), single = Sample(Parabola, {0}), good = Sample(Parabola, {0, 1, 2, 3});
  const std::string refused = "TopOpInInvalidOperator";
  EXPECT_EQ(ErrorOf([&] { ZorQuinticInterpolation(repeated, nullptr, nullptr, nullptr, nullptr).Run(); }), refused);
  EXPECT_EQ(ErrorOf([&] { ZorQuinticInterpolation(good, params.data(), nullptr, nullptr, nullptr).Run(); }), refused);
  // The ends of the parabola are apart, so it cannot be made periodic.
  EXPECT_FALSE(ZorQuinticInterpolation(good, nullptr, nullptr, nullptr, nullptr).SetPeriodic());
  // The creating function reports a single point, or no set at all, by returning null, where the
  // runs above raise an error.
  EXPECT_FALSE(ZorCreateCrvQuinticInterpolation(nullptr, &single, nullptr, nullptr, nullptr, nullptr, 1));
  EXPECT_FALSE(ZorCreateCrvQuinticInterpolation(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 1));
}

// Two points alone have a straight line between them.
TEST_F(Interpolation, TwoPoints) {
  const auto points = Sample(Parabola, {0, 2});
  ZorQuinticInterpolation interpolation(points, nullptr, nullptr, nullptr, nullptr);
  const ZorCurve* const line = Make(interpolation);
  const ZorMathPoint from = line->Eval(line->GetLimits().GetLow()).Point, to = line->Eval(line->GetLimits().GetHigh()).Point;
  // A straight line at even speed has its distance from the start as parameter: at a quarter of
  // the length it has gone a quarter of the way.
  EXPECT_LE(line->EvalPoint(from.DistanceTo(to) / 4).DistanceTo(from + (to - from) / 4), 1e-12);
}
