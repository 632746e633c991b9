/*
 * Checks the location of a vertex on lists of edges and faces: whether it lies on one or is merely
 * nearest to it, at which rank, point and parameter, and with which tangent or normal. Locate
 * gathers the answers for edges in one record and cross-checks that they belong together; the
 * tests for faces query the locator directly. Lists and orientations run in parallel, and ranks
 * start at 1. Several tests repeat a case at version levels on both sides of a change.
 */
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <TopExp_Explorer.hxx>
#include <numbers>

#include "Fixture.h"
#include "TopologyTools/ZorBasicBodyVertexEdges.h"
#include "TopologyTools/ZorBasicBodyVertexFaces.h"
#include "TopologyTools/ZorOrientedCells.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/Models.h"

namespace {

using Type = ZorIBasicBodyFactory;

class VertexLocator : public BasicTopology {
 protected:
  ZorVertex* VertexAt(const ZorMathPoint& iPoint) { return ZorTopBuilder(Factory).CreateVertex(iPoint); }
  // An arc about the z axis, at that height, between two angles.
  ZorEdge* Arc(double iRadius, double iHeight, double iFrom, double iTo) {
    // The plane's axes are x and y, so angles count from +x in radians: an arc from 0 to 3 ends
    // just short of a half turn.
    ZorCircle* const circle =
        Factory->CreateCircle(ZorMathPlane({0, 0, iHeight}, ZorMathVector(1, 0, 0), ZorMathVector(0, 1, 0)), iRadius);
    const ZorCrvLimits limits(circle->CreateParam(iFrom), circle->CreateParam(iTo));
    return ZorTopBasicTools::CreateWireFromCurve(Factory, &Data, circle, &limits, 1)->GetCells<ZorEdge>()[1];
  }
  ZorEdge* Segment(const ZorMathPoint& iFrom, const ZorMathPoint& iTo) { return Polyline({iFrom, iTo})->GetCells<ZorEdge>()[1]; }

  // The defaults stand for nothing found. They remain when the first query throws, which is how
  // Index 0 comes to go with an error.
  struct OnEdges {
    Type::ZorIBasicBodyResultType Where = Type::ResultNone;
    int Index = 0;
    ZorMathPoint Point;
    double Distance = 0;
    ZorMathDirection Tangent;
    ZorCrvParam Param;
    std::string Error;
  };
  // The orientations need at least one entry per edge; the default covers nine. The vector
  // outlives the locator, which gets only a pointer into it.
  OnEdges Locate(const ZorVertex* iVertex, const ZorListPtrZorEdge& iEdges, ZorTopData* iTopData,
                 const std::vector<short>& iOrientations = std::vector<short>(9, 1)) {
    const ZorBasicBodyVertexEdges locator(Factory, iTopData, iVertex, &iEdges, iOrientations.data());
    OnEdges found;
    found.Error = ErrorOf([&] {
      found.Where = locator.GetMathPoint(found.Point, found.Param);
      found.Index = locator.GetEdgeIndex();
      found.Distance = locator.GetDistanceMin();
      locator.GetOrientedTangentAtPoint(found.Tangent);
    });
    if (found.Index) {  // rank, parameter and point are of one place
      ZorEdge* edge = nullptr;
      locator.GetEdge(edge);
      EXPECT_EQ(edge, iEdges[found.Index]);
      // The slack lets through a vertex that counts as on the edge though it is 0.0005 beside it.
      ExpectNear(edge->GetEdgeCurve()->Eval(found.Param).Point, found.Point, 0.001);
    }
    return found;
  }
};

ZorListPtrZorEdge List(std::initializer_list<ZorEdge*> iEdges) {
  ZorListPtrZorEdge list;
  for (ZorEdge* edge : iEdges) list.Append(edge);
  return list;
}

}  // namespace

