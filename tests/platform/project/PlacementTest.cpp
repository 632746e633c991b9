/*
 * Tests two ways of bringing vertices and wires onto a support: laying down, which keeps what is
 * already within tolerance of it, and projecting, which travels along normals or a given
 * direction. Most cases build a simple support whose lengths and distances can be worked out by
 * hand, run the operator, and then ask the resulting cells through GetBounded which support cell
 * lies under them. Lay-down tests mostly go through the LayDown helper, which also checks the
 * diagnostic; projection tests read a distance for each result domain.
 */
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRep_Tool.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include "build/ZorTopSkin.h"
#include "project/ZorHybProject.h"
#include "project/ZorLayDownOperator.h"
#include "support/Models.h"
#include "support/Operators.h"
#include "support/Skins.h"
#include "topology/ZorQelJournal.h"

namespace {

class Placements : public Operators {
 protected:
  ZorBody* MakeBox(const ZorMathPoint& iSize) const {
    return ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeBox(iSize.X, iSize.Y, iSize.Z).Shape());
  }
  // Runs the operation and checks its return code and diagnostic for the caller. The result is
  // null when nothing lies on the support. These are EXPECTs, so a wrong diagnostic doesn't stop
  // the test.
  ZorBody* LayDown(ZorBody* iBody, ZorBody* iSupport, int iDiagnostic, double iTolerance = 0.001) const {
    const std::unique_ptr<ZorLayDownOperator> operation(ZorCreateTopLayDown(Factory, nullptr, iBody, iSupport));
    operation->SetTolerance(iTolerance);
    EXPECT_EQ(operation->Run(), 0);
    EXPECT_EQ(operation->GetDiagnostic(), iDiagnostic);
    return operation->GetResult();
  }
  static double LengthOf(const ZorBody* iBody) {
    double length = 0;
    for (const ZorEdge* edge : iBody->GetCells<ZorEdge>()) length += edge->GetLength();
    return length;
  }
};

TEST_F(Placements, LaidVertexKnowsTheCellUnderIt) {
  ZorBody *wire = MakePolyline({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}}), *box = MakeBox({10, 10, 10});
  // Dimension is that of the lowest cell at the point: {4, 0, 10} also touches two faces of the
  // box, but the edge between them counts, and at {0, 0, 10} the corner vertex does.
  const struct {
    ZorMathPoint Point;
    ZorBody* Support;
    int Dimension;
  } cases[] = {{{4, 0, 0}, wire, 1}, {{10, 0, 0}, wire, 0}, {{4, 3, 10}, box, 2}, {{4, 0, 10}, box, 1}, {{0, 0, 10}, box, 0}};
  for (const auto& [point, support, dimension] : cases) {
    SCOPED_TRACE(testing::Message() << point.X << ", " << point.Y << ", " << point.Z);
    ZorBody* vertexBody = MakeVertex(point);
    ZorBody* laid = LayDown(vertexBody, support, ZorLayDownAll);
    // A point already on the support comes back as the very same body.
    EXPECT_EQ(laid, vertexBody);
    const ZorListVal<ZorCellUse> under = CellOf<ZorVertex>(laid)->GetBounded(support);
    ASSERT_EQ(under.Size(), 1);
    EXPECT_EQ(under[1].Cell->GetDimension(), dimension);
    EXPECT_TRUE(support->Contains(under[1].Cell));
  }
}

TEST_F(Placements, VertexBesideTheSupport) {
  ZorBody* box = MakeBox({10, 10, 10});
  // The gap of 0.01 exceeds the default tolerance of 0.001, so nothing is laid. With 0.02 below,
  // the vertex is moved, and that takes a new body.
  EXPECT_EQ(LayDown(MakeVertex({4, 3, 10.01}), box, ZorLayDownNothing), nullptr);
  ZorBody* vertexBody = MakeVertex({4, 3, 10.01});
  ZorBody* laid = LayDown(vertexBody, box, ZorLayDownMoved, 0.02);
  ASSERT_NE(laid, nullptr);
  EXPECT_NE(laid, vertexBody);
  ExpectNear(CellOf<ZorVertex>(laid)->GetMathPoint(), {4, 3, 10}, 1e-9);
}

