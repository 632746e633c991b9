/*
 * Curves are projected onto boxes and sewn faces, and the resulting wires are compared with what
 * geometry foretells: edges, ends, lengths and distances. The fixture supplies a curve over the
 * edge of a 20 mm box and that box, sharp or rounded. Most operators go straight through Run;
 * those that need settings are held by the test, set, run and asked for their result. The last
 * test projects nothing: it grades the joints of a wire, then merges edges across the smooth ones.
 */
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <cmath>

#include "curves/ZorCleanCurve.h"
#include "curves/ZorQuinticInterpolation.h"
#include "curves/ZorWireContinuity.h"
#include "project/ZorProjectWires.h"
#include "search/ZorBodySearch.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorDynMassProperties3D.h"

namespace {

class ProjectedWires : public Operators {
 protected:
  // Through points of a box of 20 mm: its top, then the side x = 20.
  ZorBody* MakeCurve(double iY) const {
    // Between the second and third point the curve passes from the top to the side without
    // following the box, so only its ends are sure to lie on the skin. With iY = 8 those two
    // points share their y; 12 makes the crossing oblique.
    ZorMathSetOfPointsND points(3);
    for (const ZorMathPoint& point : {ZorMathPoint(5, 5, 20), {12, 8, 20}, {20, iY, 12}, {20, iY + 3, 5}}) points.AddPoint(point);
    // The curve can be created only after Run.
    ZorQuinticInterpolation interpolation(points, nullptr, nullptr, nullptr, nullptr);
    interpolation.Run();
    return MakeWire({interpolation.CreateCurve(Factory)});
  }
  // Zero gives the plain box and skips the fillet. Otherwise all twelve edges are rounded, so with
  // 4 the flat top reaches only from 4 to 16.
  ZorBody* MakeSkin(double iRounding) const {
    const TopoDS_Shape box = BRepPrimAPI_MakeBox(20., 20., 20.).Shape();
    if (iRounding == 0) return ZorCreateBodyFromShape(Factory, box);
    BRepFilletAPI_MakeFillet rounding(box);
    // The map holds each edge once, though two faces share it, and counts from 1.
    TopTools_IndexedMapOfShape edges;
    TopExp::MapShapes(box, TopAbs_EDGE, edges);
    for (int i = 1; i <= edges.Size(); i++) rounding.Add(iRounding, TopoDS::Edge(edges(i)));
    return ZorCreateBodyFromShape(Factory, rounding.Shape());
  }
};

}  // namespace

// One wire from end to end, over a sharp edge and over a rounded one, also obliquely.
TEST_F(ProjectedWires, LeadOverEdges) {
  for (const double rounding : {0., 4.})
    for (const double y : {8., 10., 12.}) {
      SCOPED_TRACE(std::to_string(rounding) + ", " + std::to_string(y));
      ZorBody *const skin = MakeSkin(rounding), *const curve = MakeCurve(y);
      const auto journal = MakeJournal();
      ZorTopData reported(nullptr, journal);
      const ZorBody* const wire = Run(ZorCreateTopSmartProject(Factory, &reported, curve, skin, nullptr));
      ASSERT_TRUE(wire);
      EXPECT_EQ(wire->GetNumberOfDomains(), 1);
      // One edge for the top and one for the side; a rounding adds a face between them, and so a
      // third edge.
      EXPECT_EQ(wire->GetCells<ZorEdge>().Size(), rounding == 0 ? 2 : 3);
      ExpectCompleteJournal(journal, {curve}, wire);
      ZorVertex *start = nullptr, *end = nullptr;
      static_cast<const ZorWire*>(wire->GetDomain(1))->GetExtremities(start, end);
      ASSERT_TRUE(start && end);
      // Both ends of the curve lie on flat parts of the skin, even with a rounding of 4, so
      // projecting must leave them where they are.
      ExpectNear(start->GetMathPoint(), {5, 5, 20}, 1e-9);
      ExpectNear(end->GetMathPoint(), {20, y + 3, 5}, 1e-9);
      double worst = 0, farthest = 0;
      for (const ZorEdge* edge : wire->GetCells<ZorEdge>()) {
        // An edge that ran on over a border would need two faces of the skin.
        EXPECT_EQ(edge->GetSupports(skin).Size(), 1);
        // Ratios from 0 to 1 within the limits of the edge give 101 points, both ends included.
        for (int i = 0; i <= 100; i++) {
          ZorCrvParam param;
          param.SetParam(i / 100.0, edge->GetLimits());
          const ZorMathPoint point = edge->GetEdgeCurve()->Eval(param).Point;
          worst = std::max(worst, ZorFindNearestOnBody(skin, point).Distance);
          farthest = std::max(farthest, ZorFindNearestOnBody(curve, point).Distance);
        }
      }
      EXPECT_LE(worst, 1e-4);
      // A coarse bound against detours over other sides. The wire has to leave the curve at the
      // corner: a straight line from x = 12, z = 20 to x = 20, z = 12 passes it at 8 / sqrt(2),
      // about 5.7.
      EXPECT_LE(farthest, 8);
    }
}

