/*
 * Tests the static helpers that the topology operators share: checks of input bodies, the line of
 * a wire, lists of cells with signs, projections, and directions at a vertex. The helpers report
 * trouble in two ways. Some throw, which ErrorOf turns into a text that is empty on success;
 * others return false or a number, where 0 means success. Several tests reuse an output variable
 * from one call to the next to see what a failing call leaves in it.
 */
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Plane.hxx>

#include "Fixture.h"
#include "build/ZorTopSkin.h"
#include "math/ZorMathSetOfPointsND.h"
#include "stream/ZorQelVersionLevel.h"

namespace {

using Tools = ZorTopBasicTools;

class BasicTools : public BasicTopology {
 protected:
  // Another box is made on each call, so a test that compares cells has to keep the body it got.
  ZorBody* Box() { return SkinOf(BRepPrimAPI_MakeBox(10., 20., 30.).Shape()); }
  // Makes a face from a piece of a surface. The operator is deleted on return, but the face it
  // made stays usable.
  ZorFace* FaceOn(ZorSurface* iSurface, const ZorSurParam& iLow, const ZorSurParam& iHigh) {
    const ZorSurLimits limits(iLow, iHigh);
    const std::unique_ptr<ZorTopSkin> skin(ZorCreateTopSkin(Factory, &Data, iSurface, &limits));
    skin->Run();
    return skin->GetResult()->GetCells<ZorFace>()[1];
  }
};

}  // namespace

TEST_F(BasicTools, Checks) {
  ZorBody* const wire = Polyline({{0, 0, 0}, {1, 0, 0}});
  ZorBody* const shell = Box();
  ZorBody* const nothing = Factory->CreateBody();
  ZorBody* const two = Factory->CreateBody();
  two->AddDomain(shell->GetDomain(1));
  two->AddDomain(Box()->GetDomain(1));
  // A domain of dimension 2 without a face: it passes for a shell, yet it has no plane to offer.
  ZorBody* const hollow = Factory->CreateBody();
  hollow->AddDomain(hollow->CreateDomain(2));
  // Each row holds the error text of the three checks, empty where the body passes. The number at
  // the end of a text is the dimension that was asked for, 2 for shells and 1 for wires. Null is
  // an error for the first two checks but not for the planar one.
  const struct {
    ZorBody* Body;
    std::string Shell, Wire, Planar;
  } cases[] = {
      {nullptr, "TopOpInNull", "TopOpInNull", ""},
      {nothing, "TopOpInInvalidBodySize", "TopOpInInvalidBodySize", "TopOpInInvalidBodySize"},
      {two, "TopOpInInvalidBodySize", "TopOpInInvalidBodySize", "TopOpInInvalidBodySize"},
      {wire, "TopOpInInvalidDimension 2", "", "TopOpInInvalidDimension 2"},
      {shell, "", "TopOpInInvalidDimension 1", "TopOpInMultiSurfaces_ERR_5002"},
      {hollow, "", "TopOpInInvalidDimension 1", "TopOpInNotPlanar_ERR_5001"},
  };
  for (const auto& one : cases) {
    EXPECT_EQ(ErrorOf([&] { Tools::CheckShellBody(one.Body); }), one.Shell);
    EXPECT_EQ(ErrorOf([&] { Tools::CheckWireBody(one.Body); }), one.Wire);
    EXPECT_EQ(ErrorOf([&] { Tools::CheckPlanarShell(&Data, one.Body); }), one.Planar);
  }
  // A body with nothing in it gets the answer false, while a wrong dimension is thrown.
  EXPECT_FALSE(Tools::CheckBodyDimension(nothing, 1));
  EXPECT_EQ(ErrorOf([&] { Tools::CheckBodyDimension(wire, 0); }), "TopOpInInvalidDimension 0");
}

