#include <cmath>

#include "curves/ZorEdgeCurveComputation.h"
#include "curves/ZorFrFCompositeCurve.h"
#include "curves/ZorMathVectorialFunctionX.h"
#include "curves/ZorProjectionCrvCrv.h"
#include "support/Operators.h"

class WayOnCurves : public Operators {
 protected:
  ZorCircle* MakeArc(double iRadius, double iFrom, double iTo) const {
    ZorCircle* const circle = Factory->CreateCircle(LevelPlane({0, 0, 0}), iRadius);
    circle->SetLimits(ZorCrvLimits(circle->CreateParam(iFrom), circle->CreateParam(iTo)));
    return circle;
  }
};

// Its parameter is the part of the length, in the sense of the wire.
TEST_F(WayOnCurves, AWireIsOneCurve) {
  ZorCurve* const curves[] = {MakeLine({50, -40, 0}, {50, 0, 0}), MakeArc(50, 0, M_PI / 2), MakeLine({-60, 50, 0}, {0, 50, 0})};
  const ZorCrvLimits limits[] = {curves[0]->GetLimits(), curves[1]->GetLimits(), curves[2]->GetLimits()};
  const short senses[] = {1, 1, -1};
  const ZorBody* const wire = Run(ZorCreateTopWire(Factory, nullptr, 3, curves, limits, senses));
  const std::unique_ptr<ZorFrFCompositeCurve> whole(CreateCompositeCurve(wire));
  ASSERT_TRUE(whole);
  const std::unique_ptr<ZorFrFCompositeCurveMapping> mapping(CreatePreciseCompositeCurveMapping(whole.get()));
  const double arc = 25 * M_PI, length = 100 + arc;
  EXPECT_NEAR(mapping->GetLength(), length, 1e-9);
  const struct {
    double Length;
    int Curve;
    ZorMathPoint Point;
  } cases[] = {{0, 0, {50, -40, 0}},
               {10, 0, {50, -30, 0}},
               {40 + arc / 2, 1, {50 * std::sqrt(0.5), 50 * std::sqrt(0.5), 0}},
               {40 + arc + 20, 2, {-20, 50, 0}},
               {length, 2, {-60, 50, 0}}};
  for (const auto& test : cases) {
    const double global = test.Length / length;
    const ZorFrFCCvParam place = mapping->GetPlace(global);
    EXPECT_EQ(place.Curve, test.Curve);
    ExpectNear(mapping->EvalPoint(global), test.Point, 1e-9);
    EXPECT_NEAR(mapping->GetGlobalParam(place), global, 1e-12);
    double distance = 0;
    EXPECT_NEAR(mapping->GetGlobalParam(whole->FindNearest(test.Point, distance)), global, 1e-9);
    EXPECT_NEAR(distance, 0, 1e-9);
  }
  EXPECT_NEAR(mapping->EvalFirstDeriv(1).X, -length, 1e-6);
  EXPECT_FALSE(CreateCompositeCurve(MakeVertex({0, 0, 0})));
}

// Circles about one centre: feet have equal angles, until the second one ends.
TEST_F(WayOnCurves, ProjectsACurveOnAnother) {
  const double quarter = M_PI / 2;
  const struct {
    double From, To;  // of the second one
    bool EndsWire;
    int Low, High;
    double First, Last;
  } cases[] = {{-1, 3, false, 1, 1, 0, quarter},
               {0.3, 3, false, 2, 1, 0.3, quarter},
               {-1, 1, true, 1, 3, 0, 1},
               {0.3, 1, true, 3, 3, 0.3, 1}};
  for (const double radius : {20.0, 100.0})
    for (const auto& test : cases) {
      ZorCurve *const first = MakeArc(50, 0, quarter), *const second = MakeArc(radius, test.From, test.To);
      ZorProjectionCrvCrv projection(Factory, nullptr, first, first->GetLimits(), second, second->GetLimits());
      projection.SetInitParams(first->CreateParam(0.7), second->CreateParam(0.6));
      projection.SetAreWireLimits(test.EndsWire, test.EndsWire);
      ASSERT_GT(projection.Run(), 1);
      int low = 0, high = 0;
      projection.GetDiagnostics(low, high);
      EXPECT_EQ(low, test.Low);
      EXPECT_EQ(high, test.High);
      const ZorMathSetOfPointsND& pairs = projection.GetResult();
      EXPECT_NEAR(pairs.GetPoint(0)[0], test.First, 1e-6);
      EXPECT_NEAR(pairs.GetPoint(pairs.GetNumberOfPoints() - 1)[0], test.Last, 1e-6);
      EXPECT_NEAR(pairs.GetPoint(projection.GetInitIndex())[0], 0.7, 1e-12);
      for (int i = 0; i < pairs.GetNumberOfPoints(); i++) EXPECT_NEAR(pairs.GetPoint(i)[0], pairs.GetPoint(i)[1], 1e-5);
      ZorMathSetOfPointsND asked(1), images(1);
      const double place = 0.456;
      asked.AddPoint(&place);
      EXPECT_EQ(projection.ComputeImages(asked, images), 0);
      EXPECT_NEAR(*images.GetPoint(0), place, 1e-5);
    }
  ZorCurve *const line = MakeLine({0, 0, 0}, {10, 0, 0}), *const aside = MakeLine({20, 5, 0}, {30, 5, 0});
  ZorProjectionCrvCrv apart(Factory, nullptr, line, line->GetLimits(), aside, aside->GetLimits());
  EXPECT_LT(apart.Run(), 1);
}

