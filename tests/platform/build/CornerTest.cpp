/*
 * Checks the operator that rounds the corner between two inputs in a plane with arcs of a given
 * radius. Make builds an operator on the plane z = 0, Run computes all solutions, and ArcsOf walks
 * through them and collects centres, ends, lengths and sides. The expected values come from plane
 * geometry: a centre lies the radius away from both inputs. Run reports a missing solution by its
 * code, but bad input by an error with a name.
 */
#include <cmath>
#include <numbers>
#include <set>

#include "build/ZorTopCornerVq2.h"
#include "build/ZorTopSkin.h"
#include "math/ZorMathSetOfPointsND.h"
#include "support/Operators.h"
#include "topology/ZorBodyFigures.h"

namespace {

class PlanarCorner : public Operators {
 protected:
  using Operator = std::unique_ptr<ZorTopCorner>;

  ZorBody* Plane() const { return Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(LevelPlane({0, 0, 0})), nullptr)); }
  Operator Make(ZorBody* iFirst, ZorBody* iSecond, double iRadius) const {
    return Operator(CreateTopCornerBiTgt(Factory, nullptr, iFirst, iSecond, Plane(), iRadius));
  }
  ZorBody* MakeCircle(const ZorMathPoint& iCentre, double iRadius) const {
    return MakeWire({Factory->CreateCircle(LevelPlane(iCentre), iRadius)});
  }
  // A parabola y = x^2 / 20 as a spline, from x = -40 to 40.
  ZorBody* MakeParabola() const {
    ZorMathSetOfPointsND points(3, 81);
    for (int i = 0; i <= 80; i++) {
      const double x = i - 40., place[] = {x, x * x / 20, 0};
      points.AddPoint(place);
    }
    return MakeWire({Factory->CreateCurve(&points, nullptr)});
  }

  struct Arc {
    ZorMathPoint Centre, Start, End;
    double Length;
    int Sides[4];  // tangent and curvature side of each input
  };
  static std::vector<Arc> ArcsOf(ZorTopCorner& iCorner) {
    std::vector<Arc> arcs;
    // The rewind lets the same operator be read several times, also after another Run.
    // GetCurrentCorner refers to the corner that NextCorner has moved to.
    for (iCorner.RewindCorners(); iCorner.NextCorner();) {
      const ZorBody* const body = iCorner.GetCurrentCorner(nullptr);
      const auto* const edge = CellOf<ZorEdge>(body);
      // The edge's curve is a piece of some other curve, and that one has to be a true circle.
      // Anything else fails the test and is left out of the list.
      const auto* const circle = dynamic_cast<ZorCircle*>(edge->GetEdgeCurve()->GetReferenceCurve());
      EXPECT_TRUE(circle);
      if (!circle) continue;
      ZorVertex *start = nullptr, *end = nullptr;
      static_cast<ZorWire*>(body->GetDomain(1))->GetExtremities(start, end);
      Arc arc{circle->GetCenter(), start->GetMathPoint(), end->GetMathPoint(), edge->GetLength(), {}};
      int conflict = 0;
      // The operator counts its inputs from 1, the array from 0: input 0 fills Sides[0] and
      // Sides[1], input 1 the other two.
      for (const int input : {0, 1})
        iCorner.GetOrientationOnWire(arc.Sides[2 * input], arc.Sides[2 * input + 1], conflict, input + 1);
      arcs.push_back(arc);
    }
    return arcs;
  }
};

}  // namespace

