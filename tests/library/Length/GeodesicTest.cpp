/*
 * Checks shortest lines on the faces of shells, found in two ways: Shoot goes from a point in a
 * direction for a given length, Join looks for the line between two points. Most expected figures
 * come from outside the library, by laying a cylinder, cone or box flat or from a closed formula,
 * and LengthOf and WayOf turn a resulting wire into numbers to compare with them. Where both
 * operators are used on one surface they also check each other, since a joined line is shot again
 * from its own ends. The later tests cover points placed at a length along a shell, refusals by
 * message id, writing and reading of operators, behaviour that depends on the version level, and
 * the debug trace.
 */
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeRevolution.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <Geom_Ellipse.hxx>
#include <cmath>
#include <gp_Cone.hxx>
#include <gp_Cylinder.hxx>
#include <gp_Pln.hxx>
#include <iostream>
#include <random>

#include "ZorBodyFromLengthOnShell.h"
#include "ZorCreateGeodesicLinePtPt.h"
#include "ZorLengthFromBodyOnShell.h"
#include "ZorTopGeodesicLineOperator.h"
#include "library/BasicTopology/Fixture.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/Solids.h"

// Both Shoot and Join destroy their operator on return while the tests go on using the result, so
// a result has to outlive the operator that made it.
class Geodesic : public BasicTopology {
 protected:
  // A missing wire counts as length 0, so in a comparison with a known positive length it shows up
  // as a failed check and not as a crash.
  static double LengthOf(const ZorBody* iWire) {
    double length = 0;
    if (iWire)
      for (const ZorEdge* edge : iWire->GetCells<ZorEdge>()) length += edge->GetLength();
    return length;
  }
  // Both directions point along the travel of the wire: the first into it, the last onward out of
  // it. Shooting back from the end therefore needs the last one negated.
  struct Way {
    ZorMathPoint Start, End;
    ZorMathVector StartDirection, EndDirection;
  };
  // The edges run with the wire. One that comes back to its start has no ends to ask for.
  static Way WayOf(const ZorBody* iWire) {
    // Domains and cells are counted from 1, so the last edge sits at the number of cells. The wire
    // must not be null, and the casts rely on its cells being edges; callers that could get null
    // assert first.
    const ZorDomain* const wire = iWire->GetDomain(1);
    const auto* const first = static_cast<const ZorEdge*>(wire->GetCell(1));
    const auto* const last = static_cast<const ZorEdge*>(wire->GetCell(wire->GetNumberOfCells()));
    return {first->GetStartVertex()->GetMathPoint(), last->GetEndVertex()->GetMathPoint(),
            first->GetTangent(first->GetStartParam()), last->GetTangent(last->GetEndParam())};
  }
  // The two numbers handed to the operator are the limits along the line, here 0 and iLength, so
  // the line begins at iFrom itself. Errors thrown by Run pass through to the caller, which the
  // refusal tests depend on.
  ZorBody* Shoot(ZorBody* iSkin, const ZorMathPoint& iFrom, const ZorMathVector& iDirection, double iLength) {
    const std::unique_ptr<ZorTopGeodesicLineOperator> line(
        ZorCreateTopGeodesicLineOperatorFromDirection(Factory, &Data, iSkin, Point(iFrom), iDirection, 0, iLength));
    line->Run();
    return line->GetResult();
  }
  ZorBody* Join(ZorBody* iSkin, const ZorMathPoint& iFrom, const ZorMathPoint& iTo) {
    const std::unique_ptr<ZorTopGeodesicPtPt> line(CreateGeodesicLinePtPt(Factory, &Data, Point(iFrom), Point(iTo), iSkin));
    line->Run();
    return line->GetResult();
  }
};

// Places a point by its distance from the z axis, its angle and its height. It serves cones and
// spheres too if the radius fits the height: 30 at height 40 lies on a sphere of 50, as 30² + 40²
// = 50².
static ZorMathPoint OnCylinder(double iRadius, double iAngle, double iHeight) {
  return {iRadius * std::cos(iAngle), iRadius * std::sin(iAngle), iHeight};
}

