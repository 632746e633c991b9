/*
 * Checks the way from a length or ratio to a point on a wire and back again, on open, closed and
 * partly reversed wires. Most expected values come from simple figures whose lengths can be added
 * by hand, above all the three steps of length 3, 4 and 3. Some tests replace the fixture's Data
 * to see how the version level changes an answer. The last ones join wires that meet on a support
 * and look at the edges that remain.
 */
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepGProp.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <GProp_GProps.hxx>
#include <cmath>

#include "ZorBodyFromLengthOnWire.h"
#include "ZorComputePointOnWire.h"
#include "ZorConcatenateEdgesForPointDir.h"
#include "ZorLengthFromBodyOnWire.h"
#include "ZorStaticGlobalRatio.h"
#include "ZorTopGeodesicLineOperator.h"
#include "library/BasicTopology/Fixture.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/Solids.h"

class WireLength : public BasicTopology {
 protected:
  static ZorWire* WireOf(const ZorBody* iBody) { return static_cast<ZorWire*>(iBody->GetDomain(1)); }
  static ZorVertex* FirstVertexOf(const ZorBody* iBody) {
    short orientation = 1;
    const auto* const edge = static_cast<const ZorEdge*>(iBody->GetDomain(1)->GetCell(1, &orientation));
    // An edge used against its own sense is entered at its end vertex, so that one comes first on
    // the wire.
    return orientation == 1 ? edge->GetStartVertex() : edge->GetEndVertex();
  }
  // Reports a missing result without ending the test. The default point returned then keeps the
  // caller from reading through a null vertex.
  ZorMathPoint PointAt(const ZorBody* iWire, ZorVertex* iFrom, double iLength,
                       ZorBodyFromLengthOnWire::ZorLengthType iType = ZorBodyFromLengthOnWire::LengthAbsolute) {
    ZorBodyFromLengthOnWire point(Factory, &Data, WireOf(iWire), iFrom, iLength, iType, 0);
    EXPECT_TRUE(point.GetResult());
    return point.GetVertex() ? point.GetVertex()->GetMathPoint() : ZorMathPoint();
  }
  // 3 along x, 4 along y, 3 back along x, the middle edge reversed in the wire.
  ZorBody* Steps() {
    const ZorBody* const there = Polyline({{0, 0, 0}, {3, 0, 0}});
    const ZorBody* const side = Polyline({{3, 4, 0}, {3, 0, 0}});
    const ZorBody* const back = Polyline({{3, 4, 0}, {0, 4, 0}});
    ZorListPtrZorCell edges;
    for (const ZorBody* wire : {there, side, back}) edges.Append(wire->GetDomain(1)->GetCell(1));
    // The side edge runs down from (3, 4, 0) to (3, 0, 0). Its sense of -1 turns it round, so that
    // the wire goes up there and stays connected.
    return BodyOf(edges, {1, -1, 1});
  }
};

TEST_F(WireLength, AlongAnOpenWire) {
  ZorBody* const wire = Steps();
  ZorVertex* const start = FirstVertexOf(wire);
  struct Case {
    double Length;
    ZorMathPoint Point;
    // Signed length past the wire: positive after its end, negative before its start, 0 on the
    // wire.
    double Beyond;
  };
  // The wire is 10 long. Length 5 is 3 along x and 2 up, giving (3, 2, 0); length 8 is 3 + 4 and
  // then 1 back, giving (2, 4, 0).
  const Case cases[] = {
      {0, {0, 0, 0}, 0},
      {1, {1, 0, 0}, 0},
      {3, {3, 0, 0}, 0},
      {5, {3, 2, 0}, 0},
      {8, {2, 4, 0}, 0},
      {10, {0, 4, 0}, 0},
      // On the tangents past either end.
      {12, {-2, 4, 0}, 2},
      {-2, {-2, 0, 0}, -2},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.Length);
    ZorBodyFromLengthOnWire point(Factory, &Data, WireOf(wire), start, test.Length, ZorBodyFromLengthOnWire::LengthAbsolute, 1);
    EXPECT_EQ(point.Run(), 0);
    ASSERT_TRUE(point.GetVertex());
    ExpectNear(point.GetVertex()->GetMathPoint(), test.Point);
    // No case expects -1, so a value that IsOnWire leaves unset is noticed.
    double beyond = -1;
    EXPECT_EQ(point.IsOnWire(beyond), test.Beyond == 0);
    EXPECT_NEAR(beyond, test.Beyond, 1e-9);

    // And back: the length from the start to that point.
    if (test.Beyond != 0) continue;
    ZorBody* const found = point.GetResult();
    ZorLengthFromBodyOnWire length(Factory, &Data, BodyOf(start), found, wire, 0);
    EXPECT_NEAR(length.GetDistance(), test.Length, 1e-9);
    // On an open wire the length has a sign: swapping the two bodies negates it.
    ZorLengthFromBodyOnWire reverse(Factory, &Data, found, BodyOf(start), wire, 0);
    EXPECT_NEAR(reverse.GetDistance(), -test.Length, 1e-9);
  }
  // A place with a vertex is that vertex.
  ZorBodyFromLengthOnWire end(Factory, &Data, WireOf(wire), start, 1, ZorBodyFromLengthOnWire::LengthRatio, 0);
  ZorVertex *first = nullptr, *last = nullptr;
  WireOf(wire)->GetExtremities(first, last);
  EXPECT_EQ(end.GetVertex(), last);
}

