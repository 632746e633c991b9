/*
 * Sends tables of requests to the basic body factory and checks the lines, circles, planes and
 * points that come back, and the errors that are thrown. Build turns a short Request into the
 * factory's long argument list, with null for whatever the request leaves out. Results are read
 * partly from the body and partly from the factory, whose GetCircularData and GetNormalePlane take
 * no body and answer for what was built last. Such a question therefore has to come before the
 * next Build.
 */
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <cmath>

#include "Fixture.h"
#include "ZorIBasicBodyFactory.h"
#include "topology/ZorBodyFigures.h"

using F = ZorIBasicBodyFactory;

class BodyFactory : public BasicTopology {
 protected:
  struct Request {
    F::ZorIBasicBodyType Type;
    F::ZorIBasicBodySubType SubType;
    std::vector<ZorBody*> Bodies;
    std::vector<double> Values = {};
    short Orientation = 1;
    F::ZorIBasicBodyGeoType GeoType = F::GeoEuclidean;
  };
  ZorBody* Build(const Request& iRequest) {
    // The arrays start out as nulls, which is how the factory learns that an argument is absent.
    // They fix the limits of a Request: at most four bodies and three values.
    const ZorBody* bodies[4] = {};
    const double* values[3] = {};
    std::copy(iRequest.Bodies.begin(), iRequest.Bodies.end(), bodies);
    // NaN is unequal even to itself, so a comparison with None would not find the gaps; isnan
    // does. {None, 5, -3} thus becomes null, 5 and -3. The pointers lead into the request, which
    // outlives the call.
    for (std::size_t i = 0; i < iRequest.Values.size(); i++)
      if (!std::isnan(iRequest.Values[i])) values[i] = &iRequest.Values[i];
    return Bodies->CreateBasicBody(&Reported, iRequest.Type, iRequest.SubType, bodies[0], bodies[1], bodies[2], bodies[3],
                                   values[0], values[1], values[2], iRequest.Orientation, iRequest.GeoType, &ResultType);
  }
  // The face of a skin whose vertices all lie at the height.
  ZorBody* Cap(const ZorBody* iSkin, double iHeight) {
    ZorFace* const face = CellsAtHeight<ZorFace>(iSkin, iHeight)[1];
    // The face takes along the orientation it has in the skin, so directions derived from its
    // normal come out as they would on the whole solid.
    return BodyOf(face, {iSkin->GetDomain(1)->GetOrientation(face)});
  }
  ZorBody* Segment(const ZorMathPoint& iFrom, const ZorMathPoint& iTo) { return Polyline({iFrom, iTo}); }

  // Holds the place of a value that is left out, so that the second and third can be given without
  // the first.
  static constexpr double None = std::numeric_limits<double>::quiet_NaN();
  // The factory interface is obtained from the same container that holds the test's bodies.
  const ZorIBasicBodyFactory_var Bodies = Factory;
  F::ZorIBasicBodyResultType ResultType = F::ResultNone;
};

TEST_F(BodyFactory, IsOneForAllOfAContainer) {
  ASSERT_TRUE(Bodies);
  // A body and the container both lead to the same factory object. What it remembers, such as the
  // data of the last circle, is therefore shared by everyone who works in that container.
  const ZorIBasicBodyFactory_var ofPoint = Point(1, 2, 3), again = Factory;
  EXPECT_EQ(static_cast<F*>(ofPoint), static_cast<F*>(Bodies));
  EXPECT_EQ(static_cast<F*>(again), static_cast<F*>(Bodies));
}