TEST_F(VertexLocator, KnownOnACurve) {
  // Two edges on one curve: the point is known on it, but lies in the second one's extent.
  ZorEdgeCurve* const curve = ZorGeoFactoryProtected::GetFactoryProtectedInterface(Factory)->CreateSimCurve(
      Factory->CreateLine(ZorMathLine(ZorMathPoint(0, 0, 0), ZorMathVector(1, 0, 0))));
  ZorTopBuilder builder(Factory);
  ZorVertex* const ends[] = {VertexAt({0, 0, 0}), VertexAt({5, 0, 0}), VertexAt({9, 0, 0})};
  // Ends are given by index and parameter. The second edge runs from 9 back to 5, against the
  // line, and has sign -1 for that.
  const auto edge = [&](int from, double start, int to, double end, short sign) {
    return builder.CreateEdge(curve, sign, ends[from], curve->CreateParam(start), ends[to], curve->CreateParam(end));
  };
  const ZorListPtrZorEdge edges = List({edge(0, 0, 1, 5, 1), edge(2, 9, 1, 5, -1)});
  // The point carries the curve and its parameter 7, outside 0 to 5 and inside 5 to 9. Distance
  // and parameter are compared exactly, and the tangent points to -x as the second edge does.
  const OnEdges found = Locate(builder.CreateVertex(Factory->CreatePoint(curve, curve->CreateParam(7))), edges, &Data);
  EXPECT_EQ(found.Where, Type::ResultOnEdge);
  EXPECT_EQ(found.Index, 2);
  EXPECT_EQ(found.Distance, 0);
  EXPECT_EQ(found.Param.GetValue(), 7);
  ExpectNear(found.Tangent, {-1, 0, 0});
}

TEST_F(VertexLocator, EndsAndInclusion) {
  const ZorBody* const wire = Polyline({{0, 0, 0}, {4, 0, 0}, {4, 3, 0}, {0, 3, 0}});
  const ZorListPtrZorEdge edges = wire->GetCells<ZorEdge>();
  // The corner (4, 3, 0) is also where the third edge begins; the lower rank is expected.
  const OnEdges end = Locate(edges[2]->GetEndVertex(), edges, &Data);
  EXPECT_EQ(end.Where, Type::ResultOnEdge);
  EXPECT_EQ(end.Index, 2);
  EXPECT_EQ(end.Param, edges[2]->GetEndParam());

  // 0.0005 beside the second edge is within the resolution and gives a distance of 0. The
  // orientation -1 turns the tangent from +y to -y.
  const OnEdges inside = Locate(VertexAt({4.0005, 1, 0}), edges, &Data, {1, -1, 1});
  EXPECT_EQ(inside.Where, Type::ResultOnEdge);
  EXPECT_EQ(inside.Index, 2);
  EXPECT_EQ(inside.Distance, 0);
  ExpectNear(inside.Tangent, {0, -1, 0});

  // One vertex at both ends: the second one's parameter.
  ZorEdgeCurve* const curve =
      ZorGeoFactoryProtected::GetFactoryProtectedInterface(Factory)->CreateSimCurve(Factory->CreateCircle(ZorMathPlane(), 2));
  ZorVertex* const seam = VertexAt({2, 0, 0});
  ZorEdge* const circle =
      ZorTopBuilder(Factory).CreateEdge(curve, 1, seam, curve->CreateParam(0), seam, curve->CreateParam(2 * std::numbers::pi));
  // The seam is at parameter 0 and at 2 pi alike. The single edge turns into a list of one.
  EXPECT_EQ(Locate(seam, circle, &Data).Param, circle->GetEndParam());
}

