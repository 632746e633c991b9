/*
 * Compares curves of many kinds with formulas for the same geometry. MakeCurves builds the list
 * that the tests of evaluation, boxes and outlines share, first bare and then wrapped in an edge
 * curve, so that each wrapper is held to the same numbers as its curve. The other tests build
 * their own curves for limits, unbounded ends, interpolation, lengths and p-circles. Derivatives
 * are checked against differences of the formula, and boxes and outlines against dense samples of
 * it.
 */
#include <Geom2d_BezierCurve.hxx>
#include <Geom2d_Line.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Hyperbola.hxx>
#include <Geom_Line.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Precision.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array1OfPnt2d.hxx>

#include "Fixture.h"
#include "geometry/ZorMassProperties1D.h"
#include "geometry/ZorPCircle.h"
#include "math/ZorMathSetOfPointsND.h"
#include "system/ZorError.h"

namespace {

// A curve, and what it is in numbers.
struct KnownCurve {
  std::string Name;
  ZorCurve* Curve;
  int Type;
  // Takes the curve's own parameter, so both can be compared at one value without a conversion. It
  // has to hold a little beyond the limits too, since differences are taken at the ends.
  std::function<ZorMathPoint(double)> Form;
  int IsClosed = 0;
  double BoxSlack = 1e-3;  // of the diagonal
};

}  // namespace

class Curves : public GeometryTest {
 protected:
  std::vector<KnownCurve> MakeCurves() {
    const gp_Ax2 frame(gp_Pnt(1, 2, 3), gp_Dir(0, 0, 1), gp_Dir(1, 0, 0));
    const auto engineCurve = [&](Geom_Curve* curve, double low, double high) {
      return Factory->CreateEngineCurve(MakeEngineRef(curve), {low, high});
    };
    // The arrays of the engine count from the first bound given here, so from 1.
    TColgp_Array1OfPnt poles(1, 3);
    poles(1) = gp_Pnt(0, 0, 0);
    poles(2) = gp_Pnt(10, 0, 5);
    poles(3) = gp_Pnt(10, 10, 0);
    ZorSurface* const cylinder = Factory->CreateEngineSurface(MakeEngineRef(new Geom_CylindricalSurface(frame, 5)));
    ZorSurface* const sphere = Factory->CreateEngineSurface(MakeEngineRef(new Geom_SphericalSurface(frame, 10)));
    TColgp_Array1OfPnt2d flatPoles(1, 3);
    flatPoles(1) = gp_Pnt2d(0, 0);
    flatPoles(2) = gp_Pnt2d(1, 0.5);
    flatPoles(3) = gp_Pnt2d(2, 0);

    // Over 20 mm the angle grows to 3.2, which is 16 mm round the radius of 5, and the height by
    // 12. So the end {16, 12} of the p-line gives U on the cylinder as a length, not as an angle.
    const auto helix = [](double t) {  // rises 3 while it runs 4 round a radius of 5
      const double angle = 0.8 * t / 5;
      return ZorMathPoint(1 + 5 * std::cos(angle), 2 + 5 * std::sin(angle), 3 + 0.6 * t);
    };
    // A segment runs by length from its first point, hence the steps 0.6 and 0.8 of the direction
    // (3, 4) / 5. The ellipse has no type code of its own and reports the general one. The p-curve
    // on the sphere keeps the engine's parameters, so its u and v are angles: the poles give u =
    // 2t and v = t(1 - t).
    std::vector<KnownCurve> curves = {
        {"segment", Factory->CreateLine(Factory->CreatePoint(ZorMathPoint(1, 1, 1)), Factory->CreatePoint(ZorMathPoint(4, 5, 1))),
         ZorType::Line, [](double t) { return ZorMathPoint(1 + 0.6 * t, 1 + 0.8 * t, 1); }},
        {"circle", Factory->CreateCircle(ZorMathPlane(ZorMathPoint(1, 2, 3), ZorMathVector(0, 1, 0), ZorMathVector(0, 0, 1)), 7),
         ZorType::Circle, [](double t) { return ZorMathPoint(1, 2 + 7 * std::cos(t), 3 + 7 * std::sin(t)); }, 1},
        {"arc over the start of a turn", engineCurve(new Geom_Circle(frame, 4), 5, 8), ZorType::Circle,
         [](double t) { return ZorMathPoint(1 + 4 * std::cos(t), 2 + 4 * std::sin(t), 3); }},
        {"ellipse", engineCurve(new Geom_Ellipse(frame, 8, 3), 1, 4), ZorType::Curve,
         [](double t) { return ZorMathPoint(1 + 8 * std::cos(t), 2 + 3 * std::sin(t), 3); }},
        {"parabola of a spline", engineCurve(new Geom_BezierCurve(poles), 0.1, 0.9), ZorType::NurbsCurve,
         [](double t) { return ZorMathPoint(20 * t * (1 - t) + 10 * t * t, 10 * t * t, 10 * t * (1 - t)); }, 0, 0.05},
        {"helix", Factory->CreatePLine(cylinder, {0, 0}, {16, 12}), ZorType::PLine, nullptr, 0, 0.02},
        {"p-curve on a sphere", Factory->CreateEnginePCurve(MakeEngineRef(new Geom2d_BezierCurve(flatPoles)), sphere, {0, 1}),
         ZorType::PCurve,
         [](double t) {
           const double u = 2 * t, v = t * (1 - t);
           return ZorMathPoint(1 + 10 * std::cos(u) * std::cos(v), 2 + 10 * std::sin(u) * std::cos(v), 3 + 10 * std::sin(v));
         },
         0, 0.02},
    };
    // The pace of a p-line is its own affair.
    const ZorCrvLimits limits = curves[5].Curve->GetLimits();
    const double low = limits.GetLow().GetValue(), high = limits.GetHigh().GetValue();
    // Stretches the limits over the 20 mm of the helix, which takes for granted that the p-line
    // runs evenly.
    curves[5].Form = [=](double t) { return helix(20 * (t - low) / (high - low)); };

    // Fixed before the loop, which appends to the list it reads.
    const std::size_t count = curves.size();
    for (std::size_t i = 0; i < count; i++) {
      // A copy, as push_back may move the elements. The wrapped curve must keep the parameter of
      // the bare one, since the formula is copied with it.
      KnownCurve around = curves[i];
      around.Name += " in an edge curve";
      around.Curve = Factory->CreateSimCurve(around.Curve);
      around.Type = ZorType::SimCurve;
      curves.push_back(around);
    }
    return curves;
  }
};