TEST_F(WireLength, RoundAClosedWire) {
  ZorBody* const ellipse = Ellipse(5, 3);
  ZorVertex* const start = FirstVertexOf(ellipse);
  double whole = 0;
  for (const ZorEdge* edge : ellipse->GetCells<ZorEdge>()) whole += edge->GetLength();
  EXPECT_NEAR(whole, 25.5269989, 1e-7);

  const auto ratio = ZorBodyFromLengthOnWire::LengthRatio;
  const ZorMathPoint quarter = PointAt(ellipse, start, 0.25, ratio);
  // From an end of the long axis, a quarter of the length leads to an end of the short one by
  // symmetry. The absolute value leaves open which way round the wire runs.
  EXPECT_NEAR(std::abs(quarter.Y), 3, 1e-9);
  ExpectNear(PointAt(ellipse, start, 2.25, ratio), quarter);
  ExpectNear(PointAt(ellipse, start, 1, ratio), start->GetMathPoint());
  // A thousand whole turns drop out, and three quarters backwards is one quarter forwards. The
  // wider tolerance allows for rounding at a length of about 25546.
  ExpectNear(PointAt(ellipse, start, -1000.75 * whole), quarter, 1e-8);

  ZorBody* const origin = BodyOf(start);
  ZorBody* const there = ZorCreateTopPointOnWire(Factory, &Data, ellipse, 0.25, origin, ZocTopPointRatio);
  EXPECT_NEAR(ZorLengthFromBodyOnWire(Factory, &Data, origin, there, ellipse, 0).GetDistance(), whole / 4, 1e-9);
  // On a closed wire the length is taken forwards, so swapping the ends gives the rest of the way
  // round instead of a negative value.
  EXPECT_NEAR(ZorLengthFromBodyOnWire(Factory, &Data, there, origin, ellipse, 0).GetDistance(), whole * 3 / 4, 1e-9);
}

TEST_F(WireLength, OlderLevelsEndPointsTheirWay) {
  // A quarter of an ellipse, up to the end of its short axis: the derivative there is its long half axis.
  const gp_Elips ellipse(gp_Ax2(gp::Origin(), gp::DZ(), gp::DX()), 5, 3);
  ZorBody* const wire = ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeEdge(ellipse, 0, M_PI / 2).Shape());
  ZorVertex* const start = FirstVertexOf(wire);
  const double whole = wire->GetCells<ZorEdge>()[1]->GetLength();
  struct Case {
    int Level;
    bool SharesStart;
    ZorMathPoint TwoBeyond;
  };
  // The edge ends at (0, 3, 0) with the derivative (-5, 0, 0). Up to the middle level, 2 beyond
  // multiplies that derivative and gives x = -10; the last level goes a true length of 2 and gives
  // x = -2.
  const Case cases[] = {
      {0, false, {-10, 3, 0}},
      {ZorQelVersionLevel_BodyFromLengthOnWire_StabilizeExtremity, true, {-10, 3, 0}},
      {ZorQelVersionLevel_PointOnCurve_Off_Curve, true, {-2, 3, 0}},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.Level);
    // The operators get the address of Data, also through PointAt, so the level must be set before
    // they are made.
    Data = DataOfLevel(test.Level);
    ZorBodyFromLengthOnWire nowhere(Factory, &Data, WireOf(wire), start, 0, ZorBodyFromLengthOnWire::LengthAbsolute, 0);
    ASSERT_TRUE(nowhere.GetVertex());
    // At length 0 the lowest level makes another vertex at the same place, while the later ones
    // give back the start vertex itself.
    EXPECT_EQ(nowhere.GetVertex() == start, test.SharesStart);
    ExpectNear(nowhere.GetVertex()->GetMathPoint(), {5, 0, 0});
    ExpectNear(PointAt(wire, start, whole + 2), test.TwoBeyond);
  }
}

