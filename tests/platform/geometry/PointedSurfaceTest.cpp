/*
 * Looks for sides of a surface patch that shrink to a single point, and checks the limits that are
 * cut back from such a side until it is as long as the tolerance. A sphere, a cone, a cylinder and
 * a triangular spline patch run through one table, which gives for each case the expected poles
 * and the reduced limits.
 */
#include "geometry/ZorPointedSurface.h"

#include <Geom_BezierSurface.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_SphericalSurface.hxx>

#include "Fixture.h"

using PointedSurface = GeometryTest;

TEST_F(PointedSurface, PolesAndReducedLimits) {
  const auto make = [this](Geom_Surface* surface) { return Factory->CreateEngineSurface(MakeEngineRef(surface)); };
  const gp_Ax3 frame(gp::XOY());
  ZorSurface* const sphere = make(new Geom_SphericalSurface(frame, 10));
  ZorSurface* const cone = make(new Geom_ConicalSurface(frame, M_PI / 6, 5));  // its apex lies 10 below, along the slant
  TColgp_Array2OfPnt triangle(1, 2, 1, 2);                                     // all of u = 1 is one point
  triangle(1, 1) = gp_Pnt(0, 0, 0);
  triangle(1, 2) = gp_Pnt(0, 8, 0);
  triangle(2, 1) = triangle(2, 2) = gp_Pnt(6, 4, 0);
  // V is an arc length on the sphere, so a pole lies a quarter turn of radius 10 away, at 15.7.
  const double top = 10 * M_PI / 2;
  constexpr double Short = 0.01;
  struct Case {
    const char* Name;
    ZorSurface* Surface;
    ZorSurLimits Limits;
    std::vector<std::pair<int, double>> Poles;  // side, parameter
    ZorSurLimits Reduced;
  };
  // There the arc is as long as the tolerance: 2 radians of the sphere, 4 of the cone at half the distance from its apex.
  constexpr double fromPole = Short / 2, fromTip = Short / 8;
  // With U from 0 to 20 the sphere of radius 10 spans 2 radians, and 2 * 0.005 gives 0.01. The
  // triangle is 8 wide at u = 0 and narrows evenly, so 8 * 0.00125 gives 0.01 as well. Side 2 is
  // the low end of V, 3 the high end of U and 4 the high end of V.
  const Case cases[] = {
      {"sphere",
       sphere,
       ZorSurLimits({0, -top}, {20, top}),
       {{2, -top}, {4, top}},
       ZorSurLimits({0, -top + fromPole}, {20, top - fromPole})},
      {"zone of a sphere", sphere, ZorSurLimits({0, -5}, {20, 5}), {}, ZorSurLimits({0, -5}, {20, 5})},
      {"cone up to its apex", cone, ZorSurLimits({0, -10}, {20, 3}), {{2, -10}}, ZorSurLimits({0, -10 + fromPole}, {20, 3})},
      {"cone beyond its apex", cone, ZorSurLimits({0, -14}, {20, 3}), {{2, -10}}, ZorSurLimits({0, -10 + fromPole}, {20, 3})},
      {"stump of a cone", cone, ZorSurLimits({0, -8}, {20, 3}), {}, ZorSurLimits({0, -8}, {20, 3})},
      {"cylinder", make(new Geom_CylindricalSurface(frame, 5)), ZorSurLimits({0, 0}, {20, 9}), {}, ZorSurLimits({0, 0}, {20, 9})},
      {"triangle",
       make(new Geom_BezierSurface(triangle)),
       ZorSurLimits({0, 0}, {1, 1}),
       {{3, 1}},
       ZorSurLimits({0, 0}, {1 - fromTip, 1})},
  };
  for (const Case& test : cases) {
    ZorSurLimits limits = test.Limits;
    ZorSurParam poles[2];
    // Starting at -1 shows a count that was not written.
    int count = -1, sides[2] = {0, 0};
    EXPECT_EQ(ZorIsPointedSurface(nullptr, test.Surface, limits, Short, poles, &count, sides), !test.Poles.empty()) << test.Name;
    // A wrong count ends the test here, before entries that were not filled are compared.
    ASSERT_EQ(count, static_cast<int>(test.Poles.size())) << test.Name;
    for (std::size_t i = 0; i < test.Poles.size(); i++) {
      EXPECT_EQ(sides[i], test.Poles[i].first) << test.Name;
      EXPECT_NEAR(sides[i] % 2 ? poles[i].U : poles[i].V, test.Poles[i].second, 1e-9) << test.Name;
    }
    EXPECT_NEAR(limits.GetLow().U, test.Reduced.GetLow().U, 0.05 * Short) << test.Name;
    EXPECT_NEAR(limits.GetLow().V, test.Reduced.GetLow().V, 0.05 * Short) << test.Name;
    EXPECT_NEAR(limits.GetHigh().U, test.Reduced.GetHigh().U, 0.05 * Short) << test.Name;
    EXPECT_NEAR(limits.GetHigh().V, test.Reduced.GetHigh().V, 0.05 * Short) << test.Name;
  }
}
