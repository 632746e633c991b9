/*
 * Tests the helix operator against closed formulas: lengths, end points, turns about the axis and
 * single places along the wire. Most tests make an operator with the fixture, set a taper, profile
 * or pitch law on it, run it through RunOf and measure the wire that comes back. The others cover
 * the errors for bad input, the journal, and a replay in another process. Angles are in radians,
 * and the usual helix has radius 10 and pitch 5 about the z axis, so that expected numbers carry
 * over from one test to the next.
 */
#include <numbers>
#include <set>

#include "Fixture.h"
#include "ZorTopHelixOperator.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/Replay.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"

namespace {

constexpr double TurnOfHelix = 2 * std::numbers::pi;

class Helix : public BasicTopology {
 protected:
  using Operator = std::unique_ptr<ZorTopHelixOperator>;

  // About the z axis, from (10, 0, 0).
  Operator Make(double iEndAngle, double iPitch = 5, int iSense = 1, ZorTopData* iData = nullptr) {
    // Without data of its own the helix uses Data and isn't journaled. Every call makes a new axis
    // and origin point.
    return Operator(
        ZorCreateTopHelixOperator(Factory, iData ? iData : &Data, Axis(), 1, Point(10, 0, 0), 0, iEndAngle, iPitch, iSense));
  }
  // Only the line matters, not where it ends: a helix of 60 turns climbs to 300 along this axis of
  // 100.
  ZorBody* Axis() { return Polyline({{0, 0, 0}, {0, 0, 100}}); }
  // The plane of x and z, as a face.
  ZorBody* Plane() {
    // The box starts at y = 0, so the wanted face is the one with all its vertices there. It
    // reaches 200 to either side, which leaves room for the profiles.
    const ZorBody* const box = SkinOf(MakeBox(gp_Pnt(-200, 0, -200), gp_Pnt(200, 50, 200)));
    for (ZorFace* face : box->GetCells<ZorFace>()) {
      bool isThere = true;
      for (const ZorCell* vertex : face->GetBoundary(0))
        isThere = isThere && std::abs(static_cast<const ZorVertex*>(vertex)->GetMathPoint().Y) < 1e-6;
      if (isThere) return BodyOf(face);
    }
    return nullptr;
  }

  static ZorBody* RunOf(const Operator& iHelix) {
    // EXPECT and not ASSERT, since ASSERT can't be used in a function that returns a value. After
    // a failure the result may be null: LengthOf allows for that, PlacesOn doesn't.
    EXPECT_EQ(iHelix->Run(), 0);
    EXPECT_TRUE(iHelix->GetResult());
    return iHelix->GetResult();
  }
  static double LengthOf(const ZorBody* iWire) { return iWire ? ZorBodyFigures(*iWire).Length : 0; }
  static ZorMathPoint EndOf(const ZorBody* iWire) {
    ZorMathPoint start, end;
    ZorTopBasicTools::GetWireEndPoints(iWire, start, end);
    return end;
  }
  // Places all along the wire, in its sense.
  static std::vector<ZorMathPoint> PlacesOn(const ZorBody* iWire) {
    std::vector<ZorMathPoint> places;
    for (const ZorEdge* edge : iWire->GetCells<ZorEdge>()) {
      const double start = edge->GetStartParam().GetValue(), end = edge->GetEndParam().GetValue();
      // Gives 101 places for each edge, both ends included, so the vertex between two edges
      // appears twice.
      for (int i = 0; i <= 100; i++) places.push_back(edge->GetEdgeCurve()->EvalPoint(start + (end - start) * i / 100));
    }
    return places;
  }
  // The angle by which the places turn about the z axis.
  static double TurnOf(const std::vector<ZorMathPoint>& iPlaces) {
    double turn = 0;
    for (std::size_t i = 1; i < iPlaces.size(); i++) {
      const ZorMathPoint &from = iPlaces[i - 1], &to = iPlaces[i];
      // The signed angle between neighbouring places, from their cross and dot products. It is
      // right only for steps of less than half a turn: three turns on one edge make steps of 10.8
      // degrees, but more than 50 turns on one edge would be miscounted. A repeated place adds 0.
      turn += std::atan2(from.X * to.Y - from.Y * to.X, from.X * to.X + from.Y * to.Y);
    }
    return turn;
  }
  ZorLaw* Law(std::initializer_list<ZorMathPoint2D> iPairs) {
    ZorListVal<ZorMathPoint2D> pairs;
    for (const ZorMathPoint2D& pair : iPairs) pairs.Append(pair);
    return Factory->CreateLaw(pairs);
  }
};

}  // namespace