TEST_F(Curves, EvaluateAndInvert) {
  for (const KnownCurve& known : MakeCurves()) {
    SCOPED_TRACE(known.Name);
    const ZorCurve& curve = *known.Curve;
    EXPECT_EQ(curve.GetTypeCode(), known.Type);
    EXPECT_EQ(curve.IsClosed(), known.IsClosed);
    EXPECT_FALSE(curve.IsInfinite());
    const double low = curve.GetLimits().GetLow().GetValue(), high = curve.GetLimits().GetHigh().GetValue();
    for (int i = 0; i <= 20; i++) {
      // The first two rounds take the very ends, where limits and seams matter, the others a value
      // from Between.
      const double t = i == 0 ? low : i == 1 ? high : Between(low, high);
      const ZorCrvEvalLocal local = curve.Eval(curve.CreateParam(t), ZorCrvEvalCommand::EvalUpToSecondDerivative);
      ExpectNear(local.Point, known.Form(t), 1e-9);
      // A ten-thousandth of the range: small enough for the differences to come near the
      // derivatives, large enough not to drown the second one in rounding.
      const double step = 1e-4 * (high - low);
      const ZorMathPoint before = known.Form(t - step), after = known.Form(t + step);
      ExpectNear(local.First, (after - before) / (2 * step), 1e-5 * local.First.Norm());
      ExpectNear(local.Second, ((after - local.Point) - (local.Point - before)) / (step * step),
                 1e-4 * (1 + local.Second.Norm()));

      ZorCrvParam found;
      // Stops the test on failure, since the parameter found is read next.
      ASSERT_EQ(curve.GetParam(local.Point, found), 1) << t;
      EXPECT_EQ(found.GetCurve(), &curve);
      // At the seam of a closed curve the same point has two parameters, and the search must
      // answer with the low one: 0 and not 2 * pi for the full circle.
      EXPECT_NEAR(found.GetValue(), known.IsClosed && i == 1 ? low : t, 1e-7 * (1 + std::abs(t)));
      // Square to the tangent, so that a step along it leaves the curve and does not slide on it.
      // The point still counts as on the curve at 0.0005 and no more at 0.002.
      const ZorMathVector aside = ZorMathDirection(local.First ^ ZorMathVector(0.3, 0.5, 0.7));
      EXPECT_EQ(curve.GetParam(local.Point + aside * 0.0005, found), 1);
      EXPECT_EQ(curve.GetParam(local.Point + aside * 0.002, found), 0);
    }
  }
}