TEST_F(WayOnCurves, JoinsCurvesThatRunTogether) {
  ZorCurve *const first = MakeArc(50, 0, 2), *const near = MakeArc(50.01, 0, 2);
  for (const double tolerance : {0.001, 0.02}) {
    const std::unique_ptr<ZorEdgeCurveComputation> computation(ZorCreateEdgeCurveComputation(Factory, nullptr, first, near));
    computation->SetTolerance(tolerance);
    EXPECT_EQ(computation->Run(), tolerance > 0.01 ? 0 : 1);
    EXPECT_NEAR(computation->GetMaxGap(), 0.01, 1e-6);
    const ZorEdgeCurve* const joint = computation->GetEdgeCurve();
    ASSERT_EQ(joint != nullptr, tolerance > 0.01);
    if (joint) {
      EXPECT_TRUE(joint->GetOrientation(first) == 1 && joint->GetOrientation(near) == 1);
    }
  }
  ZorCurve *const line = MakeLine({0, 0, 0}, {10, 0, 0}), *const back = MakeLine({10, 0, 0}, {0, 0, 0});
  ZorEdgeCurveComputation reversed(Factory, line, back);
  ASSERT_EQ(reversed.Run(), 0);
  EXPECT_EQ(reversed.GetEdgeCurve()->GetOrientation(back), -1);
  EXPECT_NEAR(reversed.GetEdgeCurve()->Convert(line->CreateParam(3), back).GetValue(), 7, 1e-9);
}

// Steps stay between the bounds, both ends are there, and a bend gets more of them than a straight part.
TEST_F(WayOnCurves, SamplesByTheBend) {
  struct Hook : ZorMathVectorialFunctionX {
    Hook() : ZorMathVectorialFunctionX(2) {}
    bool IsOptionAvailable(int iOption) const override { return iOption == 1; }
    void Eval(double iParam, double* oValue) const override {
      oValue[0] = iParam;
      oValue[1] = iParam < 10 ? 0 : (iParam - 10) * (iParam - 10);
    }
  };
  const ZorMathAttrRepartition steps{0.01, 0.1, 4};
  ZorMathSetOfPointsND points(2), params(1);
  ASSERT_EQ(Hook().Sample({0, 20}, &steps, points, params), 0);
  const int count = params.GetNumberOfPoints();
  EXPECT_EQ(*params.GetPoint(0), 0);
  EXPECT_EQ(*params.GetPoint(count - 1), 20);
  int straight = 0;
  for (int i = 1; i < count; i++) {
    const double step = *params.GetPoint(i) - *params.GetPoint(i - 1);
    EXPECT_GE(step, 0.1);
    EXPECT_LE(step, 4);
    EXPECT_EQ(points.GetPoint(i)[0], *params.GetPoint(i));
    straight += *params.GetPoint(i) <= 8;
  }
  EXPECT_EQ(straight, 2);
  EXPECT_GT(count, 40);
  const ZorMathAttrRepartition nonsense{0.01, 0, 4};
  EXPECT_EQ(Hook().Sample({0, 20}, &nonsense, points, params), 1);
  EXPECT_EQ(Hook().Sample({0, 20}, nullptr, points, params), 0);
}