TEST_F(Placements, WireIsCutAtTheEdgesOfTheSkin) {
  ZorBody* box = MakeBox({10, 10, 10});
  // Length is what remains on the box: "round a corner" has 9 on top and 8 down the side, 17 in
  // all; "partly off" keeps x from 5 to 10; "across" loses 5 at each end.
  const struct {
    const char* Name;
    std::vector<ZorMathPoint> Points;
    int Diagnostic, Edges, Dimension;  // of the cells under the edges
    double Length;
    bool IsInput;
  } cases[] = {{"within a face", {{1, 1, 10}, {8, 5, 10}}, ZorLayDownAll, 1, 2, std::hypot(7, 4), true},
               {"round a corner", {{1, 5, 10}, {10, 5, 10}, {10, 5, 2}}, ZorLayDownAll, 2, 2, 17, true},
               {"along an edge", {{2, 0, 10}, {9, 0, 10}}, ZorLayDownAll, 1, 1, 7, true},
               {"partly off", {{5, 5, 10}, {15, 5, 10}}, ZorLayDownPart, 1, 2, 5, false},
               {"across", {{-5, 5, 10}, {15, 5, 10}}, ZorLayDownPart, 1, 2, 10, false},
               {"beside", {{1, 1, 10.01}, {8, 5, 10.01}}, ZorLayDownNothing, 0, 0, 0, false}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Name);
    ZorBody* wire = MakePolyline(test.Points);
    ZorBody* laid = LayDown(wire, box, test.Diagnostic);
    // No edge left means a null result, not an empty body.
    ASSERT_EQ(laid != nullptr, test.Edges > 0);
    if (!laid) continue;
    // The input wire itself is returned only when all of it lies on the box; once a part is cut
    // off, the result is another body.
    EXPECT_EQ(laid == wire, test.IsInput);
    EXPECT_NEAR(LengthOf(laid), test.Length, 0.002);
    ASSERT_EQ(laid->GetCells<ZorEdge>().Size(), test.Edges);
    for (const ZorEdge* edge : laid->GetCells<ZorEdge>()) {
      const ZorListVal<ZorCellUse> under = edge->GetBounded(box);
      // An edge along an edge of the box reports that edge alone and not the two faces beside it.
      ASSERT_EQ(under.Size(), 1);
      EXPECT_EQ(under[1].Cell->GetDimension(), test.Dimension);
    }
  }
}

TEST_F(Placements, WireBesideTheSupportMovesOntoIt) {
  ZorBody* box = MakeBox({10, 10, 10});
  const struct {
    const char* Name;
    std::vector<ZorMathPoint> Points;
    ZorMathPoint Start, End;
  } cases[] = {{"above a face", {{1, 1, 10.01}, {8, 5, 10.01}}, {1, 1, 10}, {8, 5, 10}},
               {"beside an edge", {{2, -0.01, 10}, {9, -0.01, 10}}, {2, 0, 10}, {9, 0, 10}}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Name);
    ZorBody* wire = MakePolyline(test.Points);
    ZorBody* laid = LayDown(wire, box, ZorLayDownMoved, 0.02);
    ASSERT_NE(laid, nullptr);
    // Moving must not change the input, so the result is a different body.
    EXPECT_NE(laid, wire);
    ASSERT_EQ(laid->GetCells<ZorEdge>().Size(), 1);
    const auto* edge = CellOf<ZorEdge>(laid);
    ExpectNear(edge->GetStartVertex()->GetMathPoint(), test.Start, 1e-6);
    ExpectNear(edge->GetEndVertex()->GetMathPoint(), test.End, 1e-6);
    // The curve has to move along with its vertices. If only the vertices were shifted, the curve
    // would still be 0.01 away and fail here.
    ExpectNear(edge->GetEdgeCurve()->Eval(edge->GetStartParam()).Point, test.Start, 1e-6);
    ExpectNear(edge->GetEdgeCurve()->Eval(edge->GetEndParam()).Point, test.End, 1e-6);
    EXPECT_EQ(edge->GetBounded(box).Size(), 1);
  }
}