TEST_F(BodyFactory, ConfigurationsKnowWhatWorkedUnderThem) {
  ZorBody* const face = Cap(SkinOf(BRepPrimAPI_MakeBox(100, 100, 50).Shape()), 50);
  const double height = 5;
  // The same request runs twice on purpose: the feature list checked next still has one entry, so
  // a repeated feature is not listed again.
  ASSERT_TRUE(Build({F::TypePlanar, F::SubTypeOffset, {face}, {height}}));
  ASSERT_TRUE(Build({F::TypePlanar, F::SubTypeOffset, {face}, {height}}));
  EXPECT_EQ(Newest->GetFeatures(), std::vector<std::string>{"AnyCreateBasicBody"});
  // The journal form works under the factory's own configuration.
  ASSERT_TRUE(Bodies->CreateBasicBody(F::TypePlanar, F::SubTypeOffset, face, nullptr, nullptr, nullptr, &height, nullptr, nullptr,
                                      1, F::GeoEuclidean, Journal, &ResultType));
  // This configuration names the feature by type and subtype, while the other one has a single
  // name for the call.
  EXPECT_EQ(Bodies->GetSoftwareConfiguration()->GetFeatures(), std::vector<std::string>{"planaroffset"});
}

TEST_F(BodyFactory, Lines) {
  ZorBody* const skin = SkinOf(BRepPrimAPI_MakeBox(100, 100, 50).Shape());
  ZorBody* const top = Cap(skin, 50);
  ZorBody* const point = Point(10, 10, 50);
  ZorBody* const ahead = Segment({0, 0, 0}, {3, 0, 0});
  ZorBody* const edge = Segment({0, 10, 50}, {100, 10, 50});
  struct Case {
    Request Input;
    ZorMathPoint Start, End;
  };
  // The second and third values are distances from the first point along the line, and the smaller
  // one becomes the start. From Y 10 towards Y 40, 5 and -3 give a line from 10 - 3 = 7 to 10 + 5
  // = 15. The length of the direction's segment has no influence: with limits 0 and 7 the line
  // runs from X 10 to 17, and orientation -1 turns it round, to X 3. The normal of the top leads
  // into the box, from 50 down to 42.
  const Case cases[] = {
      {{F::TypeLinear, F::SubTypePointToPoint, {point, Point(10, 40, 50)}}, {10, 10, 50}, {10, 40, 50}},
      {{F::TypeLinear, F::SubTypePointToPoint, {point, Point(10, 40, 50)}, {None, 5, -3}}, {10, 7, 50}, {10, 15, 50}},
      {{F::TypeLinear, F::SubTypePointToPoint, {point, Point(10, 40, 50), top}, {}, 1, F::GeoOnSupport},
       {10, 10, 50},
       {10, 40, 50}},
      {{F::TypeLinear, F::SubTypePointDirection, {point, ahead}, {None, 0, 7}}, {10, 10, 50}, {17, 10, 50}},
      {{F::TypeLinear, F::SubTypePointDirection, {point, ahead}, {None, 0, 7}, -1}, {10, 10, 50}, {3, 10, 50}},
      {{F::TypeLinear, F::SubTypePointDirection, {point, ahead, top}, {None, 0, 7}, 1, F::GeoOnSupport},
       {10, 10, 50},
       {17, 10, 50}},
      // Over the border of the box: 90 to the edge, 30 down the side.
      {{F::TypeLinear, F::SubTypePointDirection, {point, ahead, skin}, {None, 0, 120}, 1, F::GeoGeodesic},
       {10, 10, 50},
       {100, 10, 20}},
      {{F::TypeLinear, F::SubTypePointDirection, {point, ahead, skin}, {None, -4, 6}, 1, F::GeoGeodesic},
       {6, 10, 50},
       {16, 10, 50}},
      {{F::TypeLinear, F::SubTypePointDirection, {point, ahead, skin}, {None, 3, 10}, 1, F::GeoGeodesic},
       {13, 10, 50},
       {20, 10, 50}},
      {{F::TypeLinear, F::SubTypeTangent, {point, edge}, {None, 0, 8}}, {10, 10, 50}, {18, 10, 50}},
      {{F::TypeLinear, F::SubTypeNormal, {point, top}, {None, 0, 8}}, {10, 10, 50}, {10, 10, 42}},
  };
  for (const Case& test : cases) {
    // The difference of the two addresses is the row's index, which a failure message then shows.
    SCOPED_TRACE(&test - cases);
    ZorBody* line = nullptr;
    // When Build throws, line stays null and the text of the error is reported; the assertion
    // below then ends the test before line is used.
    EXPECT_EQ(ErrorOf([&] { line = Build(test.Input); }), "");
    ASSERT_TRUE(line);
    ZorMathPoint start, end;
    // Start and end are compared separately, so a line with the right extent but the wrong
    // direction fails as well.
    ZorTopBasicTools::GetWireEndPoints(line, start, end);
    ExpectNear(start, test.Start);
    ExpectNear(end, test.End);
    EXPECT_NE(ResultType, F::ResultNone);
  }
}

