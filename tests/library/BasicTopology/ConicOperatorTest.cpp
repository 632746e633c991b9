/*
 * Builds conics between two end points on the plane z = 0 and holds them against closed formulas
 * for parabola, circle and ellipse. A test makes an operator on a planar shell, gives it one
 * definition, runs it and fetches the wire; ZorCreateTopPConic takes the shell, the ends and the
 * definition in one call. The wire is then sampled along its edge and measured, since points on
 * the curve don't yet tell which arc was taken. The last tests pin the error texts, the journal
 * entries and the replay in another process.
 */
#include <numbers>

#include "Fixture.h"
#include "ZorTopPConicOperator.h"
#include "support/Replay.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"

namespace {

// Keeps shell, ends and measuring in one place, so that a test states only the definition of its
// conic and the numbers it expects.
class Conic : public BasicTopology {
 protected:
  using Operator = std::unique_ptr<ZorTopPConicOperator>;

  // The bottom face of a box, 198 wide and centred on the origin, so that the ellipse with half
  // axes 20 and 8 lies well inside it.
  ZorBody* Floor() { return BodyOf(CellsAtHeight<ZorFace>(SkinOf(MakeBox(gp_Pnt(-99, -99, 0), gp_Pnt(99, 99, 9))), 0)); }
  // Without iData the operator works on the fixture's Data. Each call makes its own shell and end
  // points, so operators don't share inputs.
  Operator Make(const ZorMathPoint& iStart, const ZorMathPoint& iEnd, ZorTopData* iData = nullptr) {
    return Operator(ZorCreateTopPConicOperator(Factory, iData ? iData : &Data, Floor(), Point(iStart), Point(iEnd)));
  }
  // Gives 101 places at equal steps of the parameter, not of the length: index 0 is the start, 50
  // the middle parameter, 100 the end. Just the first edge is sampled, and cells count from 1. A
  // null wire fails the test and gives an empty list, so a loop over it checks nothing more.
  static std::vector<ZorMathPoint> PlacesOn(const ZorBody* iWire) {
    std::vector<ZorMathPoint> places;
    EXPECT_TRUE(iWire);
    if (!iWire) return places;
    const ZorEdge* const edge = iWire->GetCells<ZorEdge>()[1];
    const double start = edge->GetStartParam().GetValue(), end = edge->GetEndParam().GetValue();
    for (int i = 0; i <= 100; i++) places.push_back(edge->GetEdgeCurve()->EvalPoint(start + (end - start) * i / 100));
    return places;
  }
  // From start to end, all places on the ellipse round the origin.
  static void ExpectOnEllipse(const ZorBody* iWire, double iLong, double iShort, double iAngle = 0) {
    // Turns each place back by iAngle into the axes of the ellipse, where the two squared shares
    // add up to 1: for 20 by 8, the place (0, 8) gives 0 + 1.
    for (const ZorMathPoint& place : PlacesOn(iWire)) {
      const double x = place.X * std::cos(iAngle) + place.Y * std::sin(iAngle);
      const double y = place.Y * std::cos(iAngle) - place.X * std::sin(iAngle);
      EXPECT_NEAR(x * x / (iLong * iLong) + y * y / (iShort * iShort), 1, 1e-9);
    }
  }
  // iParam is the parameter of the ellipse, not the polar angle of the place. Lengths 20 and 8 at
  // pi / 2 give (0, 8), which iAngle then turns about the origin.
  static ZorMathPoint OnEllipse(double iLong, double iShort, double iParam, double iAngle = 0) {
    const double x = iLong * std::cos(iParam), y = iShort * std::sin(iParam);
    return {x * std::cos(iAngle) - y * std::sin(iAngle), x * std::sin(iAngle) + y * std::cos(iAngle), 0};
  }
  // A missing wire counts as length 0, so a comparison with a positive length fails instead of
  // crashing.
  static double LengthOf(const ZorBody* iWire) { return iWire ? ZorBodyFigures(*iWire).Length : 0; }
};

}  // namespace

