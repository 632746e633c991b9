/*
 * Lays a blend between two wires on two supports and checks it against shapes whose size is known:
 * a quarter of a cylinder, the foot of a boss and a lens over a ridge. The fixture makes the
 * sheets, circles and constant laws that go in. Tension has to be set before the run, and the
 * result is read after it. The first test also follows the border back to the wires through the
 * journal.
 */
#include "fill/ZorTopBlend.h"

#include <map>

#include "build/ZorTopSkin.h"
#include "geometry/ZorLaw.h"
#include "search/ZorBodySearch.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"

namespace {

// A cubic that stands for a quarter of a circle of radius r has end derivatives of 4 (sqrt 2 - 1)
// r over a chord of sqrt 2 r. The radius cancels out, so one value serves both tests below.
constexpr double TensionOfAnArc = 1.17157;  // 4 (sqrt 2 - 1) / sqrt 2, for a quarter of a circle

class Blend : public Operators {
 protected:
  // The same value at 0 and at 1 makes the tension constant along the wire.
  ZorLaw* MakeLaw(double iValue) const {
    ZorListVal<ZorMathPoint2D> pairs;
    pairs.Append({0, iValue});
    pairs.Append({1, iValue});
    return Factory->CreateLaw(pairs);
  }
  ZorBody* MakeSheet(const ZorMathPlane& iPlane, const ZorSurParam& iLow, const ZorSurParam& iHigh) const {
    const ZorSurLimits limits(iLow, iHigh);
    return Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(iPlane), &limits));
  }
  ZorBody* MakeCircle(double iRadius, double iHeight) const {
    return MakeWire({Factory->CreateCircle(LevelPlane({0, 0, iHeight}), iRadius)});
  }
};

// Between a floor and a wall, 5 mm from their edge: nearly a quarter of a cylinder. The wires run against each other.
TEST_F(Blend, FloorAndWall) {
  ZorBody* const floor = MakeSheet(LevelPlane({0, 0, 0}), {0, 0}, {40, 30});
  ZorBody* const wall = MakeSheet(ZorMathPlane(ZorMathPoint(), ZorMathVector(0, 1, 0), ZorMathVector(0, 0, 1)), {0, 0}, {30, 20});
  // The vertex at y = 12 splits this wire in two edges, while the other has one. The counts of
  // origins below rest on that.
  ZorBody* const onFloor = MakePolyline({{5, 0, 0}, {5, 12, 0}, {5, 30, 0}});
  ZorBody* const onWall = MakePolyline({{0, 30, 5}, {0, 0, 5}});
  const auto journal = MakeJournal();
  ZorTopData data{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};
  data.SetJournal(journal);
  const std::unique_ptr<ZorTopBlend> blend(ZorCreateTopBlend(Factory, &data, onFloor, onWall, floor, wall));
  blend->SetTension(0, MakeLaw(TensionOfAnArc));
  EXPECT_EQ(blend->Run(), 0);
  ZorBody* const result = blend->GetResult();
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result)));
  EXPECT_NEAR(CellOf<ZorFace>(result)->GetArea(), 30 * 5 * M_PI / 2, 0.1);
  // The arc has its centre at x = z = 5, so halfway round it is 5 - 5 sqrt(1/2), about 1.464, from
  // floor and wall.
  const double middle = 5 * (1 - std::sqrt(0.5));
  EXPECT_LT(ZorFindNearestOnBody(result, {middle, 17, middle}).Distance, 0.002);

  // Every border edge follows one edge of a wire, the ends come from the wires' end vertices.
  std::map<int, int> edgesByOrigins;
  for (ZorEdge* edge : result->GetCells<ZorEdge>()) {
    ZorQelJournal::Objects origins;
    journal->FindFirsts(edge, origins);
    edgesByOrigins[origins.Size()] += 1;
    // The edges across the blend stay at one y, those along the wires run from 0 to 30.
    const bool isEnd = std::abs(edge->GetStartVertex()->GetMathPoint().Y - edge->GetEndVertex()->GetMathPoint().Y) < 1e-6;
    for (const ZorGeometry* origin : origins) EXPECT_EQ(origin->GetTypeCode(), isEnd ? ZorType::Vertex : ZorType::Edge);
  }
  // Three edges have one origin, two on the floor and one on the wall. The two across have two,
  // the end vertices of both wires.
  EXPECT_EQ(edgesByOrigins, (std::map<int, int>{{1, 3}, {2, 2}}));
  for (ZorCell* cell : BorderCells(result)) {
    ZorQelJournal::Objects origins;
    journal->FindFirsts(cell, origins);
    EXPECT_GT(origins.Size(), 0);
  }
}