TEST_F(Placements, LongWireIsCutAtASmallHole) {
  const TopoDS_Shape plate = BRepPrimAPI_MakeBox(200, 50, 10).Shape();
  // Starts 1 below the plate and ends 1 above it, so the cut goes right through.
  const TopoDS_Shape hole = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(33, 25, -1), gp_Dir(0, 0, 1)), 1, 12).Shape();
  ZorBody* support = ZorCreateBodyFromShape(Factory, BRepAlgoAPI_Cut(plate, hole).Shape());
  // Offsets of the line from the hole's centre. All are below the radius of 1, so the line is cut
  // in two each time.
  for (const double beside : {0.0, 0.6, -0.8}) {
    const ZorBody* laid = LayDown(MakePolyline({{1, 25 + beside, 10}, {199, 25 + beside, 10}}), support, ZorLayDownPart);
    EXPECT_EQ(laid->GetNumberOfDomains(), 2);
    // The hole takes away a chord: at 0.6 it is 2 * 0.8 = 1.6 long, leaving 196.4; at -0.8 it is
    // 1.2, leaving 196.8.
    EXPECT_NEAR(LengthOf(laid), 198 - 2 * std::sqrt(1 - beside * beside), 0.002);
  }
}

// Every edge of a real part lies on the part along itself.
TEST_F(Placements, EdgesOfAPartLieOnIt) {
  const TopoDS_Shape part = ReadPart("part-11");
  // The part is read from shared models that may be absent; then the test is skipped rather than
  // failed.
  if (part.IsNull()) GTEST_SKIP() << "no shared models";
  ZorBody* body = ZorCreateBodyFromShape(Factory, part);
  for (ZorEdge* edge : body->GetCells<ZorEdge>()) {
    ZorCurve* curve = edge->GetEdgeCurve()->GetReferenceCurve();
    // Carries the edge's limits over to the reference curve, so that the new wire covers the same
    // stretch as the edge.
    const ZorCrvLimits limits(curve->CreateParam(edge->GetLimits().GetLow().GetValue()),
                              curve->CreateParam(edge->GetLimits().GetHigh().GetValue()));
    ZorBody* wire = Run(ZorCreateTopWire(Factory, nullptr, 1, &curve, &limits, nullptr));
    const ZorListVal<ZorCellUse> under = CellOf<ZorEdge>(LayDown(wire, body, ZorLayDownAll))->GetBounded(body);
    // The faces that meet in this edge must not be reported, only the edge itself.
    ASSERT_EQ(under.Size(), 1);
    EXPECT_EQ(under[1].Cell, edge);
  }
}

