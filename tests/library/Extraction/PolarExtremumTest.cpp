/*
 * Checks the operator that finds the smallest and largest radius and angle of a wire, seen from an
 * origin in a plane, with angles counted from an axis. Create makes the operator over the shared
 * Floor, Run computes, and Get fetches values and bodies in the order smallest radius, largest
 * radius, smallest angle, largest angle, which is also the index used in the tables. ExpectBounds
 * checks such a set against samples of the wire, so it needs no known answer and serves exact
 * cases, random wires and faces of parts alike. The other tests look at history, leftovers,
 * refusals and recorded runs.
 */
#include <BRepBuilderAPI_MakeWire.hxx>
#include <TopoDS_Wire.hxx>
#include <array>
#include <gp_Circ.hxx>
#include <random>

#include "ZorTopPolarExtremumOperator.h"
#include "library/BasicTopology/Fixture.h"
#include "math/ZorMathSetOfPointsND.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/Bodies.h"
#include "support/Models.h"
#include "support/Replay.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"

class PolarExtremum : public BasicTopology {
 protected:
  struct Extremes {
    double Values[4] = {99, 99, 99, 99};  // smallest and largest radius, then angle
    ZorBody* Bodies[4] = {};
  };
  using Operator = std::unique_ptr<ZorTopPolarExtremumOperator>;
  Operator Create(ZorBody* iWire, const ZorMathPoint& iOrigin = {}, const ZorMathVector& iAxis = {1, 0, 0},
                  ZocTopPolarExtremum iKind = AllPolarExtrema) {
    return Operator(ZorCreateTopPolarExtremumOperator(Factory, &Data, iWire, Floor, Point(iOrigin), iAxis, iKind));
  }
  static Extremes Get(ZorTopPolarExtremumOperator& ioOperator, ZorQelJournalList* ioJournal = nullptr) {
    Extremes extremes;
    extremes.Bodies[0] = ioOperator.GetMinRadius(ioJournal, extremes.Values[0]);
    extremes.Bodies[1] = ioOperator.GetMaxRadius(ioJournal, extremes.Values[1]);
    extremes.Bodies[2] = ioOperator.GetMinAngle(ioJournal, extremes.Values[2]);
    extremes.Bodies[3] = ioOperator.GetMaxAngle(ioJournal, extremes.Values[3]);
    return extremes;
  }

