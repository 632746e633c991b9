/*
 * Intersects circles and lines with lines and planes and compares the points, curve parameters and
 * overlaps with values worked out by hand. An intersection created with a last argument of 0 is
 * read straight away, while one created with 1 is run first, and run again after its limits
 * change. Points are walked with BeginningPoint and NextPoint, and the calls that read a point
 * refer to the one just reached.
 */
#include "search/ZorCurveIntersection.h"
#include "support/Operators.h"

using CurveIntersection = Operators;

// A circle of radius 5 and lines or planes at a distance from its centre.
TEST_F(CurveIntersection, OfACircle) {
  ZorCircle* const circle = Factory->CreateCircle(ZorMathPlane(), 5);
  for (const auto& [distance, count] : {std::pair(0.0, 2), {3.0, 2}, {5.1, 0}})
    for (const int isPlane : {0, 1}) {
      SCOPED_TRACE(testing::Message() << distance << " " << isPlane);
      const std::unique_ptr<ZorCurveIntersection> intersection(
          isPlane ? ZorCreateIntersection(Factory, nullptr, circle,
                                          Factory->CreatePlane(ZorMathPlane({0, distance, 0}, {0, 1, 0})), 0)
                  : ZorCreateIntersection(Factory, nullptr, circle, MakeLine({-9, distance, 0}, {9, distance, 0}), 0));
      EXPECT_EQ(intersection->GetNumberOfPoints(), count);
      EXPECT_EQ(intersection->GetNumberOfCurves(), 0);
      intersection->BeginningPoint();
      for (int point = 1; intersection->NextPoint(); point++) {
        // At distance 3 this is sqrt(25 - 9) = 4, so the order is checked too: x = 4 first, then
        // -4.
        const double across = std::sqrt(25 - distance * distance) * (point == 1 ? 1 : -1);
        ExpectNear(intersection->CreatePoint()->GetMathPoint(), {across, distance, 0}, 1e-5);
        if (!isPlane) {
          // The line starts at x = -9, so its parameters here are 13 and 5.
          EXPECT_NEAR(intersection->GetCurveParam(-1).GetValue(), 9 + across, 1e-5);
        }
      }
    }
}

TEST_F(CurveIntersection, KeepsToLimitsAndTellsWhatRunsAlong) {
  ZorLine* const line = MakeLine({0, 0, 0}, {10, 0, 0});
  const std::unique_ptr<ZorCurveIntersection> along(
      ZorCreateIntersection(Factory, nullptr, line, MakeLine({4, 0, 0}, {20, 0, 0}), 0));
  // The lines share only x from 4 to 10, which is one curve.
  ASSERT_EQ(along->GetNumberOfCurves(), 1);
  EXPECT_NEAR(along->GetCurveLimits(1).GetLow().GetValue(), 4, 1e-5);
  EXPECT_NEAR(along->GetCurveLimits(1).GetHigh().GetValue(), 10, 1e-5);
  const std::unique_ptr<ZorCurveIntersection> limited(
      ZorCreateIntersection(Factory, nullptr, line, Factory->CreatePlane(ZorMathPlane({7, 0, 0}, {1, 0, 0})), 1));
  limited->Run();
  EXPECT_EQ(limited->GetNumberOfPoints(), 1);
  // The plane cuts at 7, so an end at 6 leaves no point.
  limited->SetLimits(ZorCrvLimits(line->CreateParam(0), line->CreateParam(6)));
  limited->Run();
  EXPECT_EQ(limited->GetNumberOfPoints(), 0);
}
