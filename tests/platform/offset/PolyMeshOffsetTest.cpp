/*
 * Builds a triangle mesh of a trough, moves it by a radius to one side and back again, and
 * compares the resulting heights with a closed form. Both passes start from the same mesh and
 * share the two that take the results. After the way upwards an arc must fill the bottom, after
 * the way downwards the trough must be as it was.
 */
#include "offset/ZorPolyMeshOffset.h"

#include <gtest/gtest.h>

#include <cmath>

// A trough z = x x / 4 moved upwards and back: a ball of radius 4.5 touches it at x x = 4.5 4.5 - 4 and is 4.5 below its centre,
// which lies 2 above the height there. Beyond that nothing changes.
TEST(PolyMeshOffset, AMeshIsRoundedWhereABallCantReach) {
  constexpr int columns = 160, rows = 8;
  constexpr double radius = 4.5, halfWidth = 10;
  // Corners are counted from 1, so entry 0 is only a filler: column 0 of row 1 is number 162.
  std::vector<ZorMathPoint> points(1);
  std::vector<ZorPolyTriangle> triangles(1);
  for (int row = 0; row <= rows; row++)
    for (int column = 0; column <= columns; column++) {
      const double x = halfWidth * (2. * column / columns - 1);
      points.push_back({x, 2. * row, x * x / 4});
    }
  const auto at = [](int iColumn, int iRow) { return 1 + iColumn + iRow * (columns + 1); };
  for (int row = 0; row < rows; row++)
    for (int column = 0; column < columns; column++) {
      // Both triangles run counterclockwise seen from above, which makes upwards the positive
      // side.
      triangles.push_back({{at(column, row), at(column + 1, row), at(column + 1, row + 1)}, {}});
      triangles.push_back({{at(column, row), at(column + 1, row + 1), at(column, row + 1)}, {}});
    }
  const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh), moved = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh),
             back = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
  mesh->Assign(std::move(points), std::move(triangles));
  for (const double side : {1., -1.}) {
    ASSERT_GE(ZorPolyMeshOffset(nullptr, nullptr, mesh, moved, side * radius).Run(), 0);
    ZorFuzzyOffsetOper returning(nullptr, moved, back);
    returning.SetOrigin(mesh);
    returning.SetOffsetSize(side * radius);
    ASSERT_TRUE(returning.Run(0));
    const double touch = std::sqrt(radius * radius - 4), centre = touch * touch / 4 + 2;
    for (int vertex = 1; vertex <= back->GetLargestVertex(); vertex++) {
      const ZorMathPoint& point = back->GetPoint(vertex);
      if (std::abs(point.X) > 8) continue;  // beside the border
      const bool isBridged = side > 0 && std::abs(point.X) < touch;
      // At x = 0 the centre is at 16.25 / 4 + 2 = 6.0625, so the bottom rises from 0 to 1.5625.
      const double height = isBridged ? centre - std::sqrt(radius * radius - point.X * point.X) : point.X * point.X / 4;
      EXPECT_NEAR(point.Z, height, 0.01) << point.X;
    }
  }
}
