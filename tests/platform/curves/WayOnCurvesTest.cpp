/*
 * Walks along several curves as if they were one, and samples a function with steps that follow
 * its bend. A wire is built from lines and an arc, made into a composite curve, and given a
 * mapping that turns a share of the whole length into a curve and a place on it. The tests go
 * there and back again. The sampling needs no geometry, only a function that gives its values.
 */
#include <cmath>

#include "curves/ZorFrFCompositeCurve.h"
#include "curves/ZorMathVectorialFunctionX.h"
#include "support/Operators.h"

class WayOnCurves : public Operators {
 protected:
  // The angles are turned into parameters by the circle itself, as its own parameters need not be
  // angles.
  ZorCircle* MakeArc(double iRadius, double iFrom, double iTo) const {
    ZorCircle* const circle = Factory->CreateCircle(LevelPlane({0, 0, 0}), iRadius);
    circle->SetLimits(ZorCrvLimits(circle->CreateParam(iFrom), circle->CreateParam(iTo)));
    return circle;
  }
};

// Its parameter is the part of the length, in the sense of the wire.
TEST_F(WayOnCurves, AWireIsOneCurve) {
  // The wire goes up to (50, 0), round to (0, 50) and on to (-60, 50). The last line is drawn
  // towards the arc, so its sense is -1.
  ZorCurve* const curves[] = {MakeLine({50, -40, 0}, {50, 0, 0}), MakeArc(50, 0, M_PI / 2), MakeLine({-60, 50, 0}, {0, 50, 0})};
  const ZorCrvLimits limits[] = {curves[0]->GetLimits(), curves[1]->GetLimits(), curves[2]->GetLimits()};
  const short senses[] = {1, 1, -1};
  const ZorBody* const wire = Run(ZorCreateTopWire(Factory, nullptr, 3, curves, limits, senses));
  const std::unique_ptr<ZorFrFCompositeCurve> whole(CreateCompositeCurve(wire));
  ASSERT_TRUE(whole);
  const std::unique_ptr<ZorFrFCompositeCurveMapping> mapping(CreatePreciseCompositeCurveMapping(whole.get()));
  // The lines are 40 and 60 mm long, and a quarter of a circle of radius 50 has 25 pi.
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
    // The way back from the point alone: the nearest place on the curves must give the same share
    // of the length.
    EXPECT_NEAR(mapping->GetGlobalParam(whole->FindNearest(test.Point, distance)), global, 1e-9);
    EXPECT_NEAR(distance, 0, 1e-9);
  }
  // The parameter runs from 0 to 1 over the whole length, so the speed is that length. It is
  // negative in X because the last line is followed against its own direction.
  EXPECT_NEAR(mapping->EvalFirstDeriv(1).X, -length, 1e-6);
  EXPECT_FALSE(CreateCompositeCurve(MakeVertex({0, 0, 0})));
}

// Steps stay between the bounds, both ends are there, and a bend gets more of them than a straight part.
TEST_F(WayOnCurves, SamplesByTheBend) {
  // Straight up to 10 and a parabola from there, which starts with slope 0, so there is no corner
  // between them.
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
    // The function hands its parameter through as the first value, so points and parameters must
    // match exactly.
    EXPECT_EQ(points.GetPoint(i)[0], *params.GetPoint(i));
    straight += *params.GetPoint(i) <= 8;
  }
  // With the widest step of 4 the straight part has samples at 4 and 8; the one at 0 is not
  // counted.
  EXPECT_EQ(straight, 2);
  // Widest steps throughout would give only 6 points.
  EXPECT_GT(count, 40);
  // A smallest step of 0 is refused, while no step rules at all are accepted below.
  const ZorMathAttrRepartition nonsense{0.01, 0, 4};
  EXPECT_EQ(Hook().Sample({0, 20}, &nonsense, points, params), 1);
  EXPECT_EQ(Hook().Sample({0, 20}, nullptr, points, params), 0);
}