// Crossing lines have a corner in each quarter; one side of each input leaves one.
TEST_F(PlanarCorner, AllBetweenCrossingLines) {
  // With radius 5 the centres are (5, 5), (-5, 5), (-5, -5) and (5, -5). Each arc runs from the
  // first line to the second and is a quarter circle of length 2.5 pi.
  ZorBody *const first = MakePolyline({{-20, 0, 0}, {20, 0, 0}}), *const second = MakePolyline({{0, -20, 0}, {0, 20, 0}});
  const Operator corner = Make(first, second, 5);
  ASSERT_EQ(corner->Run(), 0);
  // A set, so that four results in fewer than four quarters would show in its size.
  std::set<std::pair<int, int>> quarters;
  for (const Arc& arc : ArcsOf(*corner)) {
    const int x = arc.Centre.X > 0 ? 1 : -1, y = arc.Centre.Y > 0 ? 1 : -1;
    quarters.insert({x, y});
    EXPECT_NEAR(arc.Centre.DistanceTo(ZorMathPoint(5 * x, 5 * y, 0)), 0, 1e-9);
    EXPECT_NEAR(arc.Start.DistanceTo(ZorMathPoint(5 * x, 0, 0)), 0, 1e-9);
    EXPECT_NEAR(arc.End.DistanceTo(ZorMathPoint(0, 5 * y, 0)), 0, 1e-9);
    EXPECT_NEAR(arc.Length, 2.5 * std::numbers::pi, 1e-9);
    const int expected[] = {-x, y, y, -x};  // towards the crossing and away from it; y is left of the first, -x of the second
    EXPECT_TRUE(std::ranges::equal(arc.Sides, expected));
  }
  EXPECT_EQ(quarters.size(), 4u);

  // Side 1 of the first line is the left one, y > 0, which keeps two of the four corners. The
  // operator can run again with new sides.
  corner->SetCurvatureOrientations(1, 5, 0);
  corner->SetTangentOrientation(1, 2);
  ASSERT_EQ(corner->Run(), 0);
  EXPECT_EQ(ArcsOf(*corner).size(), 2u);  // above the first line
  // Now the second line is restricted too: its side is -x, so -1 asks for x > 0 and leaves the
  // corner at (5, 5).
  corner->SetCurvatureOrientations(1, -1, 0);
  ASSERT_EQ(corner->Run(), 0);
  ASSERT_EQ(ArcsOf(*corner).size(), 1u);
  EXPECT_NEAR(ArcsOf(*corner)[0].Centre.DistanceTo({5, 5, 0}), 0, 1e-9);
  // The sides -1, 1 and 1, -1 are those expected above for x = y = 1, so this finds the remaining
  // corner. The next call changes the first side, which no result has.
  EXPECT_TRUE(corner->GetCornerFromInner(-1, 1, 0, 1, -1, 0, 1, nullptr));
  EXPECT_FALSE(corner->GetCornerFromInner(1, 1, 0, 1, -1, 0, 1, nullptr));
}

TEST_F(PlanarCorner, CircleModesAndStart) {
  const Operator corner = Make(MakePolyline({{0, 0, 0}, {20, 0, 0}}), MakePolyline({{0, 0, 0}, {0, 20, 0}}), 4);
  // Radius 4 times pi / 2. The other lengths are multiples of it: the complement has three
  // quarters, 45 to 135 degrees is one quarter again, and the complete circle has four.
  const double quarter = 2 * std::numbers::pi;
  const struct {
    ZorCircleMode Mode;
    double From, To, Length;
  } cases[] = {{ZorCircleDirect, 0, 0, quarter},
               {ZorCircleComplementary, 0, 0, 3 * quarter},
               {ZorCircleAngular, 45, 135, quarter},
               {ZorCircleComplete, 0, 0, 4 * quarter}};
  for (const int start : {1, 2})
    for (const auto& one : cases) {
      corner->SetBeginOfCorner(start);
      corner->SetCircleMode(one.Mode, one.From, one.To);
      ASSERT_EQ(corner->Run(), 0);
      ASSERT_EQ(corner->GetNumberOfResults(), 1);
      const ZorBody* const body = corner->GetResult();
      EXPECT_NEAR(ZorBodyFigures(*body).Length, one.Length, 1e-9);
      // This relies on the order of the enumerators: the direct and the complementary arc begin at
      // a contact point, so their start can be checked, while the other modes go on to the next
      // case.
      if (one.Mode > ZorCircleComplementary) continue;
      const Arc arc = ArcsOf(*corner)[0];
      EXPECT_NEAR(arc.Start.DistanceTo(start == 1 ? ZorMathPoint(4, 0, 0) : ZorMathPoint(0, 4, 0)), 0, 1e-9);
    }
}

// The centre lies the radius away from either input: at the crossings of curves that run beside them.
TEST_F(PlanarCorner, BesideRoundInputs) {
  // Of circles of radius 10 and 6, 14 apart, with radius 3: outside both, inside either, inside both.
  const Operator circles = Make(MakeCircle({0, 0, 0}, 10), MakeCircle({14, 0, 0}, 6), 3);
  ASSERT_EQ(circles->Run(), 0);
  std::multiset<std::pair<int, int>> found;
  for (const Arc& arc : ArcsOf(*circles))
    found.insert({static_cast<int>(std::lround(arc.Centre.DistanceTo({0, 0, 0}))),
                  static_cast<int>(std::lround(arc.Centre.DistanceTo({14, 0, 0})))});
  // The centre is 10 + 3 or 10 - 3 from the first circle's centre and 6 + 3 or 6 - 3 from the
  // second's. Each pair that can span the 14 between them does so twice, above and below the axis.
  const std::multiset<std::pair<int, int>> expected{{13, 9}, {13, 9}, {13, 3}, {13, 3}, {7, 9}, {7, 9}};
  EXPECT_EQ(found, expected);  // 7 and 3 are too far apart to meet

  // Between a spline and a line that crosses it twice: the foot of the centre on the parabola is a root of a cubic.
  const Operator spline = Make(MakeParabola(), MakePolyline({{-39, 20, 0}, {39, 20, 0}}), 4);
  ASSERT_EQ(spline->Run(), 0);
  const std::vector<Arc> arcs = ArcsOf(*spline);
  // The line meets the parabola at x = -20 and x = 20, with four corners at each crossing.
  EXPECT_EQ(arcs.size(), 8u);
  for (const Arc& arc : arcs) {
    EXPECT_NEAR(std::abs(arc.Centre.Y - 20), 4, 1e-3);
    double nearest = 1e9;
    // Measures the distance to the parabola by brute force, in steps of 0.0001 from -40 to 40, so
    // that the check doesn't depend on the operator's own solution. The tolerance is wider because
    // the input is a spline through points of the parabola.
    for (int i = -400000; i <= 400000; i++) {
      const double x = i * 1e-4;
      nearest = std::min(nearest, std::hypot(x - arc.Centre.X, x * x / 20 - arc.Centre.Y));
    }
    EXPECT_NEAR(nearest, 4, 2e-3);
  }
}