TEST_F(VertexLocator, NearestEdge) {
  ZorEdge *const low = Segment({0, 0, 0}, {10, 0, 0}), *const high = Segment({0, 4, 0}, {10, 4, 0});
  ZorTopData old;  // as without configuration
  for (ZorTopData* const data : {&Data, &old, static_cast<ZorTopData*>(nullptr)}) {
    const OnEdges between = Locate(VertexAt({5, 2, 0}), List({low, high}), data);
    EXPECT_EQ(between.Where, Type::ResultNearestOnEdge);
    EXPECT_EQ(between.Index, 1) << "the first of equals";
    EXPECT_NEAR(between.Distance, 2, 1e-9);
    // The nearest point is the end (10, 4, 0) of the upper edge: 3 along x and 4 along y make 5.
    const OnEdges beyond = Locate(VertexAt({13, 8, 0}), List({low, high}), data);
    EXPECT_EQ(beyond.Index, 2);
    ExpectNear(beyond.Point, {10, 4, 0}, 1e-6);
    EXPECT_NEAR(beyond.Distance, 5, 1e-9);
  }
}

// All points of an arc are equally far from its centre. What that means has changed with the versions.
TEST_F(VertexLocator, CentreOfAnArc) {
  // Each point of this arc is 5 from the centre. The segment asNear misses that by 0.0004, below
  // the resolution, and farther by a whole 1.
  ZorEdge* const arc = Arc(5, 0, 0, 3);
  ZorEdge* const asNear = Segment({-1, -5.0004, 0}, {1, -5.0004, 0});
  ZorEdge* const farther = Segment({-1, -6, 0}, {1, -6, 0});
  ZorVertex* const centre = VertexAt({0, 0, 0});
  const std::string ambiguous = "TopOpInProjection_ERR_5022";
  // Below the Equidistant level the arc is simply taken. At that level it raises the error even
  // beside an edge as near. At the Extrude level an edge as near as the arc is taken instead, but
  // one at 6 does not help and the error stays, while one at 1 is nearer than the arc and wins. An
  // empty list finds nothing either way, with the error at the Equidistant level.
  const struct {
    int Level;
    ZorListPtrZorEdge Edges;
    int Index;
    std::string Error;
  } cases[] = {
      {ZorQelVersionLevel_PointOnCurve_Equidistant - 1, List({arc}), 1, ""},
      {ZorQelVersionLevel_PointOnCurve_Equidistant, List({arc}), 0, ambiguous},
      {ZorQelVersionLevel_PointOnCurve_Equidistant - 1, List({asNear, arc}), 2, ""},
      {ZorQelVersionLevel_PointOnCurve_Equidistant, List({asNear, arc}), 0, ambiguous},
      {ZorQelVersionLevel_Extrude_NewCreateSimCurve, List({asNear, arc}), 1, ""},
      {ZorQelVersionLevel_Extrude_NewCreateSimCurve, List({farther, arc}), 0, ambiguous},
      {ZorQelVersionLevel_Extrude_NewCreateSimCurve, List({arc, Segment({0, 1, 0}, {1, 1, 0})}), 2, ""},
      {ZorQelVersionLevel_PointOnCurve_Equidistant - 1, {}, 0, ""},
      {ZorQelVersionLevel_PointOnCurve_Equidistant, {}, 0, ambiguous},
  };
  for (const auto& one : cases) {
    ZorTopData data = DataOfLevel(one.Level);
    const OnEdges found = Locate(centre, one.Edges, &data);
    EXPECT_EQ(found.Error, one.Error);
    EXPECT_EQ(found.Index, one.Index);
    EXPECT_EQ(found.Where, one.Index ? Type::ResultNearestOnEdge : Type::ResultNone);
  }
}

TEST_F(VertexLocator, NothingToLocate) {
  // The vertex lies exactly on the second edge, yet the null before it makes the outcome none,
  // without an error. For faces it differs: the null that OnFaces adds is passed over.
  const ZorListPtrZorEdge edges = List({nullptr, Segment({0, 0, 0}, {1, 0, 0})});
  for (const OnEdges& found : {Locate(nullptr, edges, &Data), Locate(VertexAt({0, 0, 0}), edges, &Data)}) {
    EXPECT_EQ(found.Where, Type::ResultNone);
    EXPECT_EQ(found.Error, "");
  }
}

