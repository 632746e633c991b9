/*
 * Measures bodies whose distance can be worked out by hand and compares the answer, its points and
 * its cells with that. Measure does the work in every test, and the tests differ in what they ask:
 * plain distances at two levels, the cells named, deviations along normals, and surfaces with
 * their offsets. Expected values stand in the tables as numbers or formulas. Shapes go through
 * BodyOf before they are measured.
 */
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_GTransform.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepOffsetAPI_MakeOffsetShape.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <functional>
#include <gp_Circ.hxx>
#include <gp_Pln.hxx>
#include <gp_Sphere.hxx>

#include "Fixture.h"
#include "support/Skins.h"

namespace {

TopoDS_Shape Point(double iX, double iY, double iZ) { return BRepBuilderAPI_MakeVertex(gp_Pnt(iX, iY, iZ)).Vertex(); }
TopoDS_Shape Torus() { return BRepPrimAPI_MakeTorus(10, 2).Shape(); }

// Half axes 3, 2 and 1, of spline surfaces.
TopoDS_Shape Ellipsoid() {
  // Starts as the identity, so the third axis keeps its length of 1. A gp_Trsf wouldn't do, since
  // it scales alike in all directions.
  gp_GTrsf stretch;
  stretch.SetValue(1, 1, 3);
  stretch.SetValue(2, 2, 2);
  return BRepBuilderAPI_GTransform(BRepPrimAPI_MakeSphere(1).Shape(), stretch).Shape();
}

}  // namespace

