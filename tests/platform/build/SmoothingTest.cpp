/*
 * Smooths scattered points into a wire and measures how near it stays to them and how long it
 * gets. Smooth fills one point set, sets the tolerance and one fixed point before Run, and returns
 * the wire.
 */
#include "curves/ZorCbtMultiSmoothing.h"

#include <random>

#include "search/ZorBodySearch.h"
#include "support/Operators.h"

namespace {

class Smoothing : public Operators {
 protected:
  // iFixed counts from 1 and picks a point that the curve must meet whatever the tolerance.
  ZorBody* Smooth(const std::vector<ZorMathPoint>& iPoints, double iTolerance, int iFixed = 1) const {
    ZorMathSetOfPointsND set(3);
    for (const ZorMathPoint& point : iPoints) set.AddPoint(point);
    const ZorMathSetOfPointsND* const sets[] = {&set};
    const std::unique_ptr<ZorCbtMultiSmoothing> smoothing(ZorCbtCreateMultiSmoothing(Factory, nullptr, 1, sets, 0));
    smoothing->SetTolerance(iTolerance);
    smoothing->SetFixedPoint(1, iFixed);
    EXPECT_EQ(smoothing->Run(), 0);
    return smoothing->GetResult();
  }
};

// Points scattered by 0.2 mm about an arc of radius 50: what comes out is nearer to the arc, and hardly longer.
TEST_F(Smoothing, FindsTheArcUnderTheNoise) {
  // The fixed seed gives the same points on each run, with noise from -0.2 to 0.2.
  std::mt19937 random(7);
  const auto noise = [&random] { return 0.4 * (static_cast<double>(random()) / std::mt19937::max() - 0.5); };
  for (const int count : {8, 60, 400}) {
    std::vector<ZorMathPoint> points;
    for (int i = 0; i < count; i++) {
      const double angle = 2.0 * i / (count - 1);
      const bool isEnd = i == 0 || i == count - 1;
      const double radius = 50 + (isEnd ? 0 : noise());
      points.emplace_back(radius * std::cos(angle), radius * std::sin(angle), isEnd ? 0 : noise());
    }
    ZorBody* const wire = Smooth(points, 0.3, count / 2);
    ASSERT_EQ(wire->GetCells<ZorEdge>().Size(), 1);
    for (const ZorMathPoint& point : points) EXPECT_LT(ZorFindNearestOnBody(wire, point).Distance, 0.3 + 1e-6) << count;
    // Besides both ends the fixed point is met, here at index count / 2 - 1 because iFixed counts
    // from 1.
    for (const ZorMathPoint& point : {points.front(), points.back(), points[static_cast<std::size_t>(count / 2 - 1)]})
      EXPECT_LT(ZorFindNearestOnBody(wire, point).Distance, 1e-6) << count;
    // Radius 50 times an angle of 2 makes 100.
    EXPECT_NEAR(CellOf<ZorEdge>(wire)->GetLength(), 100, 1) << count;  // from point to point it is up to 150
  }
}

TEST_F(Smoothing, FewPoints) {
  EXPECT_NEAR(CellOf<ZorEdge>(Smooth({{0, 0, 0}, {3, 4, 0}}, 0.1))->GetLength(), 5, 1e-9);
  // The middle point is 0.09 off, within 0.1, so the curve may pass it by. Through the point it
  // would be about 10.0016 long, too much for the 1e-4.
  EXPECT_NEAR(CellOf<ZorEdge>(Smooth({{0, 0, 0}, {5, 0.09, 0}, {10, 0, 0}}, 0.1))->GetLength(), 10, 1e-4);
  const ZorMathPoint top(5, 3, 0);
  EXPECT_LT(ZorFindNearestOnBody(Smooth({{0, 0, 0}, top, {10, 0, 0}}, 0.1, 2), top).Distance, 1e-6);
  EXPECT_EQ(ErrorOf([this] { Smooth({{0, 0, 0}}, 0.1); }), "TopOpInNbPoints");
}

}  // namespace