TEST_F(Placements, WireOverSeveralFacesComesInOnePieceForEach) {
  // A skin of two coplanar faces that meet in x = 10, and a line across.
  ZorPlane* plane = Factory->CreatePlane(LevelPlane({0, 0, 0}));
  ZorBody* support = Factory->CreateBody();
  // Each face comes from its own skin operation and is added as its own domain, so the two meet in
  // space without sharing an edge.
  for (const double low : {0.0, 10.0}) {
    const ZorSurLimits limits({low, 0}, {low + 10, 10});
    support->AddDomain(Run(ZorCreateTopSkin(Factory, nullptr, plane, &limits))->GetDomain(1));
  }
  ZorBody* wire = MakePolyline({{2, 2, 0}, {18, 6, 0}});
  // The journal records which objects each result came from. LayDown passes no data, so the
  // operator is called directly here.
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
  ZorTopData data(nullptr, journal);
  ZorBody* laid = Run(ZorCreateTopLayDown(Factory, &data, wire, support));
  ASSERT_EQ(laid->GetNumberOfDomains(), 1);
  ASSERT_EQ(laid->GetCells<ZorEdge>().Size(), 2);
  // The line climbs 4 over a length of 16 in x, so at x = 10 it has reached y = 2 + 8 / 4 = 4.
  ExpectNear(CellOf<ZorEdge>(laid, 1)->GetEndVertex()->GetMathPoint(), {10, 4, 0}, 1e-6);
  // Comparing pointers shows that both pieces share one vertex and don't just end at the same
  // place.
  EXPECT_EQ(CellOf<ZorEdge>(laid, 1)->GetEndVertex(), CellOf<ZorEdge>(laid, 2)->GetStartVertex());
  for (int i = 1; i <= 2; i++) {
    ZorFace* face = CellOf<ZorFace>(support, i);
    EXPECT_EQ(CellOf<ZorEdge>(laid, i)->GetBounded(support)[1].Cell, face);
    ZorQelJournal::Objects firsts;
    // Each piece must trace back both to the wire's edge and to the face it lies on. Locate gives
    // a position from 1, so anything above 0 means found.
    journal->FindFirsts(CellOf<ZorEdge>(laid, i), firsts);
    EXPECT_GT(firsts.Locate(CellOf<ZorEdge>(wire)), 0);
    EXPECT_GT(firsts.Locate(face), 0);
  }
  EXPECT_EQ(CellOf<ZorEdge>(wire)->GetSupports(support).Size(), 2);  // the input knows too
}

// Two faces of one surface: each piece has its own way in the parameters there.
TEST_F(Placements, WireGoesOverFacesOfOneSurface) {
  const auto surfaceAt = [](double u, double v) { return gp_Pnt(100 * u, 100 * v, 30 * std::sin(4 * u) * std::cos(3 * v)); };
  const Handle(Geom_Surface) surface =
      BRep_Tool::Surface(TopoDS::Face(TopExp_Explorer(MakeSheet(surfaceAt), TopAbs_FACE).Current()));
  double lowU, highU, lowV, highV;
  surface->Bounds(lowU, highU, lowV, highV);
  // Cutting the parameter range in the middle gives two faces on the same surface; the sewing then
  // joins them along the common border.
  const double middle = (lowU + highU) / 2;
  BRepBuilderAPI_Sewing sewing;
  sewing.Add(BRepBuilderAPI_MakeFace(surface, lowU, middle, lowV, highV, 1e-7).Face());
  sewing.Add(BRepBuilderAPI_MakeFace(surface, middle, highU, lowV, highV, 1e-7).Face());
  sewing.Perform();
  ZorBody* const skin = ZorCreateBodyFromShape(Factory, sewing.SewedShape());

  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, 201);
  // Runs from 5% to 95% of the range in u and crosses the middle at i = 100. In v it stays between
  // 20% and 80%, so the wire never touches the outer border.
  for (int i = 0; i <= 200; i++)
    points->SetValue(i + 1, surface->Value(lowU + (highU - lowU) * (0.05 + 0.0045 * i),
                                           lowV + (highV - lowV) * (0.5 + 0.3 * std::sin(0.02 * i))));
  GeomAPI_Interpolate interpolation(points, false, 1e-9);
  interpolation.Perform();
  ZorBody* const wire =
      ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(interpolation.Curve()).Edge()).Shape());
  const ZorListPtr<ZorEdge> pieces = LayDown(wire, skin, ZorLayDownAll)->GetCells<ZorEdge>();
  ASSERT_EQ(pieces.Size(), 2);
  for (const ZorEdge* const piece : pieces) {
    const ZorEdgeCurve* const curve = piece->GetEdgeCurve();
    // The first face's surface serves for both pieces, since both faces lie on it.
    const ZorPCurve* const onSurface = curve->GetPCurve(CellOf<ZorFace>(skin)->GetSurface());
    ASSERT_TRUE(onSurface);
    for (const double ratio : {0.0, 0.4, 1.0}) {
      ZorCrvParam param;
      param.SetParam(ratio, piece->GetLimits());
      // The curve in the surface's parameters may run differently from the edge curve, so the
      // parameter is converted first. Both must then give the same point, at the ends and in
      // between.
      ExpectNear(onSurface->EvalPoint(curve->Convert(param, onSurface).GetValue()), curve->Eval(param).Point, 1e-4);
    }
  }
}