TEST_F(Curves, BoxesAreTight) {
  for (const KnownCurve& known : MakeCurves()) {
    SCOPED_TRACE(known.Name);
    const double low = known.Curve->GetLimits().GetLow().GetValue(), high = known.Curve->GetLimits().GetHigh().GetValue();
    // Once the whole curve, through its own box, and once a tenth of it, through ComputeBox. For
    // the segment of length 5 that part runs from 1.5 to 2.
    for (const auto& [from, to] : {std::pair(0.0, 1.0), {0.3, 0.4}}) {
      ZorMathBox samples;
      for (int i = 0; i <= 2000; i++) samples.AddInside(known.Form(low + (high - low) * (from + (to - from) * i / 2000)));
      const ZorMathInterval part{low + (high - low) * from, low + (high - low) * to};
      // The curve's own slack is a share of the diagonal; splines and p-curves get more of it than
      // lines and circles.
      ExpectTightBox(to == 1 ? known.Curve->GetBoundingBox() : known.Curve->ComputeBox(part), samples, known.BoxSlack);
    }
  }
}

TEST_F(Curves, ReachNoFartherThanTheirOutline) {
  for (const KnownCurve& known : MakeCurves()) {
    SCOPED_TRACE(known.Name);
    const double low = known.Curve->GetLimits().GetLow().GetValue(), high = known.Curve->GetLimits().GetHigh().GetValue();
    std::vector<ZorMathPoint> samples;
    for (int i = 0; i <= 1000; i++) samples.push_back(known.Form(low + (high - low) * i / 1000));
    const ZorOutline outline = ZorFindOutline(known.Curve, {low, high});
    // The places must lie on the curve itself, with the curve parameter held in U.
    for (const ZorOutline::Place& place : outline.Places) ExpectNear(place.Point, known.Form(place.Param.U), 1e-9);
    ExpectReach(samples, outline, {samples.front(), samples.back()});
  }
}

