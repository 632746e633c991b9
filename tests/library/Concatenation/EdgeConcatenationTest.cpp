#include <BRepBuilderAPI_MakeWire.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Wire.hxx>
#include <gp_Circ.hxx>

#include "ZorTopConcatenateCrvOperator.h"
#include "library/BasicTopology/Fixture.h"
#include "support/Models.h"
#include "support/Replay.h"
#include "support/Solids.h"

class EdgeConcatenation : public BasicTopology {
 protected:
  using Operator = std::unique_ptr<ZorTopConcatenateCrvOperator>;
  Operator Create(ZorBody* iWire) { return Operator(ZorCreateTopConcatenateCrvOperator(Factory, &Reported, iWire)); }

  ZorBody* Run(ZorBody* iWire, double iTolerance = 0.001, int iMode = 0) {
    const Operator concatenation = Create(iWire);
    concatenation->SetTolerance(iTolerance);
    concatenation->SetConcatenationMode(iMode);
    EXPECT_EQ(concatenation->Run(), 0);
    ZorBody* const result = concatenation->GetResult();
    for (ZorCell* cell : result->GetCells()) {
      ZorQelJournal::Objects origins;
      Journal->FindFirsts(cell, origins);
      EXPECT_TRUE(origins.Size() > 0 && iWire->Contains(dynamic_cast<ZorCell*>(origins[1])));
    }
    return result;
  }
  static double LengthOf(const ZorBody* iWire) {
    double length = 0;
    for (const ZorEdge* edge : iWire->GetCells<ZorEdge>()) length += edge->GetLength();
    return length;
  }
  // How far points of one wire lie from the other, at the most.
  double MeasureDeviation(ZorBody* iWire, ZorBody* iOther) {
    double worst = 0;
    for (const ZorEdge* edge : iWire->GetCells<ZorEdge>())
      for (int i = 0; i <= 20; i++) {
        ZorCrvParam param;
        param.SetParam(i / 20.0, edge->GetLimits());
        double nearest = 1e300;
        for (const ZorEdge* other : iOther->GetCells<ZorEdge>()) {
          const ZorMathPoint point = edge->GetEdgeCurve()->Eval(param).Point;
          const ZorMathInterval part{other->GetLimits().GetLow().GetValue(), other->GetLimits().GetHigh().GetValue()};
          for (const double start : {part.Low, (part.Low + part.High) / 2, part.High})
            nearest = std::min(
                nearest,
                other->GetEdgeCurve()->EvalPoint(other->GetEdgeCurve()->FindFootNear(point, start, part)).DistanceTo(point));
        }
        worst = std::max(worst, nearest);
      }
    return worst;
  }
};

TEST_F(EdgeConcatenation, JoinsWhatGoesOnSmoothly) {
  // A lane with two straight sides of two pieces each and half circles of two arcs: 4 + 4 edges become one closed line.
  const auto arc = [](double x, double from, double to) {
    const gp_Circ circle(gp_Ax2(gp_Pnt(x, 0, 0), gp::DZ()), 5);
    return BRepBuilderAPI_MakeEdge(circle, from, to).Edge();
  };
  const auto line = [](double x1, double x2, double y) {
    return BRepBuilderAPI_MakeEdge(gp_Pnt(x1, y, 0), gp_Pnt(x2, y, 0)).Edge();
  };
  BRepBuilderAPI_MakeWire lane;
  for (const TopoDS_Edge& edge : {line(0, 7, -5), line(7, 20, -5), arc(20, -ZorPIBY2, 0), arc(20, 0, ZorPIBY2), line(20, 9, 5),
                                  line(9, 0, 5), arc(0, ZorPIBY2, ZorPI), arc(0, ZorPI, 3 * ZorPIBY2)})
    lane.Add(edge);
  ZorBody* const round = ZorCreateBodyFromShape(Factory, lane.Wire());
  ZorBody* const joined = Run(round);
  EXPECT_EQ(joined->GetCells(1).Size(), 1);
  EXPECT_NEAR(LengthOf(joined), 40 + 10 * ZorPI, 1e-3);
  EXPECT_LE(MeasureDeviation(joined, round), 1e-3);

  // Straight pieces stay straight, arcs of one circle round, corners where they are.
  ZorBody* const bent = Polyline({{0, 0, 0}, {3, 0, 0}, {5, 0, 0}, {5, 4, 0}, {5, 5, 0}, {5, 9, 0}});
  ZorBody* const straight = Run(bent);
  ASSERT_EQ(straight->GetCells(1).Size(), 2);
  EXPECT_NEAR(LengthOf(straight), 14, 1e-9);
  for (const ZorEdge* edge : straight->GetCells<ZorEdge>())
    EXPECT_TRUE(dynamic_cast<ZorLine*>(edge->GetEdgeCurve()->GetReferenceCurve()));
  BRepBuilderAPI_MakeWire half;
  for (const double from : {0.0, 1.0, 2.0}) half.Add(arc(0, from, from + 1));
  ZorBody* const turned = Run(ZorCreateBodyFromShape(Factory, half.Wire()));
  ASSERT_EQ(turned->GetCells(1).Size(), 1);
  EXPECT_NEAR(LengthOf(turned), 15, 1e-6);
  EXPECT_TRUE(dynamic_cast<ZorCircle*>(turned->GetCells<ZorEdge>()[1]->GetEdgeCurve()->GetReferenceCurve()));

  EXPECT_EQ(Run(bent, 0.001, 1)->GetCells(1).Size(), 1);  // round the corner
}