// Radius 10, pitch 5, three turns: the length is that of a straight line on the unrolled cylinder. On a cone the speed is
// sqrt(r^2 + growth^2 + climb^2), integrated by angle.
TEST_F(Helix, ClosedForms) {
  // The cone of 10 degrees climbs 15, so its radius changes by 15 * tan(10 degrees) = 2.6449,
  // outwards to 12.6449 or inwards to 7.3551. The plain length is 3 * sqrt(62.8319^2 + 5^2) =
  // 189.0914. Of the sense only the sign counts, hence the -7.
  const struct {
    double Taper;
    int TaperOrientation, Sense;
    double EndRadius, Length;
  } cases[] = {{0, 1, 1, 10, 189.0914}, {0, 1, -7, 10, 189.0914}, {10, 1, 1, 12.6449, 213.9685}, {10, -1, 1, 7.3551, 164.2811}};
  for (const auto& one : cases) {
    const Operator helix = Make(3 * TurnOfHelix, 5, one.Sense);
    helix->SetTaperAngle(one.Taper * std::numbers::pi / 180);
    helix->SetTaperAngleOrientation(one.TaperOrientation);
    const ZorBody* const wire = RunOf(helix);
    EXPECT_NEAR(LengthOf(wire), one.Length, 2e-4);
    // Three whole turns lead back above the x axis, so y is 0 for either sense.
    ExpectNear(EndOf(wire), {one.EndRadius, 0, 15}, 1e-4);
    EXPECT_NEAR(TurnOf(PlacesOn(wire)), (one.Sense < 0 ? -3 : 3) * TurnOfHelix, 1e-5);
    // One edge and its two vertices.
    EXPECT_EQ(wire->GetCells().Size(), 3);
  }
}

// Every place of a helix on a slanting axis, against the formula.
TEST_F(Helix, FollowsTheFormulaAnywhere) {
  const ZorMathDirection along(1, 2, 2);
  const ZorMathPoint foot(30, -20, 5);
  // Perpendicular to the axis, whatever the length of the cross product, as a direction has length
  // 1.
  const ZorMathDirection outwards = along ^ ZorMathVector(0, 0, 1);
  // The axis ends 20 short of foot, so the origin point is level with a place beyond the drawn
  // line.
  ZorBody* const axis = Polyline({foot - along * 70, foot - along * 20});
  for (const int turnedOver : {1, -1}) {
    const ZorBody* const wire = ZorCreateTopHelix(Factory, &Data, axis, turnedOver, Point(foot + outwards * 300), 1, 9, 40, 1);
    ASSERT_TRUE(wire);
    // Turning the axis over also turns sideways, so the angle still grows counterclockwise about
    // the new up direction.
    const ZorMathVector up = along * turnedOver, sideways = up ^ outwards;
    // The angle counts from the origin point, not from where the wire starts: at angle 1 the helix
    // has already climbed 40 / 6.2832 = 6.37.
    double angle = 1;
    for (const ZorMathPoint& place : PlacesOn(wire)) {
      ExpectNear(place, foot + up * (40 * angle / TurnOfHelix) + (outwards * std::cos(angle) + sideways * std::sin(angle)) * 300,
                 1e-4);
      // 100 steps cover the 8 radians from 1 to 9. This holds for a wire of one edge, whose
      // parameter grows evenly with the angle.
      angle += 8. / 100;
    }
  }
}