TEST_F(Curves, UnboundedOnesEndBeyondTheModel) {
  const double size = Factory->GetModelSize();
  // A corner far from the origin, so that ends measured from the start of a curve and those
  // measured from the middle of the model differ.
  const ZorMathPoint corner(-size, -size, size);
  const gp_Ax2 frame(ToEngine(corner), gp_Dir(0, 0, 1));
  const double endless = Precision::Infinite();
  ZorPlane* const plane = Factory->CreatePlane(ZorMathPlane(corner, ZorMathVector(1, 1, 1)));
  // The casts give the list one element type, without which it could not be deduced.
  for (ZorCurve* curve : {static_cast<ZorCurve*>(Factory->CreateLine(ZorMathLine(corner, ZorMathVector(1, 1, -1)))),
                          Factory->CreateEngineCurve(MakeEngineRef(new Geom_Line(frame.Axis())), {-endless, endless}),
                          Factory->CreateEngineCurve(MakeEngineRef(new Geom_Hyperbola(frame, 3, 2)), {-endless, endless}),
                          static_cast<ZorCurve*>(Factory->CreateEnginePCurve(MakeEngineRef(new Geom2d_Line(gp::OX2d())), plane,
                                                                             {-endless, endless}))}) {
    SCOPED_TRACE(curve->IsA());
    EXPECT_TRUE(curve->IsInfinite());
    for (const ZorCrvParam& end : {curve->GetLimits().GetLow(), curve->GetLimits().GetHigh()}) {
      const ZorMathPoint point = curve->Eval(end).Point;
      // An end lies beyond the large length, yet within ten model sizes, so it stays a finite
      // point to compute with.
      EXPECT_GT(point.DistanceTo(ZorMathPoint()), ZorGetTolerance(Factory).LargeLength());
      EXPECT_LT(point.DistanceTo(ZorMathPoint()), 10 * size);
      EXPECT_TRUE(Factory->CreatePoint(curve, end)->IsInfinite());
    }
    // The limits are cut down to the neighbourhood of the model; the maximal ones reach farther on
    // both sides.
    EXPECT_LT(curve->GetMaxLimits().GetLow(), curve->GetLimits().GetLow());
    EXPECT_GT(curve->GetMaxLimits().GetHigh(), curve->GetLimits().GetHigh());
  }
  // Half way from the corner a line is still inside the model, but that far along it counts as its end.
  ZorLine* const line = Factory->CreateLine(ZorMathLine(corner, ZorMathVector(1, 1, -1)));
  // Both points lie inside the model, so the parameter along the line decides and not the place.
  EXPECT_TRUE(Factory->CreatePoint(line, line->CreateParam(size))->IsInfinite());
  EXPECT_FALSE(Factory->CreatePoint(line, line->CreateParam(size / 2))->IsInfinite());
}

TEST_F(Curves, MaximalLimits) {
  const gp_Ax2 frame(gp_Pnt(1, 2, 3), gp_Dir(0, 0, 1));
  ZorCurve* const arc = Factory->CreateEngineCurve(MakeEngineRef(new Geom_Circle(frame, 4)), {5, 8});
  EXPECT_TRUE(arc->IsPeriodic());
  // The period is laid about the arc: a turn from 0 to 6.28 would not hold its end at 8.
  EXPECT_TRUE(arc->GetMaxLimits().IsContaining(arc->GetLimits().GetHigh()));
  EXPECT_NEAR(arc->GetMaxLimits().GetHigh().GetValue() - arc->GetMaxLimits().GetLow().GetValue(), Zor2PI, 1e-12);

  TColgp_Array1OfPnt poles(1, 2);
  // The first pole stays at the origin, so X is ten times the parameter.
  poles(2) = gp_Pnt(10, 0, 0);
  const Handle(Geom_TrimmedCurve) trimmed = new Geom_TrimmedCurve(new Geom_BezierCurve(poles), 0.2, 0.6);
  ZorCurve* const part = Factory->CreateEngineCurve(MakeEngineRef(trimmed), {0.2, 0.6});
  // A trim by the engine is taken off and kept as limits only, which is why the maximal limits are
  // 0 to 1 and not 0.2 to 0.6.
  EXPECT_EQ(part->GetEngineCurve().Get(), trimmed->BasisCurve().get());
  EXPECT_FALSE(part->IsPeriodic());
  EXPECT_EQ(part->GetMaxLimits().GetLow().GetValue(), 0);
  EXPECT_EQ(part->GetMaxLimits().GetHigh().GetValue(), 1);
  // Given high end first; the limits sort them, and the box then ends at X = 10 * 0.5.
  part->SetLimits(ZorCrvLimits(part->CreateParam(0.5), part->CreateParam(0.3)));
  EXPECT_NEAR(part->GetBoundingBox().GetHigh().X, 5, 1e-6);
}

