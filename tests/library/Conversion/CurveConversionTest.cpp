/*
 * Checks the conversion of wire body edges to spline edges: how close the new curves stay, what
 * the journal and the model keep, and which inputs and options are refused. The tests build a
 * body, create an operator for all its edges or a single one, set options, call Run and only then
 * read the result. The fixture's ExpectGoodConversion does the full comparison of a result with
 * its original and is shared by the tests on shapes, on read parts and on edges with a common
 * curve. The last two tests go below the operator, to the marking of used curve ranges and to the
 * fitting function itself.
 */
#include <Geom2d_Circle.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_OffsetCurve.hxx>

#include "Conversion/ZorCurveRanges.h"
#include "ZorTopCrvToNurbsCrvOperator.h"
#include "ZorTopHelixOperator.h"
#include "library/BasicTopology/Fixture.h"
#include "support/CapturedOutput.h"
#include "support/Models.h"
#include "support/Replay.h"
#include "support/Solids.h"

namespace {

using Operator = std::unique_ptr<ZorTopCrvToNurbsCrvOperator>;

// Both run from the start of the edge to its end.
double FindWorstGap(const ZorEdge* iFirst, const ZorEdge* iSecond, int iSamples) {
  // Start may be the larger parameter, as on an edge that runs against its curve. From 7 to 3, a
  // ratio of 0.25 gives 7 + (3 - 7) * 0.25 = 6, so the walk still goes from start to end.
  const auto placeOn = [](const ZorEdge* edge, double ratio) {
    const double start = edge->GetStartParam().GetValue(), end = edge->GetEndParam().GetValue();
    return edge->GetEdgeCurve()->EvalPoint(start + (end - start) * ratio);
  };
  double worst = 0;
  // Takes iSamples + 1 points, both ends included, so iSamples must be at least 1. Points are
  // paired by ratio and not by closest distance, so a new curve of the same shape that runs at
  // another pace along it shows a gap too.
  for (int i = 0; i <= iSamples; i++) {
    const double ratio = static_cast<double>(i) / iSamples;
    worst = std::max(worst, placeOn(iFirst, ratio).DistanceTo(placeOn(iSecond, ratio)));
  }
  return worst;
}

// A rational spline counts as a failure here, as does any other kind of curve, because Make turns
// the rational ability off.
bool IsOnSpline(const ZorEdge* iEdge) {
  const auto* const curve = dynamic_cast<const ZorNurbsCurve*>(iEdge->GetEdgeCurve()->GetReferenceCurve());
  return curve && !curve->IsRational();
}

// Operators are owned by the test and end with its scope, while bodies are held by plain pointers
// and stay in the factory unless a test removes them.
class CurveConversion : public BasicTopology {
 protected:
  Operator Make(ZorBody* iWires, double iTolerance, ZorTopData* iTopData) const {
    // The list ends with this call, but the operator is run later, so the operator has to take
    // over the entries while it is being created.
    ZorListPtrZorEdge edges = iWires->GetCells<ZorEdge>();
    Operator conversion(ZorCreateTopCrvToNurbsCrvOperator(Factory, iTopData, iWires, &edges));
    conversion->SetTolerance(iTolerance);
    // With 3D output the operator needs no surface. With 0 and no surface Run returns 1, as
    // TellsWhyItFails checks.
    conversion->Set3DOutputDimension(1);
    conversion->SetRationalAbility(0);
    return conversion;
  }

