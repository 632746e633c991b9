/*
 * Checks lines and planes against cases worked out by hand: what parameters mean, how closest
 * points and crossings are found, and what happens when the input is parallel or has no length.
 * Calls that can fail return 0 or leave the plane invalid, and the tests look at what the results
 * hold even then. Two helpers compare points and check a plane's directions.
 */
#include <gtest/gtest.h>

#include "math/ZorMathPlane.h"

namespace {

void ExpectNear(const ZorMathPoint& iPoint, const ZorMathPoint& iExpected, double iTolerance) {
  EXPECT_LT(iPoint.DistanceTo(iExpected), iTolerance) << iPoint.X << ' ' << iPoint.Y << ' ' << iPoint.Z;
}

// The cross product also settles the order: first, second and normal are right-handed. Invalid
// planes are held to this as well.
void ExpectOrthonormal(const ZorMathPlane& iPlane) {
  const ZorMathVector first = iPlane.GetFirstDirection(), second = iPlane.GetSecondDirection(), normal = iPlane.GetNormal();
  for (const ZorMathVector& direction : {first, second, normal}) EXPECT_NEAR(direction.Norm(), 1, 1e-15);
  EXPECT_NEAR(first * second, 0, 1e-15);
  EXPECT_LT(((first ^ second) - normal).Norm(), 1e-15);
}

TEST(Line, ParametersAreLengthsOrRunFromPointToPoint) {
  const ZorMathPoint from(1, 2, 3), to(1, 2, 13);
  ZorMathPoint foot;
  // Given a direction, a line measures in lengths, whatever the vector's own length: from z = 3 to
  // 8 is 5, not 5/99.
  EXPECT_DOUBLE_EQ(ZorMathLine(from, ZorMathVector(0, 0, 99)).Project({4, 6, 8}, foot), 5);
  ExpectNear(foot, {1, 2, 8}, 1e-15);
  // Given two points, it runs from 0 at the first to 1 at the second, so 5 of 10 is 0.5.
  EXPECT_DOUBLE_EQ(ZorMathLine(from, to).Project({4, 6, 8}, foot), 0.5);
  ExpectNear(foot, {1, 2, 8}, 1e-15);
  EXPECT_DOUBLE_EQ(ZorMathLine(from, to).DistanceTo(ZorMathPoint(4, 6, 8)), 5);
  // No length to run along: it stays at its point.
  const ZorMathLine still(from, from);
  EXPECT_EQ(still.Project({4, 6, 3}, foot), 0);
  EXPECT_DOUBLE_EQ(still.DistanceTo(ZorMathPoint(4, 6, 3)), 5);
}

TEST(Line, ClosestPairOfTwoLines) {
  // Both pass over (100, 0), 2 apart in height, at any angle above that of parallel lines.
  const ZorMathLine alongX(ZorMathPoint(0, 0, 0), ZorMathVector(1, 0, 0));
  for (const double angle : {1.5, 0.1, 1e-3, 1e-5}) {
    const ZorMathVector turned(std::cos(angle), std::sin(angle), 0);
    const ZorMathPoint crossing(100, 0, 2);
    // It starts 50 before the crossing and its second point is 20 further on, so the crossing is
    // at 50 / 20 = 2.5.
    const ZorMathLine other(crossing - turned * 50, crossing - turned * 30);
    double distance, param, otherParam;
    ASSERT_EQ(alongX.DistanceTo(other, distance, param, otherParam), 1) << angle;
    EXPECT_NEAR(distance, 2, 1e-13) << angle;
    // The flatter the angle, the more rounding shifts the place along the lines: at 1e-5 an error
    // of 1e-7 is allowed. The distance stays exact all the same.
    EXPECT_NEAR(param, 100, 1e-12 / angle) << angle;
    EXPECT_NEAR(otherParam, 2.5, 1e-12 / angle) << angle;
  }
}

TEST(Line, ParallelLinesHaveADistanceButNoSinglePair) {
  const ZorMathLine line(ZorMathPoint(5, 0, 0), ZorMathVector(1, 0, 0));
  double distance, param, otherParam;
  // The result is 0, but the outputs are filled: the first line's origin, and the point of the
  // other one beside it, 2 along from x = 7 back to 5. Offsets of 3 and 4 make the distance 5.
  EXPECT_EQ(line.DistanceTo(ZorMathLine(ZorMathPoint(7, 3, 4), ZorMathVector(-1, 0, 0)), distance, param, otherParam), 0);
  EXPECT_DOUBLE_EQ(distance, 5);
  EXPECT_DOUBLE_EQ(param, 0);
  EXPECT_DOUBLE_EQ(otherParam, 2);
}

TEST(Plane, DirectionsAreOrthonormalFromSkewOnes) {
  const ZorMathPoint origin(1e6, -1e6, 0);
  for (const double lean : {0.0, 1.0, 1000.0, 1e5}) {
    // The second vector is (-1, 1, 0), square to the first, plus a multiple of the first. That
    // part has to be taken out again, even at 1e5, where the two are almost parallel.
    const ZorMathPlane plane(origin, ZorMathVector(2, 2, 1), ZorMathVector(2, 2, 1) * lean + ZorMathVector(-1, 1, 0));
    ASSERT_TRUE(plane.IsValid()) << lean;
    ExpectOrthonormal(plane);
    EXPECT_LT((plane.GetFirstDirection() - ZorMathVector(2, 2, 1) / 3).Norm(), 1e-15);
    // Being square to the first leaves two ways to point; it must keep to the side of the vector
    // given.
    EXPECT_GT(plane.GetSecondDirection() * ZorMathVector(-1, 1, 0), 0);
  }
  for (const ZorMathVector& normal : {ZorMathVector(0, 0, 2), {0, -1, 0}, {1, 1, 1}, {1e-9, 0, 1}, {-3, 2, 1e-12}}) {
    const ZorMathPlane plane(origin, normal);
    ExpectOrthonormal(plane);
    // A normal alone leaves the turn within the plane open, so nothing more is asked of the other
    // two directions.
    EXPECT_LT((plane.GetNormal() - ZorMathDirection(normal)).Norm(), 1e-15);
  }
}

TEST(Plane, ThroughThreePoints) {
  const ZorMathPoint points[] = {{1, 1, 1}, {1, 5, 1}, {4, 2, 1}};
  const ZorMathPlane plane(points[0], points[1], points[2]);
  EXPECT_EQ(plane.GetOrigin(), points[0]);
  // The first direction runs from the first point to the second. The third lies towards positive
  // x, and y ^ x points down, hence the normal.
  EXPECT_EQ(plane.GetFirstDirection(), ZorMathVector(0, 1, 0));
  EXPECT_EQ(plane.GetNormal(), ZorMathVector(0, 0, -1));
  // From the origin this is (3, 1, 8): 1 along y, 3 along x, and the height of 8 is dropped.
  const ZorMathPoint2D params = plane.Project({4, 2, 9});
  EXPECT_DOUBLE_EQ(params.X, 1);
  EXPECT_DOUBLE_EQ(params.Y, 3);
  ExpectNear(plane.EvalPoint(1, 3), points[2], 1e-15);
}

TEST(Plane, WhatLiesInLineMakesNoPlane) {
  const ZorMathVector x(1, 0, 0), zero;
  const ZorMathPoint origin(1, 1, 1), further(2, 2, 2), last(5, 5, 5);
  const ZorMathPlane invalid[] = {
      {origin, x, -x},         {origin, x, zero},         {origin, zero, x},          {origin, zero},
      {origin, further, last}, {origin, origin, further}, {origin, further, further}, {origin, origin, origin},
  };
  for (const ZorMathPlane& plane : invalid) {
    EXPECT_FALSE(plane.IsValid());
    // Even an invalid plane has usable directions, so reading them gives no zero vectors.
    ExpectOrthonormal(plane);
  }

  ZorMathPlane plane(origin, ZorMathVector(0, 1, 0), ZorMathVector(0, 0, 1));
  // The second is -2 times the first. The call is refused as a whole: the old directions stay, and
  // so does the plane's validity.
  EXPECT_EQ(plane.SetDirections({1, 2, 3}, {-2, -4, -6}), 0);
  EXPECT_EQ(plane.GetFirstDirection(), ZorMathVector(0, 1, 0));
  EXPECT_EQ(plane.GetNormal(), x);
  EXPECT_TRUE(plane.IsValid());
}

TEST(Plane, MeetsPlanesAndLines) {
  // The first plane is z = 3, the second y + z = 5, so they meet where y = 2. Which way the line
  // runs and where it starts is left open; only points on it are checked.
  const ZorMathPlane plane({10, 0, 3}, {0, 0, 1}), slope({0, 5, 0}, {0, 1, 1});
  ZorMathLine line;
  ASSERT_EQ(plane.Intersect(slope, line), 1);
  for (const double param : {-7.0, 0.0, 7.0}) {
    const ZorMathPoint point = line.EvalPoint(param);
    EXPECT_NEAR(point.Z, 3, 1e-14);
    EXPECT_NEAR(point.Y + point.Z, 5, 1e-14);
  }
  // Parallel planes don't meet, also when their normals are opposed.
  EXPECT_EQ(plane.Intersect(ZorMathPlane({0, 0, 4}, {0, 0, -1}), line), 0);

  double param;
  ZorMathPoint2D params;
  // Half of the way from z = 1 to 5 is 3. The two parameters count along the plane's own
  // directions, which the normal alone doesn't settle, so they are checked by way of the point
  // they give.
  ASSERT_EQ(plane.Intersect(ZorMathLine(ZorMathPoint(0, 0, 1), ZorMathPoint(4, 4, 5)), param, params), 1);
  EXPECT_DOUBLE_EQ(param, 0.5);
  ExpectNear(plane.EvalPoint(params.X, params.Y), {2, 2, 3}, 1e-14);
  EXPECT_EQ(plane.Intersect(ZorMathLine(ZorMathPoint(0, 0, 1), ZorMathVector(1, 1, 0)), param, params), 0);
}

}  // namespace
