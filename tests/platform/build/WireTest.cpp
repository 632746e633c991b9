/*
 * Chains curves into wires and checks which vertices their edges share, which way they run and
 * what is refused. Tests that need a journal, limits, orientations or a closing request call
 * ZorCreateTopWire themselves, the others go through MakeWire and MakePolyline of the base
 * fixture. The last two tests make bodies of single vertices and sort loose edges and vertices
 * into domains. Failures are compared by the error name that ErrorOf returns.
 */
#include "build/ZorTopDomains.h"
#include "support/Operators.h"
#include "topology/ZorQelJournal.h"

namespace {

class Wires : public Operators {};

TEST_F(Wires, EdgesFollowEachOtherAndShareTheirVertices) {
  const ZorMathPoint corners[] = {{0, 0, 0}, {10, 0, 0}, {10, 5, 0}, {0, 5, 0.0009}};  // the last edge ends a little off
  // The second line is drawn from corner 2 back to corner 1, against the travel, and its
  // orientation of -1 turns it round.
  ZorCurve* const curves[] = {MakeLine(corners[0], corners[1]), MakeLine(corners[2], corners[1]),
                              MakeLine(corners[2], corners[3])};
  const short orientations[] = {1, -1, 1};
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
  ZorTopData data(nullptr, journal);
  ZorBody* body = Run(ZorCreateTopWire(Factory, &data, 3, curves, nullptr, orientations));

  ASSERT_EQ(body->GetNumberOfDomains(), 1);
  const auto* wire = dynamic_cast<const ZorWire*>(body->GetDomain(1));
  ASSERT_NE(wire, nullptr);
  ASSERT_EQ(wire->GetNumberOfCells(), 3);
  // Three edges have six ends, so four vertices mean that both inner joints are shared.
  EXPECT_EQ(body->GetCells<ZorVertex>().Size(), 4);
  EXPECT_FALSE(wire->IsClosed());
  ZorVertex *start = nullptr, *end = nullptr;
  ZorMathVector startTangent, endTangent;
  wire->GetExtremities(start, end, &startTangent, &endTangent);
  ExpectNear(start->GetMathPoint(), corners[0], 1e-9);
  ExpectNear(end->GetMathPoint(), corners[3], 1e-9);
  EXPECT_NEAR(startTangent.X, 1, 1e-12);
  // The last line rises 0.0009 over a length of 10, which shifts X of the tangent by about 4e-9
  // and stays within the tolerance.
  EXPECT_NEAR(endTangent.X, -1, 1e-6);

  // An edge has to start in the very vertex object in which the one before ended, not just at the
  // same place. Start and end go by the travel of the wire, also for the second edge, whose curve
  // was drawn the other way.
  const ZorVertex* before = start;
  for (int i = 1; i <= 3; i++) {
    auto* edge = static_cast<ZorEdge*>(wire->GetCell(i));
    EXPECT_EQ(edge->GetStartVertex(), before) << i;
    before = edge->GetEndVertex();
    // The vertex knows its place on the curves that meet in it.
    for (const ZorVertex* vertex : {edge->GetStartVertex(), edge->GetEndVertex()})
      EXPECT_NE(vertex->GetPoint()->GetPointOn(edge->GetEdgeCurve()), nullptr) << i;
    ZorQelJournal::Objects firsts;
    journal->FindFirsts(edge, firsts);
    ASSERT_EQ(firsts.Size(), 1);
    EXPECT_EQ(firsts[1], curves[i - 1]);
  }
}

TEST_F(Wires, ClosedCurveHasOneVertexTwice) {
  ZorBody* body = MakeWire({Factory->CreateCircle(ZorMathPlane({1, 2, 3}, {0, 0, 1}), 10)});
  const auto* edge = CellOf<ZorEdge>(body);
  EXPECT_EQ(edge->GetStartVertex(), edge->GetEndVertex());
  EXPECT_TRUE(body->GetDomain(1)->IsClosed());
  EXPECT_NEAR(edge->GetLength(), 20 * ZorPI, 1e-9);
}

TEST_F(Wires, ClosedPolygonEndsInItsFirstVertex) {
  ZorBody* body = MakePolyline({{0, 0, 0}, {10, 0, 0}, {0, 10, 0}, {0, 0, 0}});
  // The fourth point repeats the first and gets no vertex of its own.
  EXPECT_EQ(body->GetCells<ZorVertex>().Size(), 3);
  EXPECT_TRUE(body->GetDomain(1)->IsClosed());
}

TEST_F(Wires, UnboundedLineIsInfinite) {
  ZorBody* body = MakeWire({Factory->CreateLine(ZorMathLine({0, 0, 5}, ZorMathVector(1, 1, 0)))});
  EXPECT_TRUE(body->IsInfinite());
  // An edge without ends still has two vertices, marked as infinite, so they can be asked without
  // a test for null.
  EXPECT_TRUE(CellOf<ZorEdge>(body)->GetStartVertex()->IsInfinite());
  EXPECT_TRUE(CellOf<ZorEdge>(body)->GetEndVertex()->IsInfinite());
}

TEST_F(Wires, LimitsCutTheCurve) {
  ZorCircle* circle = Factory->CreateCircle(LevelPlane({0, 0, 0}), 2);
  // The operator takes an array of ZorCurve pointers. The address of this one serves as an array
  // of length 1, which that of a ZorCircle pointer could not.
  ZorCurve* const curve = circle;
  const ZorCrvLimits limits(circle->CreateParam(0), circle->CreateParam(ZorPIBY2));
  ZorBody* body = Run(ZorCreateTopWire(Factory, nullptr, 1, &curve, &limits, nullptr));
  const auto* edge = CellOf<ZorEdge>(body);
  ExpectNear(edge->GetStartVertex()->GetMathPoint(), {2, 0, 0}, 1e-9);
  ExpectNear(edge->GetEndVertex()->GetMathPoint(), {0, 2, 0}, 1e-9);
  // A quarter turn on radius 2: 2 * PI / 2.
  EXPECT_NEAR(edge->GetLength(), ZorPI, 1e-9);
}

TEST_F(Wires, RunsOnSurfaceCurves) {
  ZorPlane* plane = Factory->CreatePlane(LevelPlane({0, 0, 7}));
  ZorPCurve* pline = Factory->CreatePLine(plane, {1, 1}, {4, 5});
  ZorBody* body = MakeWire({pline, MakeLine({4, 5, 7}, {4, 5, 20})});
  ASSERT_EQ(body->GetCells<ZorEdge>().Size(), 2);
  const auto* edge = CellOf<ZorEdge>(body);
  ExpectNear(edge->GetStartVertex()->GetMathPoint(), {1, 1, 7}, 1e-9);
  // From (1, 1) to (4, 5) it is 3 along U and 4 along V, so 5 in space.
  EXPECT_NEAR(edge->GetLength(), 5, 1e-9);
  // The edge keeps the given curve as its trace on the plane, and its reference curve is a line in
  // space.
  EXPECT_EQ(edge->GetEdgeCurve()->GetPCurve(plane), pline);
  EXPECT_NE(dynamic_cast<ZorLine*>(edge->GetEdgeCurve()->GetReferenceCurve()), nullptr);
}

TEST_F(Wires, SharesTheCurveOfAnotherEdge) {
  ZorEdgeCurve* edgeCurve = CellOf<ZorEdge>(MakePolyline({{0, 0, 0}, {10, 0, 0}}))->GetEdgeCurve();
  // An edge curve given as input is used as it is, not wrapped in a new one, so both edges refer
  // to one object.
  EXPECT_EQ(CellOf<ZorEdge>(MakeWire({edgeCurve}))->GetEdgeCurve(), edgeCurve);
}

TEST_F(Wires, RefusesWhatIsNoWire) {
  // The end of the first line and the start of the second are 0.01 apart, too far for a common
  // vertex.
  ZorCurve* const apart[] = {MakeLine({0, 0, 0}, {10, 0, 0}), MakeLine({10, 0.01, 0}, {10, 10, 0})};
  EXPECT_EQ(ErrorOf([&] { MakeWire({apart[0], apart[1]}); }), "TopOpInNonConnectedBody");
  EXPECT_EQ(ErrorOf([&] {
              // Closing must be asked for before Run, so the operator is held here first. The ends
              // of the one straight line are 10 apart and cannot meet.
              std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(Factory, nullptr, 1, apart, nullptr, nullptr));
              wire->SetClosed(1);
              wire->Run();
            }),
            "TopOpInNonConnectedBody");
  // Both limits lie on the line, but the piece between them spans only 0.0005 and makes no edge.
  const ZorCrvLimits tooShort(apart[0]->CreateParam(1), apart[0]->CreateParam(1.0005));
  EXPECT_EQ(ErrorOf([&] { Run(ZorCreateTopWire(Factory, nullptr, 1, apart, &tooShort, nullptr)); }), "TopOpInInvalidOperator");
  // A missing curve or factory is answered with null on creation, before there is anything to run.
  ZorCurve* const missing[] = {apart[0], nullptr};
  EXPECT_EQ(ZorCreateTopWire(Factory, nullptr, 2, missing, nullptr, nullptr), nullptr);
  EXPECT_EQ(ZorCreateTopWire(nullptr, nullptr, 1, apart, nullptr, nullptr), nullptr);
}