TEST_F(Geodesic, ClosedForms) {
  const double quarter = ZorPI / 2;
  struct Case {
    const char* Name;
    TopoDS_Shape Solid;
    ZorMathPoint From, To;
    double Length;
  };
  const double height = 50 * std::sqrt(3.0);  // 100 from the apex of a cone of 30 degrees
  // The cylinder laid flat gives 5 pi = 15.708 across and 20 up, so 25.431. The cone's quarter
  // turn shrinks by sin 30° to 45° at 100 from the apex, a chord of 200 sin 22.5° = 76.537. Over
  // the box edge, 8 to the edge and 6 down make 14, with 4 sideways. The scratched line must not
  // bend the way: 7 and 1 give the root of 50.
  const Case cases[] = {
      {"cylinder", BRepPrimAPI_MakeCylinder(10, 100).Shape(), OnCylinder(10, 0.4, 10), OnCylinder(10, 0.4 + quarter, 30),
       25.43109},
      // The closed face is cut at angle 0.
      {"cylinder, across the cut", BRepPrimAPI_MakeCylinder(10, 100).Shape(), OnCylinder(10, -0.4, 10),
       OnCylinder(10, quarter - 0.4, 30), 25.43109},
      {"cone", BRepPrimAPI_MakeCone(0, 100, 2 * height).Shape(), OnCylinder(50, 0.3, height),
       OnCylinder(50, 0.3 + quarter, height), 76.53669},
      {"sphere", BRepPrimAPI_MakeSphere(50).Shape(), OnCylinder(50, 0.3, 0), OnCylinder(30, 2.3, 40),
       50 * std::acos(0.6 * std::cos(2.0))},
      {"box, over an edge", BRepPrimAPI_MakeBox(10, 10, 10).Shape(), {2, 3, 10}, {10, 7, 4}, std::sqrt(14.0 * 14 + 16)},
      {"box, over a line in a face",
       Scratch(MakeBox({0, 0, 0}, {10, 10, 10}), {5, 2, 10}, {6, 8, 10}),
       {2, 5, 10},
       {9, 6, 10},
       std::sqrt(50.0)},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.Name);
    ZorBody* const skin = SkinOf(test.Solid);
    const ZorBody* const line = Join(skin, test.From, test.To);
    // Stops the test here, because WayOf would follow a null wire.
    ASSERT_TRUE(line);
    EXPECT_NEAR(LengthOf(line), test.Length, 1e-4);
    const Way way = WayOf(line);
    ExpectNear(way.Start, test.From, 1e-3);
    ExpectNear(way.End, test.To, 1e-3);
    // Shot forwards from its start and back from its end it arrives at the other one.
    const ZorBody* const there = Shoot(skin, way.Start, way.StartDirection, LengthOf(line));
    ExpectNear(WayOf(there).End, way.End, 1e-3);
    // The length stays positive and the direction is turned round, as the end tangent points away
    // from the wire.
    const ZorBody* const back = Shoot(skin, way.End, -way.EndDirection, LengthOf(line));
    ExpectNear(WayOf(back).End, way.Start, 1e-3);
  }

  // 20 up and a quarter of the circle round: the tangent of the angle to the circle is 20 / (5 pi).
  const ZorBody* const screw = Join(SkinOf(BRepPrimAPI_MakeCylinder(10, 100).Shape()), {10, 0, 10}, {0, 10, 30});
  // The height part of a tangent of length 1 is the sine of its slope against the horizontal
  // circle, hence the arcsine: atan(20 / 15.708) is 51.854 degrees.
  EXPECT_NEAR(std::asin(WayOf(screw).StartDirection.Z) * ZorRadianToDegree, 51.854, 1e-3);
  const ZorMathPoint start = OnCylinder(50, 0.3, 0);
  // The direction given is not quite tangent at the start, so the part along the surface has to be
  // taken. Whichever tangent comes out, a full great circle of 2 pi times 50 = 314.15927 leads
  // back to the start.
  const ZorBody* const around = Shoot(SkinOf(BRepPrimAPI_MakeSphere(50).Shape()), start, {0.1, 0.2, 1}, 314.15927);
  ExpectNear(WayOf(around).End, start, 1e-3);
}