TEST_F(Helix, AlongProfiles) {
  ZorBody* const plane = Plane();
  const auto build = [&](const std::vector<ZorMathPoint>& profile, double end, int axisOrientation = 1, int sense = 1) {
    // The helix has to begin where the profile does, so the first point serves as the origin too.
    const Operator helix(ZorCreateTopHelixOperator(Factory, &Data, Axis(), axisOrientation, Point(profile[0]), 0, end, 5, sense));
    EXPECT_EQ(helix->SetProfile(Polyline(profile), plane), 0);
    return RunOf(helix);
  };
  // A line along the axis gives the plain helix, one that leans the conical one.
  for (const int sense : {1, -1}) {
    EXPECT_NEAR(LengthOf(build({{10, 0, 0}, {10, 0, 30}}, 3 * TurnOfHelix, 1, sense)), 189.0914, 1e-4);
    // The profile leans by pi / 18, which is 10 degrees, so the length is that of the outward cone
    // in ClosedForms.
    const ZorBody* const cone =
        build({{10, 0, 0}, {10 + 30 * std::tan(std::numbers::pi / 18), 0, 30}}, 3 * TurnOfHelix, 1, sense);
    EXPECT_NEAR(LengthOf(cone), 213.9685, 1e-4);
    EXPECT_NEAR(TurnOf(PlacesOn(cone)), sense * 3 * TurnOfHelix, 1e-5);
  }
  // Two lines, the helix ends on the second. The radius is that of the profile at each height.
  const ZorBody* const bent = build({{10, 0, 0}, {10, 0, 10}, {16, 0, 22}, {16, 0, 40}}, 4 * TurnOfHelix);
  EXPECT_EQ(bent->GetCells<ZorEdge>().Size(), 2);
  for (const ZorMathPoint& place : PlacesOn(bent))
    EXPECT_NEAR(std::hypot(place.X, place.Y), place.Z < 10 ? 10 : 10 + (place.Z - 10) / 2, 1e-4);
  ExpectNear(EndOf(bent), {15, 0, 20}, 1e-4);
  // Down a profile that was drawn upwards, when the axis is turned over.
  const Operator down(ZorCreateTopHelixOperator(Factory, &Data, Axis(), -1, Point(10, 0, 20), 0, 2 * TurnOfHelix, 5, 1));
  down->SetProfile(Polyline({{10, 0, 0}, {10, 0, 12}, {10, 0, 20}}), plane);
  const ZorBody* const wire = RunOf(down);
  ExpectNear(EndOf(wire), {10, 0, 10}, 1e-4);
  EXPECT_NEAR(TurnOf(PlacesOn(wire)), -2 * TurnOfHelix, 1e-5);
}

// From a pole of a sphere, which lies on the axis.
TEST_F(Helix, RoundASphere) {
  // The first direction of the circle points down, so parameter 0 is the pole at the origin and pi
  // the opposite pole at z = 40. The half between them is the profile.
  ZorCircle* const circle = Factory->CreateCircle(ZorMathPlane({0, 0, 20}, ZorMathVector(0, 0, -1), ZorMathVector(1, 0, 0)), 20);
  const ZorCrvLimits half(circle->CreateParam(0), circle->CreateParam(std::numbers::pi));
  // An end angle of 100 would climb about 63.7 at pitch 4, but the profile ends at 40. The helix
  // stops there, after 40 / 4 = 10 turns.
  const Operator helix(ZorCreateTopHelixOperator(Factory, &Data, Axis(), 1, Point(0, 0, 0), 0, 100, 4, 1));
  helix->SetProfile(ZorTopBasicTools::CreateWireFromCurve(Factory, &Data, circle, &half, 1), Plane());
  const ZorBody* const wire = RunOf(helix);
  for (const ZorMathPoint& place : PlacesOn(wire)) EXPECT_NEAR(place.DistanceTo({0, 0, 20}), 20, 1e-4);
  EXPECT_NEAR(EndOf(wire).Z, 40, 1e-4);
  // The tolerance is wide because close to the poles a tiny shift of a place changes its angle
  // about the axis a lot.
  EXPECT_NEAR(TurnOf(PlacesOn(wire)), 10 * TurnOfHelix, 0.1);
}

