/*
 * Builds corners of a given radius between two wires, or a wire and a point, that may pass each
 * other at different heights. Such a corner is an arc when seen along a direction, either set by
 * the test or chosen by the operator, and climbs from one input to the other. A test makes the
 * operator, sets its options, and calls Run, which returns 0 on success and 1 where there is no
 * corner. GetResult then hands out a body with one domain for each corner, on which places and
 * tangents are sampled and compared with worked-out contacts.
 */
#include <gp_Circ.hxx>
#include <numbers>

#include "Fixture.h"
#include "ZorCreateTop3DCorner.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/Replay.h"
#include "topology/ZorBodyFigures.h"

namespace {

// Holds the operator's making and the measuring of single corners. A result can have several
// domains, so the helpers work on one domain and not on the body.
class Corner3D : public BasicTopology {
 protected:
  using Operator = std::unique_ptr<ZorTopCorner>;

  // Without iData the operator uses the fixture's Data. Data passed in is handed on as a pointer,
  // so the caller keeps it alive.
  Operator Make(ZorBody* iFirst, ZorBody* iSecond, double iRadius, ZorTopData* iData = nullptr) {
    return Operator(CreateTop3DCorner(Factory, iData ? iData : &Data, iFirst, iSecond, iRadius));
  }
  struct Place {
    ZorMathPoint Point;
    ZorMathVector Tangent;
  };
  // iRatio is a share of the parameter range and not of the length, 0 at the start and 1 at the
  // end. Just the first cell of the domain is read, as a corner is a single edge there.
  static Place PlaceOn(const ZorDomain* iWire, double iRatio) {
    const auto* const edge = static_cast<const ZorEdge*>(iWire->GetCell(1));
    const double start = edge->GetStartParam().GetValue(), end = edge->GetEndParam().GetValue();
    const ZorCrvParam param = edge->GetEdgeCurve()->CreateParam(start + (end - start) * iRatio);
    return {edge->GetEdgeCurve()->Eval(param).Point, edge->GetTangent(param)};
  }
  // Seen along the direction it is an arc of that radius.
  static void ExpectRound(ZorTopCorner& iCorner, const ZorDomain* iWire, double iRadius) {
    ZorMathDirection direction;
    bool isAutomatic = false;
    iCorner.GetDirection(direction, isAutomatic);
    // Takes away the part of a point that lies along the direction: for (0, 0, 1) the point (0, 5,
    // 2) becomes (0, 5, 0).
    const auto flatten = [&](const ZorMathPoint& point) { return point - direction * ((point - ZorMathPoint()) * direction); };
    const ZorMathPoint start = flatten(PlaceOn(iWire, 0).Point), middle = flatten(PlaceOn(iWire, 0.4).Point),
                       end = flatten(PlaceOn(iWire, 1).Point);
    // The circle through three points has the radius a b c / (4 area).
    const double area = ((middle - start) ^ (end - start)).Norm() / 2;
    // Sides of 6, 8 and 10 enclose the area 24 and give 480 / 96 = 5.
    EXPECT_NEAR(start.DistanceTo(middle) * middle.DistanceTo(end) * end.DistanceTo(start) / (4 * area), iRadius, 1e-3);
  }
  static double LengthOf(const ZorBody* iWire) { return iWire ? ZorBodyFigures(*iWire).Length : 0; }
};

}  // namespace

TEST_F(Corner3D, BetweenPerpendicularLines) {
  ZorBody* const along = Polyline({{0, 0, 0}, {20, 0, 0}});
  const Operator flat = Make(along, Polyline({{0, 0, 0}, {0, 20, 0}}), 5);
  ASSERT_EQ(flat->Run(), 0);
  // A quarter of a circle with radius 5 measures 5 pi / 2 = 7.8540. It starts on the first wire
  // and ends on the second.
  EXPECT_NEAR(LengthOf(flat->GetResult()), 7.8540, 5e-5);
  ExpectNear(PlaceOn(flat->GetResult()->GetDomain(1), 0).Point, {5, 0, 0}, 1e-6);
  ExpectNear(PlaceOn(flat->GetResult()->GetDomain(1), 1).Point, {0, 5, 0}, 1e-6);

  for (const bool isGiven : {false, true}) {
    const Operator lifted = Make(along, Polyline({{0, 0, 2}, {0, 20, 2}}), 5);
    // The vector is 3 long on purpose: it gives a direction, and the contacts below don't depend
    // on its length.
    if (isGiven) lifted->SetInitialDirection({0, 0, 3});
    ASSERT_EQ(lifted->Run(), 0);
    const ZorDomain* const wire = lifted->GetResult()->GetDomain(1);
    const Place start = PlaceOn(wire, 0), end = PlaceOn(wire, 1);
    EXPECT_NEAR(start.Point.Z, 0, 1e-6);
    EXPECT_NEAR(end.Point.Z, 2, 1e-6);
    // The contacts are compared exactly just for the given direction. For the automatic one the
    // heights, the tangents and the radius have to do.
    if (isGiven) {
      ExpectNear(start.Point, {5, 0, 0}, 1e-5);
      ExpectNear(end.Point, {0, 5, 2}, 1e-5);
    }
    // It leaves the first line along it and joins the second one.
    ExpectNear(start.Tangent, ZorMathVector(-1, 0, 0), 1e-6);
    // The corner leaves (5, 0, 0) backwards along the first line and enters the second one upwards
    // in y.
    ExpectNear(end.Tangent, ZorMathVector(0, 1, 0), 1e-6);
    ExpectRound(*lifted, wire, 5);
  }
}

