/*
 * Measures the least distance between two bodies and checks the value, the pair of nearest points
 * and the cells that carry them. Most tests go through Measure, which creates the search, asks for
 * points, runs it and hands it over for reading. The expected values come from simple boxes, or
 * from the engine's own distance for a real part. Further tests cover a maximum distance, the
 * replacing of a body, and the memory left after faces are removed.
 */
#include <malloc.h>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <GeomAPI_PointsToBSplineSurface.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <random>

#include "search/ZorDistanceMinBodyBody.h"
#include "support/Models.h"
#include "support/Operators.h"

namespace {

class Distances : public Operators {
 protected:
  ZorBody* MakeBox(const ZorMathPoint& iLow, const ZorMathPoint& iHigh) const {
    return ZorCreateBodyFromShape(Factory,
                                  BRepPrimAPI_MakeBox(gp_Pnt(iLow.X, iLow.Y, iLow.Z), gp_Pnt(iHigh.X, iHigh.Y, iHigh.Z)).Shape());
  }
  // The caller owns the search. The point mode is set before Run, because callers read the points
  // and support cells from the result.
  std::unique_ptr<ZorDistanceMinBodyBody> Measure(ZorBody* iFirst, ZorBody* iSecond) const {
    std::unique_ptr<ZorDistanceMinBodyBody> distance(ZorCreateDistanceMinTopo(Factory, nullptr, iFirst, iSecond, 1));
    distance->SetPointComputationMode(1);
    EXPECT_EQ(distance->Run(), 0);
    return distance;
  }
};

TEST_F(Distances, FromAPointToTheCellsOfABox) {
  ZorBody* box = MakeBox({0, 0, 0}, {10, 20, 30});
  // The points lie beside a face, inside the box, beside an edge, beyond a corner and on an edge.
  // From (-3, -4, 15) the nearest place is on the upright edge at the origin, sqrt(9 + 16) = 5
  // away.
  const struct {
    ZorMathPoint Point, Nearest;
    int Dimension;
  } cases[] = {{{-5, 10, 15}, {0, 10, 15}, 2},
               {{5, 10, 27}, {5, 10, 30}, 2},  // to the border from inside too
               {{-3, -4, 15}, {0, 0, 15}, 1},
               {{13, 24, 35}, {10, 20, 30}, 0},
               {{10, 20, 12}, {10, 20, 12}, 1}};
  for (const auto& [point, nearest, dimension] : cases) {
    SCOPED_TRACE(testing::Message() << point.X << ", " << point.Y << ", " << point.Z);
    const auto distance = Measure(MakeVertex(point), box);
    EXPECT_NEAR(distance->GetDistance(), point.DistanceTo(nearest), 1e-9);
    ZorPoint *first = nullptr, *second = nullptr;
    distance->GetPoints(first, second);
    ExpectNear(first->GetMathPoint(), point, 1e-9);
    ExpectNear(second->GetMathPoint(), nearest, 1e-9);
    ZorCell *vertex = nullptr, *cell = nullptr;
    distance->GetSupportCells(vertex, cell);
    ASSERT_NE(cell, nullptr);
    EXPECT_EQ(cell->GetDimension(), dimension);
    // The support cell has to be one of the box's own, not a copy.
    EXPECT_TRUE(box->Contains(cell));
    // The kind of point follows the cell: on a surface for a face, on an edge curve for an edge,
    // and neither of these for a corner.
    EXPECT_EQ(second->IsATypeOf(ZorType::PointOnSurface), dimension == 2);
    EXPECT_EQ(second->IsATypeOf(ZorType::PointOnEdgeCurve), dimension == 1);
  }
}

// What a search has made ready for a cell goes with it.
TEST_F(Distances, LeaveNothingBehindOfRemovedFaces) {
  // A wavy surface through 40 x 40 places is heavy enough that anything kept for each face would
  // show in the heap.
  TColgp_Array2OfPnt places(1, 40, 1, 40);
  for (int x = 1; x <= 40; x++)
    for (int y = 1; y <= 40; y++) places(x, y) = gp_Pnt(x, y, std::sin(x) * std::cos(y));
  const Handle(Geom_BSplineSurface) waves = GeomAPI_PointsToBSplineSurface(places).Surface();
  ZorBody* const point = MakeVertex({20, 20, 5});
  const auto measure = [&](int count) {
    for (int i = 0; i < count; i++) {
      ZorBody* const face = ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeFace(waves, 1e-7).Shape());
      Measure(face, point);
      // The face goes before the count is taken, so what still grows from round to round was left
      // behind by the search or the removal.
      Factory->Remove(face, 1);
    }
    // This is the number of bytes in use on the heap, not the size of the heap.
    return mallinfo2().uordblks;
  };
  // The first 70 rounds let lasting one-time allocations settle before the count that is compared.
  // The 200 after them may add 10 MiB in total, about 52 KB a face. The allowance is added to few
  // because a difference of unsigned counts would wrap if the heap had shrunk.
  const std::size_t few = measure(70), many = measure(200);
  EXPECT_LT(many, few + (std::size_t{10} << 20));
}