// Two turns rise by 6, two more by 20: two straight lines on the unrolled cylinder.
TEST_F(Helix, PitchLaws) {
  const double slow = std::hypot(20 * TurnOfHelix, 6), fast = std::hypot(20 * TurnOfHelix, 20);
  // The pairs are angle and total height, so the second part ends at 6 + 20 = 26. The law
  // overrides the constant pitch of 5, which would end at 20.
  ZorLaw* const law = Law({{0, 0}, {2 * TurnOfHelix, 6}, {4 * TurnOfHelix, 26}});
  const Operator helix = Make(4 * TurnOfHelix);
  helix->SetPitchLaw(law);
  const ZorBody* wire = RunOf(helix);
  EXPECT_NEAR(LengthOf(wire), slow + fast, 1e-4);
  ExpectNear(EndOf(wire), {10, 0, 26}, 1e-4);
  EXPECT_EQ(wire->GetCells<ZorEdge>().Size(), 2) << "an edge has no kink inside";
  // Once more with the same operator, then along a profile.
  EXPECT_NEAR(LengthOf(RunOf(helix)), slow + fast, 1e-4);
  // An upright profile at radius 10 describes the same cylinder, so the length must stay the same.
  // It is run twice, to show that a run leaves the definition as it was.
  helix->SetProfile(Polyline({{10, 0, 0}, {10, 0, 50}}), Plane());
  EXPECT_NEAR(LengthOf(RunOf(helix)), slow + fast, 1e-4);
  EXPECT_NEAR(LengthOf(RunOf(helix)), slow + fast, 1e-4);
}

TEST_F(Helix, StartAngleLeavesOutTheBeginning) {
  const auto from = [&](double start, bool hasProfile) {
    const Operator helix(ZorCreateTopHelixOperator(Factory, &Data, Axis(), 1, Point(10, 0, 0), start, 3 * TurnOfHelix, 5, 1));
    // The first line of this profile ends at height 3, below the start at 6.25, so it has to be
    // skipped altogether.
    if (hasProfile) helix->SetProfile(Polyline({{10, 0, 0}, {10, 0, 3}, {10, 0, 30}}), Plane());
    const ZorBody* const wire = RunOf(helix);
    // 1.25 turns climb 6.25 and end a quarter turn on, above the y axis. What remains is 1.75 of
    // the 3 turns, and the same share of the length.
    ExpectNear(PlacesOn(wire).front(), {0, 10, 6.25}, 1e-4);
    return LengthOf(wire);
  };
  for (const bool hasProfile : {false, true}) EXPECT_NEAR(from(1.25 * TurnOfHelix, hasProfile), 189.091448 * 1.75 / 3, 1e-4);
}

TEST_F(Helix, LongOnesAreSeveralEdges) {
  // One turn is 10 * 2 pi around and 5 up.
  const double length = 60 * std::hypot(10 * TurnOfHelix, 5);
  // The operator is a temporary and is gone after this line, while the wire stays in the factory.
  const ZorBody* const wire = RunOf(Make(60 * TurnOfHelix));
  EXPECT_GT(wire->GetCells<ZorEdge>().Size(), 3);
  // However many edges there are, they form a single connected wire.
  EXPECT_EQ(wire->GetNumberOfDomains(), 1);
  EXPECT_NEAR(LengthOf(wire), length, 1e-3);
  // One level below the split, the same helix must still come as one edge of the same length.
  ZorTopData old = DataOfLevel(ZorQelVersionLevel_SplitHelix - 1);
  const ZorBody* const whole = RunOf(Make(60 * TurnOfHelix, 5, 1, &old));
  EXPECT_EQ(whole->GetCells<ZorEdge>().Size(), 1);
  EXPECT_NEAR(LengthOf(whole), length, 1e-3);
}

