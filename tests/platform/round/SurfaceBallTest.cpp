/*
 * Rolls balls of given radii between surfaces and compares where they touch with points worked out
 * by hand. Most checks start from rough points on three walls, run the search, read the
 * diagnostic, where zero means that no ball was found, and only then turn the found parameters
 * into points. The later ones go from one ball to a station at a body's edge, and then to whole
 * fillets between two parts of one surface. Surfaces, stations and connections are made with the
 * Factory that the fixture inherits, and results are read only after Run.
 */
#include <Geom_BezierCurve.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <TColgp_Array2OfPnt.hxx>

#include "engine/ZorEngineAccess.h"
#include "round/ZorConnect.h"
#include "round/ZorConnectSphereReconverge.h"
#include "round/ZorRibbonHomotopyQel.h"
#include "search/ZorBodySearch.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorTopBuilder.h"

class SurfaceBalls : public Operators {
 protected:
  // Start lies on the surface and is where the search begins; Contact is the expected foot and may
  // stay empty if only success is checked. Sign picks the side of the surface, along or against
  // its normal, on which the centre lies.
  struct Wall {
    ZorSurface* Surface;
    ZorMathPoint Start, Contact;
    int Sign = 1;
  };
  ZorSurface* Make(Geom_Surface* iSurface) const { return Factory->CreateEngineSurface(MakeEngineRef(iSurface)); }
  ZorSurface* MakePlane(const gp_Dir& iNormal) const { return Make(new Geom_Plane(gp_Pnt(), iNormal)); }
  // A point off the surface fails the expectation but doesn't stop the test, which then goes on
  // with whatever the parameter holds.
  static ZorSurParam ParamOf(const Wall& iWall, const ZorMathPoint& iPoint) {
    ZorSurParam param;
    EXPECT_NE(iWall.Surface->GetParam(iPoint, param), 0);
    return param;
  }
  // Runs the ball itself, so callers pass one that hasn't run. The assertion leaves only this
  // helper, before parameters of a ball that wasn't found are read. Walls count from 0 here, the
  // ball's parameters from 1.
  static void ExpectContacts(const Wall (&iWalls)[3], ZorConnectSphereReconverge& iBall) {
    EXPECT_EQ(iBall.Run(), 0);
    ASSERT_NE(iBall.GetDiagnostic(), 0);
    for (int i = 0; i < 3; i++) ExpectNear(iWalls[i].Surface->EvalPoint(iBall.GetParam(i + 1)), iWalls[i].Contact, 1e-8);
  }
  // All three walls get the same limits, so these must make sense in the parameters of each.
  ZorConnectSphereReconverge MakeBall(const Wall (&iWalls)[3], const ZorConstantFilletTool* iTool, bool iMayLeaveLimits = true,
                                      const ZorSurLimits& iLimits = {}) const {
    const auto& [a, b, c] = iWalls;
    return ZorConnectSphereReconverge(Factory, nullptr, a.Surface, a.Sign, iLimits, ParamOf(a, a.Start), b.Surface, b.Sign,
                                      iLimits, ParamOf(b, b.Start), c.Surface, c.Sign, iLimits, ParamOf(c, c.Start), iTool,
                                      iMayLeaveLimits);
  }
  static ZorMathPoint At(const gp_Vec& iPoint) { return FromEngine(gp_Pnt(iPoint.XYZ())); }
};

// In a corner between planes the centre is as far from all; its feet are the contacts.
TEST_F(SurfaceBalls, LieInCorners) {
  // Brings (1, 1, -1) to length 1. The second centre is then at 3 * diagonal * diagonal * (1 + 1 -
  // 1) = 1 from each plane, as a ball of radius 1 needs.
  const double diagonal = std::sqrt(1.0 / 3);
  const struct {
    gp_Vec Normals[3];
    gp_Vec Centre;  // for the radius 1
  } cases[] = {{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {1, 1, 1}},
               // Of a regular tetrahedron: three radii from the corner.
               {{gp_Vec(1, 1, -1) * diagonal, gp_Vec(1, -1, 1) * diagonal, gp_Vec(-1, 1, 1) * diagonal},
                gp_Vec(1, 1, 1) * (3 * diagonal)}};
  const ZorConstantFilletTool tool(5);
  for (const auto& [normals, centre] : cases)
    for (const int sign : {1, -1}) {
      Wall walls[3];
      for (int i = 0; i < 3; i++) {
        // All planes pass through the origin, so the scaled contact and the cross product both
        // stay in the plane. For the normal (1, 0, 0) and the centre (1, 1, 1) the contact is (0,
        // 5, 5) and the start (0, 93, 107), far off and to one side.
        const gp_Vec contact = (centre - normals[i]) * 5;
        // The normal turns round together with the sign, so both signs describe the same ball and
        // must give the same contacts.
        walls[i] = {MakePlane(normals[i] * sign), At(contact * 20 + (normals[i] ^ centre) * 7), At(contact), sign};
      }
      ZorConnectSphereReconverge ball = MakeBall(walls, &tool);
      ExpectContacts(walls, ball);
    }
}