TEST_F(Curves, InterpolateWithEndTangents) {
  ZorMathSetOfPointsNDTwoTangents points(3);
  // Uneven steps, so a curve that ignored the parameters and spread the points evenly would miss
  // them.
  const double params[] = {0, 1, 3, 4};
  for (const double t : params) points.AddPoint(ZorMathPoint(std::cos(t), std::sin(t), t));
  // The derivative of (cos t, sin t, t) is (-sin t, cos t, 1), taken at 0 and at 4. Its length
  // counts as well as its direction.
  const double first[] = {0, 1, 1}, last[] = {-std::sin(4.0), std::cos(4.0), 1};
  points.SetFirstTangent(first);
  points.SetLastTangent(last);
  ZorCurve* const curve = Factory->CreateCurve(&points, params);
  for (const double t : params) ExpectNear(curve->EvalPoint(t), ZorMathPoint(std::cos(t), std::sin(t), t), 1e-9);
  ExpectNear(curve->Eval(curve->CreateParam(0), ZorCrvEvalCommand::EvalFirstDerivative).First, {0, 1, 1}, 1e-9);
  ExpectNear(curve->Eval(curve->CreateParam(4), ZorCrvEvalCommand::EvalFirstDerivative).First, {last[0], last[1], 1}, 1e-9);

  ZorMathSetOfPointsND corners(3);
  for (const ZorMathPoint& corner : {ZorMathPoint(0, 0, 0), ZorMathPoint(3, 4, 0), ZorMathPoint(3, 4, 12)})
    corners.AddPoint(corner);
  ZorCurve* const byLength = Factory->CreateCurve(&corners, nullptr);
  // Without parameters the chords set them: 5 to the second corner and 12 more to the last, 17 in
  // all.
  EXPECT_NEAR(byLength->GetLimits().GetHigh().GetValue(), 17, 1e-12);
  ExpectNear(byLength->EvalPoint(5), ZorMathPoint(3, 4, 0), 1e-9);

  const double falling[] = {0, 2, 1};
  // Parameters have to rise; 2 followed by 1 is refused, as are an empty set and a negative radius
  // below.
  EXPECT_THROW(Factory->CreateCurve(&corners, falling), ZorXHContext);
  corners.Reset();
  EXPECT_THROW(Factory->CreateCurve(&corners, nullptr), ZorXHContext);
  EXPECT_THROW(Factory->CreateCircle(ZorMathPlane(), -1), ZorXHContext);
}

TEST_F(Curves, LimitsJoinAndIntersect) {
  ZorLine* const line = Factory->CreateLine(ZorMathLine());
  const auto limits = [&](double low, double high) { return ZorCrvLimits(line->CreateParam(low), line->CreateParam(high)); };
  const auto span = [](const ZorCrvLimits& iLimits) {
    return std::pair(iLimits.GetLow().GetValue(), iLimits.GetHigh().GetValue());
  };
  EXPECT_EQ(span(limits(3, 1)), std::pair(1.0, 3.0));
  EXPECT_TRUE(limits(1, 3).IsContaining(line->CreateParam(3)));
  EXPECT_FALSE(limits(1, 3).IsContaining(line->CreateParam(3.1)));
  // Empty limits hold nothing, not even a parameter without a curve.
  EXPECT_FALSE(ZorCrvLimits().IsContaining(ZorCrvParam()));

  ZorCrvLimits joined;
  joined.SetToUnion(limits(2, 4));
  // A union with empty limits changes nothing; they must not pull the range to 0.
  joined.SetToUnion(ZorCrvLimits());
  joined.AddInside(line->CreateParam(-1));
  EXPECT_EQ(span(joined), std::pair(-1.0, 4.0));
  // Limits include their ends, so 4 alone is left. A further step to 5 leaves nothing, which gives
  // false and empty limits.
  EXPECT_TRUE(joined.SetToIntersection(limits(4, 9)));  // they touch
  EXPECT_EQ(span(joined), std::pair(4.0, 4.0));
  EXPECT_FALSE(joined.SetToIntersection(limits(5, 9)));
  EXPECT_TRUE(joined.IsEmpty());

  ZorCrvParam param;
  param.SetParam(0.25, limits(2, 4));
  EXPECT_EQ(param, line->CreateParam(2.5));
  // The second number outranks the first: 9 with 1 comes before 0 with 2.
  EXPECT_LT(ZorCrvParam(9, 1, line), ZorCrvParam(0, 2, line));
  const double wide = 0.1;
  EXPECT_FALSE(IsEqualForCrvParam(line->CreateParam(1), line->CreateParam(1.01), line));
  // A tolerance handed over replaces the default, under which a difference of 0.01 counts.
  EXPECT_TRUE(IsEqualForCrvParam(line->CreateParam(1), line->CreateParam(1.01), line, &wide));
}