TEST_F(Placements, VertexProjectsToEveryFoot) {
  const ZorMathDirection down(ZorMathVector(0, 0, -1));
  ZorBody* box = MakeBox({10, 10, 10});
  ZorBody* arc = MakeWire({Factory->CreateCircle(ZorMathPlane({0, 0, 0}, {0, 0, 1}), 10)});
  // A foot is where the line to the point meets the support at a right angle. {4, 3, 2} has one on
  // each of the six faces, at 4 and 6 in x, 3 and 7 in y, 2 and 8 in z. Beside a corner there is
  // none, and the corner itself doesn't count. From the circle only the near point {10, 0, 0} is
  // expected.
  const struct {
    const char* Name;
    ZorMathPoint Point;
    ZorBody* Support;
    const ZorMathDirection* Direction;
    std::vector<double> Distances;  // sorted
  } cases[] = {{"inside a box", {4, 3, 2}, box, nullptr, {2, 3, 4, 6, 7, 8}},
               {"above a box", {4, 3, 12}, box, nullptr, {2, 12}},
               {"beside a corner", {12, 12, 12}, box, nullptr, {}},
               {"above an edge", {4, 0, 12}, box, nullptr, {2, 12}},
               {"through a box", {4, 3, 12}, box, &down, {2, 12}},
               {"past a box", {14, 3, 12}, box, &down, {}},
               {"beside a circle", {3, 0, 4}, arc, nullptr, {std::hypot(7, 4)}}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Name);
    const std::unique_ptr<ZorHybProject> all(
        ZorCreateTopProject(Factory, nullptr, MakeVertex(test.Point), test.Support, test.Direction));
    all->Run();
    ZorBody* feet = all->GetResult();
    // A null result stands for no feet.
    ASSERT_EQ(feet ? feet->GetNumberOfDomains() : 0, static_cast<int>(test.Distances.size()));
    std::vector<double> distances;
    for (std::size_t i = 1; i <= test.Distances.size(); i++) {
      // Distances are numbered like the domains, one foot in each.
      distances.push_back(all->GetDistance(static_cast<int>(i)));
      const auto* vertex = static_cast<const ZorVertex*>(feet->GetDomain(static_cast<int>(i))->GetCell(1));
      EXPECT_NEAR(vertex->GetMathPoint().DistanceTo(test.Point), distances.back(), 1e-9);
      EXPECT_EQ(vertex->GetBounded(test.Support).Size(), 1);
    }
    // The order of the feet isn't fixed, so they are sorted for the comparison. Sorting also puts
    // the smallest distance in front for the check of the nearest foot.
    std::sort(distances.begin(), distances.end());
    for (std::size_t i = 0; i < distances.size(); i++) EXPECT_NEAR(distances[i], test.Distances[i], 1e-9);

    // The Euclidean projection keeps a single vertex, the closest foot, and gives null where there
    // is none.
    ZorBody* nearest =
        Run(ZorCreateTopEuclideanProjection(Factory, nullptr, MakeVertex(test.Point), test.Support, test.Direction));
    ASSERT_EQ(nearest != nullptr, !distances.empty());
    if (!nearest) continue;
    ASSERT_EQ(nearest->GetCells<ZorVertex>().Size(), 1);
    EXPECT_NEAR(CellOf<ZorVertex>(nearest)->GetMathPoint().DistanceTo(test.Point), distances.front(), 1e-9);
  }
}