// The centre is a point at given distances from three others, the contacts lie on the way to them.
TEST_F(SurfaceBalls, LieOnThreeSpheres) {
  const double radii[3] = {8, 10, 5}, radius = 6;  // about the origin, 20 ahead on x and 15 on y
  const double far[3] = {radii[0] + radius, radii[1] + radius, radii[2] + radius};
  // Subtracting the equations of two spheres about the middles leaves one that is linear in x or
  // y. With the distances 14, 16 and 11 this gives x = 340 / 40 = 8.5 and y = 300 / 30 = 10, and
  // the height is the root of 196 - 72.25 - 100 = 23.75.
  const double x = (far[0] * far[0] - far[1] * far[1] + 20 * 20) / (2 * 20),
               y = (far[0] * far[0] - far[2] * far[2] + 15 * 15) / (2 * 15);
  const gp_Vec centre(x, y, std::sqrt(far[0] * far[0] - x * x - y * y)), middles[3] = {{0, 0, 0}, {20, 0, 0}, {0, 15, 0}};
  Wall walls[3];
  for (int i = 0; i < 3; i++) {
    // The tilted direction is normalized again, so that the start is off the contact but still on
    // the sphere.
    const gp_Vec way = (centre - middles[i]).Normalized(), start = (way + gp_Vec(0.3, 0.3, 0.3)).Normalized();
    walls[i] = {Make(new Geom_SphericalSurface(gp_Ax3(gp_Pnt(middles[i].XYZ()), gp_Dir(1, 0, 0)), radii[i])),
                At(middles[i] + start * radii[i]), At(middles[i] + way * radii[i])};
  }
  const ZorConstantFilletTool tool(radius), small(4);
  ZorConnectSphereReconverge ball = MakeBall(walls, &tool);
  ExpectContacts(walls, ball);
  // For radius 4 the distances are 12, 14 and 9, hence x = 8.7 and y = 9.6, and the squared height
  // would be 144 - 75.69 - 92.16, below zero. Run still returns 0: only the diagnostic tells that
  // there is no ball.
  ZorConnectSphereReconverge lost = MakeBall(walls, &small);  // falls through between them
  EXPECT_EQ(lost.Run(), 0);
  EXPECT_EQ(lost.GetDiagnostic(), 0);
}