TEST_F(EdgeConcatenation, KeepsTheLoopsOfParts) {
  int before = 0, after = 0;
  for (const PartModel& part : PartModels()) {
    const TopoDS_Shape shape = ReadPart(part.Name);
    if (shape.IsNull()) GTEST_SKIP() << "no parts";
    const ZorBody* const body = ZorCreateBodyFromShape(Factory, shape);
    for (const ZorFace* face : body->GetCells<ZorFace>())
      for (ZorDomain* loop : face->GetOwnDomains()) {
        ZorListPtrZorCell edges;
        std::vector<short> senses;
        for (const ZorDomain::Entry& entry : loop->GetEntries()) {
          edges.Append(entry.Cell.Get());
          senses.push_back(entry.Orientation);
        }
        ZorBody* const wire = BodyOf(edges, senses);
        for (ZorSurface* surface : {static_cast<ZorSurface*>(nullptr), face->GetSurface()}) {
          const Operator concatenation(ZorCreateTopConcatenateCrvOperator(Factory, &Data, wire));
          concatenation->SetTolerance(0.01);
          if (surface) concatenation->SetUnderlyingSurface(surface);
          ASSERT_EQ(concatenation->Run(), 0) << part.Name;
          ZorBody* const joined = concatenation->GetResult();
          EXPECT_NEAR(LengthOf(joined), LengthOf(wire), 0.02 * edges.Size()) << part.Name;
          before += edges.Size();
          after += joined->GetCells(1).Size();
        }
      }
  }
  EXPECT_LT(after, before);
}

TEST_F(EdgeConcatenation, RefusesWhatIsNoWire) {
  EXPECT_FALSE(ZorCreateTopConcatenateCrvOperator(Factory, &Data, nullptr));
  EXPECT_EQ(ErrorOf([&] { Create(SkinOf(MakeBox({0, 0, 0}, {1, 1, 1})))->Run(); }), "TopOpInNonWireBody_ERR_5009");
  EXPECT_EQ(Create(Factory->CreateBody())->Run(), 1);
  const Operator offSurface = Create(Polyline({{0, 0, 0}, {1, 0, 0}}));
  offSurface->SetUnderlyingSurface(Factory->CreatePlane(ZorMathPlane({0, 0, 0}, {0, 0, 1})));
  EXPECT_EQ(ErrorOf([&] { offSurface->Run(); }), "TopOpInC2ConcatenateInvalidCurve_ERR_6350");
}

TEST_F(EdgeConcatenation, IsTheSameInAnotherProcess) {
  const Operator concatenation = Create(Polyline({{0, 0, 0}, {3, 0, 0}, {5, 0, 0}, {5, 4, 0}}));
  const std::string report = ReplayElsewhere([&] { concatenation->Run(); });
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  EXPECT_EQ(report, "1 the same, 0 different, 0 refused");
}