// Laid flat, the ways round a tube are straight lines, one for each winding.
TEST_F(Geodesic, ShortestOfAllWindings) {
  constexpr double radius = 10, height = 400, opening = 0.1;  // of the cone, from its axis
  // These are bare side faces without end caps, so no shorter way can lead over an end and the
  // flat formulas hold.
  const TopoDS_Shape cylinder = BRepBuilderAPI_MakeFace(gp_Cylinder(gp_Ax3(), radius), 0, Zor2PI, 0, height).Shape();
  struct Case {
    const char* Name;
    TopoDS_Shape Tube;
    double Opening;
  };
  // The cone face is bounded along its slanted side, not its axis: 440 along the side at an
  // opening of 0.1 reaches a height of about 437.8, so points drawn up to 400 stay on the face.
  const Case cases[] = {
      {"cylinder", cylinder, 0},
      {"cylinder as a spline", BRepBuilderAPI_NurbsConvert(cylinder).Shape(), 0},
      {"cone", BRepBuilderAPI_MakeFace(gp_Cone(gp_Ax3(), opening, radius), 0, Zor2PI, 0, 1.1 * height).Shape(), opening},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.Name);
    ZorBody* const tube = ZorCreateBodyFromShape(Factory, test.Tube);
    // The fixed seed starts anew for each tube, so all three are tried with the same 200 sets of
    // angles and heights and a failure can be repeated.
    std::mt19937 random(14);
    const auto draw = [&](double highest) { return std::uniform_real_distribution(0.0, highest)(random); };
    int wrong = 0;
    for (int pair = 0; pair < 200; pair++) {
      const double from = draw(Zor2PI), to = draw(Zor2PI), low = draw(height), high = draw(height);
      const double lowRadius = radius + low * std::tan(test.Opening), highRadius = radius + high * std::tan(test.Opening);
      // The remainder brings the difference of the angles into -pi to pi, which picks the shorter
      // way round. Angles 0.1 and 6.2 differ by 6.1, but the turn is only 0.183.
      const double turn = std::abs(std::remainder(to - from, Zor2PI));
      double length = std::hypot(radius * turn, high - low);
      if (test.Opening > 0) {  // both ends seen from the apex
        // A radius divided by the sine of the opening is the distance to the apex along the side.
        // Unrolled, the turn shrinks by the same sine, to at most 0.314, so the straight chord
        // stays within the flat sector and the law of cosines gives its length.
        const double share = std::sin(test.Opening), a = lowRadius / share, b = highRadius / share;
        length = std::sqrt(a * a + b * b - 2 * a * b * std::cos(turn * share));
      }
      const ZorBody* const found = Join(tube, OnCylinder(lowRadius, from, low), OnCylinder(highRadius, to, high));
      // Misses are counted and checked once for each tube, which spares up to 200 separate
      // messages.
      wrong += std::abs(LengthOf(found) - length) > 1e-4;
    }
    EXPECT_EQ(wrong, 0);
  }
}

// Between opposite places on both ends of a rod, out to the rim and straight along the side.
TEST_F(Geodesic, FromEndToEndOfARod) {
  // The end caps belong to this skin, unlike the open tubes above. From radius 8.4 the way is 1.6
  // out, 400 along and 1.6 in, 403.2 together.
  ZorBody* const rod = SkinOf(BRepPrimAPI_MakeCylinder(10, 400).Shape());
  for (const auto& [radius, angle] : {std::pair{8.4, 2.59}, {2.5, 1.11681}, {2.4, 1.12363}, {8.1, 2.61044}})
    EXPECT_NEAR(LengthOf(Join(rod, OnCylinder(radius, angle, 0), OnCylinder(radius, angle, 400))), 2 * (10 - radius) + 400, 1e-4);
  // From near the middle many ways lead to each side of a long one's end. The length is the least over all places on both rims.
  ZorBody* const longRod = SkinOf(BRepPrimAPI_MakeCylinder(10, 3000).Shape());
  // Straight out and along would be 8.543 + 3000 + 8.387 = 3016.930. The two angles differ by
  // 0.145, and the slight slant this needs adds the last 0.0003.
  EXPECT_NEAR(LengthOf(Join(longRod, OnCylinder(1.457, 3.03, 0), OnCylinder(1.613, 3.175, 3000))), 3016.9303, 1e-3);
}