TEST_F(BodyFactory, Circles) {
  ZorBody* const skin = SkinOf(BRepPrimAPI_MakeBox(100, 100, 50).Shape());
  ZorBody* const floor = Cap(skin, 0);
  ZorBody* const upwards = Segment({0, 0, 0}, {0, 0, 5});
  ZorBody* const origin = Point(0, 0, 0);
  struct Case {
    Request Input;
    ZorMathPoint Center;
    double Radius, Length;
  };
  const double turn = 2 * ZorPI;
  // Lengths are radius times angle. The points at 0, 90 and 270 degrees give a direct arc of 270
  // degrees, 0.75 of a turn, and the complementary one has the remaining 0.25. For two points 6
  // apart and radius 5, half the chord is 3, so the centre lies sqrt(25 - 9) = 4 to either side of
  // the middle, at (3, 4) or (3, -4). In the row with 5, 0 and ZorPI the last two values are the
  // limits of the angle, which leaves half a circle.
  const Case cases[] = {
      {{F::TypeCircular, F::SubTypeCenterRadius, {origin, upwards}, {5}}, {0, 0, 0}, 5, 5 * turn},
      {{F::TypeCircular, F::SubTypeCenterRadius, {Point(50, 50, 0), floor}, {5, 0, ZorPI}}, {50, 50, 0}, 5, 5 * ZorPI},
      {{F::TypeCircularComplementary, F::SubTypeCenterRadius, {origin, upwards}, {5}}, {0, 0, 0}, 5, 5 * turn},
      {{F::TypeCircular, F::SubTypeCenterPoint, {origin, Point(3, 4, 0), upwards}}, {0, 0, 0}, 5, 5 * turn},
      {{F::TypeCircular, F::SubTypeCenterPoint, {Point(50, 50, 0), Point(53, 54, 0), floor}}, {50, 50, 0}, 5, 5 * turn},
      {{F::TypeCircular, F::SubTypeMultiPoints, {Point(5, 0, 0), Point(0, 5, 0), Point(-5, 0, 0)}}, {0, 0, 0}, 5, 5 * turn},
      {{F::TypeCircularDirect, F::SubTypeMultiPoints, {Point(5, 0, 0), Point(0, 5, 0), Point(0, -5, 0)}},
       {0, 0, 0},
       5,
       5 * turn * 0.75},
      {{F::TypeCircularComplementary, F::SubTypeMultiPoints, {Point(5, 0, 0), Point(0, 5, 0), Point(0, -5, 0)}},
       {0, 0, 0},
       5,
       5 * turn * 0.25},
      // Two centres carry both points; the orientation chooses.
      {{F::TypeCircular, F::SubTypePointsRadius, {origin, Point(6, 0, 0), upwards}, {5}}, {3, 4, 0}, 5, 5 * turn},
      {{F::TypeCircular, F::SubTypePointsRadius, {origin, Point(6, 0, 0), upwards}, {5}, -1}, {3, -4, 0}, 5, 5 * turn},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(&test - cases);
    ZorBody* circle = nullptr;
    EXPECT_EQ(ErrorOf([&] { circle = Build(test.Input); }), "");
    ASSERT_TRUE(circle);
    ZorMathPoint center;
    double radius = 0, start = 0, end = 0;
    ZorMathDirection first, second;
    // This asks for the circle built just above, so no other Build may come in between.
    EXPECT_TRUE(Bodies->GetCircularData(center, radius, first, second, start, end));
    ExpectNear(center, test.Center);
    EXPECT_NEAR(radius, test.Radius, 1e-9);
    EXPECT_NEAR(circle->GetCells<ZorEdge>()[1]->GetLength(), test.Length, 1e-6);
    const ZorEdge* const edge = circle->GetCells<ZorEdge>()[1];
    // Radius and length alone would not prove the shape, so three points inside the edge are
    // measured as well. SetParam takes the ratio as a share of the edge's limits, which makes it
    // work for arcs too.
    for (const double ratio : {0.1, 0.5, 0.9}) {
      ZorCrvParam param;
      param.SetParam(ratio, edge->GetLimits());
      EXPECT_NEAR(edge->GetEdgeCurve()->Eval(param).Point.DistanceTo(center), radius, 1e-9);
    }
  }
}

