/*
 * Holds ZorMathBox to its rules for empty and flat boxes, for tolerances and for distances. The
 * first tests use numbers worked out by hand. The last draws random boxes and has no stored
 * results: it compares the queries with each other, so a change to one of them alone shows up
 * there.
 */
#include <gtest/gtest.h>

#include <random>

#include "math/ZorMathBox.h"

namespace {

// The corners may come in any order. Two equal points give a box without size, which still isn't
// empty.
ZorMathBox MakeBox(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond) {
  ZorMathBox box;
  box.AddInside(iFirst);
  box.AddInside(iSecond);
  return box;
}

TEST(Box, EmptyMeetsNothing) {
  const ZorMathBox empty, unit = MakeBox({0, 0, 0}, {1, 1, 1});
  // The sevens are a mark: a call that returns 0 must leave them as they were.
  ZorMathPoint low(7, 7, 7), high;
  double lows[3], highs[3];
  EXPECT_EQ(empty.GetExtremities(low, high), 0);
  EXPECT_EQ(low, ZorMathPoint(7, 7, 7));
  EXPECT_EQ(empty.GetLimits(lows, highs), 0);
  // Not even a huge tolerance lets an empty box meet or contain anything.
  EXPECT_FALSE(empty.IsIntersecting(unit, 1e9));
  EXPECT_FALSE(unit.IsIntersecting(empty, 1e9));
  EXPECT_FALSE(unit.IsContaining(empty, 1e9));
  EXPECT_FALSE(empty.IsContaining(ZorMathPoint(), 1e9));
  EXPECT_EQ(empty.DistanceTo(ZorMathPoint()), ZorMathInfinite);
  EXPECT_EQ(empty.SquareDistanceTo(empty), ZorMathInfinite * ZorMathInfinite);
  EXPECT_EQ(empty.Volume(), 0);

  ZorMathBox sum = unit;
  sum.AddInside(empty);
  EXPECT_EQ(sum.Volume(), 1);
}

TEST(Box, FlatIsNotEmptyUntilItIsTurnedInsideOut) {
  ZorMathBox flat = MakeBox({0, 0, 2}, {10, 10, 2});
  EXPECT_FALSE(flat.IsEmpty());
  EXPECT_TRUE(flat.IsContaining(ZorMathPoint(5, 5, 2), 0));
  EXPECT_TRUE(flat.IsIntersecting(MakeBox({10, 10, 2}, {20, 20, 20}), 0));  // a corner
  // Scales about the box's own centre (5, 5, 2): half of 10 leaves 2.5 to 7.5, and z stays at 2.
  flat.LocalScale(0.5);
  EXPECT_EQ(flat.GetLow(), ZorMathPoint(2.5, 2.5, 2));
  EXPECT_EQ(flat.GetHigh(), ZorMathPoint(7.5, 7.5, 2));
  // Each side moves in by 0.5, so z gets a low of 2.5 above a high of 1.5.
  flat.Inflate(-0.5);  // thinner than nothing in z alone
  EXPECT_TRUE(flat.IsEmpty());
  // Plain sums would give z from -97.5 to 101.5, a box again. Once empty, it must stay so.
  flat.Inflate(100);
  EXPECT_TRUE(flat.IsEmpty());
}

TEST(Box, DistanceToPoints) {
  const ZorMathBox box = MakeBox({10, 10, 10}, {0, 0, 0});
  // Outside, the gaps along the axes add up as squares: 3 and 4 give 5, and 2, 3 and 6 give 7.
  const struct {
    ZorMathPoint Point;
    double Distance;
  } cases[] = {{{5, 5, 5}, 0}, {{10, 10, 10}, 0}, {{13, 5, 5}, 3}, {{13, -4, 5}, 5}, {{-2, -3, 16}, 7}};
  for (const auto& [point, distance] : cases) EXPECT_DOUBLE_EQ(box.DistanceTo(point), distance);
}

// Distance, meeting and containment are told by different code; they must agree, and with the meaning of a tolerance.
TEST(Box, QueriesAgreeOnRandomBoxes) {
  std::mt19937 random(1);
  std::uniform_int_distribution<int> coordinate(0, 6);  // small whole numbers: many boxes touch or are flat
  const auto point = [&] { return ZorMathPoint(coordinate(random), coordinate(random), coordinate(random)); };
  int touching = 0;
  for (int round = 0; round < 20000; round++) {
    const ZorMathBox first = MakeBox(point(), point()), second = MakeBox(point(), point());
    const double squareDistance = first.SquareDistanceTo(second);
    // Whole numbers this small are reckoned without rounding, so exact comparison holds.
    ASSERT_EQ(first.IsIntersecting(second, 0), squareDistance == 0);
    ASSERT_EQ(squareDistance, second.SquareDistanceTo(first));

    // The gap along one axis can't be longer than the whole distance.
    const double low = std::max({first.GetLow().X - second.GetHigh().X, second.GetLow().X - first.GetHigh().X, 0.0});
    ASSERT_LE(low * low, squareDistance);
    ASSERT_EQ(first.IsContaining(second, 1), first.IsContaining(second.GetLow(), 1) && first.IsContaining(second.GetHigh(), 1));

    ZorMathBox larger = first;
    larger.Inflate(1);
    // A tolerance counts for each axis by itself: boxes with gaps of 1 in both x and y meet at 1,
    // though they are the root of 2 apart.
    ASSERT_EQ(first.IsIntersecting(second, 1), larger.IsIntersecting(second, 0));
    touching += first.IsIntersecting(second, 0) && !first.IsIntersecting(second, -1e-9);
  }
  EXPECT_GT(touching, 1000);
}

}  // namespace