  // Samples of the wire lie between the extremes, the nearest ones close to them, and the results are where they say.
  static void ExpectBounds(const ZorBody* iWire, const Extremes& iExtremes, const ZorMathPlane& iPolarPlane) {
    const double* const values = iExtremes.Values;
    // Width of the range from the smallest to the largest angle. A largest angle below the
    // smallest means that the range crosses the back of the axis, so a full turn is added: from
    // 120 to -120 degrees is -240 + 360 = 120. The margin of 1e-9 keeps rounding from turning an
    // empty range into a full turn.
    const double sector = values[3] - values[2] + (values[3] < values[2] - 1e-9 ? Zor2PI : 0);
    double low = 1e9, high = 0, least = 9, most = -9, widest = 0;  // between neighbouring samples
    for (const ZorEdge* edge : iWire->GetCells<ZorEdge>()) {
      double before = 9;
      for (int i = 0; i <= 2000; i++) {
        ZorCrvParam param;
        param.SetParam(i / 2000., edge->GetLimits());
        const ZorMathVector2D place = iPolarPlane.Project(edge->GetEdgeCurve()->Eval(param).Point) - ZorMathPoint2D();
        low = std::min(low, place.Norm());
        high = std::max(high, place.Norm());
        // Close to the origin the direction means nothing, so such a sample counts for the radius
        // alone.
        if (place.Norm() < 0.01) continue;
        // From the middle of the sector, so that none jumps.
        const double angle = std::remainder(std::atan2(place.Y, place.X) - values[2] - sector / 2, Zor2PI) + sector / 2;
        // The angle now counts from the smallest one. For the arc from 120 to 240 degrees the last
        // sample has atan2 = -120; less 120 and half the sector that is -300, brought to 60, and
        // with the 60 added again 120, the whole sector.
        least = std::min(least, angle);
        most = std::max(most, angle);
        if (before < 9) widest = std::max(widest, std::abs(std::remainder(angle - before, Zor2PI)));
        before = angle;
      }
    }
    const double step = 0.002 * (1 + high);  // how far samples may miss an extreme that is a corner
    // Samples lie on the wire, so they may pass an extreme by rounding alone; on the other side
    // they may fall short by the gap between them. With a largest radius of 9, step is 0.02.
    EXPECT_GE(low, values[0] - 1e-6);
    EXPECT_LE(low, values[0] + step);
    EXPECT_LE(high, values[1] + 1e-6);
    EXPECT_GE(high, values[1] - step);
    EXPECT_GE(least, -1e-6);
    EXPECT_LE(least, 0.002 + widest);
    EXPECT_LE(most, sector + 1e-6);
    EXPECT_GE(most, sector - 0.002 - widest);
    for (int kind = 0; kind < 4; kind++) {
      ASSERT_TRUE(iExtremes.Bodies[kind]);
      ASSERT_GT(iExtremes.Bodies[kind]->GetNumberOfDomains(), 0);
      for (const ZorVertex* vertex : iExtremes.Bodies[kind]->GetCells<ZorVertex>()) {
        const ZorMathVector2D place = iPolarPlane.Project(vertex->GetMathPoint()) - ZorMathPoint2D();
        // For an angle this is the distance of the vertex from the ray, radius times the sine of
        // the difference. That makes it a length like the error of a radius, lets a vertex at the
        // origin fit any angle, and treats -180 and 180 degrees as the same.
        const double off =
            kind < 2 ? place.Norm() - values[kind] : place.Norm() * std::sin(std::atan2(place.Y, place.X) - values[kind]);
        EXPECT_NEAR(off, 0, 0.001) << kind;
      }
    }
  }

  ZorBody* BodyFrom(const std::vector<TopoDS_Edge>& iEdges) {
    BRepBuilderAPI_MakeWire wire;
    // Each edge has to touch what was added before, so callers list the edges in order along the
    // wire.
    for (const TopoDS_Edge& edge : iEdges) wire.Add(edge);
    return ZorCreateBodyFromShape(Factory, wire.Wire());
  }
  static TopoDS_Edge Arc(double iRadius, double iFrom, double iTo, const gp_Pnt& iCentre = gp::Origin()) {  // degrees
    return BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(iCentre, gp::DZ(), gp::DX()), iRadius), iFrom * ZorDegreeToRadian,
                                   iTo * ZorDegreeToRadian);
  }
  static TopoDS_Edge EllipseArc(double iFrom, double iTo) {
    // Unlike Arc, this takes radians, and they are parameters of the ellipse rather than
    // directions seen from the origin. The half-axes are 5 along x and 3 along y.
    return BRepBuilderAPI_MakeEdge(gp_Elips(gp_Ax2(gp::Origin(), gp::DZ(), gp::DX()), 5, 3), iFrom, iTo);
  }
  static TopoDS_Edge Line(const gp_Pnt& iFrom, const gp_Pnt& iTo) { return BRepBuilderAPI_MakeEdge(iFrom, iTo); }
  ZorBody* Polygon(const std::vector<gp_Pnt>& iCorners) {
    std::vector<TopoDS_Edge> edges;
    for (std::size_t i = 0; i < iCorners.size(); i++) edges.push_back(Line(iCorners[i], iCorners[(i + 1) % iCorners.size()]));
    return BodyFrom(edges);
  }
  ZorBody* Join(ZorBody* ioFirst, const ZorBody* iSecond) {
    // Changes the first body and takes over just one domain of the second, which therefore must be
    // a single wire.
    ioFirst->AddDomain(iSecond->GetDomain(1));
    return ioFirst;
  }

  // Must stay before Floor: members are initialised in the order of their declaration, and the
  // initialiser of Floor hands Sides to MakePolygon.
  std::vector<ZorEdge*> Sides;
  ZorBody* const Floor = [this] {
    ZorTopBuilder builder(Factory);
    std::vector<ZorVertex*> corners;
    for (const ZorMathPoint& corner : {ZorMathPoint{-99, -99, 0}, {99, -99, 0}, {99, 99, 0}, {-99, 99, 0}})
      corners.push_back(builder.CreateVertex(corner));
    return BodyOf(MakePolygon(Factory, corners, Sides));
  }();
};

