/*
 * Checks triangle meshes copied into static polyhedra, voxel grids that list the triangles
 * crossing a cell, and the order in which an obstacle tries its probes. The fixture builds
 * polygons by hand or from a seed; tests copy them with ZorAutoBaseStaticPolyhedron::New and pass
 * the copy on to a grid, or feed a grid builder directly. Vertices, triangles and list elements
 * count from 1, grid cells from 0. A builder gives its content away once and takes no triangles
 * afterwards.
 */
#include <gtest/gtest.h>

#include <random>

#include "AutoBase/ZorAutoBaseCollidablePolyhedron.h"
#include "AutoBase/ZorAutoBasePolyhedronInGrid.h"
#include "support/Solids.h"

namespace {

using Grid = ZorAutoBaseVoxelGrid;

class Polyhedra : public testing::Test {
 protected:
  TestFactory Factory = MakeFactory();
  ZorAutoBaseThreadContext Context{Factory.get()};
  ZorTopOracle Oracle{nullptr, ZorGetTolerance(Factory.get()), &Context, nullptr};

  // The triangles name vertices by their number from 1 in the order of iPoints, so {2, 3, 4} joins
  // the second, third and fourth point.
  ZorTemporary<ZorCldPolygon> MakePolygon(const std::vector<ZorMathPoint>& iPoints,
                                          const std::vector<std::array<int, 3>>& iTriangles) {
    ZorTemporary<ZorCldPolygon> polygon(Factory->CreateCldPolygon(nullptr));
    for (const ZorMathPoint& point : iPoints) polygon->GetMesh()->AddVertex(point);
    for (const auto& triangle : iTriangles) polygon->GetMesh()->AddTriangle(triangle[0], triangle[1], triangle[2]);
    return polygon;
  }