TEST_F(Placements, WireProjectsOnAPlane) {
  ZorPlane* plane = Factory->CreatePlane(LevelPlane({0, 0, 0}));
  const ZorSurLimits limits({0, 0}, {20, 20});
  ZorBody* skin = Run(ZorCreateTopSkin(Factory, nullptr, plane, &limits));
  const ZorMathDirection slanted(ZorMathVector(1, 0, -1));
  // Length is measured on the plane and Distance is the smallest one along the way. "line" rises
  // from 5 to 8, so it counts 5, and its length shrinks from 5 to 4. "over the border" stops at x
  // = 20, leaving 18. "slanted" falls 5 while moving 5 sideways, hence 5 * sqrt(2).
  const struct {
    const char* Name;
    ZorBody* Wire;
    const ZorMathDirection* Direction;
    int Edges;
    double Length, Distance;
  } cases[] = {{"line", MakePolyline({{2, 3, 5}, {6, 3, 8}}), nullptr, 1, 4, 5},
               {"corner", MakePolyline({{2, 3, 5}, {6, 3, 8}, {6, 8, 8}}), nullptr, 2, 9, 5},
               {"over the border", MakePolyline({{2, 3, 5}, {26, 3, 5}}), nullptr, 1, 18, 5},
               {"circle", MakeWire({Factory->CreateCircle(ZorMathPlane({10, 10, 7}, {0, 0, 1}), 4)}), nullptr, 1, 8 * ZorPI, 7},
               {"slanted", MakePolyline({{2, 3, 5}, {6, 3, 5}}), &slanted, 1, 4, 5 * ZorSQRT2}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Name);
    const std::unique_ptr<ZorHybProject> projection(ZorCreateTopProject(Factory, nullptr, test.Wire, skin, test.Direction));
    projection->Run();
    ZorBody* result = projection->GetResult();
    ASSERT_NE(result, nullptr);
    EXPECT_EQ(result->GetNumberOfDomains(), 1);
    EXPECT_EQ(result->GetCells<ZorEdge>().Size(), test.Edges);
    EXPECT_NEAR(LengthOf(result), test.Length, 0.002);
    EXPECT_NEAR(projection->GetDistance(1), test.Distance, 1e-6);
    for (const ZorEdge* edge : result->GetCells<ZorEdge>()) {
      EXPECT_EQ(edge->GetBounded(skin)[1].Cell, CellOf<ZorFace>(skin));
      // Each edge must also bring its curve in the parameters of the plane.
      EXPECT_NE(edge->GetEdgeCurve()->GetPCurve(plane), nullptr);
    }
  }
}

// A plate with a hole, and a rib that is far narrower than the wire is long.
TEST_F(Placements, WireProjectsOnNarrowFacesAndNotOverHoles) {
  const TopoDS_Shape plate = BRepPrimAPI_MakeBox(200, 50, 10).Shape();
  // Stands on the plate from x = 77 to 78 and reaches up to z = 15.
  const TopoDS_Shape rib = BRepPrimAPI_MakeBox(gp_Pnt(77, 10, 10), 1, 30, 5).Shape();
  const TopoDS_Shape hole = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(33, 25, -1), gp_Dir(0, 0, 1)), 1, 12).Shape();
  ZorBody* support = ZorCreateBodyFromShape(Factory, BRepAlgoAPI_Cut(BRepAlgoAPI_Fuse(plate, rib).Shape(), hole).Shape());
  const ZorMathDirection down(ZorMathVector(0, 0, -1));
  // Straight down and along the normals must give the same here. The cast gives both entries one
  // type, which the braced list needs.
  for (const ZorMathDirection* direction : {static_cast<const ZorMathDirection*>(nullptr), &down}) {
    const std::unique_ptr<ZorHybProject> projection(
        ZorCreateTopProject(Factory, nullptr, MakePolyline({{1, 25, 30}, {199, 25, 30}}), support, direction));
    projection->Run();
    const ZorBody* result = projection->GetResult();
    ASSERT_NE(result, nullptr);
    std::vector<std::pair<double, double>> found;  // distance, length
    for (int i = 1; i <= result->GetNumberOfDomains(); i++) {
      double length = 0;
      for (const ZorEdge* edge : result->GetDomain(i)->GetCells<ZorEdge>()) length += edge->GetLength();
      // Rounded because the pairs are sorted by distance first; tiny differences between equal
      // distances would otherwise upset the order of the lengths.
      found.emplace_back(std::round(projection->GetDistance(i)), length);
    }
    std::sort(found.begin(), found.end());
    // From z = 30 the rib's top is 15 away and 1 long. The plate's top at 20 is split by the hole
    // (x = 32 to 34) and the rib into 31, 43 and 121. The underside at 30 is split only by the
    // hole, into 31 and 165.
    const std::vector<std::pair<double, double>> expected{{15, 1}, {20, 31}, {20, 43}, {20, 121}, {30, 31}, {30, 165}};
    ASSERT_EQ(found.size(), expected.size());
    for (std::size_t i = 0; i < found.size(); i++) {
      EXPECT_EQ(found[i].first, expected[i].first);
      EXPECT_NEAR(found[i].second, expected[i].second, 0.002);
    }
  }
}