// So short that a chord is as long as its arc.
TEST_F(Curves, ShortLengthsFromAPoint) {
  const gp_Ax2 frame(gp_Pnt(0, 0, 0), gp_Dir(0, 0, 1), gp_Dir(1, 0, 0));
  const ZorCurve* const ellipse = Factory->CreateEngineCurve(MakeEngineRef(new Geom_Ellipse(frame, 45, 20)), {5.5, 6.2});
  const ZorMassProperties1D lengths(nullptr, ellipse);
  const ZorCrvParam start = ellipse->GetLimits().GetLow();
  for (int i = -50; i <= 50; i++) {
    // Negative lengths lead to parameters before the start, which is the low limit of the curve,
    // so the answer may lie outside the limits.
    const double length = 0.001 * i;
    // The tightest radius is 20 * 20 / 45 = 8.9, so over 0.05 the arc is longer than its chord by
    // some 7e-8, well below the tolerance.
    EXPECT_NEAR(
        ellipse->EvalPoint(lengths.GetParamFromLength(start, length).GetValue()).DistanceTo(ellipse->EvalPoint(start.GetValue())),
        std::abs(length), 1e-6);
  }
}

// Two parabolas that touch: a little of the second one counts as well.
TEST_F(Curves, LengthsAddUpOverJoints) {
  // Seven knots for four poles of degree 2. The single knot at 1 keeps the tangent but lets the
  // second derivative jump, so the length has to be right on both sides of it.
  ZorCurve* const curve =
      Factory->CreateNurbsCurve(ZorKnotVector(2, {0, 1, 2}, {3, 1, 3}), {{0, 0, 0}, {200, 0, 0}, {300, 200, 0}, {0, 300, 0}});
  const ZorMassProperties1D lengths(nullptr, curve);
  const auto lengthOf = [&](double from, double to) {
    return lengths.GetLengthFromParams(curve->CreateParam(from), curve->CreateParam(to));
  };
  for (const double past : {0.002, 0.005, 0.01, 0.1})
    EXPECT_NEAR(lengthOf(0, 1 + past), lengthOf(0, 1) + lengthOf(1, 1 + past), 1e-9) << past;
}

TEST_F(Curves, PCirclesAreRoundInLengths) {
  const gp_Ax2 frame(gp_Pnt(0, 0, 0), gp_Dir(0, 0, 1));
  ZorSurface* const cylinder = Factory->CreateEngineSurface(MakeEngineRef(new Geom_CylindricalSurface(frame, 5)));
  ZorPCircle* const circle = ZorPCircle::Create(cylinder, {10, 20}, 2);
  // From (2, 0) through (0, -2) to (-2, 0) the turn is clockwise, which the sense of -1 tells.
  ZorPCircle* const clockwise = ZorPCircle::Create(cylinder, {2, 0}, {0, -2}, {-2, 0});
  ASSERT_TRUE(circle && clockwise);
  EXPECT_EQ(clockwise->GetSense(), -1);
  for (int i = 0; i < 10; i++) {
    const ZorSurParam at = circle->EvalSurParam(circle->CreateParam(i));
    EXPECT_NEAR(std::hypot(at.U - 10, at.V - 20), 2, 1e-12);
  }
  // The ratio runs from the first point to the last, whatever the sense.
  const auto at = [&](double ratio) {
    ZorCrvParam param;
    param.SetParam(ratio, clockwise->GetLimits());
    return clockwise->EvalSurParam(param);
  };
  EXPECT_NEAR(at(0).U, 2, 1e-12);
  EXPECT_NEAR(at(0.5).V, -2, 1e-12);
  EXPECT_NEAR(at(1).U, -2, 1e-12);
  // No circle comes back for a radius of 0 or for three points in a line: the answer is null,
  // where CreateCircle throws.
  EXPECT_EQ(ZorPCircle::Create(cylinder, {0, 0}, 0), nullptr);
  EXPECT_EQ(ZorPCircle::Create(cylinder, {0, 0}, {1, 1}, {2, 2}), nullptr);
}