TEST_F(BasicTools, PlanarShells) {
  ZorPlane* const plane = Factory->CreatePlane(ZorMathPlane({0, 0, 0}, ZorMathVector(0, 0, 1)));
  // Two faces that do not touch, from U 0 to 1 and from 2 to 3, still count as planar because they
  // share one surface object.
  ZorListPtrZorCell faces(FaceOn(plane, {0, 0}, {1, 1}));
  faces.Append(FaceOn(plane, {2, 0}, {3, 1}));
  ZorPlane* found = nullptr;
  ZorSurface* surface = nullptr;
  EXPECT_TRUE(Tools::CheckPlanarShell(&Data, BodyOf(faces), &found, &surface));
  EXPECT_EQ(found, plane);
  EXPECT_EQ(surface, plane);

  // The same plane twice is two surfaces.
  faces.Append(FaceOn(Factory->CreatePlane(plane->GetMathPlane()), {4, 0}, {5, 1}));
  EXPECT_EQ(ErrorOf([&] { Tools::CheckPlanarShell(&Data, BodyOf(faces)); }), "TopOpInMultiSurfaces_ERR_5002");
}

TEST_F(BasicTools, OffsetOfAPlaneIsPlanarSinceItsVersion) {
  const Handle(Geom_Surface) offset = new Geom_OffsetSurface(new Geom_Plane(gp_Pln()), 3);
  ZorBody* const shell = ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeFace(offset, 0, 1, 0, 1, 1e-6).Face());
  // The import may turn the offset surface into a plane, and then there is nothing left to test.
  if (!dynamic_cast<ZorOffsetSurface*>(shell->GetCells<ZorFace>()[1]->GetSurface())) GTEST_SKIP() << "became a plane";
  // The same shell is refused one level below the switch and accepted from that level on, so data
  // of an older level keeps its earlier result.
  ZorTopData before = DataOfLevel(ZorQelVersionLevel_BasicTools_Offset_Planar - 1);
  ZorTopData after = DataOfLevel(ZorQelVersionLevel_BasicTools_Offset_Planar);
  EXPECT_EQ(ErrorOf([&] { Tools::CheckPlanarShell(&before, shell); }), "TopOpInNotPlanar_ERR_5001");
  EXPECT_EQ(ErrorOf([&] { Tools::CheckPlanarShell(&after, shell); }), "");
}

TEST_F(BasicTools, LineOfAWire) {
  ZorMathLine line;
  ZorBody* const forward = Polyline({{1, 2, 3}, {1, 2, 8}});
  const int before = Factory->GetNumberOfObjects();
  EXPECT_TRUE(Tools::GetLineOfWire(Newest, forward, &line));
  ExpectNear(line.GetDirection(), {0, 0, 1});
  // The wire starts at Z 3, but the line has no ends, so the point at Z 0 lies on it as well.
  EXPECT_LT(line.DistanceTo(ZorMathPoint(1, 2, 0)), 1e-9);
  // The same edge taken with sign -1 gives the opposite direction: the line follows the wire and
  // not the edge's own curve.
  EXPECT_TRUE(Tools::GetLineOfWire(Newest, BodyOf(forward->GetCells<ZorEdge>()[1], {-1}), &line));
  ExpectNear(line.GetDirection(), {0, 0, -1});

  // A spline that runs straight is a line too; the one made for the answer is gone.
  ZorMathSetOfPointsND points(3);
  // The points lie on one line at uneven distances.
  for (const double x : {0., 1., 3., 7.}) points.AddPoint(ZorMathPoint(x, x, 0));
  ZorCurve* const spline = Factory->CreateCurve(&points, nullptr);
  ZorBody* const straight = Tools::CreateWireFromCurve(Factory, &Data, spline, nullptr, 1);
  // Counted after the spline and its wire exist, so that any object the call itself leaves behind
  // would show.
  const int withSpline = Factory->GetNumberOfObjects();
  EXPECT_TRUE(Tools::GetLineOfWire(Newest, straight, &line));
  ExpectNear(line.GetDirection(), ZorMathDirection(1, 1, 0), 1e-6);
  EXPECT_EQ(Factory->GetNumberOfObjects(), withSpline);
  // Shows that the count does rise when objects are made; without that, the equality above would
  // prove nothing.
  EXPECT_GT(withSpline, before);

  ZorCircle* const circle = Factory->CreateCircle(ZorMathPlane(), 5);
  // Part of a circle is a valid wire but not a line, so the answer is false and not an error. A
  // null body gets the same answer.
  const ZorCrvLimits half(circle->CreateParam(0), circle->CreateParam(3));
  EXPECT_FALSE(Tools::GetLineOfWire(Newest, Tools::CreateWireFromCurve(Factory, &Data, circle, &half, 1), &line));
  EXPECT_FALSE(Tools::GetLineOfWire(Newest, nullptr, &line));
}