// The middle of the wire, where its feet are looked for too, lies a hair behind the border at x = 16.
TEST_F(ProjectedWires, LeadOverEdgesBesideAStation) {
  // A rounding of 4 ends the flat top at x = 16.
  ZorBody* const skin = MakeSkin(4);
  for (const double beyond : {0.0005, 0.001, 0.0013, 0.0017, 0.002, 0.0025, 0.003}) {
    SCOPED_TRACE(beyond);
    // The middle is at (14.8 + 17.2) / 2 + beyond, which is 16 + beyond.
    ZorBody* const line = MakePolyline({{14.8 + beyond, 10, 20}, {17.2 + beyond, 10, 20}});
    const ZorBody* const wire = Run(ZorCreateTopSmartProject(Factory, nullptr, line, skin, nullptr));
    ASSERT_TRUE(wire);
    // The flat part runs from 14.8 + beyond to 16. Past it the feet lie on a cylinder of radius 4
    // whose axis is 4 below the line, so the end, 1.2 + beyond farther on, turns by the arc
    // tangent of that over 4. For 0.001 this is 1.199 + 1.167 = 2.366.
    EXPECT_NEAR(ZorDynMassProperties3D(wire).GetLength(), 1.2 - beyond + 4 * std::atan((1.2 + beyond) / 4), 1e-3);
  }
}

// Whatever the way in which feet are looked for comes across the border between two faces.
TEST_F(ProjectedWires, StayWholeOverSlantingBorders) {
  BRepBuilderAPI_Sewing sewing;
  const gp_Pnt low(26.7, 0, 0), high(27.9, 20, 0);
  for (const double x : {0., 50.}) {
    // Both faces have the side from low to high, each with its own edge until the sewing joins
    // them. It slants by 1.2 over a height of 20.
    BRepBuilderAPI_MakePolygon border(low, high, {x, 20, 0}, {x, 0, 0}, true);
    sewing.Add(BRepBuilderAPI_MakeFace(gp_Pln(), border.Wire()).Face());
  }
  sewing.Perform();
  ZorBody* const skin = ZorCreateBodyFromShape(Factory, sewing.SewedShape());
  for (int i = 0; i < 60; i++) {
    SCOPED_TRACE(i);
    ZorMathSetOfPointsND points(3);
    // The middle point moves by 0.01 each time, from y = 3 to 3.59, so the curve meets the border
    // near x = 27 a little elsewhere in each round.
    for (const ZorMathPoint& point : {ZorMathPoint(5, 2, 0), {17, 3 + 0.01 * i, 0}, {36, 7, 0}}) points.AddPoint(point);
    ZorQuinticInterpolation interpolation(points, nullptr, nullptr, nullptr, nullptr);
    interpolation.Run();
    const ZorBody* const wire =
        Run(ZorCreateTopSmartProject(Factory, nullptr, MakeWire({interpolation.CreateCurve(Factory)}), skin, nullptr));
    ASSERT_TRUE(wire);
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(wire)));
  }
}

TEST_F(ProjectedWires, PartsAndStarts) {
  ZorBody* const skin = MakeSkin(0);
  // It leaves the top at x = 20 and never comes back.
  ZorBody* const beyond = MakePolyline({{5, 10, 22}, {30, 10, 22}});
  // The smart projection gives nothing when the line runs out of the skin, where the plain one
  // below keeps the part that has feet.
  EXPECT_FALSE(Run(ZorCreateTopSmartProject(Factory, nullptr, beyond, skin, nullptr)));
  const ZorBody* const part = Run(ZorCreateTopProjectWiresOnShell(Factory, nullptr, nullptr, beyond, skin));
  ASSERT_TRUE(part);
  // From x = 5 to the border at x = 20.
  EXPECT_NEAR(CellOf<ZorEdge>(part)->GetLength(), 15, 1e-3);

  // Of the feet on top and bottom, the way begins at the one that is next to the start; wires of several edges go on.
  ZorBody* const inside = MakePolyline({{5, 5, 12}, {15, 5, 12}, {15, 15, 12}});
  for (const double height : {0., 20.}) {
    // Held here rather than passed to Run, as the start has to be set first.
    const std::unique_ptr<ZorTopProjectWiresOnShell> operation(ZorCreateTopSmartProject(Factory, nullptr, inside, skin, nullptr));
    operation->SetStart(MakeVertex({15, 5, height}));
    operation->Run();
    const ZorBody* const wire = operation->GetResult();
    ASSERT_TRUE(wire);
    EXPECT_EQ(wire->GetCells<ZorEdge>().Size(), 2);
    // At z = 12 the top is nearer, 8 against 12, so the wire at height 0 shows that the start
    // decides and not the distance.
    for (const ZorVertex* vertex : wire->GetCells<ZorVertex>()) EXPECT_NEAR(vertex->GetMathPoint().Z, height, 1e-9);
    // The feet are 12 away on the bottom and 8 on the top, both more than 5. The second run of the
    // same operator must not leave the first result standing.
    operation->SetMaxDistanceValue(5);
    operation->Run();
    EXPECT_FALSE(operation->GetResult());
  }
}