// Round a boss on a plate, where corners hide the way from one of its ends.
TEST_F(Geodesic, AsLongThereAsBack) {
  const TopoDS_Shape plate = BRepPrimAPI_MakeBox(gp_Pnt(-30, -20, 0), gp_Pnt(30, 20, 5)).Shape();
  ZorBody* const skin = SkinOf(BRepAlgoAPI_Fuse(plate, BRepPrimAPI_MakeCylinder(10, 30).Shape()).Shape());
  // Each straight line between these points would pass less than 10 from the axis and so run into
  // the boss. No closed figure is given; the check is that swapping the ends does not change the
  // length.
  const std::pair<ZorMathPoint, ZorMathPoint> pairs[] = {
      {{-18, 8, 5}, {24, -11, 5}}, {{-19, 3, 5}, {15, -17, 5}}, {{-26, -11, 5}, {26, 13, 5}}, {{-20, 3, 5}, {22, -11, 5}}};
  for (const auto& [from, to] : pairs) EXPECT_NEAR(LengthOf(Join(skin, from, to)), LengthOf(Join(skin, to, from)), 1e-4);
}

// Corners of a bracket are ends of ways, and turns on them.
TEST_F(Geodesic, FromCornerToCorner) {
  ZorBody* const bracket = SkinOf(Cut(MakeBox({0, 0, 0}, {20, 20, 5}), MakeBox({10, 10, 0}, {20, 20, 5})));
  struct Case {
    ZorMathPoint From, To;
    double Length;
  };
  // The inner corner at (10, 10) decides these. The first way follows the two inner top edges, 10
  // + 10. The second crosses the two inner walls laid flat, 20 by 5. The third goes diagonally to
  // the corner and then 10 along an edge. The last is a straight diagonal that just touches the
  // corner.
  const Case cases[] = {{{20, 10, 5}, {10, 20, 5}, 20},
                        {{20, 10, 5}, {10, 20, 0}, std::hypot(20, 5)},
                        {{20, 0, 5}, {10, 20, 5}, std::hypot(10, 10) + 10},
                        {{20, 0, 5}, {0, 20, 5}, 2 * std::hypot(10, 10)}};
  for (const auto& [from, to, length] : cases) {
    SCOPED_TRACE(length);
    EXPECT_NEAR(LengthOf(Join(bracket, from, to)), length, 1e-4);
    EXPECT_NEAR(LengthOf(Join(bracket, to, from)), length, 1e-4);
  }
}

// The world geodetic system, in kilometres. Figures from the direct and inverse solutions on the ellipsoid.
TEST_F(Geodesic, OnTheEarth) {
  const double a = 6378.137, flattening = 1 / 298.257223563, length = 5551.759400;
  // Turns geodetic latitude and longitude into a point on the ellipsoid. The latitude is the angle
  // of the surface normal, not of the line to the centre, which is why n varies with it and z
  // carries the factor 1 - e2.
  const auto place = [&](double latitude, double longitude) {
    const double lat = latitude * ZorDegreeToRadian, lon = longitude * ZorDegreeToRadian, e2 = flattening * (2 - flattening);
    const double n = a / std::sqrt(1 - e2 * std::sin(lat) * std::sin(lat));
    return ZorMathPoint(n * std::cos(lat) * std::cos(lon), n * std::cos(lat) * std::sin(lon), n * (1 - e2) * std::sin(lat));
  };
  // Builds a unit tangent from an azimuth counted from north towards east: 0 gives north, 90 gives
  // east.
  const auto heading = [](double latitude, double longitude, double azimuth) {
    const double lat = latitude * ZorDegreeToRadian, lon = longitude * ZorDegreeToRadian, az = azimuth * ZorDegreeToRadian;
    const ZorMathVector north(-std::sin(lat) * std::cos(lon), -std::sin(lat) * std::sin(lon), std::cos(lat));
    return north * std::cos(az) + ZorMathVector(-std::sin(lon), std::cos(lon), 0) * std::sin(az);
  };
  // With the normal along -y and the major axis along x, the minor axis falls on +z. Parameters
  // from -pi/2 to pi/2 then run from the south pole to the north pole, and turning that half about
  // z closes the ellipsoid.
  const Handle(Geom_Ellipse) meridian =
      new Geom_Ellipse(gp_Ax2(gp::Origin(), gp_Dir(0, -1, 0), gp::DX()), a, a * (1 - flattening));
  ZorBody* const earth = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeRevolution(meridian, -ZorPI / 2, ZorPI / 2).Shape());
  ZorBody* skin = Factory->CreateBody();
  // The revolution may arrive as a volume. Its first own domain is then put into a body of its
  // own, so that the operators get the shell alone.
  if (earth->GetCells<ZorVolume>().Size() > 0)
    skin->AddDomain(earth->GetCells<ZorVolume>()[1]->GetOwnDomains()[1]);
  else
    skin = earth;

  const ZorMathPoint from = place(40.6, -73.8), to = place(51.6, -0.5);
  const ZorBody* const shot = Shoot(skin, from, heading(40.6, -73.8, 51.198882845579), length);
  ASSERT_TRUE(shot);
  // A billionth of the length is about 5.6 millimetres here. The search between two points below
  // is allowed a ten-millionth, about 0.56 metres.
  EXPECT_NEAR(WayOf(shot).End.DistanceTo(to), 0, length * 1e-9);
  ExpectNear(WayOf(shot).EndDirection, heading(51.6, -0.5, 107.821776735514), 1e-7);

  const ZorBody* const found = Join(skin, from, to);
  ASSERT_TRUE(found);
  EXPECT_NEAR(LengthOf(found), length, length * 1e-7);
}