TEST_F(WireLength, RoundATriangleByLevel) {
  ZorTopBuilder builder(Factory);
  ZorVertex* const corners[] = {builder.CreateVertex({0, 0, 0}), builder.CreateVertex({3, 0, 0}),
                                builder.CreateVertex({3, 4, 0})};
  // Makes an edge between two given corners, so that neighbouring sides share their vertices. The
  // parameter runs from 0 to the distance of the corners, which is 5 for the slanted side.
  const auto side = [&](ZorVertex* from, ZorVertex* to) {
    const ZorMathVector along = to->GetMathPoint() - from->GetMathPoint();
    ZorLine* const line = Factory->CreateLine(ZorMathLine(from->GetMathPoint(), along));
    ZorEdgeCurve* const curve = ZorGeoFactoryProtected::GetFactoryProtectedInterface(Factory)->CreateSimCurve(line);
    return builder.CreateEdge(curve, 1, from, curve->CreateParam(0), to, curve->CreateParam(along.Norm()));
  };
  ZorListPtrZorCell sides(side(corners[0], corners[1]));
  // Built from the third corner to the second, against the way round, which is why its sense below
  // is -1.
  sides.Append(side(corners[2], corners[1]));
  sides.Append(side(corners[2], corners[0]));
  ZorBody* const wire = BodyOf(sides, {1, -1, 1});
  ZorBody* const from = Point(3, 1, 0);
  ZorBody* const to = Point(1, 0, 0);
  // Along the wire the first point lies at 3 + 1 = 4 and the second at 1, on a round of 12. The
  // lowest level gives 1 - 4 = -3; going forwards past the start gives 12 - 3 = 9.
  const std::pair<int, double> cases[] = {
      {0, -3},                                          // by the order on the wire
      {ZorQelVersionLevel_LengthOnClosedWire, 7},       // forward, but the reversed side is left at its wrong end
      {ZorQelVersionLevel_LengthOnWire_Orientation, 9}  // 3 + 5 + 1
  };
  for (const auto& [level, length] : cases) {
    Data = DataOfLevel(level);
    EXPECT_NEAR(ZorLengthFromBodyOnWire(Factory, &Data, from, to, wire, 0).GetDistance(), length, 1e-9) << level;
  }
}

TEST_F(WireLength, TellsThePlacesOnTheWire) {
  ZorBody* const wire = Steps();
  ZorMathPoint start, end;
  // Both points lie beside the wire and are measured from their nearest places on it: 2 left on
  // the first edge and 2 up the second make 4.
  const ZorLengthFromBodyOnWire length(Factory, &Data, Point(1, -1, 0), Point(4, 2, 0), wire, 0);
  EXPECT_NEAR(length.GetDistance(&start, &end), 4, 1e-9);
  ExpectNear(start, {1, 0, 0});
  ExpectNear(end, {3, 2, 0});
}

