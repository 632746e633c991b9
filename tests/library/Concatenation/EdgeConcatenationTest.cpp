/*
 * Tests an operator that joins neighbouring edges of a wire body into fewer edges. Wires are built
 * from points, Open CASCADE shapes, splines or the loops of parts, and the results are judged by
 * the number of edges, their length and their distance from the input. The fixture's Run also
 * traces each cell of the result back to the input through the journal, so its operator is made
 * with Reported. Tests that set an underlying surface, expect a refusal or replay a run drive the
 * operator themselves.
 */
#include <BRepBuilderAPI_MakeWire.hxx>
#include <GC_MakeArcOfCircle.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Wire.hxx>
#include <gp_Circ.hxx>
#include <sstream>

#include "ZorTopConcatenateCrvOperator.h"
#include "ZorTopSplineOperator.h"
#include "library/BasicTopology/Fixture.h"
#include "search/ZorBodySearch.h"
#include "support/Models.h"
#include "support/Replay.h"
#include "support/Solids.h"

class EdgeConcatenation : public BasicTopology {
 protected:
  using Operator = std::unique_ptr<ZorTopConcatenateCrvOperator>;
  Operator Create(ZorBody* iWire) { return Operator(ZorCreateTopConcatenateCrvOperator(Factory, &Reported, iWire)); }