// The end of the planar corner lies under two edges of one wire: older levels don't choose.
TEST_F(Corner3D, OlderLevelsRefuseTwoPlacesAboveEachOther) {
  // The first and last legs run above each other at the heights 0 and 6. Seen along z, the contact
  // at (5, 0) therefore fits both.
  ZorBody* const folded = Polyline({{0, 0, 0}, {20, 0, 0}, {20, 8, 3}, {20, 0, 6}, {0, 0, 6}});
  ZorBody* const across = Polyline({{0, 0, 0}, {0, 20, 0}});
  // One level just below the threshold and one on it. The unary plus makes the second entry an int
  // like the first.
  for (const int level : {ZorQelVersionLevel_Corner3D_PCircle - 1, +ZorQelVersionLevel_Corner3D_PCircle}) {
    // Declared before the operator that gets its address, so it is destroyed after it.
    ZorTopData data = DataOfLevel(level);
    const Operator corner = Make(folded, across, 5, &data);
    corner->SetInitialDirection({0, 0, 1});
    EXPECT_EQ(corner->Run(), level < ZorQelVersionLevel_Corner3D_PCircle ? 1 : 0);
  }
}

// Wires that start in one corner and cross again further on: the corner is theirs only from that level on.
TEST_F(Corner3D, TouchingEndsComeFirst) {
  // The last leg passes (10, 0, 0) at its middle, so it crosses the first wire there, while the
  // wires also share the corner at the origin.
  ZorBody* const second = Polyline({{0, 0, 0}, {0, 20, 0}, {10, 20, 20}, {10, -20, -20}});
  for (const int level : {ZorQelVersionLevel_Fillet_R19SP2 - 1, +ZorQelVersionLevel_Fillet_R19SP2}) {
    ZorTopData data = DataOfLevel(level);
    // Drawn both ways, so the shared corner is once the start and once the end of the first wire.
    for (ZorBody* first : {Polyline({{0, 0, 0}, {20, 0, 0}}), Polyline({{20, 0, 0}, {0, 0, 0}})}) {
      const Operator corner = Make(first, second, 3, &data);
      ASSERT_EQ(corner->Run(), 0);
      ZorMathDirection direction;
      bool isAutomatic = false;
      corner->GetDirection(direction, isAutomatic);
      // The last leg rises by 45 degrees.
      EXPECT_NEAR(std::abs(direction.Z), level < ZorQelVersionLevel_Fillet_R19SP2 ? std::sqrt(0.5) : 1, 1e-6);
    }
  }
}

TEST_F(Corner3D, EachCallGivesANewBody) {
  const Operator corner = Make(Polyline({{0, 0, 0}, {20, 0, 0}}), Polyline({{0, 0, 2}, {0, 20, 2}}), 5);
  ASSERT_EQ(corner->Run(), 0);
  ZorBody *const first = corner->GetResult(), *const second = corner->GetResult();
  ASSERT_NE(first, second);
  const double length = LengthOf(first);
  // Removing one body together with its cells must leave the other one whole, so the two can't
  // share cells.
  Factory->Remove(first, 1);
  EXPECT_NEAR(LengthOf(second), length, 1e-9);
  // The tag lets the test look the body up after the second Run, which must not remove bodies
  // already handed out.
  const std::uint32_t tag = second->GetPersistentTag();
  EXPECT_EQ(corner->Run(), 0);
  EXPECT_EQ(Factory->FindObject(tag), second) << "it is the caller's";
  EXPECT_NE(corner->GetResult(), second);
}