TEST_F(VertexLocator, OnFaces) {
  // A plate with a hole of radius 2 in its middle, 1 thick. Normals point into the matter.
  const TopoDS_Shape plate = BRepAlgoAPI_Cut(BRepPrimAPI_MakeBox(gp_Pnt(-10, -10, -1), gp_Pnt(10, 10, 0)).Shape(),
                                             BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, 0, -5), gp::DZ()), 2, 10).Shape())
                                 .Shape();
  const ZorBody* const skin = SkinOf(plate);
  ZorListPtrZorFace faces;
  std::vector<short> signs;
  // Faces and signs must be filled from the same entries in the same order, as the locator pairs
  // them by rank.
  for (const ZorDomain::Entry& entry : skin->GetDomain(1)->GetEntries()) {
    faces.Append(static_cast<ZorFace*>(entry.Cell.Get()));
    signs.push_back(entry.Orientation);
  }
  faces.Append(nullptr);  // no candidate, and no reason to fail
  signs.push_back(1);
  // The last three vertices are off the plate: 3 above the top, 3 beside the side at x = 10, and
  // inside the hole, where the wall at y = 2 is 1.5 away. The normals there point away from the
  // vertex, into the matter.
  const struct {
    ZorMathPoint Vertex, Foot;
    Type::ZorIBasicBodyResultType Where;
    ZorMathVector Normal;
  } cases[] = {
      {{5, 5, 0}, {5, 5, 0}, Type::ResultOnFace, {0, 0, -1}},
      {{5, 5, -1}, {5, 5, -1}, Type::ResultOnFace, {0, 0, 1}},
      {{5, 5, 3}, {5, 5, 3 - 3}, Type::ResultNearestOnFace, {0, 0, -1}},
      {{13, 0, -0.5}, {10, 0, -0.5}, Type::ResultNearestOnFace, {-1, 0, 0}},
      {{0, 0.5, -0.5}, {0, 2, -0.5}, Type::ResultNearestOnFace, {0, 1, 0}},
  };
  // Face by face below this level, and one distance for all from there on.
  for (const int level : {ZorQelVersionLevel_PointOnSurface_OptimisedComputation - 1,
                          int{ZorQelVersionLevel_PointOnSurface_OptimisedComputation}}) {
    ZorTopData data = DataOfLevel(level);
    const int before = Factory->GetNumberOfObjects();
    for (const auto& one : cases) {
      ZorVertex* const vertex = VertexAt(one.Vertex);
      const ZorBasicBodyVertexFaces locator(Factory, &data, vertex, &faces, signs.data());
      ZorMathPoint point;
      ZorSurParam param;
      ZorMathDirection normal;
      ZorFace* face = nullptr;
      EXPECT_EQ(locator.GetMathPoint(point, param), one.Where);
      ExpectNear(point, one.Foot, 1e-6);
      locator.GetFace(face);
      ASSERT_TRUE(face);
      ExpectNear(face->GetSurface()->EvalPoint(param), one.Foot, 1e-6);
      locator.GetOrientedNormalAtPoint(normal);
      ExpectNear(normal, one.Normal, 1e-6);
      // The point has to be taken while the vertex exists, and is removed apart, or it would count
      // as left behind.
      ZorPoint* const onVertex = vertex->GetPoint();
      Factory->Remove(vertex, 1);
      Factory->Remove(onVertex, 1);
    }
    EXPECT_EQ(Factory->GetNumberOfObjects(), before) << "bodies made on the way stay behind";
  }
  EXPECT_EQ(skin->GetCells<ZorFace>().Size() + 1, faces.Size());
}