// Chord 10, end tangents at 45 degrees.
TEST_F(Conic, ParameterChoosesAmongParabolaCircleAndLine) {
  // Builds the same conic twice. The tangents (1, 1) from (0, 0) and (1, -1) into (10, 0) meet at
  // (5, 5), so both definitions must give one length.
  const auto build = [&](double parameter) {
    const ZorBody* const byTangents = ZorCreateTopPConic(Factory, &Data, Floor(), Point(0, 0, 0), Point(10, 0, 0),
                                                         ZorMathVector(1, 1, 0), ZorMathVector(1, -1, 0), parameter);
    const ZorBody* const byMeetingPoint =
        ZorCreateTopPConic(Factory, &Data, Floor(), Point(0, 0, 0), Point(10, 0, 0), Point(5, 5, 0), parameter);
    EXPECT_NEAR(LengthOf(byTangents), LengthOf(byMeetingPoint), 1e-9);
    return byTangents;
  };
  const ZorBody* const parabola = build(0.5);
  // The slope of y = x (10 - x) / 10 falls from 1 to -1, which gives the length 5 (sqrt(2) +
  // asinh(1)) = 11.4779.
  EXPECT_NEAR(LengthOf(parabola), 11.4779, 5e-5);
  for (const ZorMathPoint& place : PlacesOn(parabola)) EXPECT_NEAR(place.Y, place.X * (10 - place.X) / 10, 1e-9);
  const double radius = std::sqrt(50);
  // The circle about (5, -5) with radius sqrt(50) has its top at 7.0711 - 5 = 2.0711. That is
  // sqrt(2) - 1 of the height 5 at which the tangents meet. The arc spans a quarter turn.
  const ZorBody* const circle = build(std::numbers::sqrt2 - 1);
  for (const ZorMathPoint& place : PlacesOn(circle)) EXPECT_NEAR(place.DistanceTo({5, -5, 0}), radius, 1e-9);
  EXPECT_NEAR(LengthOf(circle), radius * std::numbers::pi / 2, 1e-6);
  // Parameter 0 flattens the conic to its chord.
  EXPECT_NEAR(LengthOf(build(0)), 10, 1e-9);
  // A hyperbola's top stands at the parameter's share of the way.
  EXPECT_NEAR(std::ranges::max(PlacesOn(build(0.9)), {}, &ZorMathPoint::Y).Y, 4.5, 1e-9);
}

// The same ellipse, 20 by 8 and turned by half a radian, by each definition, on short arcs and on nearly all of it.
TEST_F(Conic, EveryDefinitionGivesTheEllipse) {
  const double turn = 0.5, from = 0.3;
  const auto at = [&](double param) { return OnEllipse(20, 8, param, turn); };
  // The derivative of (20 cos t, 8 sin t) is the ellipse's own point at t + pi / 2, taken as a
  // vector from the origin; the turn applies to both alike.
  const auto along = [&](double param) { return at(param + 1.5707963267948966) - ZorMathPoint(); };
  // A sweep of pi makes the end tangents parallel, 6.1 leaves a small gap in the full turn of
  // 6.283, and -3.5 runs the other way round.
  for (const double sweep : {0.8, 2.5, std::numbers::pi, 4.5, 6.1, -3.5}) {
    const auto place = [&](double ratio) { return at(from + sweep * ratio); };
    ZorBody *const floor = Floor(), *const start = Point(place(0)), *const end = Point(place(1));
    ZorBody *const first = Point(place(0.2)), *const second = Point(place(0.5)), *const third = Point(place(0.7));
    const ZorMathVector startTangent = along(from), endTangent = along(from + sweep);
    // The number after a tangent says where it holds: 1 at the start, 2 and 3 at the two passing
    // points, 4 at the end.
    std::vector<ZorBody*> conics{
        ZorCreateTopPConic(Factory, &Data, floor, start, end, first, second, third),
        ZorCreateTopPConic(Factory, &Data, floor, start, end, startTangent, endTangent, second),
        ZorCreateTopPConic(Factory, &Data, floor, start, end, first, third, startTangent, 1),
        ZorCreateTopPConic(Factory, &Data, floor, start, end, first, third, along(from + 0.2 * sweep), 2),
        ZorCreateTopPConic(Factory, &Data, floor, start, end, first, third, along(from + 0.7 * sweep), 3),
        ZorCreateTopPConic(Factory, &Data, floor, start, end, first, third, endTangent, 4)};
    // Just the sweep pi drops out here; 6.1 stays, with a sine of -0.18.
    if (std::abs(std::sin(sweep)) > 0.1) {  // the end tangents meet
      const double half = sweep / 2;
      // On a unit circle the tangents at the ends of an arc meet at 1 / cos(half) along the
      // direction of its middle, and stretching and turning keep that. For the sweep 4.5 the
      // cosine is -0.63, so the meeting point lies opposite the arc's middle and the passing point
      // has to tell the long way round.
      const ZorMathPoint meeting = ZorMathPoint() + (at(from + half) - ZorMathPoint()) / std::cos(half);
      conics.push_back(ZorCreateTopPConic(Factory, &Data, floor, start, end, Point(meeting), second));
    }
    for (const ZorBody* const conic : conics) {
      ExpectOnEllipse(conic, 20, 8, turn);
      const std::vector<ZorMathPoint> places = PlacesOn(conic);
      // The wire has to run from start to end, also for the negative sweep.
      ExpectNear(places.front(), place(0), 1e-6);
      ExpectNear(places.back(), place(1), 1e-6);
      double length = 0;  // the way round that holds the points, against a polygon on the exact curve
      for (int i = 0; i < 20000; i++) length += place(i / 20000.).DistanceTo(place((i + 1) / 20000.));
      EXPECT_NEAR(LengthOf(conic), length, 1e-4) << sweep;
    }
  }
}