TEST_F(BasicTools, ListsWithTheirSigns) {
  ZorBody* const shell = Box();
  ZorFace* const first = shell->GetCells<ZorFace>()[1];
  ZorListPtrZorFace* faces = nullptr;
  short* signs = nullptr;
  // Null pointers make the first call allocate the list and the array. The second call appends to
  // them, 1 + 6 = 7, and the first face is listed twice.
  Tools::GetShellFaces(BodyOf(first, {-1}), faces, signs);
  Tools::GetShellFaces(shell, faces, signs);
  ASSERT_EQ(faces->Size(), 7);
  EXPECT_EQ((*faces)[1], first);
  EXPECT_EQ(signs[0], -1);
  // The list counts from 1 and the array of signs from 0, hence i - 1.
  for (int i = 2; i <= 7; i++) EXPECT_EQ(signs[i - 1], shell->GetDomain(1)->GetOrientation((*faces)[i]));
  // Both belong to the caller; the signs are an array and need delete[].
  delete faces;
  delete[] signs;

  // A loop has each edge's curve on the face, in the edge's extent there.
  const ZorDomain* const loop = first->GetOwnDomains()[1];
  for (int i = 1; i <= loop->GetNumberOfCells(); i++) {
    ZorEdge* edge = nullptr;
    ZorCurve* curve = nullptr;
    ZorCrvLimits limits;
    short sign = 0;
    ASSERT_EQ(Tools::GetCurveOfWireEdge(loop, i, first->GetSurface(), edge, curve, limits, sign), 0);
    const ZorMathPoint ends[] = {curve->Eval(limits.GetLow()).Point, curve->Eval(limits.GetHigh()).Point};
    // One factor is the sign of the curve, the other the edge's orientation in the loop. Their
    // product tells how the curve runs along the edge itself: -1 * -1 = 1 means from the edge's
    // start vertex to its end vertex.
    const bool runsWithLoop = sign * loop->GetOrientation(edge) == 1;
    ExpectNear(ends[runsWithLoop ? 0 : 1], edge->GetStartVertex()->GetMathPoint(), 1e-6);
    ExpectNear(ends[runsWithLoop ? 1 : 0], edge->GetEndVertex()->GetMathPoint(), 1e-6);
    // Without a surface there is no curve to fetch, which is reported as 1.
    EXPECT_EQ(Tools::GetCurveOfWireEdge(loop, i, nullptr, edge, curve, limits, sign), 1);
  }
}

TEST_F(BasicTools, Projections) {
  ZorPlane* const plane = Factory->CreatePlane(ZorMathPlane({0, 0, 5}, ZorMathVector(1, 0, 0), ZorMathVector(0, 1, 0)));
  double uv[2], change[2];
  // The plane's U and V are X and Y, so the point (3, 4, 7) lands at (3, 4), and of the vector (1,
  // 2, 3) the part along Z is dropped.
  EXPECT_EQ(Tools::ProjectVectorOnSurface(Factory, Newest, {3, 4, 7}, {1, 2, 3}, plane, nullptr, uv, change), 0);
  EXPECT_NEAR(uv[0], 3, 1e-9);
  EXPECT_NEAR(uv[1], 4, 1e-9);
  EXPECT_NEAR(change[0], 1, 1e-9);
  EXPECT_NEAR(change[1], 2, 1e-9);
  EXPECT_NE(Tools::ProjectPointOnSurface(nullptr, Newest, nullptr, plane, nullptr, uv), 0);

  // All sides of the box that the point can be dropped on; the nearest one counts.
  ZorBody* projection = nullptr;
  double distance = 0;
  // Lies 3 above the top of the box, which is at Z 30.
  ZorBody* const point = Point(5, 10, 33);
  EXPECT_EQ(Tools::ProjectPointOnBody(Factory, &Data, point, Box(), projection, distance), 0);
  EXPECT_NEAR(distance, 3, 1e-9);
  EXPECT_TRUE(projection);
  // A missing body is 2 and a missing point 1. The outputs are reset, to null and infinity, so the
  // result of the call before does not linger.
  EXPECT_EQ(Tools::ProjectPointOnBody(Factory, &Data, point, nullptr, projection, distance), 2);
  EXPECT_FALSE(projection);
  EXPECT_EQ(distance, ZorMathInfinite);
  ZorError* error = nullptr;
  EXPECT_EQ(Tools::ProjectPointOnBody(Factory, &Data, nullptr, Box(), projection, distance, &error), 1);
  EXPECT_FALSE(error);
}

