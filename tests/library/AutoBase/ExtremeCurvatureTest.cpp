/*
 * Compares the extreme curvatures of simple solids with their known values. Each shape becomes a
 * body, the evaluation runs, and only then are the curvatures and the smallest radius read. The
 * sign tells convex from hollow, and the radius follows from the stronger of the two. A body with
 * more than one shell is refused.
 */
#include <gtest/gtest.h>

#include "AutoBase/ZorEvalBodyExtremeCurvature.h"
#include "engine/ZorEngineBridge.h"
#include "support/CapturedOutput.h"
#include "support/Solids.h"

namespace {

TEST(ExtremeCurvature, IsThatOfTheSurfaces) {
  const CapturedOutput output;
  const struct {
    TopoDS_Shape Shape;
    double Min, Max;  // positive where the skin bends towards the matter
  } cases[] = {{MakeSphere({0, 0, 0}, 5), 0.2, 0.2},
               {MakeCylinder({0, 0, 0}, 4, 10), 0, 0.25},
               {MakeDrilledPlate(40, 40, 5, 10, 1), -0.1, 0},
               {MakeBox({0, 0, 0}, {1, 2, 3}), 0, 0}};
  for (const auto& one : cases) {
    const TestFactory factory = MakeFactory();
    ZorEvalBodyExtremeCurvature evaluation(factory.get(), nullptr, ZorCreateBodyFromShape(factory.get(), one.Shape), 0.1);
    ASSERT_EQ(evaluation.Run(), 1);
    double min = 9, max = 9, radius = 0;
    EXPECT_EQ(evaluation.GetMinMaxCurvature(min, max), 1);
    EXPECT_NEAR(min, one.Min, 1e-7);
    EXPECT_NEAR(max, one.Max, 1e-7);
    // The stronger bend counts whatever its sign: the hole with -0.1 gives a radius of 10, the
    // sphere with 0.2 gives 5. A flat body has no finite radius and reports the large length of
    // the tolerance instead.
    const double curvature = std::max(-one.Min, one.Max);
    EXPECT_EQ(evaluation.GetMinCurvatureRadius(radius), 1);
    EXPECT_NEAR(radius, curvature > 0 ? 1 / curvature : ZorGetTolerance(factory.get()).LargeLength(), 1e-5);
  }
}

TEST(ExtremeCurvature, NeedsOneShell) {
  const TestFactory factory = MakeFactory();
  // A ball with a cavity has an outer and an inner shell, so Run returns 0.
  ZorBody* const hollow = ZorCreateBodyFromShape(factory.get(), Cut(MakeSphere({0, 0, 0}, 10), MakeSphere({0, 0, 0}, 5)));
  ZorEvalBodyExtremeCurvature evaluation(factory.get(), nullptr, hollow, 0.1);
  EXPECT_EQ(evaluation.Run(), 0);
  double radius = 3;
  EXPECT_EQ(evaluation.GetMinCurvatureRadius(radius), 0);
  // A failed query leaves the caller's variable as it was.
  EXPECT_EQ(radius, 3);
}

}  // namespace
