/*
 * Checks that curves are cut into chords that keep three limits: distance from the curve, turn of
 * the tangent and length of a chord. Curves are added first, then one run computes all the lines,
 * and only after it can the points and their parameters be read. The test evaluates the curve
 * again at those parameters and measures every chord itself, so it doesn't rely on the
 * tessellator's own figures.
 */
#include "mesh/ZorCurveTessellator.h"

#include <gtest/gtest.h>

#include "geometry/ZorGeoFactory.h"
#include "math/ZorMathPlane.h"
#include "system/ZorError.h"

namespace {

// Gives each test a factory of its own and closes it afterwards. The curves and surfaces are made
// by that factory and used only while it is open.
class CurveTessellator : public testing::Test {
 protected:
  ~CurveTessellator() override { ZorCloseQelContainer(_Factory); }
  ZorGeoFactory* _Factory = ZorCreateQelContainer(0.001);
};

TEST_F(CurveTessellator, KeepsSagAngleAndStep) {
  ZorMathSetOfPointsND points(3);
  for (const ZorMathPoint& point :
       {ZorMathPoint(0, 0, 0), ZorMathPoint(10, 5, 0), ZorMathPoint(12, 20, 5), ZorMathPoint(40, 0, 0)})
    points.AddPoint(point);
  ZorSurface* const plane = _Factory->CreatePlane(ZorMathPlane());
  const struct {
    const char* Name;
    ZorCurve* Curve;
    // An infinite limit never binds, which leaves the others to decide. The known counts follow
    // from the one that does: a full turn in steps of pi / 10 makes 20 pieces, a length of 10 in
    // steps of 0.3 needs 34, and a length of 5 in steps of 2 needs 3. A straight line without a
    // step is one piece, however small the sag and angle.
    double Sag, Angle, Step;
    int Pieces;  // 0: not known
  } cases[] = {
      // A chord over the angle a lies r (1 - cos a/2) off the circle: 0.1 on r = 20 is reached at 0.2 radians.
      {"circle by sag", _Factory->CreateCircle(ZorMathPlane(), 20), 0.1, 3, ZorMathInfinite, 0},
      {"circle by angle", _Factory->CreateCircle(ZorMathPlane(), 20), ZorMathInfinite, ZorPI / 10, ZorMathInfinite, 20},
      {"line by step", _Factory->CreateLine(_Factory->CreatePoint(ZorMathPoint()), _Factory->CreatePoint(ZorMathPoint(0, 10, 0))),
       0.1, 0.1, 0.3, 34},
      {"line", _Factory->CreateLine(_Factory->CreatePoint(ZorMathPoint()), _Factory->CreatePoint(ZorMathPoint(0, 10, 0))), 1e-9,
       1e-9, ZorMathInfinite, 1},
      {"spline", _Factory->CreateCurve(&points, nullptr), 0.01, 0.3, 3, 0},
      {"line on a surface", _Factory->CreatePLine(plane, {0, 0}, {3, 4}), 0.01, 0.3, 2, 3},
  };
  for (const auto& [name, curve, sag, angle, step, pieces] : cases) {
    SCOPED_TRACE(name);
    ZorCurveTessellator tessellator(sag, angle);
    tessellator.SetStep(step);
    tessellator.AddCurve(curve, curve->GetLimits());
    // Before the run there is no line to hand out.
    EXPECT_EQ(tessellator.GetCurve(), nullptr);
    tessellator.Run();
    const ZorMathSetOfPointsND* params = nullptr;
    // Lines are counted from 1. The second argument receives the parameters, one for each point of
    // the line.
    const ZorMathSetOfPointsND* const line = tessellator.GetCurve(1, &params);
    ASSERT_TRUE(line);
    ASSERT_EQ(params->GetNumberOfPoints(), line->GetNumberOfPoints());
    // The ends are compared exactly: they have to be the limits themselves, not values reached by
    // adding up steps.
    EXPECT_EQ(*params->GetPoint(0), curve->GetLimits().GetLow().GetValue());
    EXPECT_EQ(*params->GetPoint(params->GetNumberOfPoints() - 1), curve->GetLimits().GetHigh().GetValue());
    EXPECT_TRUE(!pieces || line->GetNumberOfPoints() == pieces + 1) << line->GetNumberOfPoints();
    double farthest = 0;
    for (int piece = 1; piece < line->GetNumberOfPoints(); piece++) {
      const double from = *params->GetPoint(piece - 1), to = *params->GetPoint(piece);
      // Parameters have to rise strictly. This stops the test before a piece of no length makes
      // the division by the chord below meaningless.
      ASSERT_LT(from, to);
      const ZorCrvEvalLocal start = curve->Eval(curve->CreateParam(from), ZorCrvEvalCommand::EvalUpToSecondDerivative),
                            end = curve->Eval(curve->CreateParam(to), ZorCrvEvalCommand::EvalUpToSecondDerivative);
      EXPECT_NEAR(start.Point.X, line->GetPoint(piece - 1)[0], 1e-12);
      EXPECT_NEAR(end.Point.Z, line->GetPoint(piece)[2], 1e-12);
      const ZorMathVector chord = end.Point - start.Point;
      EXPECT_LE(chord.Norm(), step * (1 + 1e-9));
      // The small fixed share is for the straight line, whose limit of 1e-9 is near the rounding
      // of the angle.
      EXPECT_LE(start.First.GetAngleTo(end.First), angle * (1 + 1e-6) + 1e-9);
      // Samples each piece at ten places. The cross product with the chord, divided by the chord's
      // length, is the distance from the line through its ends.
      for (double share = 0; share < 1; share += 0.1)
        farthest =
            std::max(farthest, ((curve->EvalPoint(from + share * (to - from)) - start.Point) ^ chord).Norm() / chord.Norm());
    }
    EXPECT_LE(farthest, sag * 1.02 + 1e-12);
  }
}

TEST_F(CurveTessellator, RaisesWithoutCurve) {
  ZorCurveTessellator tessellator(0.1, 0.1);
  // Adding no curve raises nothing yet; the error comes with the run.
  tessellator.AddCurve(nullptr, {});
  EXPECT_THROW(tessellator.Run(), ZorXHContext);
}

}  // namespace