TEST_F(Distance, MeetsClosedForms) {
  const gp_Dir diagonal(1, 1, 1);
  // The point is 10 from the origin along the normal, so the plane is too. With the ellipsoid
  // reaching 2.160 that way, 7.840 remains.
  const TopoDS_Shape tilted = BRepBuilderAPI_MakeFace(
      gp_Pln(gp_Pnt(10 / std::sqrt(3.0), 10 / std::sqrt(3.0), 10 / std::sqrt(3.0)), diagonal), -30, 30, -30, 30);
  const auto line = [](const gp_Pnt& from, const gp_Pnt& to) { return TopoDS_Shape(BRepBuilderAPI_MakeEdge(from, to)); };
  struct Case {
    const char* Name;
    TopoDS_Shape First, Second;
    double Distance;
    // Below 0 it means that both levels give the same distance.
    double FromBorder = -1;  // where one lies inside the other: what older levels measure
  };
  // Some worked out: the corners are (3, 4, 12) apart, which makes 13. The torus reaches in to 10
  // - 2 = 8, so a sphere of radius 3 leaves 5. In the tube of radius 6 a cylinder of radius 3
  // stands 1 off the middle and leaves 2. The corners of the small box are sqrt(3) from the centre
  // of the sphere, so 8.268 from its border.
  const Case cases[] = {
      {"corners of boxes", MakeBox({0, 0, 0}, {10, 10, 10}), MakeBox({13, 14, 22}, {20, 20, 30}), 13},
      {"faces of boxes", MakeBox({0, 0, 0}, {10, 10, 10}), MakeBox({2, 3, 12.5}, {4, 5, 20}), 2.5},
      {"torus and point", Torus(), Point(0, 0, 5), std::hypot(10.0, 5.0) - 2},
      {"torus and sphere", Torus(), BRepPrimAPI_MakeSphere(3).Shape(), 5},
      // The support function of the ellipsoid along the normal: sqrt((9 + 4 + 1) / 3).
      {"ellipsoid and plane", Ellipsoid(), tilted, 10 - std::sqrt(14.0 / 3)},
      {"cylinders side by side", MakeCylinder({0, 0, 0}, 2, 10), MakeCylinder({7, 0, 3}, 1, 10), 4},
      {"cylinder in a tube", Cut(MakeCylinder({0, 0, 0}, 10, 20), MakeCylinder({0, 0, -1}, 6, 22)), MakeCylinder({1, 0, 5}, 3, 5),
       2},
      {"shaft in its hole", Cut(MakeBox({-40, -40, 0}, {40, 40, 50}), MakeCylinder({0, 0, -1}, 30.02, 52)),
       MakeCylinder({0, 0, -10}, 30, 70), 0.02},
      {"ball in its socket", Cut(MakeBox({-40, -40, -40}, {40, 40, 0}), MakeSphere({0, 0, 0}, 30.01)), MakeSphere({0, 0, 0}, 30),
       0.01},
      {"cone's tip and sphere", BRepPrimAPI_MakeCone(3, 0, 6).Shape(), MakeSphere({0, 0, 12}, 2), 4},
      {"lines that pass by", line({0, 0, 0}, {10, 0, 0}), line({5, -5, 3}, {5, 5, 3}), 3},
      {"line and box", line({-5, -5, 13}, {20, 20, 13}), MakeBox({0, 0, 0}, {10, 10, 10}), 3},
      {"points", Point(1, 2, 3), Point(1, 5, 7), 5},
      {"boxes that cross", MakeBox({0, 0, 0}, {10, 10, 10}), MakeBox({5, 5, 5}, {20, 20, 20}), 0},
      {"boxes that touch", MakeBox({0, 0, 0}, {10, 10, 10}), MakeBox({10, 2, 2}, {20, 8, 8}), 0},
      {"spheres that cross", MakeSphere({0, 0, 0}, 5), MakeSphere({7, 1, 0}, 5), 0},
      {"spheres that touch", MakeSphere({0, 0, 0}, 5), MakeSphere({0, 6, 8}, 5), 0},
      {"box in a sphere", MakeSphere({0, 0, 0}, 10), MakeBox({-1, -1, -1}, {1, 1, 1}), 0, 10 - std::sqrt(3.0)},
      {"point in a box", Point(5, 5, 5), MakeBox({0, 0, 0}, {10, 10, 10}), 0, 5},
      {"point in a hollow", Point(0, 0, 0), Cut(MakeSphere({0, 0, 0}, 10), MakeSphere({0, 0, 0}, 4)), 4},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.Name);
    ZorBody *const first = BodyOf(each.First), *const second = BodyOf(each.Second);
    // The bodies are made once and measured at both levels, so a difference can't come from the
    // shapes.
    for (const int level : {TessellationLevel, NewestLevel}) {
      SCOPED_TRACE(level);
      Data = AtLevel(level);
      // A point in the middle of the box is 0 away at the newest level, as it lies in the
      // material, and 5 at the older one. A point in a hollow is outside the material and gives 4
      // at both.
      const double expected = level != NewestLevel && each.FromBorder >= 0 ? each.FromBorder : each.Distance;
      const Answer answer = Measure(first, second), reverse = Measure(second, first);
      EXPECT_NEAR(answer.Distance, expected, 1e-7);
      EXPECT_NEAR(reverse.Distance, expected, 1e-7);
      EXPECT_NEAR(answer.Points[0].DistanceTo(answer.Points[1]), expected, 1e-6);
      ASSERT_TRUE(answer.Cells[0] && answer.Cells[1]);
      // The cells come in the order of the arguments, the first from the first body.
      EXPECT_TRUE(first->Contains(answer.Cells[0]) && second->Contains(answer.Cells[1]));
    }
  }
}