TEST_F(Helix, RefusesBadInputByName) {
  ZorBody* const shell = Plane();
  const double right = std::numbers::pi / 2;
  const auto run = [&](ZorBody* axis, ZorBody* origin, double start, double end, double taper = 0, int taperOrientation = 1,
                       double pitch = 5) {
    // Gives the key of the error when Run raises one, and otherwise its return code as text.
    // Missing bodies are told by the code, unsuitable ones by an error. Either way there must be
    // no result.
    const Operator helix(ZorCreateTopHelixOperator(Factory, &Data, axis, 1, origin, start, end, pitch, 1));
    helix->SetTaperAngle(taper);
    helix->SetTaperAngleOrientation(taperOrientation);
    int code = 0;
    const std::string error = ErrorOf([&] { code = helix->Run(); });
    EXPECT_FALSE(helix->GetResult());
    return error.empty() ? "code " + std::to_string(code) : error;
  };
  ZorBody* const point = Point(10, 0, 0);
  const auto profile = [&](ZorBody* wire, ZorBody* plane, ZorBody* axis) {
    const Operator helix(ZorCreateTopHelixOperator(Factory, &Data, axis, 1, point, 0, 1, 5, 1));
    // Profiles are checked in SetProfile already, not in Run. After each of these cases Run
    // returns a nonzero code without raising anything, even after the null plane, for which
    // SetProfile raises nothing.
    const std::string error = ErrorOf([&] { helix->SetProfile(wire, plane); });
    EXPECT_NE(helix->Run(), 0) << "a refused profile is forgotten";
    return error;
  };
  const auto law = [&](ZorBody* origin, std::initializer_list<ZorMathPoint2D> pairs) {
    const Operator helix(ZorCreateTopHelixOperator(Factory, &Data, Axis(), 1, origin, 0, 1, 5, 1));
    // Unlike a profile, a law is accepted here and judged only by Run, once it is known together
    // with the origin and the angles.
    helix->SetPitchLaw(Law(pairs));
    return ErrorOf([&] { helix->Run(); });
  };
  ZorBody* const upright = Polyline({{10, 0, 0}, {10, 0, 20}});
  // The calls run while this table is built, so the loop below only compares strings. An origin
  // 0.0005 from the axis counts as lying on it, and a taper 0.008 short of a right angle is still
  // too steep. In the case beyond the tip, a taper of 45 degrees closes a radius of 10 at height
  // 10, while three turns need 15.
  const struct {
    std::string Actual, Expected;
  } cases[] = {
      {run(nullptr, point, 0, 1), "code 1"},
      {run(Ellipse(5, 5), point, 0, 1), "code 1"},
      {run(Axis(), nullptr, 0, 1), "code 2"},
      {run(Axis(), Factory->CreateBody(), 0, 1), "code 2"},
      {run(shell, point, 0, 1), "TopOpInHelixInvalidGuide_ERR_6203"},
      {run(Axis(), upright, 0, 1), "TopOpInHelixInvalidOrigin_ERR_6204"},
      {run(Axis(), point, 1, 1), "TopOpInHelixInvalidAngles_ERR_6202"},
      {run(Axis(), point, 0, std::nan("")), "TopOpInHelixInvalidAngles_ERR_6202"},
      {run(Axis(), point, 0, 7, 0, 1, 0), "TopOpInHelixInvalidAngles_ERR_6202"},  // a circle over itself
      {run(Axis(), Point(0.0005, 0, 7), 0, 1), "TopOpInHelixInvalidOriginOnAxis_ERR_6200"},
      {run(Axis(), point, 0, 1, right), "TopOpInHelixInvalidTaperAngle_ERR_6201"},
      {run(Axis(), point, 0, 1, right - 0.008), "TopOpInHelixInvalidTaperAngle_ERR_6201"},
      {run(Axis(), point, 0, 1, -0.1), "TopOpInHelixInvalidTaperAngle_ERR_6201"},
      {run(Axis(), point, 0, 3 * TurnOfHelix, right / 2, -1), "TopOpInHelixInvalidTaperAngle_ERR_6201"},  // beyond the tip
      {profile(nullptr, shell, Axis()), "TopOpInNull"},
      {profile(shell, shell, Axis()), "TopOpInInvalidDimension 1"},
      {profile(upright, upright, Axis()), "TopOpInInvalidDimension 2"},
      {profile(upright, SkinOf(MakeCylinder(gp_Pnt(0, 0, 0), 5, 5)), Axis()), "TopOpInNotPlanar_ERR_5001"},
      {profile(upright, SkinOf(MakeBox(gp_Pnt(0, 0, 0), gp_Pnt(1, 1, 1))), Axis()), "TopOpInMultiSurfaces_ERR_5002"},
      {profile(Polyline({{10.01, 0, 0}, {10, 0, 20}}), shell, Axis()), "TopOpInHelixAxisOriginOutOfProfile_ERR_6206"},
      {profile(Polyline({{10, 0, 0}, {10, 1, 20}}), shell, Axis()), "TopOpInHelixAxisProfileNotCoplanar_ERR_6205"},
      {profile(upright, shell, Polyline({{0, 1, 0}, {0, 1, 9}})), "TopOpInHelixAxisProfileNotCoplanar_ERR_6205"},
      {profile(Ellipse(10, 5), shell, Axis()), "TopOpInHelixAxisProfileNotCoplanar_ERR_6205"},
      {profile(upright, nullptr, Axis()), ""},
      {law(Point(0, 0, 3), {{0, 0}, {9, 9}}), "TopOpInHelixInvalidOrigin_ERR_6204"},
      {law(point, {{0, 0}, {9, -9}}), "TopOpIntInvalidInput the pitch doesn't let the helix rise all along"},
  };
  for (const auto& one : cases) EXPECT_EQ(one.Actual, one.Expected) << "case " << &one - cases;
}