// A wave crosses its axis 19 times, with a corner in each quarter.
TEST_F(PlanarCorner, ManyBetweenTwoEdges) {
  ZorMathSetOfPointsND points(3);
  // The wave runs from 0.5 pi to 19.5 pi, so it crosses the axis at pi, 2 pi and so on up to 19
  // pi, and no end lies on a crossing.
  for (int i = 5; i <= 195; i++)
    points.AddPoint(ZorMathPoint(i * 0.1 * std::numbers::pi, 3 * std::sin(i * 0.1 * std::numbers::pi), 0));
  const Operator corner = Make(MakeWire({Factory->CreateCurve(&points, nullptr)}), MakePolyline({{0, 0, 0}, {70, 0, 0}}), 0.3);
  ASSERT_EQ(corner->Run(), 0);
  EXPECT_EQ(corner->GetNumberOfResults(), 4 * 19);
}

TEST_F(PlanarCorner, BetweenAWireAndAPoint) {
  // The arc touches the line and ends in the point, which is 4 above it. The centre is at height
  // 5, 1 above the point, so it lies sqrt(25 - 1) to either side. Below the line it would be at
  // least 9 away.
  ZorBody *const wire = MakePolyline({{-20, 0, 0}, {20, 0, 0}}), *const point = MakeVertex({0, 4, 0});
  for (const bool isSwapped : {false, true}) {
    const Operator corner = isSwapped ? Make(point, wire, 5) : Make(wire, point, 5);
    ASSERT_EQ(corner->Run(), 0);
    const std::vector<Arc> arcs = ArcsOf(*corner);
    ASSERT_EQ(arcs.size(), 2u);
    for (const Arc& arc : arcs) {
      EXPECT_NEAR(std::abs(arc.Centre.X), std::sqrt(24), 1e-9);
      EXPECT_NEAR(arc.Centre.Y, 5, 1e-9);
      // The arc starts at the first input, so swapping the inputs moves the point from its end to
      // its start.
      EXPECT_NEAR((isSwapped ? arc.Start : arc.End).DistanceTo({0, 4, 0}), 0, 1e-9);
    }
  }
}

TEST_F(PlanarCorner, RefusesBadInputByName) {
  ZorBody *const line = MakePolyline({{0, 0, 0}, {20, 0, 0}}), *const other = MakePolyline({{0, 0, 0}, {0, 20, 0}});
  // A missing input gives no operator at all, so there is nothing to run.
  EXPECT_FALSE(CreateTopCornerBiTgt(Factory, nullptr, line, nullptr, Plane(), 5));
  // Turns both kinds of refusal into text, so that one table can hold them: the name of a thrown
  // error, or else the code that Run returned.
  const auto run = [&](ZorBody* first, ZorBody* second, double radius, int trimming = 0) {
    const Operator corner = Make(first, second, radius);
    corner->SetSupportTrimmingMode(trimming);
    int code = 0;
    const std::string error = ErrorOf([&] { code = corner->Run(); });
    return error.empty() ? "code " + std::to_string(code) : error;
  };
  // The parallel lines are 9 apart, and an arc of radius 5 that touches both would need 10. The
  // wire that ends at height 1 leaves the support plane.
  const struct {
    std::string Actual, Expected;
  } cases[] = {
      {run(line, other, 21), "code 1"},  // the contacts would lie beyond the ends
      {run(line, MakePolyline({{0, 9, 0}, {20, 9, 0}}), 5), "code 1"},
      {run(line, other, 0), "TopOpIntInvalidInput"},
      {run(line, Plane(), 5), "TopOpInInvalidDimension"},
      {run(MakeVertex({0, 0, 0}), MakeVertex({1, 0, 0}), 5), "TopOpInInvalidDimension"},
      {run(line, MakePolyline({{0, 0, 0}, {0, 20, 1}}), 5), "TopOpInNotLyingOn"},
      {run(line, other, 5, 1), "TopOpIntNotImplemented"},
  };
  for (const auto& one : cases) EXPECT_EQ(one.Actual, one.Expected) << "case " << &one - cases;
}