// At the foot of a boss of radius 20, as a ball of 5 would: 2 pi r ((R + r) pi / 2 - r).
TEST_F(Blend, FootOfABoss) {
  ZorBody* const plate = MakeSheet(LevelPlane({0, 0, 0}), {-50, -50}, {50, 50});
  ZorBody* const boss = ZorCreateBodyFromShape(Factory, MakeCylinder({0, 0, 0}, 20, 30));
  // The circle on the plate has radius 20 + 5 and the one on the boss lies 5 high, just where the
  // ball would touch.
  const std::unique_ptr<ZorTopBlend> blend(
      ZorCreateTopBlend(Factory, nullptr, MakeCircle(25, 0), MakeCircle(20, 5), plate, boss));
  blend->SetTension(0, MakeLaw(TensionOfAnArc));
  EXPECT_EQ(blend->Run(), 0);
  const TopoDS_Shape result = ZorGetShapeOfBody(blend->GetResult());
  EXPECT_TRUE(IsValid(result));
  EXPECT_NEAR(AreaOf(result), 1076.621, 0.5);
}

// Two arcs with common ends over a ridge: the blend is a lens with two edges.
TEST_F(Blend, WiresWithCommonEnds) {
  // The sheets slope down from the y axis at 45 degrees to either side, like a roof.
  ZorBody* const left =
      MakeSheet(ZorMathPlane(ZorMathPoint(), ZorMathVector(0, 1, 0), ZorMathVector(-1, 0, -1)), {0, 0}, {40, 20});
  ZorBody* const right =
      MakeSheet(ZorMathPlane(ZorMathPoint(), ZorMathVector(0, 1, 0), ZorMathVector(1, 0, -1)), {0, 0}, {40, 20});
  const auto arcOn = [this](double iSide) {
    // The centre lies 24 above the ridge in the plane of the sheet. With radius 26 the arc cuts
    // the ridge at 10 to either side of y = 20, as sqrt(26 * 26 - 24 * 24) = 10, so both arcs end
    // at y = 10 and y = 30.
    const ZorMathVector down = ZorMathVector(iSide, 0, -1) / std::sqrt(2.0);
    ZorCircle* const circle =
        Factory->CreateCircle(ZorMathPlane(ZorMathPoint(0, 20, 0) - 24.0 * down, ZorMathVector(0, -1, 0), down), 26);
    const double half = std::acos(24.0 / 26);
    const ZorCrvLimits limits(circle->CreateParam(M_PI / 2 - half), circle->CreateParam(M_PI / 2 + half));
    ZorCurve* const curve = circle;
    return Run(ZorCreateTopWire(Factory, nullptr, 1, &curve, &limits, nullptr));
  };
  ZorBody* const result = Run(ZorCreateTopBlend(Factory, nullptr, arcOn(-1), arcOn(1), left, right));
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result)));
  // Where the wires meet there is no edge across, which leaves one edge for each wire.
  EXPECT_EQ(result->GetCells<ZorEdge>().Size(), 2);
  EXPECT_EQ(result->GetCells<ZorVertex>().Size(), 2);
}

}  // namespace