TEST_F(PolarExtremum, ClosedForms) {
  // Direction of the tangents from the origin to a circle of radius 2 whose centre is 5 away: the
  // sine is 2 / 5, which gives about 23.6 degrees.
  const double degree = ZorDegreeToRadian, turn = std::asin(0.4) / degree;
  const gp_Pnt at40(6 * std::cos(40 * degree), 6 * std::sin(40 * degree), 0);
  const gp_Pnt near40(2 * std::cos(40 * degree), 2 * std::sin(40 * degree), 0);
  // Where a wire keeps to an extreme along a stretch, the result holds that stretch instead of a
  // point. The arc of radius 5 over 120 degrees has no points for the radii but a length of 5 * 2
  // pi / 3 = 10 pi / 3, while its angles are reached at single points. Lengths left out of a row
  // are zero.
  const struct {
    const char* Name;
    ZorBody* Wire;
    // A wire round the origin has the range from -180 to 180. One that crosses the back has a
    // largest angle below the smallest: the arc from -60 to 200 is expected to give -60 and -160.
    std::array<double, 4> Values;   // angles in degrees
    std::array<int, 4> Points;      // alone, in each result
    // A line that passes the origin at 5e-4 counts as going through it for the angles, with
    // portions 4 and 3 long at 0 and 180 degrees, while its smallest radius stays 5e-4.
    std::array<double, 4> Lengths;  // of its portions
  } cases[] = {
      {"circle beside the origin", BodyFrom({Arc(2, 0, 360, {5, 0, 0})}), {3, 7, -turn, turn}, {1, 1, 1, 1}, {}},
      {"arc across the axis", BodyFrom({Arc(5, -60, 60)}), {5, 5, -60, 60}, {0, 0, 1, 1}, {10 * ZorPI / 3, 10 * ZorPI / 3}},
      {"arc across its back", BodyFrom({Arc(5, 120, 240)}), {5, 5, 120, -120}, {0, 0, 1, 1}, {10 * ZorPI / 3, 10 * ZorPI / 3}},
      {"arc up to the back", BodyFrom({Arc(5, 90, 180)}), {5, 5, 90, 180}, {0, 0, 1, 1}, {2.5 * ZorPI, 2.5 * ZorPI}},
      {"more than half a turn", BodyFrom({Arc(5, -60, 200)}), {5, 5, -60, -160}, {0, 0, 1, 1}, {65 * ZorPI / 9, 65 * ZorPI / 9}},
      {"circle round the origin", BodyFrom({Arc(5, 0, 360)}), {5, 5, -180, 180}, {0, 0, 1, 1}, {10 * ZorPI, 10 * ZorPI}},
      {"circle through the origin", BodyFrom({Arc(2, 0, 360, {2, 0, 0})}), {0, 4, -90, 90}, {1, 1, 1, 1}, {}},
      {"square",
       Polygon({{1, 1, 0}, {3, 1, 0}, {3, 3, 0}, {1, 3, 0}}),
       {ZorSQRT2, 3 * ZorSQRT2, std::atan(1 / 3.) / degree, std::atan(3) / degree},
       {1, 1, 1, 1},
       {}},
      {"square round the origin",
       Polygon({{-1, -1, 0}, {1, -1, 0}, {1, 1, 0}, {-1, 1, 0}}),
       {1, ZorSQRT2, -180, 180},
       {4, 4, 1, 1},
       {}},
      {"narrow slot",
       Polygon({{-9, -.01, 0}, {9, -.01, 0}, {9, .01, 0}, {-9, .01, 0}}),
       {.01, std::hypot(9, .01), -180, 180},
       {2, 4, 1, 1},
       {}},
      {"ellipse round the origin", Ellipse(5, 3), {3, 5, -180, 180}, {2, 2, 1, 1}, {}},
      {"ellipse cut beside its ends",
       BodyFrom({EllipseArc(0.02, 3), EllipseArc(3, Zor2PI + 0.02)}),
       {3, 5, -180, 180},
       {2, 2, 1, 1},
       {}},
      {"corner at the origin",
       Polygon({{0, 0, 0}, {4, 0, 0}, {4, 4, 0}}),
       {0, 4 * ZorSQRT2, 0, 45},
       {1, 1, 0, 0},
       {0, 0, 4, 4 * ZorSQRT2}},
      {"tiny edge at the origin",
       Polyline({{3, 3, 0}, {1e-4, 1e-4, 0}, {0, 0, 0}, {-3, 3, 0}}),
       {0, 3 * ZorSQRT2, 45, 135},
       {1, 2, 0, 0},
       {0, 0, (3 - 1e-4) * ZorSQRT2, 3 * ZorSQRT2}},
      {"line past the origin within the resolution",
       Polyline({{-3, 5e-4, 0}, {4, 5e-4, 0}}),
       {5e-4, std::hypot(4, 5e-4), 0, 180},
       {1, 1, 0, 0},
       {0, 0, 4, 3}},
      {"line through the origin",
       BodyFrom({Line({-3, -3, 0}, {2, 2, 0})}),
       {0, 3 * ZorSQRT2, -135, 45},
       {1, 1, 0, 0},
       {0, 0, 3 * ZorSQRT2, 2 * ZorSQRT2}},
      {"sector of a ring",
       BodyFrom({Line({2, 0, 0}, {6, 0, 0}), Arc(6, 0, 40), Line(at40, near40), Arc(2, 0, 40)}),
       {2, 6, 0, 40},
       {0, 0, 0, 0},
       {4 * ZorPI / 9, 12 * ZorPI / 9, 4, 4}},
      {"two wires",
       Join(BodyFrom({Arc(5, 30, 60)}), BodyFrom({Arc(8, -70, -20)})),
       {5, 8, -70, 60},
       {0, 0, 1, 1},
       {5 * ZorPI / 6, 20 * ZorPI / 9}},
      {"wires on both sides",
       Join(BodyFrom({Arc(5, 150, 170)}), BodyFrom({Line({-4, -4, 0}, {-4, -6, 0})})),
       {5, std::hypot(4, 6), 150, std::atan2(-6, -4) / degree},
       {0, 1, 1, 1},
       {5 * ZorPI / 9}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Name);
    const Operator polar = Create(test.Wire);
    ASSERT_EQ(polar->Run(), 0);
    const Extremes extremes = Get(*polar);
    ExpectBounds(test.Wire, extremes, ZorMathPlane());
    for (std::size_t kind = 0; kind < 4; kind++) {
      EXPECT_NEAR(extremes.Values[kind], test.Values[kind] * (kind < 2 ? 1 : degree), 1e-9) << kind;
      // Only points that stand alone are counted. The end vertices of a portion aren't, or the
      // sector of a ring couldn't have four zeros here.
      EXPECT_EQ(extremes.Bodies[kind]->GetDomains(0, 0).Size(), test.Points[kind]) << kind;
      EXPECT_NEAR(ZorBodyFigures(*extremes.Bodies[kind]).Length, test.Lengths[kind], 1e-6) << kind;
      EXPECT_TRUE(ZorIsSoundBody(*extremes.Bodies[kind])) << kind;
    }
  }
}