  // Triangles of any size between random points.
  ZorTemporary<ZorCldPolygon> MakeRandomPolygon(unsigned iSeed) {
    std::mt19937 random(iSeed);
    std::uniform_real_distribution<double> place(-7, 13), size(-4, 4);
    std::vector<ZorMathPoint> points;
    std::vector<std::array<int, 3>> triangles;
    for (int i = 0; i < 60; ++i) {
      const ZorMathPoint base(place(random), place(random), place(random));
      // One triangle in three reaches up to 4 from its base along an axis, the others 0.8, so one
      // polygon mixes triangles that cross many cells with small ones.
      const double scale = i % 3 ? 0.2 : 1;
      for (int corner = 0; corner < 3; ++corner)
        points.push_back(base + scale * ZorMathVector(size(random), size(random), size(random)));
      triangles.push_back({3 * i + 1, 3 * i + 2, 3 * i + 3});
    }
    return MakePolygon(points, triangles);
  }
};

TEST_F(Polyhedra, StaticCopiesKeepWhatTrianglesUse) {
  const auto polygon = MakePolygon({{9, 9, 9}, {0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 5}}, {{2, 3, 4}, {3, 5, 4}, {1, 2, 3}});
  // Nothing uses vertex 1 any more, so the copy drops it and closes the gap: old vertices 2 to 5
  // become 1 to 4, and triangle {3, 5, 4} reads {2, 4, 3}.
  polygon->GetMesh()->RemoveTriangle(3);
  auto *const vertexMark = new ZorCldAttribute, *const triangleMark = new ZorCldAttribute;
  polygon->SetVertexAttribute(5, vertexMark);
  polygon->SetTriangleAttribute(2, triangleMark);
  const ZorMathTransformation move({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {10, 0, 0});
  const auto copy = ZorAutoBaseStaticPolyhedron::New(&Oracle, polygon.get(), 0.5, true, true, &move);
  ASSERT_EQ(copy->GetNumberOfVertices(), 4);
  ASSERT_EQ(copy->GetNumberOfTriangles(), 2);
  int vertices[3];
  EXPECT_EQ(copy->GetTriangle(2, vertices), 0);
  EXPECT_EQ(std::vector<int>(vertices, vertices + 3), (std::vector<int>{2, 4, 3}));
  EXPECT_EQ(copy->GetVertexPosition(4), ZorMathPoint(11, 1, 5));
  // The moved vertices span x from 10 to 11. The box adds 0.25 on either side, half of the 0.5
  // given to New.
  EXPECT_EQ(copy->GetBox().GetLow(), ZorMathPoint(9.75, -0.25, -0.25));
  EXPECT_EQ(copy->GetBox().GetHigh(), ZorMathPoint(11.25, 1.25, 5.25));
  EXPECT_EQ(copy->GetVertex(4), vertexMark);
  EXPECT_EQ(copy->GetTriangleInfo(2), triangleMark);
  EXPECT_EQ(copy->GetTriangleInfo(1), nullptr);
  // The attributes went over to the copy and left the polygon. The test deletes the marks itself,
  // after the last check that compares them.
  EXPECT_EQ(polygon->GetVertexAttribute(5), nullptr);
  EXPECT_EQ(polygon->GetTriangleAttribute(2), nullptr);
  delete vertexMark;
  delete triangleMark;
  EXPECT_THROW(copy->GetVertexPosition(5), std::logic_error);
  EXPECT_THROW(copy->GetTriangle(0, vertices), std::logic_error);
}

TEST_F(Polyhedra, WithoutTrianglesThereIsNoGrid) {
  std::ostringstream text;
  std::ostream* const standard = ZorQelOutput::GetErr().SetStream(&text);
  const auto polygon = MakePolygon({{0, 0, 0}, {1, 0, 0}}, {});
  auto copy = ZorAutoBaseStaticPolyhedron::New(&Oracle, polygon.get(), 0, false, false);
  // The old stream returns before any check, because a failing ASSERT would leave the function
  // with the error output still pointing at the local text.
  ZorQelOutput::GetErr().SetStream(standard);
  EXPECT_EQ(text.str(),
            "ZorAutoBaseStaticPolyhedron::New(): No triangles in input for 2 points\n"
            "ZorAutoBaseStaticPolyhedron::New(): No triangles in output\n");
  ASSERT_NE(copy, nullptr);
  EXPECT_EQ(ZorAutoBasePolyhedronInGrid::New(&Oracle, std::move(copy), 1, 1, 1), nullptr);
  EXPECT_NE(copy, nullptr);  // still the caller's
  EXPECT_EQ(ZorAutoBaseStaticPolyhedron::New(&Oracle, MakePolygon({}, {}).get(), 0, false, false), nullptr);
}

TEST_F(Polyhedra, GridsAreCentredOnTheirBox) {
  ZorMathBox box;
  box.AddInside({0, 0, 3});
  box.AddInside({5, 4, 3});
  // An extent of 5 needs three cells of 2, and the spare 1 is split, so x runs from -0.5 to 5.5.
  // The 4 in y fits two cells exactly. The flat z still gets one cell, centred on 3.
  const auto builder = ZorAutoBaseVoxelGridBuilder::New(&Oracle, box, 2, 2, 2);
  const Grid& grid = builder->GetGrid();
  EXPECT_EQ(grid.GetOrigin(), ZorMathPoint(-0.5, 0, 2));
  EXPECT_EQ(grid.GetFarCorner(), ZorMathPoint(5.5, 4, 4));
  struct Case {
    ZorMathPoint Point;
    bool Clamp;
    int Cell[3];
  };
  // A cell owns its lower border: x = 1.5 gives (1.5 + 0.5) / 2 = 1. Unclamped indices round down
  // and may leave the grid: x = -3 gives -1.25 and so -2. For 1e300 the limit has to act before
  // the conversion to int, which cannot hold such a value.
  for (const Case& given : std::vector<Case>{{{1.5, 2, 3}, false, {1, 1, 0}},
                                             {{1.4999, 1.9999, 2}, false, {0, 0, 0}},
                                             {{-3, 4, 99}, false, {-2, 2, 48}},
                                             {{-3, 4, 99}, true, {0, 1, 0}},
                                             {{1e300, -1e300, 3}, true, {2, 0, 0}}}) {
    int i, j, k;
    EXPECT_EQ(grid.GetCellIndices(given.Point, i, j, k, given.Clamp), 0);
    EXPECT_EQ((std::vector<int>{i, j, k}), std::vector<int>(given.Cell, given.Cell + 3));
  }
  // Cell (0, 0, 0) spans -0.5 to 1.5 in x and 0 to 2 in y. The first point is 3 and 1 away from
  // it, hence 9 + 1; the second lies inside.
  EXPECT_DOUBLE_EQ(grid.SquareDistanceToCell({4.5, -1, 3}, 0, 0, 0), 10);
  EXPECT_DOUBLE_EQ(grid.SquareDistanceToCell({0, 1, 3}, 0, 0, 0), 0);
  // NaN makes a test such as size <= 0 false, so it needs its own refusal, and 1e-300 is positive
  // but asks for more cells than an int can count.
  for (const double bad : {0.0, -1.0, std::nan(""), 1e-300})
    EXPECT_EQ(ZorAutoBaseVoxelGridBuilder::New(&Oracle, box, 1, bad, 1), nullptr) << bad;
}

// Every point of every triangle lies in a cell that lists it; the lists are those of the test of single cells.
TEST_F(Polyhedra, CellsListTheTrianglesThatCrossThem) {
  const double sizes[][3] = {{1, 1, 1}, {0.7, 3, 50}, {2.5, 0.4, 1.1}};
  for (unsigned seed = 0; seed < 3; ++seed) {
    const double(&size)[3] = sizes[seed];
    const auto polygon = MakeRandomPolygon(seed);
    const auto inGrid = ZorAutoBasePolyhedronInGrid::New(
        &Oracle, ZorAutoBaseStaticPolyhedron::New(&Oracle, polygon.get(), 0, false, false), size[0], size[1], size[2]);
    ASSERT_NE(inGrid, nullptr);
    const Grid& grid = inGrid->GetGrid();
    const ZorAutoBaseStaticPolyhedron& polyhedron = inGrid->GetStaticPolyhedron();
    const auto isListed = [&](int triangle, int i, int j, int k) {
      const std::span<const int> listed = inGrid->GetTriangles(i, j, k);
      // The binary search works only while a cell's list is sorted by triangle number.
      return std::binary_search(listed.begin(), listed.end(), triangle);
    };
    int missing = 0, differing = 0;
    for (int triangle = 1; triangle <= polyhedron.GetNumberOfTriangles(); ++triangle) {
      int vertices[3];
      polyhedron.GetTriangle(triangle, vertices);
      const ZorMathPoint a = polyhedron.GetVertexPosition(vertices[0]), b = polyhedron.GetVertexPosition(vertices[1]),
                         c = polyhedron.GetVertexPosition(vertices[2]);
      int i, j, k;
      // Steps of a thirtieth along two sides, with u + v at most 30, stay within the triangle and
      // give 496 points, corners included. Indices are clamped because a point on the far border
      // would fall one cell past the end.
      for (int u = 0; u <= 30; ++u)
        for (int v = 0; u + v <= 30; ++v) {
          grid.GetCellIndices(a + (b - a) * (u / 30.0) + (c - a) * (v / 30.0), i, j, k, true);
          missing += !isListed(triangle, i, j, k);
        }
      for (i = 0; i < grid.GetNumberOfCells(0); ++i)
        for (j = 0; j < grid.GetNumberOfCells(1); ++j)
          for (k = 0; k < grid.GetNumberOfCells(2); ++k)
            differing += isListed(triangle, i, j, k) != grid.IsTriangleInCell(a, b, c, i, j, k);
    }
    EXPECT_EQ(missing, 0);
    EXPECT_EQ(differing, 0);
    EXPECT_TRUE(inGrid->GetTriangles(-1, 0, 0).empty() && inGrid->GetTriangles(0, 0, 1000).empty());
  }
}

TEST_F(Polyhedra, TouchingCountsAsCrossing) {
  const Grid grid({100, 0, 0}, 0.1, 0.1, 0.1, 10, 10, 10);
  // The upper corner of cell (2, 2, 2). Values such as 100.3 are not exact in binary, so touching
  // has to count despite rounding, while a gap of 1e-9 already separates.
  const ZorMathPoint corner(100.3, 0.3, 0.3);
  EXPECT_TRUE(grid.IsTriangleInCell(corner, corner + ZorMathVector(1, 0, 0), corner + ZorMathVector(1, 1, 1), 2, 2, 2));
  EXPECT_FALSE(grid.IsTriangleInCell(corner + ZorMathVector(1e-9, 0, 0), {105, 0, 0}, {105, 1, 1}, 2, 2, 2));
}

TEST_F(Polyhedra, OrientedGridsLeaveTrianglesOutAndTakeStrangersIn) {
  const auto polygon = MakePolygon({{0, 0, 0}, {4, 0, 0}, {0, 4, 0}, {4, 4, 0}}, {{1, 2, 3}, {2, 4, 3}});
  ZorRawCollint excluded;
  excluded.Append(1);
  // There is no triangle 7, and excluding it has no effect.
  excluded.Append(7);
  const ZorMathTransformation identity;
  const auto inGrid =
      ZorAutoBaseOrientedPolyhedronInGrid::New(&Oracle, ZorAutoBaseStaticPolyhedron::New(&Oracle, polygon.get(), 0, false, false),
                                               polygon->GetMesh()->GetBoundingBox(), identity, identity, 1, 1, 1, &excluded);
  ASSERT_NE(inGrid, nullptr);
  // The diagonal x + y = 4 parts the triangles. This cell reaches x + y = 2 at most and meets the
  // excluded triangle alone; cell (3, 3, 0) starts at 6 and meets triangle 2, which keeps its
  // number.
  EXPECT_TRUE(inGrid->GetTriangles(0, 0, 0).empty());
  ASSERT_EQ(inGrid->GetTriangles(3, 3, 0).size(), 1u);
  EXPECT_EQ(inGrid->GetTriangles(3, 3, 0)[0], 2);

  ZorMathBox box;
  box.AddInside({0, 0, 0});
  box.AddInside({2, 2, 2});
  const auto builder = ZorAutoBaseVoxelGridBuilder::New(&Oracle, box, 1, 1, 1);
  EXPECT_EQ(builder->AddTriangle({5, 0.5, 0.5}, {6, 0.5, 0.5}, {6, 0.6, 1.5}, 9), S_OK);  // outside
  const auto content = builder->DetachContent();
  // The grid ends at x = 2, so the stranger goes to the border cells with i = 1. Its z runs from
  // 0.5 to 1.5, which puts it in two of them.
  EXPECT_EQ(content->GetTriangles(1, 0, 0).size() + content->GetTriangles(1, 0, 1).size(), 2u);
  EXPECT_TRUE(content->GetTriangles(0, 0, 0).empty());
  EXPECT_EQ(builder->AddTriangle({0, 0, 0}, {1, 0, 0}, {1, 1, 0}, 1), E_FAIL);
  EXPECT_EQ(builder->DetachContent(), nullptr);
}

class TouchingProbe : public ZorAutoBaseStructuringElement {
 public:
  explicit TouchingProbe(bool iTouches) : Touches(iTouches) {}
  bool Touches;
};

class AskedObstacle : public ZorAutoBaseCollidablePolyhedron {
 public:
  using ZorAutoBaseCollidablePolyhedron::ZorAutoBaseCollidablePolyhedron;
  bool Collide(ZorAutoBaseStructuringElement* iElement, ZorListPtrZorAutoBaseCollision&, short) override {
    Asked.push_back(iElement);
    // The cast requires that the lists hold TouchingProbe objects and nothing else.
    return static_cast<TouchingProbe*>(iElement)->Touches;
  }
  std::vector<const ZorAutoBaseStructuringElement*> Asked;
};

TEST_F(Polyhedra, ProbesAreTriedFromTheLast) {
  TouchingProbe first(true), second(true), third(false);
  ZorListPtrZorAutoBaseStructuringElement probes;
  for (TouchingProbe* probe : {&first, &second, &third}) probes.Append(probe);
  ZorListPtrZorAutoBaseCollision collisions;
  AskedObstacle one(&Oracle), all(&Oracle);
  EXPECT_TRUE(one.CollideWithStructuringElements(probes, collisions, false));
  // The third probe misses, the second touches and ends the search, so the first is not asked.
  // With true as the last argument the search goes on through all three.
  EXPECT_EQ(one.Asked, (std::vector<const ZorAutoBaseStructuringElement*>{&third, &second}));
  EXPECT_TRUE(all.CollideWithStructuringElements(probes, collisions, true));
  EXPECT_EQ(all.Asked.size(), 3u);
  EXPECT_FALSE(all.CollideWithStructuringElements({}, collisions, true));
  // This replaces the first probe. One null makes the whole call false, although the second probe
  // is still listed and touches.
  probes[1] = nullptr;
  EXPECT_FALSE(all.CollideWithStructuringElements(probes, collisions, true));
}

}  // namespace
