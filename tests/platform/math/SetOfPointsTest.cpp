/*
 * Checks the sets of points of any dimension, bare or with tangents or vectors attached, and the
 * fit of a line, plane or whole space to points in 3D. The edit tests run a chain of changes on
 * one set and compare its coordinates afterwards, so each expectation depends on the edits before
 * it. The fits are judged by their properties instead: how far the points lie from the space
 * found, and whether a leaning plane does worse.
 */
#include <gtest/gtest.h>

#include <random>

#include "math/ZorMathConstants.h"
#include "math/ZorMathSetOfPoints.h"
#include "math/ZorMathSetOfPointsND.h"
#include "math/ZorMathSetOfPointsNDWithVectors.h"

namespace {

// Joins the points to one flat list, so a single exact comparison covers their count, order and
// values. Three points of dimension 2 give six numbers.
std::vector<double> Coordinates(const ZorMathSetOfPointsND& iSet) {
  std::vector<double> all;
  for (int index = 0; index < iSet.GetNumberOfPoints(); index++)
    all.insert(all.end(), iSet.GetPoint(index), iSet.GetPoint(index) + iSet.GetDimension());
  return all;
}

TEST(SetOfPointsND, KeepsOrderThroughEdits) {
  ZorMathSetOfPointsND set(2, 1);
  const double points[][2] = {{0, 0}, {3, 4}, {3, 9}};
  for (const auto& point : points) set.AddPoint(point);
  // 5 from (0, 0) to (3, 4) and 5 more to (3, 9).
  EXPECT_DOUBLE_EQ(set.Length(), 10);
  set.AddPoint(set.GetPoint(0));  // its own storage moves while it grows
  set.InsertPoint(1, points[2]);
  EXPECT_EQ(Coordinates(set), (std::vector<double>{0, 0, 3, 9, 3, 4, 3, 9, 0, 0}));
  // Drops the inserted (3, 9) again. With (3, 4) then written over the first point the order is
  // (3, 4), (3, 4), (3, 9), (0, 0), which the inversion turns round.
  set.RemovePoint(1);
  set.SetPoint(0, points[1]);
  set.AutoInvert();
  EXPECT_EQ(Coordinates(set), (std::vector<double>{0, 0, 3, 9, 3, 4, 3, 4}));

  double distance;
  const double near[] = {3, 5};
  // Points 2 and 3 both lie 1 away from (3, 5): the lower index wins.
  EXPECT_EQ(set.DistanceMin(near, distance), 2);
  EXPECT_DOUBLE_EQ(distance, 1);
  set.Reset();
  // An empty set has no nearest point: the index is -1 and the distance infinite, not the 1 left
  // from the call before.
  EXPECT_EQ(set.DistanceMin(near, distance), -1);
  EXPECT_EQ(distance, ZorMathInfinite);
}

TEST(SetOfPointsND, FirstOfAClusterStaysAndAClosedLineStaysClosed) {
  ZorMathSetOfPointsND set(1);
  for (const double value : {0.0, 0.1, 0.9, 1.2, 5.0, 5.0, 0.0}) set.AddPoint(&value);
  // Each value is measured from the last one kept, not from its neighbour: 0.1 and 0.9 lie within
  // 1 of 0 and go, 1.2 stays although 0.9 was only 0.3 away. The final 0 repeats the first value
  // but follows 5, so it stays too.
  set.RemoveMultiplePoints(1);
  EXPECT_EQ(Coordinates(set), (std::vector<double>{0, 1.2, 5, 0}));
}

TEST(SetOfPointsND, TangentsTurnWithTheLine) {
  ZorMathSetOfPointsNDTwoTangents set(3, 2);
  const double first[] = {1, 0, 0}, none[] = {0, 0, 0};
  set.AddPoint(ZorMathPoint(0, 0, 0));
  set.AddPoint(ZorMathPoint(1, 2, 3));
  set.SetFirstTangent(first);
  set.SetLastTangent(none);
  // Called through the base class, yet the tangents have to follow. The first one arrives at the
  // end with its sign changed, and the zero one, which counts as no tangent, leaves the start
  // without any.
  static_cast<ZorMathSetOfPointsND&>(set).AutoInvert();
  EXPECT_EQ(set.GetFirstTangent(), nullptr);
  ASSERT_NE(set.GetLastTangent(), nullptr);
  EXPECT_EQ(set.GetLastTangent()[0], -1);
  EXPECT_EQ(set.GetPoint(0)[2], 3);
}

TEST(SetOfPoints, AffineSpaceOfExactShapes) {
  const ZorMathPoint far(1e5, 2e5, -3e5);
  const ZorMathVector u(1, 2, 2), v(2, 1, -2);  // square to each other
  const struct {
    ZorMathSetOfPoints Points;
    // The number of directions the points span: 0 for no points or a single place, 1 for a line, 2
    // for a plane, 3 for space.
    int Kind;
  } cases[] = {
      {{}, 0},
      {{far, far, far}, 0},
      {{far, far + u * 1e4, far - u, far + u * 3}, 1},
      {{far, far + u * 1e4, far + v * 0.01}, 2},
      {{far, far + u, far + v, far + u + v}, 2},
      {{{1, 1, 1}, {1, -1, -1}, {-1, 1, -1}, {-1, -1, 1}}, 3},  // a regular tetrahedron leans towards no plane
  };
  for (const auto& [points, kind] : cases) {
    ZorMathPoint origin;
    ZorMathDirection directions[3];
    ASSERT_EQ(points.GetAffineSpace(origin, directions), kind) << points.size();
    for (const ZorMathPoint& point : points) {
      ZorMathVector beside = point - origin;
      // Takes away the share along each direction found, so what remains is the distance from the
      // space. With kind 0 nothing is taken away and the point itself must lie at the origin.
      for (int axis = 0; axis < kind; axis++) beside -= directions[axis] * ((point - origin) * directions[axis]);
      EXPECT_LT(beside.Norm(), 1e-5);  // a hundredth of the resolution, even for the sliver
    }
  }
}

// The mean plane of scattered points: no plane through their centre has smaller squared distances.
TEST(SetOfPoints, MeanPlaneIsTheBestOne) {
  std::mt19937 random(7);
  std::normal_distribution<double> normal;
  for (int round = 0; round < 200; round++) {
    // Stretches the cloud to about five times its width along a random direction.
    const ZorMathDirection along(normal(random), normal(random), normal(random));
    ZorMathSetOfPoints points;
    for (int count = 0; count < 12; count++)
      points.push_back(ZorMathPoint(normal(random), normal(random), normal(random)) + along * (5 * normal(random)));
    ZorMathPoint origin;
    ZorMathDirection directions[3];
    ASSERT_EQ(points.GetAffineSpace(origin, directions), 2);
    // The third direction is the normal, and the three are right-handed.
    EXPECT_LT(((directions[0] ^ directions[1]) - directions[2]).Norm(), 1e-14);
    const auto squares = [&](const ZorMathDirection& iNormal) {
      double sum = 0;
      for (const ZorMathPoint& point : points) sum += std::pow((point - origin) * iNormal, 2);
      return sum;
    };
    const double best = squares(directions[2]);
    // Leaning by a thousandth to both sides proves a minimum: if the plane were clearly off, one
    // of the two signs would lower the sum.
    for (const double lean : {-1e-3, 1e-3, 0.5})
      for (int axis = 0; axis < 2; axis++) EXPECT_LT(best, squares(directions[2] + directions[axis] * lean));
  }
}

}  // namespace