// Splines and polygons with corners anywhere, seen from anywhere.
TEST_F(PolarExtremum, BoundsRandomWires) {
  std::mt19937 random(7);
  std::uniform_real_distribution<double> place(-20, 20);
  for (int round = 0; round < 60; round++) {
    SCOPED_TRACE(round);
    std::vector<ZorMathPoint> points;
    const int count = 3 + round % 6;
    for (int i = 0; i < count; i++) points.push_back({place(random), place(random), 0});
    ZorBody* wire = nullptr;
    if (round % 3 == 0) {
      wire = Polyline(points);
    } else {
      ZorMathSetOfPointsND set(3);
      for (const ZorMathPoint& point : points) set.AddPoint(point);
      wire = ZorTopBasicTools::CreateWireFromCurve(Factory, &Data, Factory->CreateCurve(&set, nullptr), nullptr,
                                                   round % 3 == 1 ? 1 : -1);
    }
    const ZorMathPoint origin(place(random), place(random), 0);
    const double angle = place(random);
    // The axis leans out of the plane by 0.5, and the operator has to use its part in the plane.
    // The expected polar plane is therefore built from X and Y alone.
    const ZorMathVector axis(std::cos(angle), std::sin(angle), 0.5);
    const Operator polar = Create(wire, origin, axis);
    ASSERT_EQ(polar->Run(), 0);
    ExpectBounds(wire, Get(*polar), ZorMathPlane(origin, ZorMathVector(axis.X, axis.Y, 0), ZorMathVector(-axis.Y, axis.X, 0)));
  }
}

