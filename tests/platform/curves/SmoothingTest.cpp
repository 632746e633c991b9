/*
 * Fits one smooth curve through a list of points in space, and finds where along a path on a
 * surface the normal leans a given way. Bodies come from the factory of the shared test base,
 * whose helper runs an operator and hands back its body. The curve is then judged by its length,
 * its ends and its distance from each point.
 */
#include <random>

#include "curves/ZorCbtMultiSmoothing.h"
#include "geometry/ZorEquationNormalToSurface.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorDynMassProperties3D.h"

using Smoothing = Operators;

// Points along a quarter of a circle of radius 50, shaken by 0.1 mm: within the tolerance the curve is nearly as long as the arc,
// where the polyline and a curve through all points are longer.
TEST_F(Smoothing, TakesTheShakeOut) {
  // A fixed seed gives the same shake on each run.
  std::mt19937 random(7);
  std::uniform_real_distribution<double> shake(-0.1, 0.1);
  for (const int count : {60, 300}) {
    ZorMathSetOfPointsND points(3);
    for (int i = 0; i < count; i++) {
      const double angle = ZorPIBY2 * i / (count - 1);
      // The ends stay unshaken, so that they can be compared with (50, 0, 0) and (0, 50, 0) to
      // 1e-9 below.
      const bool isEnd = i == 0 || i == count - 1;
      const double radius = 50 + (isEnd ? 0 : shake(random));
      points.AddPoint(ZorMathPoint(radius * std::cos(angle), radius * std::sin(angle), isEnd ? 0 : shake(random)));
    }
    const ZorMathSetOfPointsND* const sets[] = {&points};
    ZorCbtMultiSmoothing* const smoothing = ZorCbtCreateMultiSmoothing(Factory, nullptr, 1, sets, 0);
    smoothing->SetTolerance(0.3);
    // Points count from 1 here: this is the one with index 19 in the loop below, which must be met
    // to 1e-6.
    smoothing->SetFixedPoint(1, 20);
    const ZorBody* const wire = Run(smoothing);
    const ZorEdge* const edge = CellOf<ZorEdge>(wire);
    EXPECT_NEAR(edge->GetLength(), 50 * ZorPIBY2, 0.1);
    EXPECT_GT(points.Length(), 50 * ZorPIBY2 + 0.2);
    ExpectNear(edge->GetStartVertex()->GetMathPoint(), {50, 0, 0}, 1e-9);
    ExpectNear(edge->GetEndVertex()->GetMathPoint(), {0, 50, 0}, 1e-9);
    for (int i = 0; i < count; i++) {
      const ZorMathPoint point(points.GetPoint(i)[0], points.GetPoint(i)[1], points.GetPoint(i)[2]);
      // The points lie at equal steps of the angle, so the same share of the parameter range is a
      // close first guess for the foot.
      const double near =
          edge->GetEdgeCurve()->FindFootNear(point, edge->GetLimits().GetHigh().GetValue() * i / (count - 1),
                                             {edge->GetLimits().GetLow().GetValue(), edge->GetLimits().GetHigh().GetValue()});
      EXPECT_LE(edge->GetEdgeCurve()->EvalPoint(near).DistanceTo(point), i == 19 ? 1e-6 : 0.301);
    }
  }
}

TEST_F(Smoothing, TwoPointsMakeALine) {
  ZorMathSetOfPointsND points(3);
  for (const ZorMathPoint& point : {ZorMathPoint(1, 2, 3), ZorMathPoint(4, 6, 3)}) points.AddPoint(point);
  const ZorMathSetOfPointsND* const sets[] = {&points};
  // The points are 3 mm apart in X and 4 mm in Y, so the line is 5 mm long.
  EXPECT_NEAR(ZorDynMassProperties3D(Run(ZorCbtCreateMultiSmoothing(Factory, nullptr, 1, sets, 0))).GetLength(), 5, 1e-9);
}

// Round a cylinder the normal leans towards x like the cosine of the angle.
TEST_F(Smoothing, FindsWhereANormalLeans) {
  const ZorBody* const cylinder = ZorCreateBodyFromShape(Factory, MakeCylinder({0, 0, 0}, 5, 4));
  int found = 0;
  for (const ZorFace* face : cylinder->GetCells<ZorFace>()) {
    if (face->GetSurface()->GetTypeCode() == ZorType::Plane) continue;
    const ZorEquationNormalToSurface equation(face->GetSurface(), {1, 0, 0});
    const ZorSurLimits limits = *face->GetLimits();
    ZorPCurve* const round = Factory->CreatePLine(face->GetSurface(), limits.GetLow(), {limits.GetHigh().U, limits.GetLow().V});
    // The normal's X is the cosine of the angle, and 0.6 of the radius 5 gives X = 3. The absolute
    // value below leaves open whether the normal points outwards or inwards.
    for (const ZorCrvParam& param : equation.Solve(round, round->GetLimits(), 0.6)) {
      EXPECT_NEAR(std::abs(round->Eval(param).Point.X), 3, 1e-9);
      found++;
    }
  }
  EXPECT_EQ(found, 2);
}