// The contacts are (0, 5, 5), (5, 0, 5) and (5, 5, 0), and the search starts right on them. Limits
// of 4 leave them out and limits of 6 hold them, so only the ball that must keep to limits of 4
// may fail.
TEST_F(SurfaceBalls, KeepToTheLimitsWhenAsked) {
  Wall walls[3];
  const gp_Vec normals[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  for (int i = 0; i < 3; i++) {
    const ZorMathPoint contact = At(gp_Vec(5, 5, 5) - normals[i] * 5);
    walls[i] = {MakePlane(normals[i]), contact, contact};
  }
  const ZorConstantFilletTool tool(5);
  for (const bool mayLeave : {true, false})
    for (const double size : {4.0, 6.0}) {
      ZorConnectSphereReconverge ball = MakeBall(walls, &tool, mayLeave, ZorSurLimits({-size, -size}, {size, size}));
      ball.Run();
      EXPECT_EQ(ball.GetDiagnostic() != 0, mayLeave || size > 5);
    }
}

// Between the walls x = 0 and y = 0 and the floor, each ball with its own wall. With the other sign the second lies below.
TEST_F(SurfaceBalls, MeetOnTheMiddleSurface) {
  const ZorConstantFilletTool first(5), last(2);
  for (const int side : {1, -1}) {
    // The first ball has its centre at (5, 2, 5), the second at (5, 2, 2) or (5, 2, -2). Both
    // touch the floor in the one point (5, 2, 0), which is what ties them together.
    const Wall walls[3] = {{MakePlane({1, 0, 0}), {0, 9, 9}, {0, 2, 5}},
                           {MakePlane({0, 0, 1}), {9, 9, 0}, {5, 2, 0}},
                           {MakePlane({0, 1, 0}), {9, 0, 9}, {5, 0, side * 2.0}}};
    const auto& [a, b, c] = walls;
    // The floor takes two signs, one for each ball; the outer walls take one sign and the tool of
    // their own ball.
    ZorConnectSphereReconverge balls(Factory, nullptr, a.Surface, 1, {}, ParamOf(a, a.Start), &first, b.Surface, 1, side, {},
                                     ParamOf(b, b.Start), c.Surface, 1, {}, ParamOf(c, c.Start), &last, true);
    ExpectContacts(walls, balls);
  }
}

// In a bore of radius 3 a ball of 5 would touch the wall with its far side only, from outside.
TEST_F(SurfaceBalls, AreNotRounderThanTheSurface) {
  const struct {
    double Radius, Wall;  // which leaves room for a centre at the distance |3 - radius| from the axis
    // Both centres exist by distance alone: 1 from the axis at x = -1.5 + 2 = 0.5, and 2 from the
    // axis at x = -4 + 5 = 1. The second must be refused because 5 is more than the bore's radius.
    bool Fits;
  } cases[] = {{2, -1.5, true}, {5, -4, false}};
  for (const auto& [radius, wall, fits] : cases) {
    // The cylinder's normal points away from its axis, so -1 puts the ball inside. For the large
    // ball the start is on the opposite side.
    const Wall walls[3] = {{Make(new Geom_CylindricalSurface(gp_Ax3(), 3)), {0, fits ? 3.0 : -3.0, radius}, {}, -1},
                           {MakePlane({0, 0, 1}), {0, 1, 0}, {}},
                           {Make(new Geom_Plane(gp_Pnt(wall, 0, 0), gp_Dir(1, 0, 0))), {wall, 1, radius}, {}}};
    const ZorConstantFilletTool tool(radius);
    ZorConnectSphereReconverge ball = MakeBall(walls, &tool);
    EXPECT_EQ(ball.Run(), 0);
    EXPECT_EQ(ball.GetDiagnostic() != 0, fits);
  }
}

// One station of a fillet: the rim of a box, and the foot of a boss with its ball or the ball's chord.
TEST_F(SurfaceBalls, GrowAtAnEdge) {
  // The second box begins at y = 3, so a ball of 5 rolls past the first strip of the top, while
  // one of 2 stays on it.
  const TopoDS_Shape step = Fuse(MakeBox({0, 0, 0}, {100, 3, 40}), MakeBox({0, 3, 0}, {100, 50, 40}));
  const TopoDS_Shape boss = Fuse(MakeBox({-50, -50, -10}, {50, 50, 0}), MakeCylinder({0, 0, 0}, 20, 30));
  const ZorConstantFilletTool two(2), five(5);
  // In a right angle a ball of 5 touches 5 from the edge on both sides, and these points are 5 *
  // sqrt(2) apart. Ball and chord must therefore give the same contacts.
  const ZorChordalFilletTool chord(nullptr, 5 * std::sqrt(2.0));
  const double slant = std::sqrt(0.5);
  const struct {
    const TopoDS_Shape& Solid;
    ZorMathPoint Place;
    const ZorFilletTool& Tool;
    int Diagnostic;
    ZorMathPoint Contacts[2];
  } cases[] = {{step, {30, 0, 40}, two, 1, {{30, 0, 38}, {30, 2, 40}}},
               {step, {30, 0, 40}, five, 2, {{30, 0, 35}, {30, 5, 40}}},  // over the smooth edge on the top
               {boss, {20 * slant, 20 * slant, 0}, five, 1, {{20 * slant, 20 * slant, 5}, {25 * slant, 25 * slant, 0}}},
               {boss, {20 * slant, 20 * slant, 0}, chord, 1, {{20 * slant, 20 * slant, 5}, {25 * slant, 25 * slant, 0}}}};
  for (const auto& [solid, place, tool, diagnostic, contacts] : cases) {
    ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
    auto* const found = dynamic_cast<ZorEdge*>(ZorFindNearestOnBody(body, place).Cell);
    ASSERT_TRUE(found);
    ZorTopData topData;
    ZorRibbonHomotopyQel station(Factory, &topData, body, found, place, &tool);
    EXPECT_EQ(station.Run(), 0);
    ASSERT_EQ(station.GetDiagnostic(), diagnostic);
    ZorFace* supports[2];
    ZorMathPoint points[2];
    station.GetSupports(supports[0], supports[1]);
    station.GetPoints(points[0], points[1]);
    // The two sides may come in either order, so the expected contacts are swapped if the first
    // point is the second contact.
    const bool isTurned = points[0].DistanceTo(contacts[1]) < 1e-3;
    for (int i = 0; i < 2; i++) {
      ExpectNear(points[i], contacts[isTurned ? 1 - i : i], 1e-6);
      ASSERT_TRUE(supports[i]);
      // A body of the support alone gives the distance to just that face. With diagnostic 2 the
      // support is still the face at the edge, which ends at y = 3, so the point at y = 5 is 2
      // away from it.
      const double away = ZorFindNearestOnBody(ZorTopBuilder(Factory).CreateBody(supports[i]), points[i]).Distance;
      EXPECT_NEAR(away, diagnostic == 2 && points[i].Y > 3 ? 2 : 0, 1e-6);
    }
  }
}

// In the trough z = x x / 8 a ball of 5 touches at x = 3 and -3: there the normal meets the axis 4 higher.
TEST_F(SurfaceBalls, ConnectASurfaceWithItself) {
  TColgp_Array1OfPnt poles(1, 3);
  poles(1) = {-6, 0, 4.5};
  poles(2) = {0, 0, -4.5};
  poles(3) = {6, 0, 4.5};
  ZorSurface* const trough = Make(new Geom_SurfaceOfLinearExtrusion(new Geom_BezierCurve(poles), gp_Dir(0, -1, 0)));
  const ZorConstantFilletTool tool(5);
  for (const int sign : {1, -1}) {
    const std::unique_ptr<ZorConnect> connect(CreateConnect(Factory, nullptr, trough, trough, sign, sign, &tool, 1));
    // The parameter 0.5 is the bottom at x = 0. Ending at 0.49 and beginning at 0.51, or x = -0.12
    // and 0.12, keeps the two sides of the one surface apart.
    connect->SetLimits(0, ZorSurLimits({0, 0}, {0.49, 20}));
    connect->SetLimits(1, ZorSurLimits({0.51, 0}, {1, 20}));
    EXPECT_EQ(connect->Run(), 0);
    ZorMathDirection up;
    trough->GetNormal({0.5, 0}, up);
    // Only the side on which the normal points up has room for a ball that touches twice; from
    // below the trough bulges towards it.
    ASSERT_EQ(connect->GetNumberOfSolutions(), up.Z * sign > 0 ? 1 : 0);
    if (connect->GetNumberOfSolutions() == 0) continue;
    const ZorConnect::Solution& solution = connect->GetSolution(1);
    for (const int side : {0, 1}) {
      const ZorCrvLimits limits = solution.Contacts[side]->GetLimits();
      double low = 1e300, high = -1e300;
      // The ends give the length of the contact, whichever way it runs, and 0.4 tests a place
      // between them.
      for (const double ratio : {0.0, 0.4, 1.0}) {
        const double param = limits.GetLow().GetValue() + ratio * (limits.GetHigh().GetValue() - limits.GetLow().GetValue());
        const ZorMathPoint point = solution.Contacts[side]->EvalPoint(param);
        EXPECT_NEAR(point.X, side == 0 ? -3 : 3, 1e-6);
        EXPECT_NEAR(point.Z, 9.0 / 8, 1e-6);
        low = std::min(low, point.Y);
        high = std::max(high, point.Y);
      }
      EXPECT_NEAR(high - low, 20, 1e-3);
    }
    const ZorMathPoint middle = solution.Surface->EvalPoint(solution.Surface->GetLimits().GetParam(0.5, 0.5));
    EXPECT_NEAR(std::hypot(middle.X, middle.Z - 9.0 / 8 - 4), 5, 1e-6);
  }
}

// A trough that bends more tightly than the ball at both ends, and less in the middle: a fillet at each end.
TEST_F(SurfaceBalls, ConnectInSeveralPlaces) {
  TColgp_Array2OfPnt poles(1, 3, 1, 3);
  for (int j = 1; j <= 3; j++) {
    // Across, the trough is z = h * x * x / 36, with radius 18 / h at the bottom. At the ends h is
    // 6 and the radius 3, less than the ball's 5. Halfway h is 1.5 - 0.5 + 1.5 = 2.5 and the
    // radius 7.2, so the ball touches only once there.
    const double height = j == 2 ? -1 : 6;  // of the rims
    poles(1, j) = {-6, (j - 1) * 30.0, height};
    poles(2, j) = {0, (j - 1) * 30.0, -height};
    poles(3, j) = {6, (j - 1) * 30.0, height};
  }
  ZorSurface* const trough = Make(new Geom_BezierSurface(poles));
  const ZorConstantFilletTool tool(5);
  const std::unique_ptr<ZorConnect> connect(CreateConnect(Factory, nullptr, trough, trough, 1, 1, &tool, 1));
  connect->SetLimits(0, ZorSurLimits({0, 0}, {0.499, 1}));
  connect->SetLimits(1, ZorSurLimits({0.501, 0}, {1, 1}));
  EXPECT_EQ(connect->Run(), 0);
  ASSERT_EQ(connect->GetNumberOfSolutions(), 2);
  bool isAtEnd[2] = {};
  for (const int solution : {1, 2}) {
    const ZorSurface& fillet = *connect->GetSolution(solution).Surface;
    // Solutions may come in either order. Two at the same end would leave one flag unset.
    isAtEnd[fillet.EvalPoint(fillet.GetLimits().GetParam(0.5, 0.5)).Y > 30] = true;
  }
  EXPECT_TRUE(isAtEnd[0] && isAtEnd[1]);
}