TEST(SetOfPointsND, VectorsMoveWithTheirPoints) {
  ZorMathSetOfPointsNDWithVectors set(2);
  const double points[][2] = {{0, 0}, {0.001, 0}, {5, 0}, {9, 1}}, vectors[][2] = {{1, 0}, {7, 7}, {0, 1}, {3, 4}};
  // Leaves out point 2, so that inserting it later has to open a gap among the points and among
  // the vectors alike.
  for (const int i : {0, 1, 3}) set.AddPoint(points[i], vectors[i]);
  set.InsertPoint(2, points[2]);
  set.SetVector(2, vectors[2]);
  set.RemoveMultiplePoints(0.01);
  EXPECT_EQ(Coordinates(set.GetPoints()), (std::vector<double>{0, 0, 5, 0, 9, 1}));
  EXPECT_EQ(Coordinates(set.GetVectors()), (std::vector<double>{1, 0, 0, 1, 3, 4}));
  set.AutoInvert();
  EXPECT_EQ(Coordinates(set.GetPoints()), (std::vector<double>{9, 1, 5, 0, 0, 0}));
  // Turning the line round reverses the order and also the sense of each vector: (3, 4) comes
  // first, as (-3, -4).
  EXPECT_EQ(Coordinates(set.GetVectors()), (std::vector<double>{-3, -4, 0, -1, -1, 0}));
}