TEST_F(Distance, NamesTheLowestCellsThatCarryThePoints) {
  ZorBody* const box = BodyOf(MakeBox({0, 0, 0}, {10, 10, 10}));
  const auto dimensions = [&](const TopoDS_Shape& other) {
    const Answer answer = Measure(box, BodyOf(other));
    return std::pair(answer.Cells[0]->GetDimension(), answer.Cells[1]->GetDimension());
  };
  // Its seams look elsewhere.
  const auto sphere = [](double x, double y, double z) {
    return BRepPrimAPI_MakeSphere(gp_Ax2(gp_Pnt(x, y, z), gp::DY(), gp_Dir(2, 0, 1)), 3).Shape();
  };
  EXPECT_EQ(dimensions(MakeBox({13, 14, 22}, {20, 20, 30})), std::pair(0, 0));
  // The centre is 10 beyond the box in both x and z, so an edge is nearest. In the next line it's
  // beyond in x alone, and a face is.
  EXPECT_EQ(dimensions(sphere(20, 5, 20)), std::pair(1, 2));
  EXPECT_EQ(dimensions(sphere(20, 5, 4)), std::pair(2, 2));
  EXPECT_EQ(dimensions(Point(5, 4, 3)), std::pair(3, 0));
  // Inside, where the borders are nearest.
  const Answer inside = Measure(box, BodyOf(MakeBox({2, 3, 4}, {6, 7, 6})));
  EXPECT_EQ(std::pair(inside.Cells[0]->GetDimension(), inside.Cells[1]->GetDimension()), std::pair(3, 0));
  EXPECT_EQ(inside.Points[0], inside.Points[1]);
  // The inner box is 2 from the side at x = 0 and at least 3 from the others, so the point is one
  // of its corners at x = 2.
  EXPECT_EQ(inside.Points[1].X, 2);
  // Of equally near pairs those with a vertex count first: on an edge, then in a face; of the second body, then of the first.
  EXPECT_EQ(dimensions(MakeBox({0, 0, 12}, {10, 10, 20})), std::pair(0, 0));
  // Two corners lie above the edge at x = 0 and two above the face; the edge wins.
  EXPECT_EQ(dimensions(MakeBox({0, 3, 12}, {5, 6, 20})), std::pair(1, 0));
  // The upper box reaches beyond the lower one in y, so none of its corners is above it, but its
  // edge at x = 0 passes over two corners of the lower one.
  EXPECT_EQ(dimensions(MakeBox({0, -3, 12}, {5, 16, 20})), std::pair(0, 1));
  // Here either box has a corner over a face of the other, at (5, 5) and (10, 10). That of the
  // second body goes first.
  EXPECT_EQ(dimensions(MakeBox({5, 5, 12}, {15, 15, 20})), std::pair(2, 0));
  EXPECT_EQ(dimensions(MakeBox({-5, -5, 12}, {15, 15, 20})), std::pair(0, 2));
  // A strip across the box: no corner lies above or below the other body, so crossing edges are
  // the best there is.
  EXPECT_EQ(dimensions(MakeBox({-5, 3, 12}, {15, 6, 20})), std::pair(1, 1));
}