// Above the hole of a plate the nearest point of its top is on the rim of the hole.
TEST_F(VertexLocator, BesideAFace) {
  const TopoDS_Shape plate = BRepAlgoAPI_Cut(BRepPrimAPI_MakeBox(gp_Pnt(-10, -10, -1), gp_Pnt(10, 10, 0)).Shape(),
                                             BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, 0, -5), gp::DZ()), 2, 10).Shape())
                                 .Shape();
  const ZorListPtrZorFace top = CellsAtHeight<ZorFace>(SkinOf(plate), 0);
  ASSERT_EQ(top.Size(), 1);
  const short signs[] = {1};
  // Orientations may be null, and the nearest point does not depend on them.
  for (const short* orientations : {signs, static_cast<const short*>(nullptr)}) {
    ZorMathPoint point;
    ZorSurParam param;
    // Straight below lies (0.5, 0, 0), inside the hole, so the rim at (2, 0, 0) is nearest.
    const ZorBasicBodyVertexFaces overHole(Factory, &Data, VertexAt({0.5, 0, 3}), &top, orientations);
    EXPECT_EQ(overHole.GetMathPoint(point, param), Type::ResultNearestOnFace);
    ExpectNear(point, {2, 0, 0}, 1e-6);
    const ZorBasicBodyVertexFaces outside(Factory, &Data, VertexAt({14, 3, 3}), &top, orientations);
    EXPECT_EQ(outside.GetMathPoint(point, param), Type::ResultNearestOnFace);
    ExpectNear(point, {10, 3, 0}, 1e-6);
  }
}

TEST_F(VertexLocator, KeepsFacesThatNoBodyHolds) {
  const ZorBody* const skin = SkinOf(BRepPrimAPI_MakeBox(10., 10., 10.).Shape());
  const ZorListPtrZorFace face = skin->GetCells<ZorFace>()[1];
  const std::uint32_t tag = face[1]->GetPersistentTag();
  // After this the skin no longer holds the face. The tag was read before, to ask the factory
  // below whether the locator left the face in place.
  skin->GetDomain(1)->RemoveCell(face[1]);
  const short sign = 1;
  const ZorBasicBodyVertexFaces locator(Factory, &Data, VertexAt({50, 50, 50}), &face, &sign);
  EXPECT_EQ(locator.GetFaceIndex(), 1);
  EXPECT_EQ(Factory->FindObject(tag), face[1]);
}

// The engine measures the distance to the part as it was read.
TEST_F(VertexLocator, NearestFaceOfAPart) {
  const TopoDS_Shape part = ReadPart("part-1");
  if (part.IsNull()) GTEST_SKIP() << "no such part beside the project";
  const ZorOrientedCells<ZorFace> skin(SkinOf(part));
  // The shell and not the solid: a place inside a solid would be at distance 0 from it, not at
  // that of its nearest face.
  const TopoDS_Shape shell = TopExp_Explorer(part, TopAbs_SHELL).Current();
  for (int i = 0; i < 8; i++) {
    // Spreads the places: x steps from -400 to 370, y stays from -225 to below 225 and z from 0 to
    // below 180. For i = 3 that is (-70, -135, 21).
    const ZorMathPoint place(-400 + i * 110, -225 + i * 330 % 450, i * 67 % 180);
    const BRepExtrema_DistShapeShape expected(shell, BRepBuilderAPI_MakeVertex(gp_Pnt(place.X, place.Y, place.Z)).Vertex());
    // The subtraction yields an int, so the other level is turned into one to give the list a
    // single type.
    for (const int level : {ZorQelVersionLevel_PointOnSurface_OptimisedComputation - 1, int{ZorQelVersionLevel_Newest}}) {
      ZorTopData data = DataOfLevel(level);
      const ZorBasicBodyVertexFaces locator(Factory, &data, VertexAt(place), &skin.Cells, skin.Orientations.data());
      ZorMathPoint foot;
      ZorSurParam param;
      ASSERT_NE(locator.GetMathPoint(foot, param), Type::ResultNone);
      EXPECT_NEAR(foot.DistanceTo(place), expected.Value(), 1e-3);
      ExpectNear(skin.Cells[locator.GetFaceIndex()]->GetSurface()->EvalPoint(param), foot, 1e-3);
    }
  }
}