TEST_F(Placements, WireProjectsOnAWire) {
  ZorBody* bent = MakePolyline({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}});
  // "past its end" keeps only x from 0 to 8. "beyond" has no part above either edge and gives a
  // null result. For "inside the corner" the second edge would receive the single point {10, 3,
  // 0}, which makes no domain.
  const struct {
    const char* Name;
    std::vector<ZorMathPoint> Points;
    std::vector<double> Lengths;  // of the domains
  } cases[] = {{"along one edge", {{2, -3, 0}, {8, -3, 0}}, {6}},
               {"past its end", {{-5, -3, 0}, {8, -3, 0}}, {8}},
               {"inside the corner", {{2, 3, 0}, {8, 3, 0}}, {6}},  // the other edge sees it in one point
               {"beyond", {{-5, -3, 0}, {-2, -3, 0}}, {}}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Name);
    const ZorBody* result = Run(ZorCreateTopProject(Factory, nullptr, MakePolyline(test.Points), bent, nullptr));
    ASSERT_EQ(result ? result->GetNumberOfDomains() : 0, static_cast<int>(test.Lengths.size()));
    if (result) {
      // No case expects more than one domain, so the length of the whole result can be compared
      // with the first entry.
      EXPECT_NEAR(LengthOf(result), test.Lengths.front(), 0.002);
      EXPECT_EQ(CellOf<ZorEdge>(result)->GetBounded(bent)[1].Cell, CellOf<ZorEdge>(bent));
    }
  }
}

// A line beside a ball projects to a great circle, which runs over the line between its halves.
TEST_F(Placements, WireProjectsOverTheEdgesOfASkin) {
  ZorBody* ball = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeSphere(10).Shape());
  const std::unique_ptr<ZorHybProject> projection(
      ZorCreateTopProject(Factory, nullptr, MakePolyline({{15, -20, 0}, {15, 20, 0}}), ball, nullptr));
  projection->Run();
  ZorBody* result = projection->GetResult();
  ASSERT_NE(result, nullptr);
  // Crossing an edge of the skin may split the result into several edges, but they must stay
  // connected in one domain.
  ASSERT_EQ(result->GetNumberOfDomains(), 1);
  // Seen from the centre, the line spans twice atan(20 / 15), about 1.855 radians, which gives an
  // arc of 18.55 on radius 10. Its nearest point is 15 - 10 = 5 from the ball.
  EXPECT_NEAR(LengthOf(result), 10 * 2 * std::atan2(20, 15), 0.002);
  EXPECT_NEAR(projection->GetDistance(1), 5, 1e-6);
  for (const ZorEdge* edge : result->GetCells<ZorEdge>())
    for (const double ratio : {0.0, 0.1, 0.4, 0.8, 1.0}) {
      ZorCrvParam param;
      param.SetParam(ratio, edge->GetLimits());
      const ZorMathPoint point = edge->GetEdgeCurve()->Eval(param).Point;
      EXPECT_NEAR((point - ZorMathPoint()).Norm(), 10, 0.001);
      EXPECT_NEAR(point.Z, 0, 0.001);
    }
}

}  // namespace
