/*
 * Fills rings of edges with one face and compares it with surfaces known beforehand, such as
 * planes, balls, tubes and a quadric. A side is an edge with the face beyond it, and an empty face
 * asks for no tangency there. FillRing takes all sides at once and returns the face with its
 * largest gap and angle, or a null face where it finds none, so the tests ask for the face first.
 * Sides may come in any order and sense.
 */
#include "fill/RingFill.h"

#include <gtest/gtest.h>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepLib.hxx>
#include <BRepTools.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Line.hxx>
#include <Geom_BezierSurface.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopoDS.hxx>

#include "support/Solids.h"

namespace {

TopoDS_Edge MakeLine(const gp_Pnt& iStart, const gp_Pnt& iEnd) { return BRepBuilderAPI_MakeEdge(iStart, iEnd).Edge(); }

// The border of the face that the engine puts in a corner of a cube, with the faces beyond.
std::vector<RingSide> RoundedCorner(const std::vector<double>& iRadii) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {20, 20, 20});
  TopTools_IndexedDataMapOfShapeListOfShape edges;
  TopExp::MapShapesAndAncestors(box, TopAbs_VERTEX, TopAbs_EDGE, edges);
  BRepFilletAPI_MakeFillet fillet(box);
  std::size_t next = 0;
  TopTools_IndexedMapOfShape around;
  for (const TopoDS_Shape& edge : edges(1))
    if (!around.Contains(edge)) {
      // The map names an edge once for each face beside it. Taken twice, it would use up a second
      // radius and run past the end of the three.
      around.Add(edge);
      fillet.Add(iRadii[next++], TopoDS::Edge(edge));
    }
  fillet.Build();
  // The engine lists the face that closes the corner as generated from the vertex of the box.
  const TopoDS_Shape corner = fillet.Generated(edges.FindKey(1)).First();
  TopTools_IndexedDataMapOfShapeListOfShape faces;
  TopExp::MapShapesAndAncestors(fillet.Shape(), TopAbs_EDGE, TopAbs_FACE, faces);
  std::vector<RingSide> sides;
  // An edge of the patch has two faces, the patch and the one beyond, and the latter becomes the
  // support. All other edges of the solid are passed over.
  for (int i = 1; i <= faces.Extent(); i++)
    if (faces(i).Extent() == 2 && (faces(i).First().IsSame(corner) || faces(i).Last().IsSame(corner)))
      sides.push_back(
          {TopoDS::Edge(faces.FindKey(i)), TopoDS::Face(faces(i).First().IsSame(corner) ? faces(i).Last() : faces(i).First())});
  return sides;
}

// The sides don't run head to tail: two start at a, and the ring has to be sorted out first. Its
// legs are 3 and 4, so the area is 6.
TEST(RingFill, PlaneRing) {
  const gp_Pnt a(0, 0, 5), b(3, 0, 5), c(3, 4, 5);
  const RingFill fill = FillRing({{MakeLine(a, b), {}}, {MakeLine(a, c), {}}, {MakeLine(b, c), {}}});
  ASSERT_FALSE(fill.Face.IsNull());
  EXPECT_TRUE(IsValid(fill.Face));
  EXPECT_NEAR(AreaOf(fill.Face), 6, 1e-9);
  EXPECT_LT(fill.Gap, 1e-9);
}

// An eighth of a ball of radius 2, which is 2 pi.
TEST(RingFill, EqualRadiiGiveTheBall) {
  const RingFill fill = FillRing(RoundedCorner({2, 2, 2}));
  ASSERT_FALSE(fill.Face.IsNull());
  EXPECT_TRUE(IsValid(fill.Face));
  EXPECT_NEAR(AreaOf(fill.Face), 4 * M_PI * 2 * 2 / 8, 1e-6);
}

// Whichever of the sides are tangent to their supports.
TEST(RingFill, UnequalRadii) {
  const std::vector<RingSide> corner = RoundedCorner({2, 3, 1});
  // Each bit stands for a side that keeps its support: 5, in binary 101, keeps the first and the
  // third. So all choices are tried, from none to all.
  for (unsigned tangent = 0; tangent < 1u << corner.size(); tangent++) {
    std::vector<RingSide> sides = corner;
    for (std::size_t i = 0; i < sides.size(); i++)
      if (!(tangent >> i & 1)) sides[i].Support = {};
    const RingFill fill = FillRing(sides);
    ASSERT_FALSE(fill.Face.IsNull()) << tangent;
    EXPECT_TRUE(IsValid(fill.Face)) << tangent;
    EXPECT_LT(fill.Gap, 1e-4) << tangent;
    EXPECT_LT(fill.Angle, 0.1 * M_PI / 180) << tangent;
  }
}