TEST_F(Conic, WithoutLimitsAnEllipseIsWhole) {
  const Operator conic = Make({20, 0, 0}, {0, 8, 0});
  // Run returns 0 without a definition too, so the return value alone doesn't prove that there is
  // a wire.
  EXPECT_EQ(conic->Run(), 0) << "nothing is defined yet";
  EXPECT_FALSE(conic->GetResult());
  // Together with the two ends these make five points, enough to fix the ellipse.
  conic->SetPassingPoints(Point(OnEllipse(20, 8, 0.3)), Point(OnEllipse(20, 8, 0.8)), Point(OnEllipse(20, 8, 1.2)));
  conic->SetRelimitation(false);
  ASSERT_EQ(conic->Run(), 0);
  ExpectOnEllipse(conic->GetResult(), 20, 8);
  EXPECT_NEAR(LengthOf(conic->GetResult()), 92.052450, 1e-6);  // by the complete elliptic integral
  // A single vertex on a wire means that the edge closes on itself.
  EXPECT_TRUE(conic->GetResult()->GetDomain(1)->GetDimension() == 1 && conic->GetResult()->GetCells<ZorVertex>().Size() == 1);
}

TEST_F(Conic, ParabolaWhereItFits) {
  // The top lies half a thousandth beside the parabola's.
  for (const bool isFirst : {true, false}) {
    const Operator conic = Make({0, 0, 0}, {10, 0, 0});
    // The tangents meet at height 5, so the parabola passes (5, 2.5). The given point asks for
    // 2.5005, a parameter of 0.5001.
    conic->SetTangentIntersectionAndPassingPoint(Point(5, 5, 0), Point(5, 2.5005, 0));
    conic->SetParabolaFirst(isFirst);
    ASSERT_EQ(conic->Run(), 0);
    // With the parabola first the curve misses the given point by 0.0005; otherwise it goes
    // through it. By symmetry, place 50 is the top.
    EXPECT_NEAR(PlacesOn(conic->GetResult())[50].Y, isFirst ? 2.5 : 2.5005, 1e-9);
  }
}

TEST_F(Conic, RefusesBadInputByName) {
  ZorBody* const floor = Floor();
  const ZorMathPoint start(0, 0, 0), end(10, 0, 0);
  const auto create = [&](ZorBody* shell, ZorBody* from) {
    return ErrorOf([&] { ZorCreateTopPConicOperator(Factory, &Data, shell, from, Point(end)); });
  };
  using Action = std::function<void(ZorTopPConicOperator&)>;
  // Both the setter and Run stand inside ErrorOf, so a case holds whichever of them refuses the
  // input.
  const auto define = [&](const Action& action) {
    const Operator conic = Make(start, end);
    return ErrorOf([&] {
      action(*conic);
      conic->Run();
    });
  };
  const ZorMathVector up(1, 1, 0), down(1, -1, 0);
  const std::string invalid = "TopOpIntInvalidInput", outOfRange = invalid + " the parameter of a conic lies between 0 and 1";
  // The errors are gathered while the table is filled; the loop below just compares. Some cases
  // are geometric: (5, 6) lies beyond the meeting point (5, 5), and (5, -4) lies across the chord
  // from (1, 1) and (8, 1). The tangent places 0 and 5 flank the valid range 1 to 4.
  const struct {
    std::string Actual, Expected;
  } cases[] = {
      {create(nullptr, Point(start)), invalid},
      {create(SkinOf(MakeCylinder(gp_Pnt(0, 0, 0), 5, 5)), Point(start)), "TopOpInNotPlanar_ERR_5001"},
      {create(floor, floor), "TopOpInInvalidDimension 0"},
      {create(floor, nullptr), invalid},
      {define([&](auto& conic) { conic.SetTangentsAndParameter(up, down, -0.1); }), outOfRange},
      {define([&](auto& conic) { conic.SetTangentsAndParameter(up, down, 1.1); }), outOfRange},
      {define([&](auto& conic) { conic.SetTangentsAndParameter(up, down, 1); }), invalid},  // two lines are no conic
      {define([&](auto& conic) { conic.SetTangentsAndParameter(up, -up, 0.5); }), invalid + " the tangents are parallel"},
      {define([&](auto& conic) {
         // The end tangent stands upright on the plane of the conic.
         conic.SetTangentsAndParameter(up, {0, 0, 1}, 0.5);
       }),
       invalid},
      {define([&](auto& conic) { conic.SetTangentsAndParameter({}, down, 0.5); }), invalid},
      {define([&](auto& conic) { conic.SetTangentIntersectionAndParameter(nullptr, 0.5); }), invalid},
      {define([&](auto& conic) { conic.SetTangentIntersectionAndParameter(Point(20, 0, 0), 0.5); }), invalid},  // in line
      {define([&](auto& conic) { conic.SetTangentIntersectionAndPassingPoint(Point(5, 5, 0), Point(5, 6, 0)); }), invalid},
      {define([&](auto& conic) { conic.SetPassingPoints(Point(1, 1, 0), Point(5, -4, 0), Point(8, 1, 0)); }), invalid},
      {define([&](auto& conic) { conic.SetPassingPoints(Point(1, 1, 0), Point(1, 1, 0), Point(8, 1, 0)); }),
       "TopOpInConicInvalidConicDefinition_ERR_6400"},
      {define([&](auto& conic) { conic.SetPassingPointsAndTangent(Point(1, 1, 0), Point(8, 1, 0), up, 0); }), invalid},
      {define([&](auto& conic) { conic.SetPassingPointsAndTangent(Point(1, 1, 0), Point(8, 1, 0), up, 5); }), invalid},
  };
  for (const auto& one : cases) EXPECT_EQ(one.Actual, one.Expected) << "case " << &one - cases;
}