  // Converts all edges, and holds everything that doesn't keep against the original.
  void ExpectGoodConversion(ZorBody* iWires, double iTolerance, int iSamples, int iMaxDegree = -1) {
    // A new journal for each call keeps the searches further down to the entries of this one run,
    // also when the same body is converted several times.
    const ZorHandle<ZorQelJournalList> journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Newest));
    ZorTopData reported(Newest, journal);
    const Operator conversion = Make(iWires, iTolerance, &reported);
    // The default of -1 is also what an operator reports when no degree was set, as the dump in
    // TellsItsOptions shows.
    conversion->SetMaxDegree(iMaxDegree);
    // A failed ASSERT leaves only this helper, not the test that called it, so the caller goes on
    // with its next shape.
    ASSERT_EQ(conversion->Run(), 0);
    ZorBody* const result = conversion->GetResult();
    const ZorListPtrZorEdge originals = iWires->GetCells<ZorEdge>(), edges = result->GetCells<ZorEdge>();
    // The loop below pairs edges by position, so a different count has to stop the check here.
    ASSERT_EQ(edges.Size(), originals.Size());
    EXPECT_EQ(result->GetCells(0).Size(), iWires->GetCells(0).Size());  // joints are still joints
    EXPECT_EQ(conversion->CheckOutput(ZorQelOutput::GetOut()), 0);
    double worst = 0, widestJoint = 0;
    int otherCurves = 0;
    // These lists count from 1.
    for (int i = 1; i <= edges.Size(); i++) {
      const ZorEdge *const edge = edges[i], *const original = originals[i];
      EXPECT_EQ(conversion->GetDescendant(originals[i]), edge);
      worst = std::max(worst, FindWorstGap(edge, original, iSamples));
      otherCurves += !IsOnSpline(edge);
      // Entry 0 is the start and entry 1 the end, in the same order as originalEnds, so one index
      // serves both.
      const std::pair<const ZorVertex*, ZorCrvParam> ends[] = {{edge->GetStartVertex(), edge->GetStartParam()},
                                                               {edge->GetEndVertex(), edge->GetEndParam()}};
      const ZorVertex* const originalEnds[] = {original->GetStartVertex(), original->GetEndVertex()};
      for (const int end : {0, 1}) {
        ExpectNear(ends[end].first->GetMathPoint(), originalEnds[end]->GetMathPoint());
        // An original vertex may already lie a little off its curve, so only the growth of that
        // distance counts. If it was 1e-7 before and is 1.005e-7 after, the growth is 5e-10 and
        // passes the limit of 1e-9. A joint that got tighter gives a negative value and leaves the
        // maximum alone.
        const double before = originalEnds[end]->GetMathPoint().DistanceTo(
            original->GetEdgeCurve()->Eval(end ? original->GetEndParam() : original->GetStartParam()).Point);
        const double after = ends[end].first->GetMathPoint().DistanceTo(edge->GetEdgeCurve()->Eval(ends[end].second).Point);
        widestJoint = std::max(widestJoint, after - before);
      }
    }
    EXPECT_LE(worst, iTolerance);
    EXPECT_LE(widestJoint, 1e-9);
    EXPECT_EQ(otherCurves, 0);

    // Follows each cell of the result back to its first ancestor, which must be a cell of the
    // given body. A cell without any journal entry gives null, fails the cast and is counted as an
    // orphan as well.
    int orphans = 0;
    for (ZorCell* cell : result->GetCells()) {
      ZorQelJournal::Objects firsts;
      journal->FindFirsts(cell, firsts);
      const auto* const origin = dynamic_cast<const ZorCell*>(firsts.GetOrNull(1));
      orphans += !origin || !iWires->Contains(origin);
    }
    EXPECT_EQ(orphans, 0);
    ZorQelJournal::Objects copies;
    // The search in the other direction: from the given body the journal must lead to the result.
    journal->FindLasts(iWires, copies);
    EXPECT_EQ(copies.GetOrNull(1), result);
  }

  // An offset of an ellipse is not an ellipse itself, so this curve has no simple form. The
  // smallest radius of curvature of the ellipse is 12 * 12 / 30 = 4.8, more than the offset of 3,
  // so the curve has no cusp on either side.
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
    // The operator refuses a solid even with its own edges, see RefusesInputs, so the loops go
    // into a body of their own.
    const ZorBody* const solid = ZorCreateBodyFromShape(Factory, iSolid);
    ZorBody* const loops = Factory->CreateBody();
    for (const ZorFace* face : solid->GetCells<ZorFace>())
      for (ZorDomain* loop : face->GetOwnDomains()) loops->AddDomain(loop);
    return loops;
  }
};

}  // namespace