TEST_F(Wires, VertexBodyCarriesItsPoint) {
  ZorPoint* point = Factory->CreatePoint({1, 2, 3});
  ZorBody* body = ZorCreateVertex(Factory, nullptr, point);
  // The vertex still uses the point, so it has to outlive its removal here; the checks below read
  // it afterwards.
  Factory->Remove(point, 0);
  EXPECT_EQ(CellOf<ZorVertex>(body)->GetPoint(), point);
  ExpectNear(CellOf<ZorVertex>(body)->GetMathPoint(), {1, 2, 3}, 0);
  EXPECT_EQ(ZorCreateVertex(Factory, nullptr, nullptr), nullptr);
}

TEST_F(Wires, DomainsHoldTheVeryCells) {
  const ZorBody* chain = MakePolyline({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {20, 10, 0}});
  const ZorBody* apart = MakePolyline({{0, 0, 50}, {10, 0, 50}});
  ZorListPtr<ZorCell> cells;
  // The edges go in as 3, 1, 2, so that the travel order checked below cannot just be the order of
  // the input.
  for (const int place : {3, 1, 2}) cells.Append(CellOf<ZorEdge>(chain, place));
  cells.Append(CellOf<ZorEdge>(apart));
  cells.Append(CellOf<ZorVertex>(MakeVertex({1, 1, 1})));
  cells.Append(CellOf<ZorVertex>(MakeVertex({2, 1, 1})));
  ZorBody* body = Factory->CreateBody();
  ZorListPtr<ZorDomain> domains;
  ZorCreateTopCreateDomains(body, cells, nullptr, &domains, nullptr);
  // The chain makes one domain, the edge apart another, and the two vertices one each: 1 + 1 + 2 =
  // 4.
  ASSERT_EQ(domains.Size(), 4);
  EXPECT_EQ(body->GetNumberOfDomains(), 4);
  ASSERT_EQ(domains[1]->GetNumberOfCells(), 3);
  for (int i = 1; i <= 3; i++) EXPECT_EQ(domains[1]->GetCell(i), CellOf<ZorEdge>(chain, i));  // in travel order
  EXPECT_EQ(domains[2]->GetCell(1), CellOf<ZorEdge>(apart));
  EXPECT_EQ(domains[3]->GetDimension(), 0);
}

}  // namespace