TEST_F(ProjectedWires, ContinuityAndCleaning) {
  // The circle touches the first line at the origin, at 1.5 pi, and the upright line at (10, 10,
  // 0), at 2 pi.
  const ZorMathPlane plane = LevelPlane({0, 10, 0});
  ZorCircle* const circle = Factory->CreateCircle(plane, 10);
  const auto arc = [&](double from, double to) { return ZorCrvLimits(circle->CreateParam(from), circle->CreateParam(to)); };
  // A line, an arc in two pieces that leaves it smoothly, a line that goes on, one that turns off.
  ZorCurve* const curves[] = {
      MakeLine({-10, 0, 0}, {0, 0, 0}),  circle, circle, MakeLine({10, 10, 0}, {10, 20, 0}), MakeLine({10, 20, 0}, {10, 30, 0}),
      MakeLine({10, 30, 0}, {20, 30, 0})};
  // Goes with the curves index by index; the circle stands there twice and only its limits tell
  // the two pieces apart.
  const ZorCrvLimits limits[] = {curves[0]->GetLimits(), arc(1.5 * ZorPI, 1.7 * ZorPI), arc(1.7 * ZorPI, 2 * ZorPI),
                                 curves[3]->GetLimits(), curves[4]->GetLimits(),        curves[5]->GetLimits()};
  ZorBody* const wire = Run(ZorCreateTopWire(Factory, nullptr, 6, curves, limits, nullptr));
  const std::unique_ptr<ZorTopWireContinuity> continuity(ZorCreateTopWireContinuity(Factory, nullptr, wire));
  continuity->Run();
  // 1 where only the tangent goes on, as curvature jumps from 0 to 1/10 between line and arc; 2
  // where curvature goes on too; 0 at the corner.
  const int levels[] = {1, 2, 1, 2, 0};
  // Six edges in an open wire have five joints; its two ends do not count.
  ASSERT_EQ(continuity->GetNumberOfVertices(), 5);
  for (int i = 1; i <= 5; i++) {
    EXPECT_EQ(continuity->GetContinuity(i), levels[i - 1]) << i;
    EXPECT_NEAR(continuity->GetDeviation(i), i == 5 ? 90 : 0, 1e-6);
  }
  EXPECT_EQ(continuity->GetLowestContinuity(), 0);

  const auto journal = MakeJournal();
  ZorTopData reported(nullptr, journal);
  const std::unique_ptr<ZorTopCleanCrvOperator> cleaning(ZorCreateTopCleanCrvOperator(Factory, &reported, wire));
  // The joint of arc and upright line is smooth, like that of the first line and the arc, which
  // does vanish. Keeping it is what parts the first two edges of the result.
  cleaning->KeepVertices(ZorListPtr<ZorVertex>(continuity->GetVertex(3)));
  cleaning->Run();
  ZorBody* const clean = cleaning->GetResult();
  ExpectCompleteJournal(journal, {wire}, clean);
  // The first line with both pieces of the quarter circle, 10 + 2 pi * 10 / 4; the two upright
  // lines; the one that turns off.
  const double lengths[] = {10 + 5 * ZorPI, 20, 10};
  ASSERT_EQ(clean->GetCells<ZorEdge>().Size(), 3);
  for (int i = 1; i <= 3; i++) EXPECT_NEAR(CellOf<ZorEdge>(clean, i)->GetLength(), lengths[i - 1], 1e-6);
  // An edge that merges with no other stays the same object, and below a wire with nothing to
  // merge comes back as the very body that went in.
  EXPECT_EQ(CellOf<ZorEdge>(clean, 3), CellOf<ZorEdge>(wire, 6));
  ZorBody* const corner = MakePolyline({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}});
  EXPECT_EQ(Run(ZorCreateTopCleanCrvOperator(Factory, nullptr, corner)), corner);
}
