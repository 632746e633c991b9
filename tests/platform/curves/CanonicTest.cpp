/*
 * Looks for the lines and circles hidden in splines, and for lines in the parameters of a plane. A
 * curve goes with its limits into ZorCreateCurveToCanonic, and GetResult hands back a simple curve
 * with the limits that match the ends of the original, or null if none was recognised. MakeSpline
 * supplies the arcs and the ellipse as splines.
 */
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_TrimmedCurve.hxx>

#include "curves/ZorCurveToCanonic.h"
#include "math/ZorMathSetOfPointsND.h"
#include "support/Operators.h"

namespace {

class Canonics : public Operators {
 protected:
  // The limits are read from the spline itself, so they fit whatever range the conversion gives
  // it.
  ZorCurve* MakeSpline(const Handle(Geom_Curve) & iCurve, double iFrom, double iTo) const {
    const Handle(Geom_BSplineCurve) spline = GeomConvert::CurveToBSplineCurve(new Geom_TrimmedCurve(iCurve, iFrom, iTo));
    return Factory->CreateEngineCurve(ZorEngineRef(spline.get()), {spline->FirstParameter(), spline->LastParameter()});
  }
};

TEST_F(Canonics, RecogniseLinesAndCirclesInSplines) {
  const gp_Ax2 frame(gp_Pnt(1, 2, 3), gp_Dir(1, 1, 1));
  ZorLine* line = MakeLine({0, 0, 0}, {3, 4, 0});
  ZorCurve* lineSpline = Factory->CreateCurve(
      [] {
        // Static because its address leaves the lambda: a plain local would be gone before
        // CreateCurve reads the points.
        static ZorMathSetOfPointsND points(3);
        for (const ZorMathPoint& point : {ZorMathPoint(0, 0, 0), ZorMathPoint(3, 4, 0), ZorMathPoint(6, 8, 0)})
          points.AddPoint(point);
        return &points;
      }(),
      nullptr);
  // The ellipse is the near miss: with radii 10 and 9.9 it is at most 0.1 off a circle and must
  // still not pass for one.
  const struct {
    const char* Name;
    ZorCurve* Curve;
    int Type;  // 0 none
    // Set where the input is already canonic and comes back as the same object.
    bool IsItself;
  } cases[] = {{"line", line, ZorType::Line, true},
               {"straight spline", lineSpline, ZorType::Line, false},
               {"arc", MakeSpline(new Geom_Circle(frame, 10), 1, 3), ZorType::Circle, false},
               {"long arc", MakeSpline(new Geom_Circle(frame, 10), 0.5, 6), ZorType::Circle, false},
               {"circle", MakeSpline(new Geom_Circle(frame, 10), 0, Zor2PI), ZorType::Circle, false},
               {"ellipse", MakeSpline(new Geom_Ellipse(frame, 10, 9.9), 0, 3), 0, false}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Name);
    const std::unique_ptr<ZorCurveToCanonic> recognition(
        ZorCreateCurveToCanonic(Factory, nullptr, test.Curve, test.Curve->GetLimits(), nullptr, 0));
    ZorCurve* result = nullptr;
    ZorCrvLimits limits;
    recognition->GetResult(result, limits);
    EXPECT_EQ(result == test.Curve, test.IsItself);
    ASSERT_EQ(result != nullptr, test.Type != 0);
    if (!result) continue;
    EXPECT_EQ(result->GetTypeCode(), test.Type);
    // It runs the way the curve runs.
    ExpectNear(result->Eval(limits.GetLow()).Point, test.Curve->Eval(test.Curve->GetLimits().GetLow()).Point, 0.001);
    ExpectNear(result->Eval(limits.GetHigh()).Point, test.Curve->Eval(test.Curve->GetLimits().GetHigh()).Point, 0.001);
    // Ends that agree do not settle the direction on the full circle, where both ends are one
    // place. So a short chord at the start of the curve is multiplied with the first derivative of
    // the result, and a positive product means that both set out the same way.
    const double step = 1e-3;
    const double low = test.Curve->GetLimits().GetLow().GetValue();
    const ZorMathVector way = test.Curve->EvalPoint(low + step) - test.Curve->EvalPoint(low);
    EXPECT_GT(result->Eval(limits.GetLow(), ZorCrvEvalCommand::EvalFirstDerivative).First * way, 0);
  }
}

TEST_F(Canonics, RecogniseLinesOfAParameterPlane) {
  ZorPlane* plane = Factory->CreatePlane(LevelPlane({0, 0, 5}));
  ZorLine* line = MakeLine({1, 1, 5}, {4, 5, 5});
  // With a plane as support the answer is a curve in that plane's parameters instead of one in
  // space.
  const std::unique_ptr<ZorCurveToCanonic> recognition(
      ZorCreateCurveToCanonic(Factory, nullptr, line, line->GetLimits(), plane, 0));
  ZorCurve* result = nullptr;
  ZorCrvLimits limits;
  recognition->GetResult(result, limits);
  const auto* pline = dynamic_cast<const ZorPCurve*>(result);
  ASSERT_NE(pline, nullptr);
  EXPECT_TRUE(pline->IsPLine());
  // The plane's origin is (0, 0, 5), so the end (4, 5, 5) of the line has U = 4 and V = 5.
  EXPECT_NEAR(pline->EvalSurParam(limits.GetHigh()).U, 4, 1e-9);
  EXPECT_NEAR(pline->EvalSurParam(limits.GetHigh()).V, 5, 1e-9);
}

}  // namespace
