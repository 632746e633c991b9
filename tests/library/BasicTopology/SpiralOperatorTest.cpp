/*
 * Checks the planar spiral operator against closed formulas: points on the curve, its length, its
 * refusals and its journal. The fixture builds the operator on a flat face around the centre (3,
 * 4, 0) with starting radius 10, and a test then gives two of the three limits (angle, radius,
 * pitch) before it calls Run. Run answers 0 or 1, whereas bad creation arguments are told by an
 * error text. The last test repeats the runs in another process and compares.
 */
#include <numbers>

#include "Fixture.h"
#include "ZorTopSpiralOperator.h"
#include "support/Replay.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"

namespace {

constexpr double TurnOfSpiral = 2 * std::numbers::pi;

class Spiral : public BasicTopology {
 protected:
  using Operator = std::unique_ptr<ZorTopSpiralOperator>;

  // At z = 0, its normal along z.
  ZorBody* Floor() { return BodyOf(CellsAtHeight<ZorFace>(SkinOf(MakeBox(gp_Pnt(-99, -99, 0), gp_Pnt(99, 99, 9))), 0)); }
  // The axis has length 2 on purpose: the radii expected below are plain distances, so the axis
  // may give a direction but no scale. Without iData the fixture's own Data is used; the journal
  // test hands in Reported instead.
  Operator Make(unsigned char iIsCounterclockwise = 1, ZorTopData* iData = nullptr) {
    return Operator(
        ZorCreateTopSpiralOperator(Factory, iData ? iData : &Data, Floor(), Point(3, 4, 0), {0, 2, 0}, 10, iIsCounterclockwise));
  }
};

}  // namespace

// From radius 10 to 25 in two and a half turns, however that is said.
TEST_F(Spiral, RadiusGrowsWithTheAngle) {
  using Limits = void (*)(ZorTopSpiralOperator&);
  // The three limits describe one curve: radius 10 to 25 is a growth of 15, and 15 over 2.5 turns
  // is a pitch of 6.
  for (const unsigned char flag : {1, 0, 2})
    for (const Limits limit : {Limits([](auto& spiral) { spiral.SetEndAngleAndEndRadius(2.5 * TurnOfSpiral, 25); }),
                               Limits([](auto& spiral) { spiral.SetEndAngleAndPitch(2.5 * TurnOfSpiral, 6); }),
                               Limits([](auto& spiral) { spiral.SetEndRadiusAndPitch(25, 6); })}) {
      const Operator spiral = Make(flag);
      limit(*spiral);
      ASSERT_EQ(spiral->Run(), 0);
      const ZorBody* const wire = spiral->GetResult();
      ASSERT_EQ(wire->GetCells<ZorEdge>().Size(), 1);
      const ZorEdge* const edge = wire->GetCells<ZorEdge>()[1];
      const double end = edge->GetEndParam().GetValue();
      for (int i = 0; i <= 200; i++) {
        // From the angle axis, which is y, on to -x; only the flag 1 means counterclockwise.
        const double angle = 2.5 * TurnOfSpiral * i / 200, radius = 10 + 15. * i / 200, side = flag == 1 ? -1 : 1;
        // The parameter has to run evenly with the angle, since both are cut into the same 200
        // steps. With flag 1 and i = 20 the angle is a quarter turn and the radius 11.5, which
        // gives (3 - 11.5, 4, 0).
        ExpectNear(edge->GetEdgeCurve()->EvalPoint(end * i / 200),
                   {3 + side * radius * std::sin(angle), 4 + radius * std::cos(angle), 0}, 1e-4);
      }
      // The closed form of an even spiral's length.
      const double growth = 6 / TurnOfSpiral;
      const auto primitive = [&](double radius) {
        const double ratio = radius / growth;
        return growth / 2 * (ratio * std::hypot(1, ratio) + std::asinh(ratio));
      };
      EXPECT_NEAR(ZorBodyFigures(*wire).Length, primitive(25) - primitive(10), 1e-4);
    }
}

TEST_F(Spiral, RunsAgainWithOtherLimits) {
  const Operator spiral = Make();
  EXPECT_EQ(spiral->Run(), 1) << "no limits yet";
  // The limits of one operator may be replaced between runs. The radius grows to 20, shrinks to 5
  // or runs into the centre; after a full turn the end lies on the angle axis again, for instance
  // at (3, 24, 0).
  for (const double endRadius : {20., 5., 0.}) {
    spiral->SetEndAngleAndEndRadius(TurnOfSpiral, endRadius);
    EXPECT_EQ(spiral->Run(), 0);
    ZorMathPoint start, end;
    ZorTopBasicTools::GetWireEndPoints(spiral->GetResult(), start, end);
    ExpectNear(end, {3, 4 + endRadius, 0}, 1e-4);
  }
  // No spiral: the pitch leads away, the radius is negative, there is no angle, or a circle runs over itself.
  const auto isRefused = [&] { return spiral->Run() == 1 && !spiral->GetResult(); };
  spiral->SetEndRadiusAndPitch(20, -5);
  EXPECT_TRUE(isRefused());
  spiral->SetEndRadiusAndPitch(20, 0);
  EXPECT_TRUE(isRefused());
  spiral->SetEndAngleAndEndRadius(TurnOfSpiral, -1);
  EXPECT_TRUE(isRefused());
  spiral->SetEndAngleAndEndRadius(0, 20);
  EXPECT_TRUE(isRefused());
  spiral->SetEndAngleAndPitch(2 * TurnOfSpiral, 0);
  EXPECT_TRUE(isRefused());
}