TEST_F(Conic, JournalTellsEveryCellAndInput) {
  const Operator conic = Make({0, 0, 0}, {10, 0, 0}, &Reported);
  ZorBody* const meeting = Point(5, 5, 0);
  conic->SetTangentIntersectionAndParameter(meeting, 0.5);
  conic->Run();
  const ZorBody* const wire = conic->GetResult();
  ZorVertex *start = nullptr, *end = nullptr;
  ZorListPtrZorGeometry edges;
  ZorTopBasicTools::GetWireCells(wire, edges, start, end);
  const std::vector<Item> items = Items();
  ASSERT_EQ(items.size(), 7u);  // and the start, the end, the meeting point and the shell
  // Created cells name no source here. The vertices carry 1 for the start and 2 for the end, while
  // input points are told as copied into the whole wire.
  EXPECT_EQ(items[0], (Item{ZorQelJournal::Creation, nullptr, edges[1]}));
  EXPECT_EQ(items[1], (Item{ZorQelJournal::Creation, nullptr, start, 1}));
  EXPECT_EQ(items[2], (Item{ZorQelJournal::Creation, nullptr, end, 2}));
  EXPECT_EQ(items[5], (Item{ZorQelJournal::Copy, meeting, wire}));
}

TEST_F(Conic, AnotherProcessGetsTheSame) {
  const auto at = [](double param) { return OnEllipse(20, 8, param); };
  ZorBody *const first = Point(at(0.5)), *const second = Point(at(1)), *const third = Point(at(1.5));
  std::vector<Operator> conics;
  for (int i = 0; i < 9; i++) conics.push_back(Make(at(0), at(2)));
  const auto along = [&](double param) { return at(param + std::numbers::pi / 2) - ZorMathPoint(); };
  conics[0]->SetTangentsAndPassingPoint(along(0), along(2), second);
  conics[1]->SetTangentsAndParameter(along(0), along(2), 0.6);
  // The ellipse's own tangents would meet at (20, 12.46), so this definition and the next give
  // other conics. That is fine, as the test compares runs and not shapes.
  conics[2]->SetTangentIntersectionAndParameter(Point(20, 20, 0), 0.3);
  conics[3]->SetTangentIntersectionAndPassingPoint(Point(20, 20, 0), Point(12, 12, 0));
  conics[4]->SetPassingPoints(first, second, third);
  conics[4]->SetRelimitation(false);
  const double params[] = {0, 0.5, 1.5, 2};
  // Operators 5 to 8 take the tangent at start, first, third and end in turn; index 2, for
  // example, sets operator 6 with the tangent at parameter 0.5.
  for (const int index : {1, 2, 3, 4})
    conics[static_cast<std::size_t>(index) + 4]->SetPassingPointsAndTangent(first, third, along(params[index - 1]), index);
  // The definitions are complete before this call, and just the runs happen inside it.
  const std::string report = ReplayElsewhere([&] {
    for (const Operator& conic : conics) EXPECT_EQ(conic->Run(), 0);
  });
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  EXPECT_EQ(report, "9 the same, 0 different, 0 refused");
}