  // Expects code 0 and hands back the body, which is used after the operator has been destroyed on
  // return. Mode 0 leaves corners alone, mode 1 asks for one curve even over a corner.
  ZorBody* Run(ZorBody* iWire, double iTolerance = 0.001, int iMode = 0) {
    const Operator concatenation = Create(iWire);
    concatenation->SetTolerance(iTolerance);
    concatenation->SetConcatenationMode(iMode);
    EXPECT_EQ(concatenation->Run(), 0);
    ZorBody* const result = concatenation->GetResult();
    for (ZorCell* cell : result->GetCells()) {
      ZorQelJournal::Objects origins;
      Journal->FindFirsts(cell, origins);
      // The first origin of each cell in the result must belong to the input wire. These lists
      // count from 1, so the size is tested before origins[1] is read.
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
  static double MeasureDeviation(const ZorBody* iWire, ZorBody* iOther) {
    // Takes 21 points on each edge, both ends included, and keeps the largest distance. It works
    // one way only: a detour of iOther that no point of iWire comes near stays unseen, so the
    // order of the arguments matters.
    double worst = 0;
    for (const ZorEdge* edge : iWire->GetCells<ZorEdge>())
      for (int i = 0; i <= 20; i++) {
        ZorCrvParam param;
        param.SetParam(i / 20.0, edge->GetLimits());
        worst = std::max(worst, ZorFindNearestOnBody(iOther, edge->GetEdgeCurve()->Eval(param).Point).Distance);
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
  // The edges come in the order of travel, since the wire maker needs each one to touch what it
  // already has: along y = -5 to (20, -5), round by (25, 0) to (20, 5), back to (0, 5) and round
  // by (-5, 0) to the start.
  for (const TopoDS_Edge& edge : {line(0, 7, -5), line(7, 20, -5), arc(20, -ZorPIBY2, 0), arc(20, 0, ZorPIBY2), line(20, 9, 5),
                                  line(9, 0, 5), arc(0, ZorPIBY2, ZorPI), arc(0, ZorPI, 3 * ZorPIBY2)})
    lane.Add(edge);
  ZorBody* const round = ZorCreateBodyFromShape(Factory, lane.Wire());
  ZorBody* const joined = Run(round);
  EXPECT_EQ(joined->GetCells(1).Size(), 1);
  // Two sides of 20 give 40, and four quarter circles of radius 5 give 4 * 5 * pi / 2 = 10 * pi.
  EXPECT_NEAR(LengthOf(joined), 40 + 10 * ZorPI, 1e-3);
  EXPECT_LE(MeasureDeviation(joined, round), 1e-3);

  // Straight pieces stay straight, arcs of one circle round, corners where they are.
  ZorBody* const bent = Polyline({{0, 0, 0}, {3, 0, 0}, {5, 0, 0}, {5, 4, 0}, {5, 5, 0}, {5, 9, 0}});
  // Five edges lie on two lines that meet at (5, 0, 0): 3 + 2 = 5 along x and 4 + 1 + 4 = 9 along
  // y, 14 in all. The corner has to survive, so two edges remain.
  ZorBody* const straight = Run(bent);
  ASSERT_EQ(straight->GetCells(1).Size(), 2);
  EXPECT_NEAR(LengthOf(straight), 14, 1e-9);
  for (const ZorEdge* edge : straight->GetCells<ZorEdge>())
    EXPECT_TRUE(dynamic_cast<ZorLine*>(edge->GetEdgeCurve()->GetReferenceCurve()));
  BRepBuilderAPI_MakeWire half;
  // Three arcs of one radian on a radius of 5 give a length of 15. They must come back as a
  // circle, not as a spline close to one.
  for (const double from : {0.0, 1.0, 2.0}) half.Add(arc(0, from, from + 1));
  ZorBody* const turned = Run(ZorCreateBodyFromShape(Factory, half.Wire()));
  ASSERT_EQ(turned->GetCells(1).Size(), 1);
  EXPECT_NEAR(LengthOf(turned), 15, 1e-6);
  EXPECT_TRUE(dynamic_cast<ZorCircle*>(turned->GetCells<ZorEdge>()[1]->GetEdgeCurve()->GetReferenceCurve()));

  BRepBuilderAPI_MakeWire whole;
  for (const auto& [from, to] : {std::pair(0., 2.), {2., 4.}, {4., 2 * ZorPI}}) whole.Add(arc(0, from, to));
  ZorBody* const circle = Run(ZorCreateBodyFromShape(Factory, whole.Wire()));
  ASSERT_EQ(circle->GetCells(1).Size(), 1);
  EXPECT_TRUE(circle->GetDomain(1)->IsClosed());
  EXPECT_NEAR(LengthOf(circle), 10 * ZorPI, 1e-6);
  EXPECT_TRUE(dynamic_cast<ZorCircle*>(circle->GetCells<ZorEdge>()[1]->GetEdgeCurve()->GetReferenceCurve()));

  EXPECT_EQ(Run(bent, 0.001, 1)->GetCells(1).Size(), 1);  // round the corner
}

// A straight way of a metre with a small wave in it: none of it is lost.
TEST_F(EdgeConcatenation, KeepsSmallFeaturesOfLongWires) {
  // The wave turns up by 0.5, over the top by 1 and back by 0.5 radians, with no corner where its
  // arcs and the lines meet. One step is 5 * sin 0.5 = 2.397 along x and 0.612 up, so the wave
  // runs from 502 to about 511.59.
  const double radius = 5, turn = 0.5, step = radius * std::sin(turn), rise = radius * (1 - std::cos(turn));
  const double half = radius * std::sin(turn / 2), halfRise = radius * (1 - std::cos(turn / 2)), from = 502, to = from + 4 * step;
  const auto line = [](double x1, double x2) { return BRepBuilderAPI_MakeEdge(gp_Pnt(x1, 0, 0), gp_Pnt(x2, 0, 0)).Edge(); };
  const auto arc = [](const gp_Pnt& start, const gp_Pnt& middle, const gp_Pnt& end) {
    return BRepBuilderAPI_MakeEdge(GC_MakeArcOfCircle(start, middle, end).Value()).Edge();
  };
  BRepBuilderAPI_MakeWire way;
  for (const TopoDS_Edge& edge : {line(0, from), arc({from, 0, 0}, {from + half, halfRise, 0}, {from + step, rise, 0}),
                                  arc({from + step, rise, 0}, {from + 2 * step, 2 * rise, 0}, {from + 3 * step, rise, 0}),
                                  arc({from + 3 * step, rise, 0}, {to - half, halfRise, 0}, {to, 0, 0}), line(to, 1000)})
    way.Add(edge);
  ZorBody* const wire = ZorCreateBodyFromShape(Factory, way.Wire());
  ZorBody* const joined = Run(wire);
  EXPECT_EQ(joined->GetCells(1).Size(), 1);
  // The wave replaces 4 * 2.397 = 9.589 of straight line by 2 radians of arc, 10 long, which makes
  // about 1000.411. A result without the wave would be 0.41 short.
  EXPECT_NEAR(LengthOf(joined), 1000 - 4 * step + 4 * turn * radius, 1e-3);
  // The input is sampled here, so each of its short arcs gets 21 points. The joined wire is one
  // edge, and 21 points over its length would stand some 50 apart and could step over a wave less
  // than 10 wide.
  EXPECT_LE(MeasureDeviation(wire, joined), 1e-3);
}

// Round a cylinder, over the line where its surface closes.
TEST_F(EdgeConcatenation, GoesOnWhereASurfaceCloses) {
  ZorBody* const cylinder = SkinOf(MakeCylinder(gp_Pnt(0, 0, 0), 10, 40));
  std::vector<ZorBody*> points;
  // The last angle, 6.5, is more than 2 * pi = 6.283, so the curve passes angle 0 by about 0.217
  // radians while it climbs from 5.6 to 18.
  for (const double angle : {0.3, 2.0, 4.0, 6.5})
    points.push_back(Point(10 * std::cos(angle), 10 * std::sin(angle), 5 + 2 * angle));
  const std::unique_ptr<ZorTopSplineOperator> spline(ZorCreateTopSplineOperator(Factory, &Data, 4, points.data()));
  spline->SetSupport(cylinder);
  spline->Run();
  ZorBody* const wire = spline->GetResult();
  ASSERT_GT(wire->GetCells(1).Size(), 1);
  const auto isRound = [](const ZorFace* face) { return dynamic_cast<ZorQuadric*>(face->GetSurface()) != nullptr; };
  const ZorListPtrZorFace faces = cylinder->GetCells<ZorFace>();
  const Operator concatenation = Create(wire);
  // The wire runs on the round side, so the surface of that face is looked up and not that of a
  // flat end. It has to be set before the operator runs, which the fixture's Run leaves no room
  // for.
  concatenation->SetUnderlyingSurface((*std::ranges::find_if(faces, isRound))->GetSurface());
  ASSERT_EQ(concatenation->Run(), 0);
  EXPECT_EQ(concatenation->GetResult()->GetCells(1).Size(), 1);
  EXPECT_NEAR(LengthOf(concatenation->GetResult()), LengthOf(wire), 1e-3);
  EXPECT_LE(MeasureDeviation(concatenation->GetResult(), wire), 1e-3);
}

TEST_F(EdgeConcatenation, KeepsEveryWireOpenOrClosed) {
  ZorBody* const wires = Factory->CreateBody();
  // One whose ends nearly meet, one whose ends do, and one that is hardly longer than the tolerance.
  for (const std::vector<ZorMathPoint>& places : {std::vector<ZorMathPoint>{{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 0.3, 0}},
                                                  {{5, 0, 9}, {10, 0, 9}, {10, 10, 9}, {0, 0, 9}, {5, 0, 9}},
                                                  {{20, 0, 0}, {20.1, 0, 0}, {20.3, 0, 0}}})
    wires->AddDomain(Polyline(places)->GetDomain(1));
  // The gap of 0.3 in the first wire is wider than the largest tolerance, so it has to stay open
  // each time.
  for (const double tolerance : {0.1, 0.001, 0.0}) {
    SCOPED_TRACE(tolerance);
    const ZorBody* const joined = Run(wires, tolerance);
    ASSERT_EQ(joined->GetNumberOfDomains(), 3);
    // The second wire starts in the middle of a straight side and still keeps 4 edges: the halves
    // of that side stay apart at the vertex where the wire closes. The third is straight and
    // becomes 1.
    const int edges[] = {3, 4, 1};
    for (int i = 1; i <= 3; i++) {
      EXPECT_EQ(joined->GetDomain(i)->GetNumberOfCells(), edges[i - 1]);
      EXPECT_EQ(joined->GetDomain(i)->IsClosed(), i == 2);
    }
    EXPECT_NEAR(LengthOf(joined), LengthOf(wires), 1e-6);
  }
}

// Edges of real parts meet in vertices that bridge gaps.
TEST_F(EdgeConcatenation, LeavesEdgesApartWhereNoneFollowsBoth) {
  // The lines run at y = 0 and y = gap, with the middle vertex halfway. Where they meet, one curve
  // would be at least gap / 2 off one of them: 0.0015 for the smaller gap, over Run's default
  // tolerance of 0.001.
  for (const double gap : {0.003, 0.05}) {
    ZorTopBuilder builder(Factory);
    ZorVertex* const vertices[] = {builder.CreateVertex({0, 0, 0}), builder.CreateVertex({5, gap / 2, 0}),
                                   builder.CreateVertex({9, gap, 0})};
    ZorListPtrZorCell edges;
    for (const int i : {0, 1}) {
      ZorLine* const line = Factory->CreateLine(ZorMathLine(ZorMathPoint(0, i * gap, 0), ZorMathVector(1, 0, 0)));
      ZorEdgeCurve* const curve = ZorGeoFactoryProtected::GetFactoryProtectedInterface(Factory)->CreateSimCurve(line);
      // The first edge takes 0 to 5 on its line and the second 5 to 9, hence the length of 9
      // below. Both use vertices[1], so the wire holds together though the curves do not touch.
      edges.Append(
          builder.CreateEdge(curve, 1, vertices[i], curve->CreateParam(i * 5), vertices[i + 1], curve->CreateParam(5 + i * 4)));
    }
    const ZorBody* const joined = Run(BodyOf(edges));
    EXPECT_EQ(joined->GetCells(1).Size(), 2);
    EXPECT_NEAR(LengthOf(joined), 9, 1e-9);
  }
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
        // Each loop is run twice, free and on the surface of its face, so before and after count
        // both passes.
        for (ZorSurface* surface : {static_cast<ZorSurface*>(nullptr), face->GetSurface()}) {
          const Operator concatenation(ZorCreateTopConcatenateCrvOperator(Factory, &Data, wire));
          concatenation->SetTolerance(0.01);
          if (surface) concatenation->SetUnderlyingSurface(surface);
          ASSERT_EQ(concatenation->Run(), 0) << part.Name;
          ZorBody* const joined = concatenation->GetResult();
          // The allowance is twice the tolerance for each edge, so 0.08 for a loop of four.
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
  // The plane is created after the wire, so the edges cannot have been built on it.
  offSurface->SetUnderlyingSurface(Factory->CreatePlane(ZorMathPlane({0, 0, 0}, {0, 0, 1})));
  EXPECT_EQ(ErrorOf([&] { offSurface->Run(); }), "TopOpInC2ConcatenateInvalidCurve_ERR_6350");
}

TEST_F(EdgeConcatenation, DumpAndJournalOnDemand) {
  ZorBody* const wire = Polyline({{0, 0, 0}, {3, 0, 0}, {5, 0, 0}});
  ZorPlane* const plane = Factory->CreatePlane(ZorMathPlane({0, 0, 0}, {0, 0, 1}));
  const Operator concatenation(ZorCreateTopConcatenateCrvOperator(Factory, &Data, wire));
  EXPECT_EQ(concatenation->SetUnderlyingSurface(nullptr), 1);
  concatenation->SetTolerance(0.25);
  concatenation->Run();
  EXPECT_TRUE(concatenation->GetResult());
  EXPECT_FALSE(concatenation->GetResult(Journal)) << "it ran without a journal";
  // Set after the run because only the dump needs it: in RefusesWhatIsNoWire a run on a newly made
  // plane ends in an error.
  EXPECT_EQ(concatenation->SetUnderlyingSurface(plane), 0);
  std::ostringstream text;
  ZorQelOutput output(&text);
  concatenation->Dump(output);
  const std::string all = text.str();
  EXPECT_EQ(all.substr(all.find("Operator that")), "Operator that reduces the number of edges of a wire body\n- wire body : " +
                                                       std::to_string(wire->GetPersistentTag()) +
                                                       "\n- underlying surface : " + std::to_string(plane->GetPersistentTag()) +
                                                       "\n- tolerance : 0.25\n- one curve concatenation mode : 0\n");
}

TEST_F(EdgeConcatenation, IsTheSameInAnotherProcess) {
  const Operator concatenation = Create(Polyline({{0, 0, 0}, {3, 0, 0}, {5, 0, 0}, {5, 4, 0}}));
  // Only Run stands inside the callback, so the report speaks of one operation.
  const std::string report = ReplayElsewhere([&] { concatenation->Run(); });
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  EXPECT_EQ(report, "1 the same, 0 different, 0 refused");
}