TEST_F(CurveConversion, StaysWithinTheTolerance) {
  // The drill has its axis at x = 4 and a radius of 3, so it spans x = 1 to 7 inside the sphere of
  // radius 10 and goes right through it. As it misses the centre, the cuts are not circles.
  const std::pair<const char*, ZorBody*> cases[] = {
      {"lines", Polyline({{0, 0, 0}, {5, 0, 0}, {5, 7, 1}})},
      {"closed ellipse", Ellipse(20, 7)},
      {"offset", Offset()},
      {"helix", Helix()},
      {"cylinder", LoopsOf(MakeCylinder({0, 0, 0}, 10, 20))},
      {"drilled sphere", LoopsOf(Cut(MakeSphere({0, 0, 0}, 10), MakeCylinder({4, 0, -20}, 3, 40)))}};
  // Each body is converted six times, with three tolerances and two degree settings, which works
  // only as long as a conversion leaves its input unchanged.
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
    // The first part that can't be read ends the whole test as skipped, even if parts before it
    // have been converted.
    if (shape.IsNull()) GTEST_SKIP() << "no parts";
    SCOPED_TRACE(part.Name);
    ExpectGoodConversion(LoopsOf(shape), 0.01, 100);
  }
}

// The given body and its curves stay as they are, also where the conversion keeps a curve.
TEST_F(CurveConversion, LeavesTheBodyAlone) {
  ZorBody* const wires = Helix();
  const ZorEdge* const edge = wires->GetCells<ZorEdge>()[1];
  ZorCurve* const curve = edge->GetEdgeCurve()->GetReferenceCurve();
  const double end = curve->GetLimits().GetHigh().GetValue();
  const int before = Factory->GetNumberOfObjects();
  // The curve of the helix already meets a maximum degree of 5 but not one of 3, so the first
  // round keeps its form and the second has to fit a new one.
  for (const int maxDegree : {5, 3}) {
    const Operator conversion = Make(wires, 0.001, &Data);
    conversion->SetMaxDegree(maxDegree);
    // Starting at -1 shows whether a call has written its answer, as neither 0 nor 1 can be left
    // over from here.
    int isConverted = -1, status = -1;
    // There is no fitting status before the run, and the return value of 1 says so.
    EXPECT_EQ(conversion->GetFittingStatus(status), 1);
    EXPECT_EQ(conversion->IsAlreadyConverted(isConverted), 0);
    EXPECT_EQ(isConverted, maxDegree == 5);
    ASSERT_EQ(conversion->Run(), 0);
    EXPECT_EQ(conversion->GetFittingStatus(status), 0);
    EXPECT_EQ(status, 0);
    ZorBody* const result = conversion->GetResult();
    ZorEdgeCurve* const made = result->GetCells<ZorEdge>()[1]->GetEdgeCurve();
    EXPECT_EQ(conversion->GetDescendant(edge->GetEdgeCurve()), made);
    // Even a curve that needs no conversion is not shared with the result, so changing or removing
    // the result can't touch the original.
    EXPECT_NE(made->GetReferenceCurve(), curve);
    EXPECT_EQ(edge->GetEdgeCurve()->GetReferenceCurve(), curve);
    EXPECT_EQ(curve->GetLimits().GetHigh().GetValue(), end);
    // A range mark left on the original curve after the run would show up here.
    EXPECT_EQ(GetUsedCurveRange(curve), nullptr);
    // Removing the result must bring the count back to what it was, so the curves and vertices
    // made for it have to go with it.
    Factory->Remove(result, 1);
    EXPECT_EQ(Factory->GetNumberOfObjects(), before);
  }
}