// Cut out of a quadric without closed form of its own here: the fill gives back what was there, whatever the order and sense of
// sides.
TEST(RingFill, ContinuesItsSupports) {
  const auto height = [](double x, double y) { return 0.05 * x * x - 0.03 * x * y + 0.02 * y * y + 0.3 * x; };
  TColgp_Array2OfPnt poles(1, 3, 1, 3);  // of the height over the square from -10 to 10
  for (int i = 0; i < 3; i++)
    for (int j = 0; j < 3; j++) {
      const double x = 10 * (i - 1), y = 10 * (j - 1);
      // Over -10 to 10 the square of x has the poles 100, -100, 100: in the middle they give (100
      // - 2 * 100 + 100) / 4 = 0. The linear terms just take the coordinates of the pole.
      const double xx = i == 1 ? -100 : 100, yy = j == 1 ? -100 : 100;
      poles(i + 1, j + 1) = gp_Pnt(x, y, 0.05 * xx - 0.03 * x * y + 0.02 * yy + 0.3 * x);
    }
  const Handle(Geom_Surface) surface = new Geom_BezierSurface(poles);
  const TopoDS_Face support = BRepBuilderAPI_MakeFace(surface, 1e-7).Face();
  std::vector<RingSide> sides;
  // The sides of a pentagon, out of order. Those with an odd number are also drawn backwards.
  for (const int i : {0, 3, 1, 4, 2}) {
    const double from = 2 * M_PI * i / 5, to = 2 * M_PI * (i + 1) / 5;
    const gp_Pnt2d start(0.5 + 0.3 * std::cos(from), 0.5 + 0.3 * std::sin(from)),
        end(0.5 + 0.3 * std::cos(to), 0.5 + 0.3 * std::sin(to));
    const gp_Pnt2d &first = i % 2 ? end : start, &last = i % 2 ? start : end;
    TopoDS_Edge edge =
        BRepBuilderAPI_MakeEdge(new Geom2d_Line(first, gp_Vec2d(first, last)), surface, 0, first.Distance(last)).Edge();
    // The edge was made from a line in the parameters of the surface, so its curve in space has to
    // be computed.
    BRepLib::BuildCurves3d(edge);
    // One support is turned against the others. The first in the list is reversed, and the sense
    // of the fill is expected to follow that one.
    sides.push_back({edge, TopoDS::Face(support.Oriented(i == 1 ? TopAbs_FORWARD : TopAbs_REVERSED))});
  }
  const RingFill fill = FillRing(sides);
  ASSERT_FALSE(fill.Face.IsNull());
  EXPECT_TRUE(IsValid(fill.Face));
  EXPECT_LT(fill.Gap, 1e-5);
  EXPECT_LT(fill.Angle, 1e-5);
  const std::optional<FacePoint> inside = FindPointInside(fill.Face);
  ASSERT_TRUE(inside);
  // The height is taken at the place where the point was found, as the fill has parameters of its
  // own.
  EXPECT_NEAR(inside->Point.Z(), height(inside->Point.X(), inside->Point.Y()), 0.005);  // seen aslant it is no quadric
  EXPECT_LT(inside->Outwards.Z(), 0);                                                   // as the first support is turned
}

// One support of the square turns about its edge and back, the others are level: towards the corners they want different twists.
TEST(RingFill, TurnsWithItsSupportsUpToTheCorners) {
  constexpr double size = 10, slope = 4;  // in the middle of the edge
  TColgp_Array2OfPnt poles(1, 3, 1, 2);
  // The row of poles at y = 0 is the edge itself. Of the other row only the middle pole is raised,
  // so the support is level at both corners and tilted between them.
  for (int i = 0; i < 3; i++)
    for (int j = 0; j < 2; j++) poles(i + 1, j + 1) = gp_Pnt(i * size / 2, -size * j, i == 1 ? 2 * slope * size / 2 * j : 0);
  const Handle(Geom_Surface) turning = new Geom_BezierSurface(poles);
  // The level face reaches well beyond the square, so it holds the three other edges inside it.
  const TopoDS_Face first = BRepBuilderAPI_MakeFace(turning, 1e-7).Face(),
                    level = BRepBuilderAPI_MakeFace(gp_Pln(gp::XOY()), -20, 30, -20, 30).Face();
  const gp_Pnt corners[4] = {{0, 0, 0}, {size, 0, 0}, {size, size, 0}, {0, size, 0}};
  std::vector<RingSide> sides;
  for (int i = 0; i < 4; i++) sides.push_back({MakeLine(corners[i], corners[(i + 1) % 4]), i == 0 ? first : level});
  const RingFill fill = FillRing(sides);
  ASSERT_FALSE(fill.Face.IsNull());
  EXPECT_TRUE(IsValid(fill.Face));
  EXPECT_LT(fill.Gap, 1e-3);
  EXPECT_LT(fill.Angle, 0.5 * M_PI / 180);
}