TEST_F(Distances, OfBodies) {
  ZorBody* box = MakeBox({0, 0, 0}, {10, 10, 10});
  // The first gap is 3 in x and 4 in y, so 5. The second box overlaps, so 0. The line runs at z =
  // 14 over a top at 10, so 4. The upright circle reaches down to 20 - 4 = 16, so 6.
  const struct {
    ZorBody* Other;
    double Distance;
  } cases[] = {{MakeBox({13, 14, 0}, {20, 20, 10}), 5},
               {MakeBox({5, 5, 5}, {20, 20, 20}), 0},
               {MakeBox({2, 3, 4}, {5, 5, 5}), 2},  // inside, to the nearest border
               {MakePolyline({{-10, 5, 14}, {20, 5, 14}}), 4},
               {MakeWire({Factory->CreateCircle(ZorMathPlane({5, 5, 20}, {1, 0, 0}), 4)}), 6}};
  for (const auto& [other, expected] : cases) {
    SCOPED_TRACE(expected);
    const auto distance = Measure(box, other);
    EXPECT_NEAR(distance->GetDistance(), expected, 1e-6);
    // The order of the bodies must not change the distance.
    EXPECT_NEAR(Measure(other, box)->GetDistance(), expected, 1e-6);
    ZorPoint *first = nullptr, *second = nullptr;
    distance->GetPoints(first, second);
    // The two points must be as far apart as the reported distance, also when that is 0.
    EXPECT_NEAR(first->GetMathPoint().DistanceTo(second->GetMathPoint()), expected, 1e-6);
  }
}

TEST_F(Distances, BeyondTheMaximumThereIsNone) {
  ZorBody *box = MakeBox({0, 0, 0}, {10, 10, 10}), *far = MakeBox({20, 0, 0}, {30, 10, 10}), *vertex = MakeVertex({20, 5, 5});
  for (ZorBody* other : {far, vertex}) {
    const std::unique_ptr<ZorDistanceMinBodyBody> distance(ZorCreateDistanceMinTopo(Factory, nullptr, box, other, 1));
    distance->SetPointComputationMode(1);
    // The gap is exactly 10, so a maximum of 9.99 just excludes it and 10.01 just admits it. The
    // same search is run again each time, so a result of the run before must not remain.
    distance->SetDistanceMax(9.99);
    distance->Run();
    EXPECT_EQ(distance->GetDistance(), ZorMathInfinite);
    ZorPoint *first = nullptr, *second = nullptr;
    distance->GetPoints(first, second);
    EXPECT_EQ(first, nullptr);
    EXPECT_EQ(second, nullptr);
    distance->SetDistanceMax(10.01);
    distance->Run();
    EXPECT_NEAR(distance->GetDistance(), 10, 1e-9);
    // Now the box is measured against itself, which gives 0.
    distance->ReplaceBody(other, box);
    distance->Run();
    EXPECT_NEAR(distance->GetDistance(), 0, 1e-9);
  }
}

TEST_F(Distances, OfPointsToAPartAgreeWithTheEngine) {
  const TopoDS_Shape part = ReadPart("part-11");
  if (part.IsNull()) GTEST_SKIP() << "no shared models";
  ZorBody* body = ZorCreateBodyFromShape(Factory, part);
  // The engine gives 0 for a point inside a solid. Its shell gives the distance to the border,
  // which is what the body search measures from inside too.
  const TopoDS_Shape shell = TopExp_Explorer(part, TopAbs_SHELL).Current();
  std::mt19937 random(11);
  std::uniform_real_distribution<double> around(-40, 40);
  for (int i = 0; i < 50; i++) {
    // The height is spread over -10 to 10 only, a quarter of the range in x and y.
    const ZorMathPoint point(around(random), around(random), around(random) / 4);
    const BRepExtrema_DistShapeShape expected(BRepBuilderAPI_MakeVertex(gp_Pnt(point.X, point.Y, point.Z)).Vertex(), shell);
    EXPECT_NEAR(Measure(MakeVertex(point), body)->GetDistance(), expected.Value(), 1e-6);
  }
}

}  // namespace