TEST_F(PolarExtremum, BoundsFacesOfParts) {
  for (const char* name : {"part-11", "part-3"}) {
    const TopoDS_Shape shape = ReadPart(name);
    if (shape.IsNull()) GTEST_SKIP() << "no parts";
    ZorBody* const body = ZorCreateBodyFromShape(Factory, shape);
    int measured = 0;
    for (ZorFace* face : body->GetCells<ZorFace>()) {
      auto* const plane = dynamic_cast<ZorPlane*>(face->GetSurface());
      if (!plane) continue;
      SCOPED_TRACE(std::string(name) + " face " + std::to_string(face->GetPersistentTag()));
      ZorBody* const loops = Factory->CreateBody();
      for (const ZorDomain* loop : face->GetOwnDomains()) {
        std::vector<ZorCellUse> edges;
        // The loops, holes included, are rebuilt as wires with the same edges and senses, since
        // the operator refuses a body that isn't made of wires.
        for (const ZorDomain::Entry& entry : loop->GetEntries()) edges.push_back({entry.Cell.Get(), entry.Orientation});
        loops->AddDomain(ZorTopBuilder(Factory).CreateWire(edges));
      }
      const ZorMathPlane own = plane->GetMathPlane();
      const ZorMathPoint inside = plane->EvalPoint(face->GetInsideParam());
      // At the inner point itself the border must take up exactly a full turn. With the origin 600
      // away along the second direction it has to take up less, as seen from outside the face.
      for (const double away : {0., 600.}) {
        const ZorMathPoint origin = inside + own.GetSecondDirection() * away;
        const Operator polar(ZorCreateTopPolarExtremumOperator(Factory, &Data, loops, BodyOf(face), Point(origin),
                                                               own.GetFirstDirection(), AllPolarExtrema));
        ASSERT_EQ(polar->Run(), 0);
        const Extremes extremes = Get(*polar);
        ExpectBounds(loops, extremes, ZorMathPlane(origin, own.GetFirstDirection(), own.GetSecondDirection()));
        // The border runs round every inner point.
        EXPECT_EQ(extremes.Values[3] - extremes.Values[2] == Zor2PI, away == 0);
      }
      measured++;
    }
    EXPECT_GT(measured, 0);
  }
}