// Far above each other they only show a corner across both tangents.
TEST_F(Corner3D, BetweenLinesFarApart) {
  // The height between the lines is 12, four times the radius. Seen along z the contacts still lie
  // 3 from the crossing.
  const Operator corner = Make(Polyline({{0, 0, 0}, {20, 0, 0}}), Polyline({{0, 0, 12}, {0, 20, 12}}), 3);
  ASSERT_EQ(corner->Run(), 0);
  ExpectNear(PlaceOn(corner->GetResult()->GetDomain(1), 0).Point, {3, 0, 0}, 1e-5);
  ExpectNear(PlaceOn(corner->GetResult()->GetDomain(1), 1).Point, {0, 3, 12}, 1e-5);
}

// An arc in one plane and a bent wire above it: the ends lie on the inputs, with their tangents.
TEST_F(Corner3D, BetweenCurvesThatPassEachOther) {
  ZorCircle* const circle = Factory->CreateCircle(ZorMathPlane({0, 0, 0}, ZorMathVector(1, 0, 0), ZorMathVector(0, 1, 0)), 30);
  // From about 11 to 80 degrees, so the wire is open and its ends lie away from the crossing.
  const ZorCrvLimits quarter(circle->CreateParam(0.2), circle->CreateParam(1.4));
  ZorBody* const arc = ZorTopBasicTools::CreateWireFromCurve(Factory, &Data, circle, &quarter, 1);
  ZorBody* const bent = Polyline({{-5, 10, 4}, {5, 8, 4}, {60, 45, 10}});
  const Operator corner = Make(arc, bent, 3);
  ASSERT_EQ(corner->Run(), 0);
  const ZorBody* const result = corner->GetResult();
  // Seen from above the wires cross, and a corner fits into each of the four angles.
  EXPECT_EQ(result->GetNumberOfDomains(), 4) << "a corner in each quarter";
  EXPECT_EQ(corner->GetNumberOfResults(), 4);
  for (int i = 1; i <= result->GetNumberOfDomains(); i++) {
    const Place start = PlaceOn(result->GetDomain(i), 0), end = PlaceOn(result->GetDomain(i), 1);
    EXPECT_NEAR(std::hypot(start.Point.X, start.Point.Y), 30, 1e-3);
    EXPECT_NEAR(start.Point.Z, 0, 1e-6);
    // The tangent of a circle about the origin at (x, y) is (-y, x). The sign depends on which way
    // the corner leaves, so the absolute value is compared.
    EXPECT_NEAR(std::abs(start.Tangent * ZorMathDirection(-start.Point.Y, start.Point.X, 0)), 1, 1e-6);
    // The second leg of the bent wire, on which all four corners end.
    const ZorMathLine line(ZorMathPoint(5, 8, 4), ZorMathPoint(60, 45, 10));
    EXPECT_NEAR(line.DistanceTo(end.Point), 0, 1e-3);
    EXPECT_NEAR(std::abs(end.Tangent * line.GetDirection()), 1, 1e-6);
    ExpectRound(*corner, result->GetDomain(i), 3);
  }
}

// Their tangents at the nearest points tell no plane. The corners' centres lie 3 from the line and 3 from the circle: on either
// side an arc of acos(-7 / 13).
TEST_F(Corner3D, BetweenALineAndACircleThatTouchesIt) {
  // Without lift the circle touches the line at the origin; with 0.5 it passes above it.
  for (const double lift : {0., 0.5}) {
    const ZorMathPoint centre(0, 10, lift);
    ZorCircle* const circle = Factory->CreateCircle(ZorMathPlane(centre, ZorMathVector(1, 0, 0), ZorMathVector(0, 1, 0)), 10);
    const Operator corner =
        Make(Polyline({{-50, 0, 0}, {50, 0, 0}}), ZorTopBasicTools::CreateWireFromCurve(Factory, &Data, circle, nullptr, 1), 3);
    ASSERT_EQ(corner->Run(), 0);
    const ZorBody* const result = corner->GetResult();
    ASSERT_EQ(result->GetNumberOfDomains(), 2);
    for (int i = 1; i <= 2; i++) {
      const Place start = PlaceOn(result->GetDomain(i), 0), end = PlaceOn(result->GetDomain(i), 1);
      // A centre 3 above the line and 10 + 3 = 13 from the circle's centre at height 10 gives x *
      // x = 169 - 49 = 120. The order of the two sides isn't fixed, so the sign comes from the
      // result.
      ExpectNear(start.Point, {start.Point.X > 0 ? std::sqrt(120) : -std::sqrt(120), 0, 0}, 1e-4);
      EXPECT_NEAR(end.Point.DistanceTo(centre), 10, 1e-4);
      ExpectRound(*corner, result->GetDomain(i), 3);
    }
    if (lift == 0) {
      // Two arcs of radius 3 make the factor 6. The formula holds in the plane; a lifted corner
      // also climbs and is longer.
      EXPECT_NEAR(LengthOf(result), 6 * std::acos(-7. / 13), 1e-6);
    }
  }
}