// A tighter tolerance after the question or the run isn't answered with the curves made before.
TEST_F(CurveConversion, OptionsCountAfterAQuestionOrARun) {
  ZorBody* const ellipse = Ellipse(20, 7);
  const Operator conversion = Make(ellipse, 0.5, &Data);
  int isConverted = -1;
  conversion->IsAlreadyConverted(isConverted);
  EXPECT_EQ(isConverted, 0);
  // The same operator runs twice, and GetResult has to give the body of the latest run, or the gap
  // would exceed the tighter tolerance.
  for (const double tolerance : {1e-2, 1e-4}) {
    conversion->SetTolerance(tolerance);
    EXPECT_EQ(conversion->Run(), 0);
    EXPECT_LE(FindWorstGap(conversion->GetResult()->GetCells<ZorEdge>()[1], ellipse->GetCells<ZorEdge>()[1], 1000), tolerance);
  }
}

// One edge of two: its neighbour keeps its own kind of curve and the joint.
TEST_F(CurveConversion, ConvertsTheChosenEdgeAlone) {
  ZorBody* const lines = Polyline({{0, 0, 0}, {5, 0, 0}, {5, 7, 1}});
  const Operator conversion(ZorCreateTopCrvToNurbsCrvOperator(Factory, &Reported, lines, lines->GetCells(1)[2]));
  conversion->Set3DOutputDimension(1);
  ASSERT_EQ(conversion->Run(), 0);
  const ZorListPtrZorEdge edges = conversion->GetResult()->GetCells<ZorEdge>();
  EXPECT_FALSE(IsOnSpline(edges[1]));
  EXPECT_TRUE(IsOnSpline(edges[2]));
  // Compares the vertices by address: the two edges must share one vertex, not just meet at the
  // same point.
  EXPECT_EQ(edges[1]->GetEndVertex(), edges[2]->GetStartVertex());
  EXPECT_EQ(conversion->GetJournalBodyType(lines), ZorQelJournal::CopyModified);
  EXPECT_EQ(conversion->GetJournalBodyType(conversion->GetResult()), ZorQelJournal::None);
  // The run has put its journal into the caller's; asking again doesn't add another one.
  const int entries = Journal->GetNumberOfEntries();
  EXPECT_EQ(conversion->GetResult(Journal), conversion->GetResult());
  EXPECT_EQ(Journal->GetNumberOfEntries(), entries);
}

TEST_F(CurveConversion, RefusesInputs) {
  ZorBody* const wire = Polyline({{0, 0, 0}, {5, 0, 0}, {5, 7, 1}});
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {1, 2, 3}));
  ZorListPtrZorEdge own = wire->GetCells<ZorEdge>(), foreign = solid->GetCells<ZorEdge>();
  struct Case {
    const char* Name;
    ZorGeoFactory* Container;
    ZorBody* Body;
    ZorListPtrZorEdge* Edges;
    bool IsTaken;
  };
  // The edges in the "no wire" case do belong to the solid, so it is the kind of body that is
  // refused there. The last case shows that the same wire and list are taken when nothing is
  // wrong.
  const Case cases[] = {{"no factory", nullptr, wire, &own, false},   {"no body", Factory, nullptr, &own, false},
                        {"no edges", Factory, wire, nullptr, false},  {"edges of another body", Factory, wire, &foreign, false},
                        {"no wire", Factory, solid, &foreign, false}, {"empty body", Factory, Factory->CreateBody(), &own, false},
                        {"all in order", Factory, wire, &own, true}};
  for (const Case& one : cases) {
    const Operator conversion(ZorCreateTopCrvToNurbsCrvOperator(one.Container, &Data, one.Body, one.Edges));
    EXPECT_EQ(conversion != nullptr, one.IsTaken) << one.Name;
  }
  // Index 0 asks for the vertices, and a vertex can't be converted.
  EXPECT_EQ(ZorCreateTopCrvToNurbsCrvOperator(Factory, &Data, wire, wire->GetCells(0)[1]), nullptr);
}