// Counted from a point at angle 0 nothing is left of the circle: that is refused.
TEST_F(BodyFactory, ComplementaryArcsAboutACentreOnAFloor) {
  ZorBody* const floor = Cap(SkinOf(BRepPrimAPI_MakeBox(100, 100, 50).Shape()), 0);
  double length = 0;
  std::string refusals;
  // The four points lie 10 from the centre, a quarter turn apart. Whichever of them is at angle 0
  // and whichever way the angles run, the other three leave 90, 180 and 270 degrees. Their sum is
  // tested, so the test does not depend on how the floor's parameters lie.
  for (const ZorMathPoint& through : {ZorMathPoint(60, 50, 0), {50, 60, 0}, {40, 50, 0}, {50, 40, 0}}) {
    const Request request{F::TypeCircularComplementary, F::SubTypeCenterPoint, {Point(50, 50, 0), Point(through), floor}};
    // A refused request throws before anything is added to the length, and an accepted one adds an
    // empty text to the refusals.
    refusals += ErrorOf([&] { length += ZorBodyFigures(*Build(request)).Length; });
  }
  EXPECT_NEAR(length, 10 * (ZorPIBY2 + ZorPI + 3 * ZorPIBY2), 1e-6);
  EXPECT_NE(refusals, "");
}

// On a cylinder a circle of the parameter plane is a curve at that distance along the surface.
TEST_F(BodyFactory, CircleOnACylinder) {
  ZorBody* const skin = SkinOf(BRepPrimAPI_MakeCylinder(10, 100).Shape());
  const double angle = 0.7;
  const ZorMathPoint center(10 * std::cos(angle), 10 * std::sin(angle), 50);
  const ZorBody* const circle = Build({F::TypeCircular, F::SubTypeCenterRadius, {Point(center), skin}, {4}, 1, F::GeoOnSupport});
  ASSERT_TRUE(circle);
  const ZorEdge* const edge = circle->GetCells<ZorEdge>()[1];
  for (int i = 0; i <= 8; i++) {
    ZorCrvParam param;
    param.SetParam(i / 8.0, edge->GetLimits());
    const ZorMathPoint point = edge->GetEdgeCurve()->Eval(param).Point;
    // The remainder brings the difference of the angles into the range from -pi to pi, so the jump
    // of atan2 at the back of the cylinder does no harm. Times the radius of 10 it is the distance
    // along the surface, which together with the height must give 4.
    const double along = 10 * std::remainder(std::atan2(point.Y, point.X) - angle, 2 * ZorPI);
    EXPECT_NEAR(std::hypot(point.X, point.Y), 10, 1e-4);
    EXPECT_NEAR(std::hypot(along, point.Z - 50), 4, 1e-4);
  }
}