TEST_F(Corner3D, BetweenAWireAndAPoint) {
  ZorBody *const wire = Polyline({{-20, 0, 0}, {20, 0, 0}}), *const point = Point(0, 4, 3);
  // Swapping the inputs reverses the corner: it then starts in the point and ends on the wire.
  for (const bool isSwapped : {false, true}) {
    const Operator corner = isSwapped ? Make(point, wire, 5) : Make(wire, point, 5);
    ASSERT_EQ(corner->Run(), 0);
    // One corner on either side of the point, with contacts at x = 5 and x = -5.
    EXPECT_EQ(corner->GetResult()->GetNumberOfDomains(), 2);
    const ZorDomain* const first = corner->GetResult()->GetDomain(1);
    const Place atWire = PlaceOn(first, isSwapped ? 1 : 0), atPoint = PlaceOn(first, isSwapped ? 0 : 1);
    ExpectNear(atPoint.Point, {0, 4, 3}, 1e-6);
    // The point and the line span a plane, in which the point lies 5 above the line: the arc is a quarter.
    EXPECT_NEAR(std::abs(atWire.Point.X), 5, 1e-5);
    EXPECT_NEAR(std::abs(atWire.Tangent.X), 1, 1e-6);
    // The point has z / y = 3 / 4, and the middle of the arc has to keep that ratio to lie in the
    // same plane.
    EXPECT_NEAR(PlaceOn(first, 0.5).Point.Z / PlaceOn(first, 0.5).Point.Y, 0.75, 1e-6);
  }
}

// Stronger tangents keep to the inputs for longer; the ends stay.
TEST_F(Corner3D, Tensions) {
  double middle[2];
  for (const bool isStrong : {false, true}) {
    const Operator corner = Make(Polyline({{0, 0, 0}, {20, 0, 0}}), Polyline({{0, 0, 6}, {0, 20, 6}}), 5);
    // The direction is given, so that the two runs differ in their tensions alone.
    corner->SetInitialDirection({0, 0, 1});
    // Doubles the tension at the first line and keeps 1 at the second.
    if (isStrong) corner->SetTensions({2, 1});
    ASSERT_EQ(corner->Run(), 0);
    const ZorDomain* const wire = corner->GetResult()->GetDomain(1);
    ExpectNear(PlaceOn(wire, 0).Point, {5, 0, 0}, 1e-5);
    ExpectNear(PlaceOn(wire, 1).Point, {0, 5, 6}, 1e-5);
    // The height where the corner has turned by half.
    double low = 0, high = 1;
    // Halves the range until it is below 1e-9, about 30 steps. It relies on the corner starting
    // where x is greater than y and ending where y is greater.
    while (high - low > 1e-9) {
      const ZorMathPoint place = PlaceOn(wire, (low + high) / 2).Point;
      (place.X > place.Y ? low : high) = (low + high) / 2;
    }
    middle[isStrong] = PlaceOn(wire, low).Point.Z;
  }
  // Equal tensions climb evenly, so half the turn stands at half of the height 6. The stronger
  // start stays near the first line for longer and is still lower there.
  EXPECT_NEAR(middle[0], 3, 1e-5);
  EXPECT_LT(middle[1], 2.5);
}