TEST_F(CurveConversion, TellsWhyItFails) {
  ZorBody* const ellipse = Ellipse(20, 7);
  struct Case {
    const char* Name;
    int MaxDegree, MaxArcs;
    bool HasGap;
    std::string Error;
  };
  // An empty error stands for a run that succeeds. The same ellipse fits with degree 5 and 50
  // arcs, so the next two cases fail because of the one bound that is lowered. An empty entry
  // passes the creation and fails only in Run.
  const Case cases[] = {{"within its bounds", 5, 50, false, ""},
                        {"degree", 2, 50, false, "TopOpIntAllGeo  "},
                        {"arcs", 5, 2, false, "TopOpIntAllGeo  "},
                        {"empty entry", 5, 50, true, "TopOpIntAllGeo  "}};
  for (const Case& one : cases) {
    ZorListPtrZorEdge edges = ellipse->GetCells<ZorEdge>();
    if (one.HasGap) edges.Append(nullptr);
    const int before = Factory->GetNumberOfObjects();
    Operator conversion(ZorCreateTopCrvToNurbsCrvOperator(Factory, &Data, ellipse, &edges));
    conversion->Set3DOutputDimension(1);
    conversion->SetMaxDegree(one.MaxDegree);
    conversion->SetMaxArcs(one.MaxArcs);
    EXPECT_EQ(ErrorOf([&] { conversion->Run(); }), one.Error) << one.Name;
    EXPECT_EQ(conversion->GetResult() == nullptr, !one.Error.empty()) << one.Name;
    // The operator has to be gone before the objects are counted. After a failure nothing may
    // remain in the factory, while after a success the result stays and the count differs.
    conversion = nullptr;
    EXPECT_EQ(Factory->GetNumberOfObjects() == before, !one.Error.empty()) << one.Name;
  }

  const Operator conversion = Make(ellipse, 0.001, &Data);
  EXPECT_EQ(conversion->SetSideContinuity(0), 1);
  EXPECT_EQ(conversion->SetSideContinuity(3), 1);
  conversion->Set3DOutputDimension(0);
  EXPECT_EQ(conversion->Run(), 1);  // there is no surface
  EXPECT_EQ(conversion->GetResult(), nullptr);
  // A refused run doesn't use up the operator: once it has a surface, the same one succeeds.
  conversion->SetSurface(Factory->CreatePlane({}));
  EXPECT_EQ(conversion->Run(), 0);
}

// Without the 3D output a curve on a surface stays one, on the same surface.
TEST_F(CurveConversion, KeepsCurvesOnTheirSurface) {
  const Handle(Geom_Surface) cylinder = new Geom_CylindricalSurface(gp_Ax3(), 10);
  ZorSurface* const surface = Factory->CreateEngineSurface(ZorEngineRef(cylinder.get()));
  // A circle only in the surface's parameters. Its diameter of 3 is a height of 3 along the axis
  // but an angle of 3 around it, which at radius 10 is an arc of 30, so the curve in space is no
  // circle.
  const Handle(Geom2d_Curve) round = new Geom2d_Circle(gp_Ax22d(gp_Pnt2d(1, 5), gp_Dir2d(1, 0)), 1.5);
  ZorPCurve* const onSurface = Factory->CreateEnginePCurve(ZorEngineRef(round.get()), surface, {1, 5});
  ZorEdgeCurve* const curve = ZorGeoFactoryProtected::GetFactoryProtectedInterface(Factory)->CreateSimCurve(onSurface);
  // The vertices are put where the curve is at 1 and 5, so the edge starts out without gaps at its
  // ends.
  ZorTopBuilder builder(Factory);
  ZorEdge* const edge = builder.CreateEdge(curve, 1, builder.CreateVertex(curve->EvalPoint(1)), curve->CreateParam(1),
                                           builder.CreateVertex(curve->EvalPoint(5)), curve->CreateParam(5));
  ZorBody* const wire = BodyOf(ZorListPtrZorCell(edge));
  for (const bool isInSpace : {false, true}) {
    const Operator conversion = Make(wire, 0.001, &Data);
    conversion->Set3DOutputDimension(isInSpace);
    // The surface is set in both rounds, so the output dimension alone decides whether the result
    // has a curve on it.
    conversion->SetSurface(surface);
    ASSERT_EQ(conversion->Run(), 0);
    const ZorEdge* const made = conversion->GetResult()->GetCells<ZorEdge>()[1];
    EXPECT_LE(FindWorstGap(made, edge, 1000), 0.001);
    EXPECT_EQ(made->GetEdgeCurve()->GetPCurve(surface) != nullptr, !isInSpace);
    EXPECT_EQ(conversion->CheckOutput(ZorQelOutput::GetOut()), 0);
  }
}