// Every place tells the origin and what it lies on.
TEST_F(PolarExtremum, JournalLeadsToTheWire) {
  // An open wire: nearest at its start, farthest at an inner corner, the least angle along its first edge.
  ZorBody* const wire = Polyline({{2, 0, 0}, {5, 0, 0}, {6, 6, 0}, {3, 5, 0}});
  const ZorListPtrZorEdge edges = wire->GetCells<ZorEdge>();
  const Operator polar = Create(wire);
  ASSERT_EQ(polar->Run(), 0);
  const Extremes extremes = Get(*polar, Journal);
  // The order is used below: the origin point comes first, then the cells on which the place lies.
  const auto originsOf = [&](ZorGeometry* cell) {
    ZorQelJournal::Objects origins;
    Journal->FindFirsts(cell, origins);
    return std::vector<ZorGeometry*>(origins.begin(), origins.end());
  };
  const auto onlyCell = [&](int kind, int dimension) { return extremes.Bodies[kind]->GetCells(dimension)[1]; };
  // The radii at the corners are 2, 5, 6 * sqrt(2) and sqrt(34), so the start is nearest and the
  // third corner farthest. A place at the free end of the wire leads to its vertex, one at an
  // inner corner to both edges that meet there.
  std::vector<ZorGeometry*> nearest = originsOf(onlyCell(0, 0)), farthest = originsOf(onlyCell(1, 0));
  ASSERT_EQ(nearest.size(), 2u);
  EXPECT_EQ(nearest[1], edges[1]->GetStartVertex());
  ASSERT_EQ(farthest.size(), 3u);
  EXPECT_EQ(farthest[0], nearest[0]);  // the origin
  EXPECT_EQ(farthest[1], edges[2]);
  EXPECT_EQ(farthest[2], edges[3]);
  EXPECT_EQ(originsOf(onlyCell(2, 1)), (std::vector<ZorGeometry*>{nearest[0], edges[1]}));
  EXPECT_EQ(originsOf(extremes.Bodies[3])[0], wire);
  for (const ZorBody* body : extremes.Bodies)
    for (ZorCell* cell : body->GetCells()) EXPECT_GE(originsOf(cell).size(), 2u);
}

TEST_F(PolarExtremum, AnswersWhatWasAskedAndKeepsNothingElse) {
  ZorBody* const wire = Polyline({{2, 0, 0}, {5, 0, 0}, {6, 6, 0}});
  Operator polar = Create(wire, {}, {0, 0, 1}, MaxPolarRadius);  // radii need no axis
  // Taken after Create, so it is what Run makes that has to be gone with the operator, here a
  // largest radius that nobody fetched.
  const int before = Factory->GetNumberOfObjects();
  EXPECT_EQ(polar->Run(), 0);
  double value = 42;
  // A kind that wasn't asked for gives no body and leaves value alone, as against the -1 after a
  // failed run.
  EXPECT_FALSE(polar->GetMinRadius(nullptr, value));
  EXPECT_EQ(value, 42);
  polar = nullptr;
  EXPECT_EQ(Factory->GetNumberOfObjects(), before);
}