TEST_F(Geodesic, PointsAtALengthBecomePartOfTheShell) {
  ZorBody* const skin = SkinOf(BRepPrimAPI_MakeBox(10, 10, 10).Shape());
  const int vertices = skin->GetCells<ZorVertex>().Size();
  const ZorBody* const origin = Point(5, 5, 10);
  // With the factory given at construction the result can be asked for without calling Run. From
  // the middle of the top, 5 lead to the edge at x = 10 and the remaining 3 go down the side, to z
  // = 7.
  ZorBodyFromLengthOnShell point(Factory, &Data, skin, origin, ZorMathDirection(1, 0, 0), 8,
                                 ZorBodyFromLengthOnShell::LengthAbsolute, 0);
  ASSERT_TRUE(point.GetResult());
  const ZorVertex* const vertex = point.GetResult()->GetCells<ZorVertex>()[1];
  ExpectNear(vertex->GetMathPoint(), {10, 5, 7});
  // The new vertex is built into the skin that was passed in, so the operator changes its input:
  // exactly one vertex is added.
  EXPECT_TRUE(skin->Contains(vertex));
  EXPECT_EQ(skin->GetCells<ZorVertex>().Size(), vertices + 1);
  // A negative length along the reversed direction must reach the same place as 8 along +x.
  ExpectNear(
      ZorCreateTopPointOnSurface(Factory, &Data, skin, {-1, 0, 0}, -8, Point(5, 5, 10))->GetCells<ZorVertex>()[1]->GetMathPoint(),
      {10, 5, 7});

  // Neither point lies on the box. The first is dropped to its foot (5, 5, 10); from there to the
  // second is (0, 4, 3), so the length is 5. Laid off along y on the top face, 5 ends at the edge,
  // (5, 10, 10).
  const std::unique_ptr<ZorLengthFromBodyOnShell> length(
      CreateLengthFromBodyOnShell(Factory, Point(5, 5, 12), Point(5, 9, 13), skin, 0));
  ZorMathPoint start;
  ZorMathVector vector;
  double distance = 0;
  EXPECT_EQ(length->GetStartPoint(start), 1);
  ExpectNear(start, {5, 5, 10});
  length->GetVectorAndLength(vector, distance);
  EXPECT_NEAR(distance, 5, 1e-9);
  ASSERT_TRUE(length->GetResult());
  ExpectNear(length->GetResult()->GetCells<ZorVertex>()[1]->GetMathPoint(), {5, 10, 10});
}