TEST_F(WireLength, RatiosAndPlaces) {
  ZorBody* const wire = Steps();
  const auto edges = wire->GetCells<ZorEdge>();
  double ratio = -1;
  EXPECT_EQ(StaticGlobalRatio::ZorGRFromMathPoint(wire, &Data, {3, 2, 0}, ratio), 0);
  EXPECT_NEAR(ratio, 0.5, 1e-12);
  // A quarter along the reversed edge is three quarters along its part of the way.
  EXPECT_EQ(StaticGlobalRatio::ZorGRFromLocale(wire, edges[2], 0.25, ratio, &Data), 0);
  // The reversed edge begins after 3 of 10, so this is (3 + 0.75 * 4) / 10.
  EXPECT_NEAR(ratio, 0.6, 1e-12);
  ZorEdge* edge = nullptr;
  double local = -1;
  EXPECT_EQ(StaticGlobalRatio::ZorLocaleFromGR(wire, 0.6, edge, local, &Data), 0);
  EXPECT_EQ(edge, edges[2]);
  EXPECT_NEAR(local, 0.25, 1e-12);
  // A ratio past the end of an open wire is not wrapped round: the call returns 1 and clears the
  // edge that the call before had set.
  EXPECT_EQ(StaticGlobalRatio::ZorLocaleFromGR(wire, 1.5, edge, local, &Data), 1);
  EXPECT_FALSE(edge);

  ZorMathPoint half;
  EXPECT_EQ(StaticGlobalRatio::ZorMathPointFromGR(wire, &Data, 0.5, half), 0);
  ExpectNear(half, {3, 2, 0});
  // The two calls that deal in points are listed, in the order they were made. Those that turn an
  // edge and its local ratio into a ratio on the wire, or back, leave no entry.
  EXPECT_EQ(Newest->GetFeatures(),
            (std::vector<std::string>{"StaticGlobalRatio::ZorGRFromMathPoint", "StaticGlobalRatio::ZorMathPointFromGR"}));

  const std::unique_ptr<ZorComputePointOnWire> point(ZorCreateComputePointOnWire(Factory, &Data, wire, 0.5));
  ZorMathPoint place;
  // The point can be asked for after Run; before it the call throws.
  EXPECT_EQ(ErrorOf([&] { point->GetPoint(place); }), "TopOpIntInvalidInput");
  EXPECT_EQ(point->Run(), 0);
  point->GetPoint(place);
  ExpectNear(place, {3, 2, 0});
  // Giving a point turns the same operator to the opposite question, and the next Run yields the
  // ratio: (3 + 4) / 10.
  point->SetPoint({3, 4, 0});
  EXPECT_EQ(point->Run(), 0);
  double value = 0;
  point->GetValue(value);
  EXPECT_NEAR(value, 0.7, 1e-12);
  EXPECT_EQ(ErrorOf([&] { ZorCreateComputePointOnWire(Factory, &Data, wire, 1.01); }), "TopOpIntInvalidInput");
}

TEST_F(WireLength, TheNewVertexSplitsTheEdgeItLiesOn) {
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeBox(10, 10, 10).Shape());
  const auto edges = solid->GetCells<ZorEdge>();
  // The wire is made from an edge of the solid itself, so splitting that edge must show in both
  // bodies.
  ZorBody* const wire = BodyOf(edges[1]);
  ZorBodyFromLengthOnWire point(Factory, &Data, WireOf(wire), edges[1]->GetStartVertex(), 4,
                                ZorBodyFromLengthOnWire::LengthAbsolute, 1);
  // Has to come before Run, which does the splitting in the solid.
  point.SetLayDown(solid, 1);
  point.Run();
  // A box has 12 edges, and one of them is now two.
  EXPECT_EQ(solid->GetCells<ZorEdge>().Size(), 13);
  EXPECT_TRUE(solid->Contains(point.GetVertex()));
  EXPECT_EQ(WireOf(wire)->GetNumberOfCells(), 2);
  EXPECT_EQ(point.GetVertex()->GetBounded(solid).Size(), 4);  // two edges, two faces
}