TEST_F(BodyFactory, Planes) {
  ZorBody* const skin = SkinOf(BRepPrimAPI_MakeBox(100, 100, 50).Shape());
  ZorBody* const top = Cap(skin, 50);
  ZorBody* const ball = SkinOf(BRepPrimAPI_MakeSphere(50).Shape());
  ZorBody* const x = Segment({0, 0, 0}, {10, 0, 0});
  ZorBody* const y = Segment({0, 0, 0}, {0, 10, 0});
  struct Case {
    Request Input;
    ZorMathPoint Through;
    ZorMathVector Normal;  // or its opposite
  };
  // A point and a line span a plane: (0, 0, 7) and the X axis give the one with normal Y. The
  // point (30, 0, 40) lies on the ball, as 30 * 30 + 40 * 40 = 50 * 50, and the tangent plane
  // there has the direction from the centre, (3, 0, 4), as its normal. An offset with a point
  // instead of a distance gives the parallel plane through that point, here at Z 80.
  const Case cases[] = {
      {{F::TypePlanar, F::SubTypeMultiPoints, {Point(1, 0, 0), Point(0, 1, 0), Point(0, 0, 1)}}, {1, 0, 0}, {1, 1, 1}},
      {{F::TypePlanar, F::SubTypeDirections, {x, y}}, {5, 5, 0}, {0, 0, 1}},
      {{F::TypePlanar, F::SubTypeCurve, {Polyline({{0, 0, 3}, {10, 0, 3}, {10, 10, 3}})}}, {0, 0, 3}, {0, 0, 1}},
      {{F::TypePlanar, F::SubTypePointDirection, {Point(0, 0, 7), x}}, {3, 0, 0}, {0, 1, 0}},
      {{F::TypePlanar, F::SubTypeNormal, {Point(4, 0, 0), x}}, {4, 0, 0}, {1, 0, 0}},
      {{F::TypePlanar, F::SubTypeTangent, {Point(30, 0, 40), ball}}, {30, 0, 40}, {3, 0, 4}},
      {{F::TypePlanar, F::SubTypeOffset, {top}, {12}}, {0, 0, 50}, {0, 0, 1}},
      {{F::TypePlanar, F::SubTypeOffset, {top, Point(3, 4, 80)}}, {0, 0, 80}, {0, 0, 1}},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(&test - cases);
    ZorBody* body = nullptr;
    EXPECT_EQ(ErrorOf([&] { body = Build(test.Input); }), "");
    ASSERT_TRUE(body);
    const auto* const plane = dynamic_cast<const ZorPlane*>(body->GetCells<ZorFace>()[1]->GetSurface());
    ASSERT_TRUE(plane);
    // Turning the expected vector into a direction gives it unit length, so rows can say (1, 1,
    // 1). The product of the two directions is then 1 or -1 when they are parallel.
    const ZorMathDirection normal = plane->GetMathPlane().GetNormal(), expected = test.Normal;
    EXPECT_NEAR(std::abs(normal * expected), 1, 1e-12);
    // The plane's origin may lie anywhere in it, so the distance is measured along the normal and
    // not from point to point.
    const double distance = std::abs((test.Through - plane->GetMathPlane().GetOrigin()) * expected);
    // An offset moves away from the face by the distance given, whichever way its normal points.
    EXPECT_NEAR(distance, test.Input.SubType == F::SubTypeOffset && !test.Input.Values.empty() ? 12 : 0, 1e-9);
    ZorMathVector told;
    Bodies->GetNormalePlane(told);
    // No absolute value here: the normal the factory reports must also point the same way as that
    // of the plane in the body.
    EXPECT_NEAR(ZorMathDirection(told) * normal, 1, 1e-12);
  }

  ZorMathVector normal;
  // The four numbers are the plane 0 * x + 3 * y + 4 * z = 10. The normal need not have unit
  // length; the plane lies 10 / 5 = 2 from the origin of space.
  const ZorBody* const equation = Bodies->CreateBasicBody(&Data, F::TypePlanar, F::SubTypeEquation, 0, 3, 4, 10, 1, nullptr);
  ASSERT_TRUE(equation);
  Bodies->GetNormalePlane(normal);
  EXPECT_NEAR(std::abs(ZorMathDirection(normal) * ZorMathDirection(0, 3, 4)), 1, 1e-12);
  const auto* const plane = dynamic_cast<const ZorPlane*>(equation->GetCells<ZorFace>()[1]->GetSurface());
  // Puts the plane's own origin into the equation.
  EXPECT_NEAR(ZorMathVector(0, 3, 4) * (plane->GetMathPlane().GetOrigin() - ZorMathPoint()), 10, 1e-9);
}