TEST_F(Geodesic, WithoutALengthTheVertexFollowsTheLevel) {
  ZorBody* const skin = SkinOf(BRepPrimAPI_MakeBox(10, 10, 10).Shape());
  const ZorBody* const origin = Point(5, 5, 10);
  ZorSurface* const top = CellsAtHeight<ZorFace>(skin, 10)[1]->GetSurface();
  struct Case {
    int Level;
    bool KnowsSurface, IsInShell;
  };
  // At length 0 the vertex lands on the origin at all three levels. What differs is whether its
  // point knows the top face's surface and whether the vertex belongs to the skin.
  const Case cases[] = {
      {0, true, false},  // a foot
      {ZorQelVersionLevel_BodyFromLengthOnShell_DistNull, false, false},
      {ZorQelVersionLevel_PointOnShell_OriginOnSupport, true, true},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.Level);
    ZorTopData data = DataOfLevel(test.Level);
    ZorBodyFromLengthOnShell point(nullptr, &data, skin, origin, ZorMathDirection(1, 0, 0), 0,
                                   ZorBodyFromLengthOnShell::LengthAbsolute, 1);
    // Without a factory Run reports 99 and does not throw. The same operator can be run again once
    // it has one.
    EXPECT_EQ(point.Run(), 99);
    point.SetFactory(Factory);
    EXPECT_EQ(point.Run(), 0);
    ASSERT_TRUE(point.GetResult());
    const ZorVertex* const vertex = point.GetResult()->GetCells<ZorVertex>()[1];
    ExpectNear(vertex->GetMathPoint(), {5, 5, 10});
    EXPECT_EQ(vertex->GetPoint()->GetPointOn(top) != nullptr, test.KnowsSurface);
    EXPECT_EQ(skin->Contains(vertex) != 0, test.IsInShell);
  }
}

TEST_F(Geodesic, RefusesWithTheReason) {
  ZorBody* const skin = SkinOf(BRepPrimAPI_MakeBox(10, 10, 10).Shape());
  // Caught by hand because the text is checked as well as the id: it must name the offending
  // point, which lies inside the box.
  try {
    Join(skin, {5, 5, 10}, {5, 4, 3});
    ADD_FAILURE();
  } catch (const ZorXHContext& caught) {
    EXPECT_STREQ(caught.Get()->GetMsgId(), "TopOpInPtNotLyingOnShell_ERR_7042");
    EXPECT_NE(std::string(caught.Get()->GetMessage().GetText()).find("at (5, 4, 3)"), std::string::npos);
  }
  EXPECT_EQ(ErrorOf([&] { Join(skin, {5, 5, 10}, {5, 5, 10}); }), "TopOpInNotLyingOn");
  EXPECT_EQ(ErrorOf([&] { Shoot(skin, {5, 5, 10}, {1, 0, 0}, 0); }), "TopOpInLinePtDirTooCloseLimits_ERR_6007");
  // Two separate boxes in one body: both points lie on the skin, but no face leads from one to the
  // other.
  ZorBody* const apart = SkinOf(BRepPrimAPI_MakeBox(10, 10, 10).Shape());
  apart->AddDomain(SkinOf(BRepPrimAPI_MakeBox(gp_Pnt(20, 0, 0), 10, 10, 10).Shape())->GetDomain(1));
  EXPECT_EQ(ErrorOf([&] { Join(apart, {5, 5, 10}, {25, 5, 10}); }), "TopOpInLineGeodesicPtPt_ERR_7101");
  // Round a closed skin a way never ends by itself.
  for (const double length : {1e5, 1e9, 1e300, HUGE_VAL}) {
    SCOPED_TRACE(length);
    for (const double signedLength : {length, -length})
      EXPECT_EQ(ErrorOf([&] { Shoot(skin, {5, 5, 10}, {1, 0.3, 0}, signedLength); }), "TopOpInLineGeodesicPtDir_ERR_6008");
    // The excess length is put once before the start and once after the end, as either side alone
    // must be refused.
    for (const auto& [before, after] : {std::pair{length, 0.0}, {0.0, length}}) {
      const std::unique_ptr<ZorTopGeodesicPtPt> line(
          CreateGeodesicLinePtPt(Factory, &Data, Point(5, 5, 10), Point(5, 7, 10), skin));
      line->SetLengths(before, after);
      EXPECT_EQ(ErrorOf([&] { line->Run(); }), "TopOpInLineGeodesicPtPt_ERR_7100");
    }
  }
  // Straight up from the top face, the direction has no part along the surface to follow.
  EXPECT_EQ(ErrorOf([&] { Shoot(skin, {5, 5, 10}, {0, 0, 1}, 5); }), "TopOpInLineOnSupportDirection_ERR_6004");
}

