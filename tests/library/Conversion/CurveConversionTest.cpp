#include <Geom_Ellipse.hxx>
#include <Geom_OffsetCurve.hxx>

#include "ZorCurveRanges.h"
#include "ZorTopCrvToNurbsCrvOperator.h"
#include "ZorTopHelixOperator.h"
#include "library/BasicTopology/Fixture.h"
#include "support/CapturedOutput.h"
#include "support/Models.h"
#include "support/Replay.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"

namespace {

using Operator = std::unique_ptr<ZorTopCrvToNurbsCrvOperator>;

// Both run from the start of the edge to its end.
double FindWorstGap(const ZorEdge* iFirst, const ZorEdge* iSecond, int iSamples) {
  const auto placeOn = [](const ZorEdge* edge, double ratio) {
    const double start = edge->GetStartParam().GetValue(), end = edge->GetEndParam().GetValue();
    return edge->GetEdgeCurve()->EvalPoint(start + (end - start) * ratio);
  };
  double worst = 0;
  for (int i = 0; i <= iSamples; i++) {
    const double ratio = static_cast<double>(i) / iSamples;
    worst = std::max(worst, placeOn(iFirst, ratio).DistanceTo(placeOn(iSecond, ratio)));
  }
  return worst;
}

bool IsOnSpline(const ZorEdge* iEdge) {
  const auto* const curve = dynamic_cast<const ZorNurbsCurve*>(iEdge->GetEdgeCurve()->GetReferenceCurve());
  return curve && !curve->IsRational();
}

class CurveConversion : public BasicTopology {
 protected:
  Operator Make(ZorBody* iWires, double iTolerance, ZorTopData* iTopData) const {
    ZorListPtrZorEdge edges = iWires->GetCells<ZorEdge>();
    Operator conversion(ZorCreateTopCrvToNurbsCrvOperator(Factory, iTopData, iWires, &edges));
    conversion->SetTolerance(iTolerance);
    conversion->Set3DOutputDimension(1);
    conversion->SetRationalAbility(0);
    return conversion;
  }

  // Converts all edges, and holds everything that doesn't keep against the original.
  void ExpectGoodConversion(ZorBody* iWires, double iTolerance, int iSamples, int iMaxDegree = -1) {
    const ZorHandle<ZorQelJournalList> journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Newest));
    ZorTopData reported(Newest, journal);
    const Operator conversion = Make(iWires, iTolerance, &reported);
    conversion->SetMaxDegree(iMaxDegree);
    ASSERT_EQ(conversion->Run(), 0);
    ZorBody* const result = conversion->GetResult();
    const ZorListPtrZorEdge originals = iWires->GetCells<ZorEdge>(), edges = result->GetCells<ZorEdge>();
    ASSERT_EQ(edges.Size(), originals.Size());
    EXPECT_EQ(result->GetCells(0).Size(), iWires->GetCells(0).Size());  // joints are still joints
    EXPECT_EQ(conversion->CheckOutput(ZorQelOutput::GetOut()), 0);
    double worst = 0, widestJoint = 0;
    int otherCurves = 0;
    for (int i = 1; i <= edges.Size(); i++) {
      const ZorEdge *const edge = edges[i], *const original = originals[i];
      EXPECT_EQ(conversion->GetDescendant(originals[i]), edge);
      worst = std::max(worst, FindWorstGap(edge, original, iSamples));
      otherCurves += !IsOnSpline(edge);
      const std::pair<const ZorVertex*, ZorCrvParam> ends[] = {{edge->GetStartVertex(), edge->GetStartParam()},
                                                               {edge->GetEndVertex(), edge->GetEndParam()}};
      const ZorVertex* const originalEnds[] = {original->GetStartVertex(), original->GetEndVertex()};
      for (const int end : {0, 1}) {
        ExpectNear(ends[end].first->GetMathPoint(), originalEnds[end]->GetMathPoint());
        const double before = originalEnds[end]->GetMathPoint().DistanceTo(
            original->GetEdgeCurve()->Eval(end ? original->GetEndParam() : original->GetStartParam()).Point);
        const double after = ends[end].first->GetMathPoint().DistanceTo(edge->GetEdgeCurve()->Eval(ends[end].second).Point);
        widestJoint = std::max(widestJoint, after - before);
      }
    }
    EXPECT_LE(worst, iTolerance);
    EXPECT_LE(widestJoint, 1e-9);
    EXPECT_EQ(otherCurves, 0);

    int orphans = 0;
    for (ZorCell* cell : result->GetCells()) {
      ZorQelJournal::Objects firsts;
      journal->FindFirsts(cell, firsts);
      const auto* const origin = dynamic_cast<const ZorCell*>(firsts.GetOrNull(1));
      orphans += !origin || !iWires->Contains(origin);
    }
    EXPECT_EQ(orphans, 0);
    ZorQelJournal::Objects copies;
    journal->FindLasts(iWires, copies);
    EXPECT_EQ(copies.GetOrNull(1), result);
    RecordProperty("worst", std::to_string(worst));
  }

  ZorBody* Offset() const {
    const Handle(Geom_Curve) ellipse = new Geom_Ellipse(gp_Ax2(gp_Pnt(1, 2, 3), gp_Dir(1, 2, 2)), 30, 12);
    return ZorCreateBodyFromShape(Factory,
                                  BRepBuilderAPI_MakeEdge(new Geom_OffsetCurve(ellipse, 3, gp_Dir(1, 2, 2)), 0.5, 4).Shape());
  }
  ZorBody* Helix() {
    return ZorCreateTopHelix(Factory, &Data, Polyline({{0, 0, 0}, {0, 0, 1}}), 1, Point(10, 0, 0), 0, 15, 5, 1);
  }
  // All loops of a solid's faces: wires that share their edges, whose curves are known on both neighbours.
  ZorBody* LoopsOf(const TopoDS_Shape& iSolid) const {
    const ZorBody* const solid = ZorCreateBodyFromShape(Factory, iSolid);
    ZorBody* const loops = Factory->CreateBody();
    for (const ZorFace* face : solid->GetCells<ZorFace>())
      for (ZorDomain* loop : face->GetOwnDomains()) loops->AddDomain(loop);
    return loops;
  }
};

}  // namespace

TEST_F(CurveConversion, StaysWithinTheTolerance) {
  const std::pair<const char*, ZorBody*> cases[] = {
      {"lines", Polyline({{0, 0, 0}, {5, 0, 0}, {5, 7, 1}})},
      {"closed ellipse", Ellipse(20, 7)},
      {"offset", Offset()},
      {"helix", Helix()},
      {"cylinder", LoopsOf(MakeCylinder({0, 0, 0}, 10, 20))},
      {"drilled sphere", LoopsOf(Cut(MakeSphere({0, 0, 0}, 10), MakeCylinder({4, 0, -20}, 3, 40)))}};
  for (const auto& [name, wires] : cases)
    for (const double tolerance : {0.2, 1e-3, 1e-5}) {
      SCOPED_TRACE(name + std::string(" within ") + std::to_string(tolerance));
      ExpectGoodConversion(wires, tolerance, 1000);
      ExpectGoodConversion(wires, tolerance, 1000, 3);  // converts splines of a higher degree too
    }
}

TEST_F(CurveConversion, ConvertsTheEdgesOfParts) {
  for (const PartModel& part : PartModels()) {
    const TopoDS_Shape shape = ReadPart(part.Name);
    if (shape.IsNull()) GTEST_SKIP() << "no parts";
    SCOPED_TRACE(part.Name);
    ExpectGoodConversion(LoopsOf(shape), 0.01, 100);
  }
}