TEST_F(WireLength, WiresThatMeetBecomeOneOnTheirSupport) {
  ZorBody* const skin = SkinOf(BRepPrimAPI_MakeCylinder(10, 50).Shape());
  // Screw lines from one point, up and down again.
  const auto screw = [&](double sense) {
    const std::unique_ptr<ZorTopGeodesicLineOperator> line(
        ZorCreateTopGeodesicLineOperatorFromDirection(Factory, &Data, skin, Point(10 * std::cos(1), 10 * std::sin(1), 25),
                                                      ZorMathVector(-std::sin(1), std::cos(1), 0.5) * sense, 0, 6));
    line->Run();
    return line->GetResult();
  };
  ZorBody* other = screw(-1);
  // The second wire is passed as a variable because the call sets it to null.
  const ZorBody* const joined = ZorConcatenateEdgesForPointDir(Factory, &Reported, skin, screw(1), other, 0, 0);
  EXPECT_FALSE(other);
  ASSERT_TRUE(joined);
  const auto edges = joined->GetCells<ZorEdge>();
  // Both lines leave the same point in opposite directions along one helix, so 6 and 6 become a
  // single edge of 12.
  ASSERT_EQ(edges.Size(), 1);
  EXPECT_NEAR(edges[1]->GetLength(), 12, 1e-4);

  ZorBody* away = Polyline({{0, 0, 20}, {1, 0, 20}});
  EXPECT_FALSE(ZorConcatenateEdgesForPointDir(Factory, &Data, skin, Polyline({{0, 0, 20}, {0, 1, 20}}), away, 0, 0));
  // Both wires start on the axis, 10 away from the skin, so nothing is joined. The second wire is
  // set to null here too, so a null there does not tell success; the returned body does.
  EXPECT_FALSE(away);
}

TEST_F(WireLength, WiresThatMeetLoseAnEdgeBelowTheResolution) {
  ZorBody* const floor = BodyOf(CellsAtHeight<ZorFace>(SkinOf(BRepPrimAPI_MakeBox(20, 20, 20).Shape()), 20));
  // The edge of 0.0008 in the middle is the one to vanish, leaving the two long ones. The
  // tolerance of 0.001 below is wide enough for the length lost with it.
  ZorBody* other = Polyline({{15, 5, 20}, {15, 5.0008, 20}, {15, 15, 20}});
  const ZorBody* const joined =
      ZorConcatenateEdgesForPointDir(Factory, &Data, floor, Polyline({{5, 5, 20}, {15, 5, 20}}), other, 1, 0);
  ASSERT_TRUE(joined);
  EXPECT_EQ(joined->GetCells<ZorEdge>().Size(), 2);
  EXPECT_NEAR(joined->GetCells<ZorEdge>()[1]->GetLength() + joined->GetCells<ZorEdge>()[2]->GetLength(), 20, 0.001);
}

// Only the edges that meet have to lie on the support when these alone are laid down. Each edge is told from where it comes.
TEST_F(WireLength, JoinsWiresThatLieOnTheSupportWhereTheyMeet) {
  ZorBody* const skin = SkinOf(MakeBox({0, 0, 0}, {10, 10, 10}));
  for (const int laysDownJoin : {0, 1}) {
    ZorBody* const wire = Polyline({{-5, 5, 13}, {1, 5, 10}, {4, 5, 10}});
    // Taken before the join, since the journal is asked about these first edges afterwards.
    const ZorListPtrZorCell edges = wire->GetCells(1);
    ZorBody* other = Polyline({{4, 5, 10}, {9, 5, 10}, {9, 5, 15}});
    ZorBody* const joined = ZorConcatenateEdgesForPointDir(Factory, &Reported, skin, wire, other, 1, laysDownJoin);
    EXPECT_FALSE(other);
    // The far ends of both wires leave the top of the box at z = 10. With 0 they count as well and
    // the join fails; with 1 the two edges that meet at (4, 5, 10) are enough.
    EXPECT_EQ(joined != nullptr, laysDownJoin == 1);
    if (!joined) continue;
    const ZorListPtrZorEdge made = joined->GetCells<ZorEdge>();
    ASSERT_EQ(made.Size(), 3);
    // The two edges on the top are in line and merge into 3 + 5 = 8. The slanted one before and
    // the upright one after stay as they were.
    const double lengths[] = {std::hypot(6, 3), 8, 5};
    for (int i = 1; i <= 3; i++) EXPECT_NEAR(made[i]->GetLength(), lengths[i - 1], 1e-6);
    // The third edge comes from the other wire, so it has no counterpart in edges.
    for (const int i : {1, 2}) {
      ZorQelJournal::Objects origins;
      Journal->FindFirsts(made[i], origins);
      EXPECT_TRUE(origins.Locate(edges[i])) << i;
    }
  }
}