TEST_F(Spiral, RefusesBadInputByName) {
  ZorBody *const floor = Floor(), *const origin = Point(0, 0, 0);
  // Gives the error text of one creation. Where no error comes up the text is empty, and the
  // creator must then have returned null.
  const auto create = [&](ZorBody* support, ZorBody* centre, const ZorMathVector& axis) {
    return ErrorOf([&] { EXPECT_FALSE(ZorCreateTopSpiralOperator(Factory, &Data, support, centre, axis, 1, 1)); });
  };
  // The number behind TopOpInInvalidDimension is the dimension that was wanted: 2 for the support,
  // 0 for the centre. A centre 0.01 above the plane, or an axis rising by 0.01, is already too far
  // out.
  const struct {
    std::string Actual, Expected;
  } cases[] = {
      {create(nullptr, origin, {1, 0, 0}), ""},
      {create(floor, nullptr, {1, 0, 0}), ""},
      {create(origin, origin, {1, 0, 0}), "TopOpInInvalidDimension 2"},
      {create(SkinOf(MakeCylinder(gp_Pnt(0, 0, 0), 5, 5)), origin, {1, 0, 0}), "TopOpInNotPlanar_ERR_5001"},
      {create(floor, floor, {1, 0, 0}), "TopOpInInvalidDimension 0"},
      {create(floor, Factory->CreateBody(), {1, 0, 0}), "TopOpIntSpiralInternalError_ERR_6700"},
      {create(floor, Point(0, 0, 0.01), {1, 0, 0}), "TopOpInSpiralInvalidOriginNotInPlane_ERR_6701"},
      {create(floor, origin, {0, 0, 0}), "TopOpInSpiralTooSmallAxis_ERR_6702"},
      {create(floor, origin, {0, 0, 1}), "TopOpInSpiralInvalidAxisNotInPlane_ERR_6703"},
      {create(floor, origin, {1, 0, 0.01}), "TopOpInSpiralInvalidAxisNotInPlane_ERR_6703"},
  };
  for (const auto& one : cases) EXPECT_EQ(one.Actual, one.Expected) << "case " << &one - cases;
}

TEST_F(Spiral, JournalTellsEveryCell) {
  const Operator spiral = Make(1, &Reported);
  spiral->SetEndAngleAndPitch(TurnOfSpiral, 5);
  spiral->Run();
  ZorVertex *start = nullptr, *end = nullptr;
  ZorListPtrZorGeometry edges;
  ZorTopBasicTools::GetWireCells(spiral->GetResult(), edges, start, end);
  const std::vector<Item> items = Items();
  ASSERT_EQ(items.size(), 4u);
  // The centre's vertex is taken from the first entry and the next two are held against it: edge
  // and both ends must name the same source.
  const ZorGeometry* const centre = items[0].First;
  EXPECT_TRUE(dynamic_cast<const ZorVertex*>(centre));
  EXPECT_EQ(items[0], (Item{ZorQelJournal::Creation, centre, edges[1]}));
  EXPECT_EQ(items[1], (Item{ZorQelJournal::Creation, centre, start, 1}));
  EXPECT_EQ(items[2], (Item{ZorQelJournal::Creation, centre, end, 2}));
  EXPECT_EQ(items[3].Type, ZorQelJournal::Copy);
  EXPECT_EQ(items[3].Last, spiral->GetResult());
}

TEST_F(Spiral, AnotherProcessGetsTheSame) {
  std::vector<Operator> spirals;
  for (const unsigned char flag : {1, 0, 1}) spirals.push_back(Make(flag));
  spirals[0]->SetEndAngleAndEndRadius(7, 20);
  spirals[1]->SetEndAngleAndPitch(7, 3);
  spirals[2]->SetEndRadiusAndPitch(17, 3);
  // The operators are created and given their limits beforehand, so that the callback holds
  // nothing but the three runs that the report counts.
  const std::string report = ReplayElsewhere([&] {
    for (const Operator& spiral : spirals) EXPECT_EQ(spiral->Run(), 0);
  });
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  EXPECT_EQ(report, "3 the same, 0 different, 0 refused");
}
