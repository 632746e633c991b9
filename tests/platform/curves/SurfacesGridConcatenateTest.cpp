/*
 * Joins a grid of surface cells into one surface, and checks how far the cells are moved for it.
 * Cells are listed row by row, with the number of columns given first. The check of the gaps runs
 * before the joining itself, and the result is there only if the joining returns 0.
 */
#include "curves/ZorSurfacesGridConcatenate.h"

#include <gtest/gtest.h>

#include <cmath>

#include "support/Solids.h"

class SurfacesGridConcatenate : public testing::Test {
 protected:
  using Cell = ZorSurfacesGridConcatenate::Cell;
  const TestFactory Factory = MakeFactory();

  // A square of 10 mm at that height.
  Cell Square(int iColumn, int iRow, double iHeight) {
    const ZorMathPlane plane(ZorMathPoint(10 * iColumn, 10 * iRow, iHeight), ZorMathVector(1, 0, 0), ZorMathVector(0, 1, 0));
    return {Factory->CreatePlane(plane), ZorSurLimits({0, 0}, {10, 10})};
  }
  // Straight between its corners.
  Cell Ruled(const ZorMathPoint& iLowLow, const ZorMathPoint& iHighLow, const ZorMathPoint& iLowHigh,
             const ZorMathPoint& iHighHigh) {
    ZorMathGridOfPoints corners(2, 2);
    corners.SetPoint(0, 0, iLowLow);
    corners.SetPoint(1, 0, iHighLow);
    corners.SetPoint(0, 1, iLowHigh);
    corners.SetPoint(1, 1, iHighHigh);
    // Degree 1 with both knots doubled makes the surface pass through all four corners.
    return {Factory->CreateNurbsSurface({1, {0, 1}, {2, 2}}, {1, {0, 1}, {2, 2}}, corners), ZorSurLimits({0, 0}, {1, 1})};
  }
};

TEST_F(SurfacesGridConcatenate, NeighboursApartMeetHalfway) {
  const double heights[] = {0, 0.008, 0.004, -0.004};
  std::vector<Cell> cells;
  for (int i = 0; i < 4; i++) cells.push_back(Square(i % 2, i / 2, heights[i]));
  ZorSurfacesGridConcatenate grid(Factory.get(), 2, cells);
  ASSERT_EQ(grid.RunConcatenationCheck(), 0);
  // The largest step is between the second and the fourth cell: 0.008 - (-0.004) = 0.012. Meeting
  // halfway moves each by 0.006, which is within the 0.007 below.
  EXPECT_NEAR(grid.GetLargestGap(), 0.012, 1e-9);
  ASSERT_EQ(grid.Run(), 0);
  EXPECT_LE(grid.GetGlobalDeformation(), 0.007);
  const auto heightAt = [&](double x, double y) { return grid.GetResult()->EvalPoint({x, y}).Z; };
  const double error = 0.001;
  EXPECT_NEAR(heightAt(0, 0), heights[0], error);
  EXPECT_NEAR(heightAt(20, 20), heights[3], error);
  EXPECT_NEAR(heightAt(10, 0), (heights[0] + heights[1]) / 2, error);
  EXPECT_NEAR(heightAt(0, 10), (heights[0] + heights[2]) / 2, error);
  EXPECT_NEAR(heightAt(10, 10), 0.002, error);  // the mean of all

  // Half the gap alone is more than this.
  ZorSurfacesGridConcatenate narrow(Factory.get(), 2, cells);
  // The cells would have to move by 0.006, so the joining gives up, though the check before it
  // still returns 0.
  narrow.SetGlobalDeformationTolerance(0.005);
  ASSERT_EQ(narrow.RunConcatenationCheck(), 0);
  EXPECT_EQ(narrow.Run(), 1);
  EXPECT_FALSE(narrow.GetResult());
}

// The second cell is twice as long at one end of the common side: no spline has one derivative all along it.
TEST_F(SurfacesGridConcatenate, TangentCellsOfOtherPaceAreJoined) {
  // Along the common side x = 10 the second cell is 10 mm long at y = 0 and 20 mm at y = 10, where
  // the first is 10 mm long all along.
  ZorSurfacesGridConcatenate grid(Factory.get(), 2, {Square(0, 0, 0), Ruled({10, 0, 0}, {20, 0, 0}, {10, 10, 0}, {30, 10, 0})});
  grid.SetGlobalDeformationTolerance(0.002);
  grid.SetKindOfContinuity(1);
  ASSERT_EQ(grid.RunConcatenationCheck(), 0);
  ASSERT_EQ(grid.Run(), 0);
  for (const double ratio : {0.0, 0.3, 1.0}) {
    // Map turns a parameter of the second cell, which has index 1, into one of the joined surface.
    // At ratio 0.3 the far side must be at (23, 3, 0).
    const ZorMathPoint end = grid.GetResult()->EvalPoint(grid.Map(1, {1, ratio}));
    EXPECT_LE(end.DistanceTo({20 + 10 * ratio, 10 * ratio, 0}), 0.002);
  }
}