TEST_F(Geodesic, RecordsKeepTheLengthsOfAModel) {
  ZorBody* const skin = SkinOf(BRepPrimAPI_MakeBox(10, 10, 10).Shape());
  for (const double length : {8.0, -8.0, 1e9, HUGE_VAL, std::nan("")}) {
    SCOPED_TRACE(length);
    const std::unique_ptr<ZorTopGeodesicLineOperator> line(
        ZorCreateTopGeodesicLineOperatorFromDirection(Factory, &Data, skin, Point(5, 5, 10), {1, 0, 0}, 0, length));
    const std::unique_ptr<ZorTopGeodesicPtPt> between(
        CreateGeodesicLinePtPt(Factory, &Data, Point(5, 5, 10), Point(5, 7, 10), skin));
    between->SetLengths(length, 0);
    // Writes only the inputs, without running the operator, and reads them back from the bytes. A
    // loader that rejects the record returns null; a loaded operator is owned and deleted here.
    const auto isLoaded = [&](ZorTopOperator& written, const auto& load) {
      ZorQelStream record(Factory);
      written.WriteInput(record);
      ZorQelStream reader(record.GetBytes(), Factory);
      return std::unique_ptr<ZorTopOperator>(load(reader)) != nullptr;
    };
    // Only 8 and -8 count as lengths of a model. The comparison is false for 1e9, infinity and
    // not-a-number, so those records must fail to load.
    const bool isInModel = std::abs(length) == 8;
    EXPECT_EQ(isLoaded(*line, ZorLoadTopGeodesicLineOperator), isInModel);
    EXPECT_EQ(isLoaded(*between, ZorLoadTopGeodesicPtPt), isInModel);
  }
}

// A strip of 10 x 4 whose border lies 2 behind the point: 3 back and 4 on are asked for.
TEST_F(Geodesic, OlderLinesKeepTheirLengthAtABorder) {
  ZorBody* const strip =
      ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), gp::DZ()), 0, 10, -2, 2).Shape());
  const struct {
    int Level;
    double Start;
    const char* Error;
    double End;
  } cases[] = {{ZorQelVersionLevel_Geodesic_WithInit, 2, "", 6},
               {ZorQelVersionLevel_Geodesic_WithInit - 1, 2, "", 7},
               {ZorQelVersionLevel_Geodesic_WithInit, 0, "", 4},
               {ZorQelVersionLevel_Geodesic_WithInit - 1, 0, "TopOpInLineGeodesicPtDir_ERR_6008", 0}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Level);
    ZorTopData data = DataOfLevel(test.Level);
    const std::unique_ptr<ZorTopGeodesicLineOperator> line(
        ZorCreateTopGeodesicLineOperatorFromDirection(Factory, &data, strip, Point(test.Start, 0, 0), {1, 0, 0}, -3, 4));
    EXPECT_EQ(ErrorOf([&] { line->Run(); }), test.Error);
    // A case that names an error leaves no line to measure.
    if (*test.Error) continue;
    const Way way = WayOf(line->GetResult());
    ExpectNear(way.Start, {0, 0, 0}, 1e-6);
    ExpectNear(way.End, {test.End, 0, 0}, 1e-6);
  }
}

// The switch is read while the library is loaded: a death test starts the program again, in the environment that was set before.
TEST_F(Geodesic, TracesWhatItFound) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  setenv("ZorMathDebugMode", "1", 1);
  setenv("DebugGeodesicPtPtOp", "1", 1);
  ZorBody* const skin = SkinOf(BRepPrimAPI_MakeBox(10, 10, 10).Shape());
  // The trace goes to standard error, the stream a death test matches, and the exit ends the child
  // with the code expected below. From (2, 3) to (6, 6) is (4, 3): length 5, direction 0.8 0.6 0.
  const auto trace = [&] {
    ZorQelOutput::GetOut().SetStream(&std::cerr);
    Join(skin, {2, 3, 10}, {6, 6, 10});
    ZorQelOutput::GetOut() << "done\n";
    std::exit(0);
  };
  EXPECT_EXIT(trace(), testing::ExitedWithCode(0), "Longueur de la geodesique = 5\n.*0.8 0.6 0\n");
  unsetenv("DebugGeodesicPtPtOp");
  // The child runs this body from the top and sets the variable again, but by then the library has
  // read its switch. The anchor requires that nothing was written before the closing word.
  EXPECT_EXIT(trace(), testing::ExitedWithCode(0), "^done");
  unsetenv("ZorMathDebugMode");
}