TEST_F(CurveConversion, TellsItsOptions) {
  ZorBody* const wire = Polyline({{0, 0, 0}, {5, 0, 0}, {5, 7, 1}});
  const Operator conversion = Make(wire, 0.25, &Data);
  ZorPlane* const plane = Factory->CreatePlane({});
  conversion->SetSurface(plane);
  conversion->SetMaxArcs(7);
  // The output is caught only while text lives, so each call returns just its own dump.
  const auto dump = [&] {
    const CapturedOutput text;
    conversion->Dump(ZorQelOutput::GetOut());
    return text.Get();
  };
  const auto tagOf = [](const ZorIQelObject* object) { return std::to_string(object->GetPersistentTag()); };
  const ZorListPtrZorCell edges = wire->GetCells(1);
  // Degree and side continuity were never set here, so their lines show the defaults. A space
  // follows every edge tag, also the last one before the line break.
  const std::string expected =
      "- wire body : " + tagOf(wire) + "\n- list of edges : " + tagOf(edges[1]) + " " + tagOf(edges[2]) +
      " \n- tolerance : 0.25\n- max degree : -1\n- max arcs : 7\n- 3D output dimension : 1\n- surface : " + tagOf(plane) +
      "\n- rational ability : 0\n- side continuity : 1\n";
  EXPECT_NE(dump().find(expected), std::string::npos) << dump();
  // The surface is still set, but the dump names it only for 3D output.
  conversion->Set3DOutputDimension(0);
  EXPECT_EQ(dump().find("- surface"), std::string::npos);
}

TEST_F(CurveConversion, IsTheSameInAnotherProcess) {
  ZorBody* const wires = LoopsOf(MakeCylinder({0, 0, 0}, 10, 20));
  const Operator all = Make(wires, 0.01, &Reported);
  all->SetMaxDegree(4);
  const Operator single(ZorCreateTopCrvToNurbsCrvOperator(Factory, &Reported, wires, wires->GetCells(1)[1]));
  single->SetSurface(Factory->CreatePlane({}));
  // Both ways of creating an operator are replayed, with a list and with a single edge, and the
  // report counts one replay for each Run.
  const std::string report = ReplayElsewhere([&] {
    all->Run();
    single->Run();
  });
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  EXPECT_EQ(report, "2 the same, 0 different, 0 refused");
}