TEST_F(PolarExtremum, RefusesByKey) {
  ZorBody* const wire = Polyline({{2, 0, 0}, {5, 0, 0}});
  ZorBody* const skin = SkinOf(MakeBox(gp_Pnt(0, 0, 0), gp_Pnt(1, 1, 1)));
  ZorBody* const point = Point(0, 0, 0);
  const ZorMathVector ahead(1, 0, 0), up(0, 0, 1);
  const struct {
    ZorBody *Wire, *Shell, *Origin;
    ZorMathVector Axis;
    const char* Error;  // empty: no operator
  } cases[] = {
      {nullptr, Floor, point, ahead, ""},
      {Factory->CreateBody(), Floor, point, ahead, ""},
      {wire, nullptr, point, ahead, ""},
      {wire, Floor, nullptr, ahead, ""},
      {point, Floor, point, ahead, "TopOpInNonWireBody_ERR_5009"},
      {wire, skin, point, ahead, "TopOpInMultiSurfaces_ERR_5002"},
      {wire, wire, point, ahead, "TopOpInInvalidDimension 2"},
      {wire, Floor, wire, ahead, "TopOpInInvalidDimension 0"},
      {wire, Floor, point, up, "TopOpInPolarExtremumDirPerpendicularToPlane_ERR_6651"},
      {wire, Floor, point, {}, "TopOpInPolarExtremumDirPerpendicularToPlane_ERR_6651"},
  };
  for (const auto& test : cases)
    EXPECT_EQ(ErrorOf([&] {
                EXPECT_FALSE(ZorCreateTopPolarExtremumOperator(Factory, &Data, test.Wire, test.Shell, test.Origin, test.Axis,
                                                               AllPolarExtrema));
              }),
              test.Error);
  // Older levels take an axis without a direction in the plane: the radii need none.
  Data = DataOfLevel(ZorQelVersionLevel_PolarExtremum_DirectionCheck - 1);
  // Create passes on the changed Data, so this operator and the last one of the test work at the
  // older level. The vector up is normal to Floor, which the table above expects to be refused.
  const Operator older = Create(wire, {}, up);
  ASSERT_TRUE(older);
  EXPECT_EQ(older->Run(), 0);
  EXPECT_NEAR(Get(*older).Values[0], 2, 1e-9);
  EXPECT_NEAR(Get(*older).Values[1], 5, 1e-9);

  // One edge of several that leaves the plane: no extreme of the others is passed off as the wire's.
  const Operator polar = Create(Polyline({{2, 0, 0}, {5, 0, 0}, {5, 5, 1}}));
  // The first edge lies in the plane and alone would give radii from 2 to 5; the second climbs to
  // z = 1. Creating the operator doesn't look at this, so the refusal comes from Run.
  EXPECT_EQ(ErrorOf([&] { polar->Run(); }), "TopOpIntInvalidInput the wire doesn't lie in the plane");
  double value = 0;
  EXPECT_FALSE(polar->GetMinRadius(nullptr, value));
  EXPECT_EQ(value, -1);
}

TEST_F(PolarExtremum, ComparesWithARecordedRun) {
  const Operator near = Create(BodyFrom({Arc(5, -60, 60)})), far = Create(BodyFrom({Arc(5.01, -60, 60)}));
  near->Run();
  far->Run();
  ZorQelStream written(Factory);
  near->WriteOutput(written);
  std::ostringstream text;
  ZorQelOutput report(&text);
  // Two streams over the same bytes, so that each comparison reads from the start.
  ZorQelStream same(written.GetBytes(), Factory), other(written.GetBytes(), Factory);
  EXPECT_TRUE(near->ValidateOutput(same, report, 4));
  // Has to be checked before far is compared, because both reports go to the same text.
  EXPECT_EQ(text.str().find("<**"), std::string::npos) << text.str();
  EXPECT_FALSE(far->ValidateOutput(other, report, 4));
  EXPECT_NE(text.str().find("<** result and reference scalar are different (5 != 5.01)"), std::string::npos) << text.str();
}

TEST_F(PolarExtremum, IsTheSameInAnotherProcess) {
  const Operator all = Create(BodyFrom({Arc(5, -60, 60)})), one = Create(Ellipse(5, 3), {}, {0, 1, 0}, MinPolarRadius);
  const std::string report = ReplayElsewhere([&] {
    all->Run();
    one->Run();
  });
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  EXPECT_EQ(report, "2 the same, 0 different, 0 refused");
}