TEST_F(Helix, JournalTellsEveryCell) {
  // Only the operator gets Reported. Its axis and origin are made without the journal, so the
  // items come from the run alone.
  const Operator helix = Make(40 * TurnOfHelix, 5, 1, &Reported);
  const ZorBody* const wire = RunOf(helix);
  // A wire of one edge would prove little, as it has no vertices between edges to report.
  ASSERT_GT(wire->GetCells<ZorEdge>().Size(), 1);
  std::set<const ZorGeometry*> created;
  std::vector<int> infos;
  int copies = 0;
  for (const Item& item : Items()) {
    // Item keeps just the first object of each side, so this finds a cell only if it comes first
    // in its creation item.
    if (item.Type == ZorQelJournal::Creation) created.insert(item.Last);
    if (item.Info) infos.push_back(item.Info);
    copies += item.Type == ZorQelJournal::Copy && item.Last == wire;
  }
  for (const int dimension : {0, 1})
    for (const ZorCell* cell : wire->GetCells(dimension)) EXPECT_TRUE(created.contains(cell));
  // However many edges there are, just two items carry a number, 1 and then 2.
  EXPECT_EQ(infos, (std::vector{1, 2}));
  EXPECT_EQ(copies, 1);
}

TEST_F(Helix, AnotherProcessGetsTheSame) {
  ZorBody* const plane = Plane();
  // The operators are defined completely before the replay, so the recorded part holds nothing but
  // the four runs.
  const Operator plain = Make(3 * TurnOfHelix), conical = Make(2 * TurnOfHelix, 5, -1), profiled = Make(2 * TurnOfHelix),
                 byLaw = Make(2 * TurnOfHelix);
  // Two turns climb 10, so the radius shrinks by 10 * tan(0.3) = 3.09 and stays well clear of the
  // tip.
  conical->SetTaperAngle(0.3);
  conical->SetTaperAngleOrientation(-1);
  profiled->SetProfile(Polyline({{10, 0, 0}, {12, 0, 30}}), plane);
  // Two turns are 12.57 radians, within the 20 that the law covers.
  byLaw->SetPitchLaw(Law({{0, 0}, {20, 30}}));
  const std::string report = ReplayElsewhere([&] {
    for (const Operator* helix : {&plain, &conical, &profiled, &byLaw}) RunOf(*helix);
  });
  // An empty report means that there was no program to replay with, so the test is skipped instead
  // of failed.
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  EXPECT_EQ(report, "4 the same, 0 different, 0 refused");
}