// Where several edges use one curve, all of what they use is converted, and their ends stay on it.
TEST_F(CurveConversion, MarksWhatABodyUses) {
  ZorLine* const line = Factory->CreateLine(ZorMathLine(ZorMathPoint(), ZorMathVector(1, 0, 0)));
  ZorEdgeCurve* const curve = ZorGeoFactoryProtected::GetFactoryProtectedInterface(Factory)->CreateSimCurve(line);
  ZorTopBuilder builder(Factory);
  // An edge with from above to runs against the line and gets the orientation -1.
  const auto makeEdge = [&](double from, double to) {
    return builder.CreateEdge(curve, from < to ? 1 : -1, builder.CreateVertex({from, 0, 0}), curve->CreateParam(from),
                              builder.CreateVertex({to, 0, 0}), curve->CreateParam(to));
  };
  ZorBody* const body = Factory->CreateBody();
  for (ZorEdge* edge : {makeEdge(7, 3), makeEdge(10, 12)}) body->AddDomain(BodyOf(ZorListPtrZorCell(edge))->GetDomain(1));
  // Marking twice must give the same range as marking once. The range spans from the lowest to the
  // highest parameter used, 3 to 12, and includes the stretch from 7 to 10 that no edge uses.
  for (int i = 0; i < 2; i++) {
    TagUsedCurveRanges(body);
    const ZorUsedCurveRange* const range = GetUsedCurveRange(line);
    ASSERT_TRUE(range);
    EXPECT_EQ(range->Limits.GetLow().GetValue(), 3);
    EXPECT_EQ(range->Limits.GetHigh().GetValue(), 12);
  }
  // One call removes the mark even though it was set twice, so marks are not counted, and a
  // further call does no harm.
  for (int i = 0; i < 2; i++) {
    UntagUsedCurveRanges(body);
    EXPECT_EQ(GetUsedCurveRange(line), nullptr);
  }
  ExpectGoodConversion(body, 0.001, 10);
}

// Whatever number of surfaces an edge curve runs on, it is found on the one that is asked for.
TEST_F(CurveConversion, FindsTheCurveOnASurface) {
  std::vector<ZorSurface*> planes;
  ZorListVal<ZorEdgeCurveMember> members;
  ZorCurve* const line = Factory->CreateLine(ZorMathLine(ZorMathPoint(), ZorMathVector(0, 0, 1)));
  members.Append({line, ZorCrvLimits(line->CreateParam(0), line->CreateParam(8)), 1});
  // The planes all contain the z axis, and their angles go up to 14 / 5 = 2.8, less than pi, so no
  // two of them coincide.
  for (int i = 0; i < 15; i++) {
    planes.push_back(Factory->CreatePlane(
        ZorMathPlane(ZorMathPoint(), ZorMathVector(std::cos(i / 5.0), std::sin(i / 5.0), 0), ZorMathVector(0, 0, 1))));
    // This curve runs down from z = 8 to 0 while the line runs up, hence the orientation of -1 in
    // the member.
    ZorPCurve* const onPlane = Factory->CreatePLine(planes.back(), {0, 8}, {0, 0});
    members.Append({onPlane, onPlane->GetLimits(), -1});
  }
  ZorEdgeCurve* const curve = Factory->CreateEdgeCurve(members, 0.001);
  const ZorCrvLimits limits(curve->CreateParam(1), curve->CreateParam(3));
  const auto fit = [&](ZorSurface* surface, ZorCurve*& oFitted) {
    return FitCurveToNurbs(Factory, Newest, curve, &limits, 0.001, -1, -1, 0, surface, 1, &oFitted);
  };
  for (ZorSurface* plane : planes) {
    ZorCurve* fitted = nullptr;
    ASSERT_EQ(fit(plane, fitted), 0);
    ASSERT_TRUE(dynamic_cast<ZorPCurve*>(fitted));
    EXPECT_EQ(static_cast<ZorPCurve*>(fitted)->GetSurface(), plane);
    // The limits 1 to 3 are those of the edge curve, but the fitted curve keeps the direction of
    // the curve on the plane, so it starts at z = 3 and ends at z = 1.
    ExpectNear(fitted->Eval(fitted->GetLimits().GetLow()).Point, {0, 0, 3});
    ExpectNear(fitted->Eval(fitted->GetLimits().GetHigh()).Point, {0, 0, 1});
  }
  ZorCurve* none = nullptr;
  // A plane that is not among the members raises an error, whereas a missing place for the result
  // below is answered with a return value of 1.
  EXPECT_EQ(ErrorOf([&] { fit(Factory->CreatePlane({}), none); }), "TopOpIntAllGeo  ");
  EXPECT_EQ(FitCurveToNurbs(Factory, Newest, curve, &limits, 0.001, -1, -1, 0, planes[0], 1, nullptr), 1);
}