TEST_F(BasicTools, LaysDownWhatLiesThere) {
  ZorBody* laid = nullptr;
  Tools::LayDownBody(Factory, &Data, Polyline({{1, 1, 30}, {9, 1, 30}}), Box(), laid);
  ASSERT_TRUE(laid);
  EXPECT_EQ(laid->GetCells<ZorEdge>().Size(), 1);
  for (const double end : {9., 15.}) {  // above the box, and partly beside it
    // The first wire lies 1 above the top at Z 30. The second is at the right height but runs on
    // to X 15, while the box ends at 10.
    const double height = end < 10 ? 31 : 30;
    EXPECT_EQ(ErrorOf([&] {
                Tools::LayDownBody(Factory, &Data, Polyline({{1, 1, height}, {end, 1, height}}), Box(), laid);
              }),
              "TopOpInNotLyingOn");
    // The body from the successful call was still in here, so this shows that a failure clears it.
    EXPECT_FALSE(laid);
  }
}

// One straight edge or plane has the same direction everywhere; asked for the place, the vertex is located.
TEST_F(BasicTools, DirectionsAtAVertex) {
  const ZorListPtrZorEdge edge = Polyline({{0, 0, 0}, {10, 0, 0}})->GetCells<ZorEdge>();
  // A sign of -1 for a cell turns the direction found on it; a null array leaves it as it is.
  const short against = -1;
  // Lies 3 beside the edge, so the nearest point on the edge is (4, 0, 0). Seen from the box's
  // floor it is inside the face.
  ZorVertex* const beside = ZorTopBuilder(Factory).CreateVertex(ZorMathPoint(4, 3, 0));
  ZorMathDirection tangent;
  ZorEdge* carrier = nullptr;
  // Neither the kind of place nor the foot is asked for, and the direction comes out although the
  // vertex is off the edge.
  Tools::GetTangentAtVertex(Factory, &Data, &edge, &against, beside, tangent, carrier);
  ExpectNear(tangent, {-1, 0, 0});
  ZorMathPoint foot;
  Tools::ResultType where;
  Tools::GetTangentAtVertex(Factory, &Data, &edge, &against, beside, tangent, carrier, &where, &foot);
  EXPECT_EQ(where, ZorIBasicBodyFactory::ResultNearestOnEdge);
  ExpectNear(foot, {4, 0, 0}, 1e-6);

  const ZorListPtrZorFace floor = CellsAtHeight<ZorFace>(Box(), 0);
  ZorMathDirection normal;
  ZorFace* face = nullptr;
  // Without a foot the answer says that the normal is that of the plane. With a foot, as below,
  // the vertex is located and the answer becomes that it lies on the face.
  Tools::GetNormalAtVertex(Factory, &Data, &floor, nullptr, beside, normal, face, &where);
  EXPECT_EQ(where, ZorIBasicBodyFactory::ResultPlaneNormal);
  EXPECT_EQ(face, floor[1]);
  ZorMathDirection reversed;
  Tools::GetNormalAtVertex(Factory, &Data, &floor, &against, beside, reversed, face, &where, &foot);
  EXPECT_EQ(where, ZorIBasicBodyFactory::ResultOnFace);
  ExpectNear(reversed, -normal);
}