TEST_F(Distance, DeviatesAlongTheNormalsOfTheFirstSkin) {
  const auto sheet = [](double height, double size) {
    return TopoDS_Shape(BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, height), gp::DZ()), -size, size, -size, size));
  };
  // The cap of a sphere of radius 10, cut where its radius is 6.
  const TopoDS_Shape cap = BRepBuilderAPI_MakeFace(gp_Sphere(gp_Ax3(gp::XOY()), 10), 0, 2 * M_PI, std::acos(0.6), M_PI / 2);
  // Takes the first shell, so that skins are compared and not solids. The shape must have one.
  const auto skin = [](const TopoDS_Shape& solid) { return TopExp_Explorer(solid, TopAbs_SHELL).Current(); };
  const gp_Dir normal(-std::sin(0.2), 0, std::cos(0.2));
  // The height is 8 + x * tan(0.2), so it's 9.216 at x = 6, the rim of the disc below.
  const TopoDS_Shape slope = BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, 8), normal), -20, 20, -20, 20);
  // Turned by 30 degrees, the square has a corner 15 degrees off the x axis, at 6 * sqrt(2) from
  // the middle. Its x is 8.196, the largest of the four.
  const TopoDS_Shape turned =
      BRepBuilderAPI_MakeFace(gp_Pln(gp_Ax3(gp::Origin(), gp::DZ(), gp_Dir(std::cos(M_PI / 6), 0.5, 0))), -6, 6, -6, 6);
  const auto disc = [](double height, const gp_Dir& axis) {
    const gp_Circ circle(gp_Ax2(gp_Pnt(0, 0, height), axis), 6);
    return TopoDS_Shape(BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(circle)), true));
  };
  // Floors at 0 and 4.
  const auto stepsAt = [](double shift) {
    // The shift has the same part along each axis. For 0.1 it's 0.173 long, but a face moves just
    // 0.1 along its normal, and that is what the deviation must show.
    const gp_Vec by(shift, shift, shift);
    const auto box = [&](const gp_Pnt& low, const gp_Pnt& high) { return MakeBox(low.Translated(by), high.Translated(by)); };
    return Fuse(box({-20, -20, -10}, {20, 20, 0}), box({-20, -20, -10}, {0, 20, 4}));
  };
  const TopoDS_Shape steps = skin(stepsAt(0));
  struct Case {
    const char* Name;
    TopoDS_Shape First, Second;
    double Deviation;
  };
  // The moved box gives 0.2, the largest part of its shift along a normal. Over the boss the sheet
  // is 2 above the top but 12 above the floor, and the larger counts. The slope is cut off by the
  // end of the disc at x = 6, hence the tangent, while the round slope ends itself after 6 along
  // its own plane, hence the sine.
  const Case cases[] = {
      {"plane and cap", sheet(8, 20), cap, 2},
      {"parallel sheets", sheet(0, 20), sheet(5, 10), 5},
      {"a copy", cap, BRepBuilderAPI_Copy(cap).Shape(), 0},
      // Beyond its sharp edges a wall farther off doesn't count.
      {"a box moved a little", skin(MakeBox({0, 0, 0}, {10, 10, 10})), skin(MakeBox({0.1, 0.2, 0.05}, {10.1, 10.2, 10.05})), 0.2},
      {"a stepped part moved a little", steps, skin(stepsAt(0.1)), 0.1},
      // Floors beside a boss or step, whose rim is nearer.
      {"a sheet over a boss", skin(Fuse(MakeBox({-20, -20, 0}, {20, 20, 2}), MakeCylinder({0, 0, 0}, 5, 12))), sheet(14, 18), 12},
      {"a sheet over two floors", steps, sheet(5, 18), 5},
      // Over a slope the largest distance lies where either skin ends, and that's right to the resolution.
      {"slope over a disc", disc(0, gp::DZ()), slope, 8 + 6 * std::tan(0.2)},
      {"slope over a turned square", turned, slope, 8 + 6 * std::sqrt(2) * std::cos(M_PI / 12) * std::tan(0.2)},
      {"round slope over a sheet", sheet(0, 20), disc(8, normal), 8 + 6 * std::sin(0.2)},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.Name);
    EXPECT_NEAR(Measure(BodyOf(each.First), BodyOf(each.Second), ZorDistanceBodyBody::Deviation).Distance, each.Deviation, 3e-4);
  }
}

// A surface that turns back on itself may come nearer to its offset than that lies away.
TEST_F(Distance, KnowsHowFarOffsetsLieApart) {
  const auto wave = [](double u, double v) { return gp_Pnt(60 * u, 60 * v, 6 * std::cos(5 * u) * std::sin(4 * v)); };
  const auto spiral = [](double u, double v) {
    // A full turn adds 5 to the radius and takes 2 * pi / 9, about 0.7, of v. An offset of 4 to
    // either side thus comes within about 1 of the next turn.
    const double angle = 9 * v, radius = 10 + 5 * angle / (2 * M_PI);
    return gp_Pnt(radius * std::cos(angle), radius * std::sin(angle), 10 * u);
  };
  const struct {
    std::function<gp_Pnt(double, double)> Place;
    double Offset;
    bool IsNearer;
  } cases[] = {{wave, 3, false}, {wave, -2, false}, {spiral, 4, true}, {spiral, -4, true}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.Offset);
    const TopoDS_Shape sheet = MakeSheet(each.Place);
    BRepOffsetAPI_MakeOffsetShape offset;
    // Offsets the faces without looking for intersections.
    offset.PerformBySimple(sheet, each.Offset);
    const double distance = Measure(BodyOf(sheet), BodyOf(offset.Shape())).Distance;
    // Where the offset comes nearer there's no simple formula, so another search of the same two
    // shapes gives the value.
    EXPECT_NEAR(distance, each.IsNearer ? BRepExtrema_DistShapeShape(sheet, offset.Shape()).Value() : std::abs(each.Offset),
                1e-5);
    // Makes sure that each case is of the kind the table says, by a margin of 0.1.
    EXPECT_EQ(distance < std::abs(each.Offset) - 0.1, each.IsNearer);
  }
}