TEST_F(BodyFactory, PointsWhereAnEllipseRunsAlongADirection) {
  // x = 5 cos t, y = 3 sin t runs parallel to (1, 1) where tan t = -3 / 5.
  const double t = std::atan2(-3, 5);
  const ZorMathPoint expected(5 * std::cos(t), 3 * std::sin(t), 0);
  ZorBody* const ellipse = Ellipse(5, 3);
  ZorBody* const points = Build({F::TypePoint, F::SubTypeTangent, {ellipse, Segment({0, 0, 0}, {1, 1, 0})}});
  ASSERT_TRUE(points);
  const auto vertices = points->GetCells<ZorVertex>();
  ASSERT_EQ(vertices.Size(), 2);
  // The order of the two points is left open. The one close to the expected point is looked up
  // first, and 3 - near is the index of the other, 2 for 1 and 1 for 2.
  const int near = vertices[1]->GetMathPoint().DistanceTo(expected) < 1 ? 1 : 2;
  // The written numbers guard against a slip in the formula: cos t is 5 / sqrt(34) and sin t is -3
  // / sqrt(34), so X is 25 / 5.83095 = 4.28746 and Y is -9 / 5.83095 = -1.54349. The formula
  // itself then allows the tighter comparison.
  ExpectNear(vertices[near]->GetMathPoint(), {4.2874646, -1.5434873, 0}, 1e-6);
  ExpectNear(vertices[near]->GetMathPoint(), expected);
  ExpectNear(vertices[3 - near]->GetMathPoint(), {-expected.X, -expected.Y, 0});
}

TEST_F(BodyFactory, RefusesWithTheReason) {
  ZorBody* const point = Point(0, 0, 0);
  ZorBody* const upwards = Segment({0, 0, 0}, {0, 0, 5});
  struct Case {
    Request Input;
    unsigned Id;
  };
  // Most rows lack an argument or have one out of range. A radius of 0 is too small and 1e12 too
  // large; (0, 0, 2) lies on the axis through the centre, so it gives no radius; and a geodesic
  // line needs a support to run on. Two points 6 apart need a radius of at least 3, so 2 is
  // refused, under a number outside the series of the other rows.
  const Case cases[] = {
      {{F::TypeLinear, F::SubTypeEquation, {point}}, 0x20007},
      {{F::TypeLinear, F::SubTypePointDirection, {point}}, 0x20001},
      {{F::TypeLinear, F::SubTypePointToPoint, {point}}, 0x20003},
      {{F::TypeCircular, F::SubTypeCenterRadius, {point, upwards}, {0}}, 0x20001},
      {{F::TypeCircular, F::SubTypeCenterRadius, {point, upwards}, {1e12}}, 0x20001},
      {{F::TypeCircular, F::SubTypeCenterPoint, {point, Point(0, 0, 2), upwards}}, 0x20001},
      {{F::TypeCircular, F::SubTypePointsRadius, {point, Point(6, 0, 0), upwards}, {2}}, 6778},
      {{F::TypeLinear, F::SubTypePointDirection, {point, upwards}, {}, 1, F::GeoGeodesic}, 0x20001},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(&test - cases);
    // Stays 0 when nothing is thrown, which matches none of the expected numbers, so a request
    // that is wrongly accepted fails too.
    unsigned id = 0;
    try {
      Build(test.Input);
    } catch (ZorXHContext& caught) {
      id = caught.Get()->GetId();
    }
    EXPECT_EQ(id, test.Id);
  }
}
