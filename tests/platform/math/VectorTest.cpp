/*
 * Checks how vectors are brought to unit length, the angles between them and the test for being
 * parallel. The inputs sit where the simple formulas fail: squares too small or too large for a
 * double, angles next to 0 and pi, and a turn that rounds up to a full one.
 */
#include <gtest/gtest.h>

#include "math/ZorMathConstants.h"
#include "math/ZorMathPoint.h"

namespace {

TEST(Vector, NormalisesEveryLengthAndKeepsUnitBits) {
  const struct {
    // A zero vector has no direction of its own and becomes the first axis. For 5e-324 even the
    // reciprocal of the length is too large for a double.
    ZorMathVector Given, Unit;
  } cases[] = {
      {{0, 0, 0}, {1, 0, 0}},
      {{0, 3, 4}, {0, 0.6, 0.8}},
      {{0, 3e-200, -4e-200}, {0, 0.6, -0.8}},  // the squared norm is no number that a double can hold
      {{0, 3e200, 4e200}, {0, 0.6, 0.8}},
      {{5e-324, 0, 0}, {1, 0, 0}},
  };
  for (const auto& [given, unit] : cases) {
    const ZorMathDirection direction = given;
    EXPECT_LT((direction - unit).Norm(), 1e-15) << given.X << ' ' << given.Y << ' ' << given.Z;
  }

  // Its true norm lies below 1, but the squared norm rounds to 1.
  const ZorMathVector nearlyUnit(1, 1e-9, 0);
  ASSERT_EQ(nearlyUnit.SquareNorm(), 1);
  // Compared without tolerance: where the squared norm is exactly 1, the components have to come
  // through unchanged.
  EXPECT_EQ(ZorMathDirection(nearlyUnit), nearlyUnit);
  EXPECT_EQ(ZorMathDirection2D(ZorMathVector2D(0, 0)), ZorMathVector2D(1, 0));
}

TEST(Vector, AnglesAreExactNearZeroAndPi) {
  const ZorMathVector x(2, 0, 0);
  // The cosine of 1e-12 rounds to 1, so an angle taken from the dot product alone would be lost
  // here.
  for (const double angle : {0.0, 1e-12, 1e-5, 1.0, ZorPIBY2, 3.0, ZorPI - 1e-5}) {
    const ZorMathVector turned(std::cos(angle), std::sin(angle), 0);
    EXPECT_NEAR(x.GetAngleTo(turned), angle, 1e-15 + 1e-15 * angle);
    EXPECT_NEAR(turned.GetAngleTo(x), angle, 1e-15 + 1e-15 * angle);
    EXPECT_NEAR(x.GetAngleTo(turned, {0, 0, 5}), angle, 1e-15 + 1e-15 * angle);
    // About an axis the angle counts in one sense only, so swapping the vectors or reversing the
    // axis gives the rest of the full turn. At zero there is no rest: both ways give 0.
    if (angle > 0) {
      EXPECT_NEAR(turned.GetAngleTo(x, {0, 0, 5}), Zor2PI - angle, 1e-14);
      EXPECT_NEAR(x.GetAngleTo(turned, {0, 0, -5}), Zor2PI - angle, 1e-14);
    }
  }
  // Seen along the axis: what the vectors have along it doesn't count.
  EXPECT_NEAR(ZorMathVector(1, 0, 7).GetAngleTo({0, 1, -3}, {0, 0, 1}), ZorPIBY2, 1e-15);
}

TEST(Vector, AngleAboutAnAxisStaysBelowAFullTurn) {
  // The true angle is a full turn less 1e-17, which a double can only hold as the full turn
  // itself. It has to come out as 0.
  const double angle = ZorMathVector(1, 0, 0).GetAngleTo({1, -1e-17, 0}, {0, 0, 1});
  EXPECT_EQ(angle, 0);
}

TEST(Vector, ParallelInBothSensesWhateverTheLength) {
  const ZorMathVector vector(1, 2, 3);
  const ZorMathDirection across = vector ^ ZorMathVector(0, 0, 1);
  for (const double length : {1e-6, 1.0, 1e6, -1e-6, -1.0, -1e6}) {
    // The sideways 1e-7 and 1e-5 against a length of 3.74 are angles of about 2.7e-8 and 2.7e-6;
    // the limit lies between them and must not shift with the length or the sign.
    EXPECT_TRUE(vector.IsParallel(vector * length)) << length;
    EXPECT_TRUE(vector.IsParallel((vector + across * 1e-7) * length)) << length;
    EXPECT_FALSE(vector.IsParallel((vector + across * 1e-5) * length)) << length;
  }
}

}  // namespace