// Their common edge has one image on the tube that both lie on, here beyond half a turn.
TEST(RingFill, LiesBesideItsSupport) {
  const gp_Cylinder tube(gp_Ax3(gp::XOY()), 5);
  // The wall covers the angles from 4 to 5 and the fill has to go on from 5 to 5.5, so they share
  // the upright edge at 5.
  const TopoDS_Face wall = BRepBuilderAPI_MakeFace(tube, 4, 5, 0, 4).Face();
  const auto rim = [](double level) {
    return BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(gp_Pnt(0, 0, level), gp::DZ()), 5), 5, 5.5).Edge();
  };
  const auto upright = [](double angle) {
    const gp_Pnt foot(5 * std::cos(angle), 5 * std::sin(angle), 0);
    return MakeLine(foot, foot.Translated(gp_Vec(0, 0, 4)));
  };
  // Only the common edge has a support, so the tube has to be found from that one and the shape of
  // the others.
  const RingFill fill = FillRing({{upright(5), wall}, {rim(0), {}}, {upright(5.5), {}}, {rim(4), {}}});
  ASSERT_FALSE(fill.Face.IsNull());
  double low = 0, high = 0, bottom = 0, top = 0;
  BRepTools::UVBounds(fill.Face, low, high, bottom, top);
  // The same edge could be seen at 5 - 2 pi, about -1.28. The fill has to use the angles of the
  // wall, or the image of the edge would not fit both faces.
  EXPECT_NEAR(low, 5, 1e-6);
  EXPECT_NEAR(high, 5.5, 1e-6);
}

// Three arcs round a tube of radius 5, whose wall ends there or goes on beyond.
TEST(RingFill, ClosesATubeWhereItEnds) {
  // At 4 the arcs are the rim of the wall and there is room for a cap above. At 10 the wall runs
  // through the ring on both sides, and no face can be expected.
  for (const double top : {4., 10.}) {
    const TopoDS_Face wall = BRepBuilderAPI_MakeFace(gp_Cylinder(gp_Ax3(gp::XOY()), 5), 0, 2 * M_PI, 0, top).Face();
    std::vector<RingSide> sides;
    for (int i = 0; i < 3; i++)
      sides.push_back(
          {BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(gp_Pnt(0, 0, 4), gp::DZ()), 5), 2 * M_PI * i / 3, 2 * M_PI * (i + 1) / 3)
               .Edge(),
           wall});
    const RingFill fill = FillRing(sides);
    if (top > 4) {
      EXPECT_TRUE(fill.Face.IsNull());
      continue;
    }
    ASSERT_FALSE(fill.Face.IsNull());
    EXPECT_TRUE(IsValid(fill.Face));
    EXPECT_LT(fill.Gap, 1e-3);
    EXPECT_LT(fill.Angle, 0.1 * M_PI / 180);
    const std::optional<FacePoint> inside = FindPointInside(fill.Face);
    ASSERT_TRUE(inside);
    // The wall is upright at the rim, so a tangent cap has to bulge upwards, away from the tube.
    EXPECT_GT(inside->Point.Z(), 4);
  }
}

// Bands of 10 mm taken out of a tube: half of it and more can't be seen from one side. Without supports the corners tell the way.
TEST(RingFill, BentBands) {
  for (const int degrees : {180, 200, 330})
    for (const bool isTangent : {true, false}) {
      SCOPED_TRACE(testing::Message() << degrees << " degrees, tangent " << isTangent);
      const double angle = degrees * M_PI / 180;
      const gp_Cylinder cylinder(gp_Ax3(gp::XOY()), 20);
      // Converted to a spline, the wall no longer shows that it is a cylinder. It reaches 0.1
      // beyond the band at either end, and at 330 degrees this still leaves a gap, as 5.76 + 0.2
      // is less than 2 pi.
      const TopoDS_Face wall =
          TopoDS::Face(BRepBuilderAPI_NurbsConvert(BRepBuilderAPI_MakeFace(cylinder, -0.1, angle + 0.1, -10, 20).Face()).Shape());
      const TopoDS_Face support = isTangent ? wall : TopoDS_Face();
      std::vector<RingSide> sides;
      for (const double height : {0., 10.})
        sides.push_back({BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(gp_Pnt(0, 0, height), gp::DZ()), 20), 0, angle).Edge(), support});
      // The two straight sides stand at the ends of the arcs and close the ring.
      for (const double end : {0., angle}) {
        const gp_Pnt foot(20 * std::cos(end), 20 * std::sin(end), 0);
        sides.push_back({MakeLine(foot, foot.Translated(gp_Vec(0, 0, 10))), support});
      }
      const RingFill fill = FillRing(sides);
      ASSERT_FALSE(fill.Face.IsNull());
      EXPECT_TRUE(IsValid(fill.Face));
      EXPECT_LT(fill.Gap, 1e-3);
      EXPECT_LT(fill.Angle, 0.1 * M_PI / 180);
      // Half a tube of radius 20 and height 10 has about 628, with 2 percent or 12.6 to spare. A
      // fill that went the short way across would miss that by far.
      EXPECT_NEAR(AreaOf(fill.Face), 20 * angle * 10, 0.02 * 20 * angle * 10);
    }
}

}  // namespace
