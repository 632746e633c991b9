/*
 * Checks the tests that tell whether two contact points make a couple, on bare coordinates without
 * any body. Each row of a table runs with its second point moved both ways along the edge, and
 * both the answer and the grade are compared. A second test repeats the plain edge with a very
 * small ball, once for each side.
 */
#include <gtest/gtest.h>

#include "AutoFillet/ZorAutoFilletPolyhedralCoupleFinder.h"
#include "geometry/ZorTolerance.h"
#include "stream/ZorSoftwareConfiguration.h"

using Tests = ZorAutoFilletCoupleTests;

// Points on both sides of straight edges along y, as a ball of radius 5 finds them, with normals into the matter. The second one
// is shifted along the edge by as much as its grade tells.
TEST(FilletCoupleTests, PointsFaceEachOtherAcrossEdgesStepsAndWalls) {
  const ZorMathVector x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
  const auto configuration = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  // In the first row both points reach one centre along their normals: (-5, 0, 0) - 5z and (0, 0,
  // -5) - 5x are both (-5, 0, -5). With the normals turned, as in the second row, the centres lie
  // apart. The walls of 9.9 and 10.1 lie on either side of the ball's diameter of 10.
  const struct {
    const char* Name;
    Tests::Test Test;
    ZorMathPoint First, Second;
    ZorMathVector FirstNormal, SecondNormal;
    ZorMathVector FirstDirection, SecondDirection;
    int FirstSide, SecondSide;
    bool IsCouple;
    double GradeOfShift;
  } cases[] = {
      {"edge", Tests::BitangentTest, {-5, 0, 0}, {0, 0, -5}, -z, -x, -y, y, 1, 1, true, -1},
      {"edge, ball outside", Tests::BitangentTest, {-5, 0, 0}, {0, 0, -5}, z, x, -y, y, 1, 1, false, 0},
      {"low step", Tests::StepTest, {-5, 0, 10.4}, {5, 0, 0}, -z, -z, -y, y, 1, -1, true, 2},
      {"high step", Tests::StepTest, {-5, 0, 10.6}, {5, 0, 0}, -z, -z, -y, y, 1, -1, false, 0},
      {"step with balls on one side", Tests::StepTest, {-5, 0, 8}, {5, 0, 0}, -z, -z, -y, y, 1, 1, false, 0},
      {"wall", Tests::WallTest, {0, 0, -5}, {9.9, 0, -5}, x, -x, -y, y, 1, 1, true, 2},
      {"thick wall", Tests::WallTest, {0, 0, -5}, {10.1, 0, -5}, x, -x, -y, y, 1, 1, false, 0},
      {"slot", Tests::WallTest, {0, 0, -5}, {9.9, 0, -5}, -x, x, y, -y, -1, -1, true, -2},
      {"tight wall", Tests::TightWallTest, {0, 0, -5}, {10, 0, -5}, x, -x, -y, y, 1, 1, true, 2},
      {"tight wall, points apart", Tests::TightWallTest, {0, 0, -5}, {10, 0, -6.1}, x, -x, -y, y, 1, 1, false, 0},
  };
  for (const auto& one : cases)
    for (const double shift : {-0.5, 0.5}) {
      SCOPED_TRACE(one.Name);
      const Tests::Pair pair{{one.First, one.Second + shift * y},
                             {one.FirstNormal, one.SecondNormal},
                             {one.FirstDirection, one.SecondDirection},
                             {one.FirstSide, one.SecondSide},
                             {5, 5},
                             5,
                             &ZorGetDefaultTolerance(),
                             configuration};
      Tests::Verdict verdict;
      ASSERT_EQ(one.Test(pair, verdict), one.IsCouple);
      // The grade keeps the sign of the shift: a wall moved by -0.5 gets 2 * -0.5 = -1. A refused
      // pair must have a grade of 0.
      EXPECT_DOUBLE_EQ(verdict.Grade, one.GradeOfShift * shift);
    }
}

TEST(FilletCoupleTests, AThinBallLiesOnBothPointsToo) {
  const ZorMathVector x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
  constexpr double radius = 0.01;
  for (const int side : {1, -1}) {
    // The side turns both the normals and the signed radii, so the centre stays at (-radius, 0,
    // -radius) for either side.
    const Tests::Pair pair{{{-radius, 0, 0}, {0, 0, -radius}},
                           {-side * z, -side * x},
                           {-y, y},
                           {side, side},
                           {side * radius, side * radius},
                           radius,
                           &ZorGetDefaultTolerance(),
                           nullptr};
    Tests::Verdict verdict;
    EXPECT_TRUE(Tests::BitangentTest(pair, verdict)) << side;
  }
}
