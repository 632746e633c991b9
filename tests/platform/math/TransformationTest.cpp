/*
 * Checks rotations, general affine maps and 3x3 matrices by what they do to points and vectors.
 * Inverses are proved by going there and back, and input without an inverse has to return 0 and
 * leave its target as it was.
 */
#include <gtest/gtest.h>

#include "math/ZorMath3x3Matrix.h"
#include "math/ZorMathConstants.h"
#include "math/ZorMathTransformation.h"

namespace {

TEST(Transformation, TurnsRightHandedAboutTheLine) {
  // The line's direction has length 3, which must not change the angle or the scale.
  const ZorMathTransformation quarter(ZorPIBY2, ZorMathLine(ZorMathPoint(10, 0, 0), ZorMathVector(0, 0, 3)));
  EXPECT_LT((quarter * ZorMathPoint(11, 0, 5)).DistanceTo({10, 1, 5}), 1e-14);
  // A vector only turns: unlike the point above, it takes nothing from the place of the line.
  EXPECT_LT((quarter * ZorMathVector(1, 0, 5) - ZorMathVector(0, 1, 5)).Norm(), 1e-15);
  const ZorMathPoint2D turned = ZorMathTransformation2D(ZorPIBY2) * ZorMathPoint2D(2, 1);
  EXPECT_LT(turned.DistanceTo({-1, 2}), 1e-15);
}

TEST(Transformation, IdentityButForRounding) {
  const ZorMathLine distant(ZorMathPoint(1e5, -1e5, 0), ZorMathVector(1, 2, 3));
  EXPECT_TRUE(ZorMathTransformation().IsIdentity());
  // The sine of a full turn is off by some 1e-16, which the distance of 1e5 enlarges to a shift of
  // about 1e-11. That still has to pass as identity, whereas a turn of 1e-6 or a shift of 1e-4
  // doesn't.
  EXPECT_TRUE(ZorMathTransformation(Zor2PI, distant).IsIdentity());
  EXPECT_FALSE(ZorMathTransformation(1e-6, ZorMathLine()).IsIdentity());
  EXPECT_FALSE(ZorMathTransformation({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {0, 0, 1e-4}).IsIdentity());
}

TEST(Transformation, InverseLeadsBack) {
  const ZorMathPoint point(3, -4, 5);
  // A mirror with a small scale, and a shear.
  const ZorMathTransformation maps[] = {{{{-1e-5, 0, 0}, {0, 1e-5, 0}, {0, 0, 1e-5}}, {7, 8, 9}},
                                        {{{1, 0, 0}, {1000, 1, 0}, {5, 5, 2}}, {7, 8, 9}}};
  // The mirror has a determinant of -1e-15, so neither a negative nor a tiny determinant may be
  // taken for a sign of a singular map.
  for (const ZorMathTransformation& map : maps) {
    ZorMathTransformation inverse;
    ASSERT_EQ(map.Inverse(inverse), 1);
    EXPECT_LT((inverse * (map * point)).DistanceTo(point), 1e-9);
    EXPECT_LT((map * (inverse * point)).DistanceTo(point), 1e-9);
  }
  ZorMathTransformation unchanged;
  // One part is the sum of the other two, so the map flattens space and can't be undone.
  EXPECT_EQ(ZorMathTransformation({{1, 0, 0}, {0, 1, 0}, {1, 1, 0}}, {}).Inverse(unchanged), 0);
  EXPECT_TRUE(unchanged.IsIdentity());
}

TEST(Matrix, InverseGivesTheCoordinatesAmongItsColumns) {
  const ZorMathVector first(1, 2, 0), second(0, 1, 5), normal = first ^ second;
  ZorMath3x3Matrix matrix(first, second, normal);
  ASSERT_EQ(matrix.Invert(), 1);
  // The combination 3, -2, 0.5 of the columns has to come back as just these numbers.
  EXPECT_LT((matrix * (first * 3 - second * 2 + normal * 0.5) - ZorMathVector(3, -2, 0.5)).Norm(), 1e-14);

  ZorMath3x3Matrix flat(first, second, first + second);
  EXPECT_EQ(flat.Invert(), 0);
  // A failed inversion leaves the columns in place; they are counted from 0.
  EXPECT_EQ(flat.GetColumn(1), second);
}

}  // namespace