TEST_F(Corner3D, FailsWhereThereIsNone) {
  ZorBody *const along = Polyline({{0, 0, 0}, {20, 0, 0}}), *const across = Polyline({{0, 0, 0}, {0, 20, 0}});
  // A body with two domains, which isn't a single wire.
  ZorBody* const two = Factory->CreateBody();
  for (const ZorBody* line : {along, across}) two->AddDomain(line->GetDomain(1));
  const struct {
    ZorBody *First, *Second;
    double Radius;
  } cases[] = {{along, across, 25},                             // the contacts would lie beyond the ends
               {along, Polyline({{30, 0, 0}, {40, 0, 0}}), 5},  // all in one line
               {along, Point(30, 0, 0), 5},
               {Point(0, 0, 0), Point(9, 0, 0), 5},
               {along, two, 5},
               {along, Factory->CreateBody(), 5}};
  for (const auto& one : cases) {
    const Operator corner = Make(one.First, one.Second, one.Radius);
    EXPECT_EQ(corner->Run(), 1) << "case " << &one - cases;
    EXPECT_FALSE(corner->GetResult());
  }
  // A missing input or missing data gives no operator at all, unlike the cases above.
  EXPECT_FALSE(CreateTop3DCorner(Factory, &Data, along, nullptr, 5));
  EXPECT_FALSE(CreateTop3DCorner(Factory, nullptr, along, across, 5));

  const Operator corner = Make(along, across, 5);
  // Both calls before Run return nothing, and each raises the count of notices by one.
  const unsigned notices = ZorGetQelnullCount();
  EXPECT_FALSE(corner->GetCurrentCorner(nullptr)) << "it has not run";
  EXPECT_EQ(corner->NextCorner(), 0);
  EXPECT_EQ(ZorGetQelnullCount(), notices + 2);
}

TEST_F(Corner3D, JournalTellsEveryCell) {
  ZorBody *const first = Polyline({{0, 0, 0}, {20, 0, 0}}), *const second = Polyline({{0, 0, 2}, {0, 20, 2}});
  const Operator corner = Make(first, second, 5, &Reported);
  ASSERT_EQ(corner->Run(), 0);
  ZorVertex *start = nullptr, *end = nullptr;
  ZorListPtrZorGeometry edges;
  ZorTopBasicTools::GetWireCells(corner->GetResult(), edges, start, end);
  // The new edge names the first wire's edge as its source, while the vertices name none and carry
  // 1 for the start and 2 for the end.
  const std::vector<Item> expected = {{ZorQelJournal::Creation, first->GetDomain(1)->GetCell(1), edges[1]},
                                      {ZorQelJournal::Creation, nullptr, start, 1},
                                      {ZorQelJournal::Creation, nullptr, end, 2}};
  EXPECT_EQ(Items(), expected);
  const auto* const item = Journal->Next(nullptr)->CastToReportItem();
  // The second source of the edge isn't part of the comparison above, so it is read from the
  // journal's first entry. The list counts from 1.
  EXPECT_EQ(item->GetFirstObjs()[2], second->GetDomain(1)->GetCell(1));
}

TEST_F(Corner3D, AnotherProcessGetsTheSame) {
  ZorBody *const first = Polyline({{-20, 0, 0}, {20, 0, 0}}), *const second = Polyline({{0, -20, 2}, {0, 20, 2}});
  std::vector<Operator> corners;
  for (int i = 0; i < 3; i++) corners.push_back(Make(first, second, 5));
  // The first operator keeps its defaults; the other two set different options, so that the replay
  // has to carry those as well.
  corners[1]->SetCurvatureOrientations(1, -1, 0);
  corners[1]->SetBeginOfCorner(2);
  corners[1]->SetTensions({1.5, 0.8});
  corners[2]->SetInitialDirection({0.1, 0, 2});
  corners[2]->SetCircleMode(ZorCircleComplementary, 0, 0);
  corners[2]->SetTangentOrientation(1, 1);
  // Options are set before this call, and just the runs happen inside it.
  const std::string report = ReplayElsewhere([&] {
    for (const Operator& corner : corners) EXPECT_EQ(corner->Run(), 0);
  });
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  EXPECT_EQ(report, "3 the same, 0 different, 0 refused");
}

// Half circles above each other, seen from the side, run to and fro on two lines that are no two radii apart.
TEST_F(Corner3D, CoaxialHalfCirclesHaveNone) {
  const double radius = 190.5, gap = 76.2;
  for (const gp_Dir& axis : {gp::DX(), gp::DY(), gp::DZ()})
    for (int turn = 0; turn < 64; turn++) {
      // Half a turn about the axis at the given height, starting at a multiple of 45 degrees.
      const auto half = [&](double height, int eighths) {
        const gp_Circ circle(gp_Ax2(gp_Pnt(127, 50.8, 38.1).Translated(gp_Vec(axis) * height), axis), radius);
        const double start = eighths * ZorPI / 4;
        return ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeEdge(circle, start, start + ZorPI).Shape());
      };
      // Remainder and quotient pair each of the eight starts below with each of the eight above:
      // turn 19 gives 135 and 90 degrees.
      const Operator corner = Make(half(0, turn % 8), half(gap, turn / 8), 152.8);
      EXPECT_EQ(corner->Run(), 1) << turn;
    }
}
