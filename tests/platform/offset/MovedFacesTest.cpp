/*
 * Moves the faces of solids and sheets with MoveFaces and compares the outcome with volumes,
 * lengths or edges that are known beforehand. A test builds a shape and has it moved through Move
 * by one offset, through Resurface onto another plane, or with a FaceMoves of its own. It asserts
 * that there is a shape before it measures anything, as a failure leaves a null shape and, as a
 * rule, a Reason to print. Some tests feed a result into the next move, so a result has to serve
 * as input like any other shape.
 */
#include "offset/MovedFaces.h"

#include <gtest/gtest.h>
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeSolid.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepFilletAPI_MakeChamfer.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepGProp.hxx>
#include <BRepLib.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GCE2d_MakeArcOfCircle.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <GProp_GProps.hxx>
#include <Geom2d_Line.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_Plane.hxx>
#include <ShapeFix_ShapeTolerance.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Wire.hxx>

#include <gp.hxx>
#include <gp_Ax1.hxx>
#include <gp_Pln.hxx>

#include <algorithm>
#include <functional>
#include <vector>

#include "support/CellShapes.h"
#include "support/Skins.h"
#include "support/Solids.h"

namespace {

// The value holds for all faces and counts outwards from the matter: 5 makes a box of 110 from one
// of 100, and -5 takes it back.
MovedFacesResult Move(const TopoDS_Shape& iShape, double iOffset) {
  return MoveFaces(iShape, {[=](const TopoDS_Face&) { return iOffset; }});
}

// IsParallel accepts opposite directions too, so a floor passes the first half of the check. The
// height tells it from the top, as the blocks tested with this have their tops at 10 and their
// floors at 0.
bool IsTop(const gp_Pln& iPlane) { return iPlane.Axis().IsParallel(gp::OZ(), 1e-6) && iPlane.Location().Z() > 9; }

// With another surface for some planes.
MovedFacesResult Resurface(const TopoDS_Shape& iShape, const Handle(Geom_Surface) & iNew,
                           const std::function<bool(const gp_Pln&)>& iIsAsked) {
  // Faces for which Surface gives a null handle fall back to this value and stay where they are.
  FaceMoves moves{[](const TopoDS_Face&) { return 0.; }};
  moves.Surface = [&](const TopoDS_Face& iFace) {
    const auto plane = Handle(Geom_Plane)::DownCast(BRep_Tool::Surface(iFace));
    return !plane.IsNull() && iIsAsked(plane->Pln()) ? iNew : Handle(Geom_Surface)();
  };
  // Within its face no caller's plane lies farther than this from the old one: a top rises from 10
  // to 11, and a wall 10 wide that turns by 3 degrees moves by 0.52.
  moves.Reach = 1;
  moves.Tolerance = 1e-4;
  return MoveFaces(iShape, moves);
}

}  // namespace

TEST(MovedFaces, ABoxGrowsAndComesBack) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {100, 100, 100});
  const MovedFacesResult grown = Move(box, 5);
  ASSERT_FALSE(grown.Shape.IsNull()) << grown.Reason;
  EXPECT_TRUE(IsValid(grown.Shape));
  EXPECT_NEAR(VolumeOf(grown.Shape), 110 * 110 * 110, 1e-3);
  // Edges and corners have entries of their own here, beside the faces.
  EXPECT_EQ(grown.Images.Extent(), 6 + 12 + 8);
  const MovedFacesResult back = Move(grown.Shape, -5);
  ASSERT_FALSE(back.Shape.IsNull()) << back.Reason;
  EXPECT_NEAR(VolumeOf(back.Shape), 100 * 100 * 100, 1e-3);
}

// Inwards a small chamfer gets narrower: it has gone before the faces beside it are where they should be.
TEST(MovedFaces, FacesThatVanishGo) {
  gp_Trsf slant;
  // The tool's side at x = 99 is 1 away from the axis and stays so as it turns by 45 degrees. It
  // cuts off a triangle of height 1 and base 2, so of area 1, along a length of 100.
  slant.SetRotation(gp_Ax1({100, 0, 100}, gp::DY()), -M_PI / 4);
  const TopoDS_Shape corner = BRepBuilderAPI_Transform(MakeBox({99, -1, 90}, {120, 101, 110}), slant).Shape();
  const TopoDS_Shape chamfered = Cut(MakeBox({0, 0, 0}, {100, 100, 100}), corner);
  ASSERT_NEAR(VolumeOf(chamfered), 1e6 - 100, 1e-3);
  // The chamfer's plane ends up 1 + 5 = 6 away from the old corner, but the new corner is 5 *
  // sqrt(2) = 7.07 away from it. The plane passes outside the smaller box, so nothing of the
  // chamfer is left.
  const MovedFacesResult shrunk = Move(chamfered, -5);
  ASSERT_FALSE(shrunk.Shape.IsNull()) << shrunk.Reason;
  EXPECT_TRUE(IsValid(shrunk.Shape));
  EXPECT_NEAR(VolumeOf(shrunk.Shape), 90 * 90 * 90, 1e-3);
}

// The floor of a pocket, 4 thick, goes when it loses 3 on either side; so does a rib 2 thick.
TEST(MovedFaces, ThinWallsVanish) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {100, 100, 20});
  // The walls of the pocket step back as well: its opening grows from 60 to 66, while the block
  // shrinks from 100 to 94 and from 20 to 14.
  const MovedFacesResult pierced = Move(Cut(block, MakeBox({20, 20, 4}, {80, 80, 30})), -3);
  ASSERT_FALSE(pierced.Shape.IsNull()) << pierced.Reason;
  EXPECT_TRUE(IsValid(pierced.Shape));
  EXPECT_NEAR(VolumeOf(pierced.Shape), (94 * 94 - 66 * 66) * 14, 1e-3);
  const MovedFacesResult flat = Move(Fuse(block, MakeBox({49, 10, 10}, {51, 90, 40})), -2);
  ASSERT_FALSE(flat.Shape.IsNull()) << flat.Reason;
  EXPECT_TRUE(IsValid(flat.Shape));
  EXPECT_NEAR(VolumeOf(flat.Shape), 96 * 96 * 16, 1e-3);
}

// A pocket cuts with one corner into the bevel beside its ground. As it shrinks the corner comes free of the bevel.
TEST(MovedFaces, PocketsLeaveTheBorderOfTheirGround) {
  constexpr double offset = 0.2, length = 40, width = 30, height = 5, bevel = 1, depth = 3;
  const auto extrude = [](std::initializer_list<gp_Pnt> iCorners, const gp_Vec& iWay) {
    BRepBuilderAPI_MakePolygon polygon;
    for (const gp_Pnt& corner : iCorners) polygon.Add(corner);
    polygon.Close();
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(polygon.Wire()), iWay).Shape();
  };
  // The section lies in the plane x = 0, where the bevel cuts off the corner at the origin.
  const TopoDS_Shape plate =
      extrude({{0, bevel, 0}, {0, width, 0}, {0, width, height}, {0, 0, height}, {0, 0, bevel}}, {length, 0, 0});
  // On the ground the bevel ends at y = 1, so the tip at 0.9 lies in the bevel. After the move the
  // bevel ends at about 0.92 and the tip is at 1.24, wholly within the ground.
  const gp_Pnt tip(20, 0.9 * bevel, 0), first(14, 9, 0), second(26, 9, 0);
  const TopoDS_Shape moved = Move(Cut(plate, extrude({tip, first, second}, {0, 0, depth})), offset).Shape;
  ASSERT_FALSE(moved.IsNull());
  EXPECT_TRUE(IsValid(moved));
  const double cutOff = bevel + 2 * offset - std::sqrt(2) * offset;  // by the bevel from both its neighbours
  const double base = first.Distance(second), area = base * (first.Y() - tip.Y()) / 2;
  const double round = 2 * area / (base + 2 * tip.Distance(first));  // the radius of the circle within the pocket
  // The pocket's section shrinks towards the centre of its inner circle. That circle's radius of
  // about 3.02 loses 0.2, and the area goes with the square of this ratio. The depth stays 3, as
  // the mouth moves from 0 to -0.2 and the bottom from 3 to 2.8.
  EXPECT_NEAR(VolumeOf(moved),
              (length + 2 * offset) * ((width + 2 * offset) * (height + 2 * offset) - cutOff * cutOff / 2) -
                  area * std::pow(1 - offset / round, 2) * depth,
              1e-6 * length * width * height);
}

// One value for each face; a free border grows without moving its face.
TEST(MovedFaces, FacesMoveAndBordersGrowByTheirOwnValues) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {10, 20, 30});
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(box, TopAbs_FACE, faces);
  // Faces get 1 to 6 by their places in the map. The expected volume relies on opposite faces
  // following each other there, first along x, then y, then z.
  const MovedFacesResult moved =
      MoveFaces(box, {[&](const TopoDS_Face& iFace) { return static_cast<double>(faces.FindIndex(iFace)); }});
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_NEAR(VolumeOf(moved.Shape), (10 + 1 + 2) * (20 + 3 + 4) * (30 + 5 + 6), 1e-3);

  TopExp_Explorer edge(faces(1), TopAbs_EDGE);
  const TopoDS_Shape border = edge.Current();
  // The second function gives the growth of a free border. IsSame disregards orientation, so the
  // edge is found whichever way the face runs along it. It is one of the long sides of a face of
  // 20 by 30, so 20 becomes 22.
  const MovedFacesResult grown = MoveFaces(faces(1), {[](const TopoDS_Face&) { return 0.; },
                                                      [&](const TopoDS_Edge& iEdge) { return iEdge.IsSame(border) ? 2. : 0.; }});
  ASSERT_FALSE(grown.Shape.IsNull()) << grown.Reason;
  EXPECT_NEAR(AreaOf(grown.Shape), 22 * 30, 1e-3);
}

// A plane that turns about a round it touches goes on touching it: places that both have in common lie all about, but the edge is
// as straight as ever.
TEST(MovedFaces, TouchingFacesMeetInALine) {
  constexpr double radius = 4, angle = M_PI / 180;
  // What is left of the box outside the cylinder is the waste of a rounding. Cut from the block,
  // it leaves a round of radius 4 about the line x = 16, z = 6.
  const TopoDS_Shape corner = Cut(MakeBox({16, -1, 6}, {21, 21, 11}),
                                  BRepPrimAPI_MakeCylinder(gp_Ax2({16, -2, 6}, gp::DY()), radius, 30)),
                     round = Cut(MakeBox({0, 0, 0}, {20, 20, 10}), corner);
  BRepFilletAPI_MakeChamfer chamfer(round);
  for (TopExp_Explorer edge(round, TopAbs_EDGE); edge.More(); edge.Next()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
    const gp_Pnt middle = curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2);
    // The explorer meets an edge once for each of its faces, and a contour also takes in edges
    // that continue it smoothly. Contour gives 0 for edges that are in none yet, so no edge is
    // added twice.
    if (middle.Y() > 19.99 && middle.Z() > 9.9 && chamfer.Contour(TopoDS::Edge(edge.Current())) == 0)
      chamfer.Add(0.3, TopoDS::Edge(edge.Current()));
  }
  const TopoDS_Shape block = chamfer.Shape();
  const gp_Pnt axis(16, 0, 6);
  const gp_Dir normal(std::sin(angle), 0, std::cos(angle));
  // The plane keeps a distance of one radius from the axis of the round, whatever the angle. So it
  // touches the round in a line, here at x = 16 + 4 * sin(1°) = 16.07 and just below z = 10.
  const Handle(Geom_Surface) turned = new Geom_Plane(axis.Translated(radius * gp_Vec(normal)), normal);
  const MovedFacesResult moved = Resurface(block, turned, IsTop);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_TRUE(IsValid(moved.Shape));
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(moved.Shape, TopAbs_EDGE, edges);
  int count = 0;
  for (int i = 1; i <= edges.Extent(); i++) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edges(i)));
    const gp_Pnt middle = curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2);
    // The chamfer takes 0.3 off the length of 20, so the line of touch runs from y = 0 to 19.7 and
    // has its middle at 9.85. It is 0.07 away from the point asked for, within the limit of 0.1.
    if (middle.Distance({16, 9.85, 10}) > 0.1) continue;
    EXPECT_EQ(curve.GetType(), GeomAbs_Line);
    count++;
  }
  EXPECT_EQ(count, 1);
}

// Half of a boss leans already. The other half gets the same cone, with the steps between them, and ends on the line where these
// stood: along the rim both lie on it everywhere, but for rounding errors.
TEST(MovedFaces, HalvesOfOneSurfaceMeetWhereTheirStepsStood) {
  constexpr double height = 2, slope = 0.1;
  const gp_Ax2 foot({0, 0, 5}, gp::DZ());
  // Where y > 0 the cylinder loses what lies outside the cone; the other half stays upright. At
  // the top their radii are 4.8 and 5, and this difference makes the two steps in the plane y = 0.
  const TopoDS_Shape leaning = BRepPrimAPI_MakeCone(foot, 5, 5 - height * slope, height).Shape(),
                     boss = Cut(MakeCylinder({0, 0, 5}, 5, height), Cut(MakeBox({-9, 0, 5}, {9, 9, 9}), leaning));
  // With its axis off by 1e-9 the cone coincides with the half that leans already but for
  // rounding, not exactly.
  const Handle(Geom_Surface) cone = new Geom_ConicalSurface(gp_Ax3({1e-9, 0, 5}, gp::DZ()), -std::atan(slope), 5);
  FaceMoves moves{[](const TopoDS_Face&) { return 0.; }};
  moves.Surface = [&](const TopoDS_Face& iFace) {
    const BRepAdaptor_Surface surface(iFace);
    // The plane of the steps goes through this point. The flat faces at z = 5 and z = 7 are 1 away
    // from it, and those of the block around are farther.
    const bool isStep = surface.GetType() == GeomAbs_Plane && surface.Plane().Distance(gp_Pnt(0, 0, 6)) < 1e-6;
    return surface.GetType() == GeomAbs_Cylinder || isStep ? cone : Handle(Geom_Surface)();
  };
  moves.Reach = height * slope;
  moves.Tolerance = 1e-4;
  const MovedFacesResult moved = MoveFaces(Divide(Fuse(MakeBox({-9, -9, 0}, {9, 9, 5}), boss)), moves);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_TRUE(IsValid(moved.Shape));
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(moved.Shape, TopAbs_EDGE, edges);
  int seams = 0;
  for (int i = 1; i <= edges.Extent(); i++) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edges(i)));
    const double first = curve.Value(curve.FirstParameter()).Z(), last = curve.Value(curve.LastParameter()).Z();
    // Leaves out the upright edges of the block, which start below the boss, and those that stay
    // at one height. What remains climbs the boss from 5 to 7.
    if (std::min(first, last) < 5 - 1e-6 || std::abs(first - last) < height / 2) continue;
    seams++;
    EXPECT_NEAR(GCPnts_AbscissaPoint::Length(curve), height * std::hypot(1, slope), 1e-4);
  }
  EXPECT_EQ(seams, 2);
}

// A twisted sheet rises from a plane on one half of their edge and falls from it on the other, and misses it by a little. Where
// they touch each other their crossing would run away along the gap.
TEST(MovedFaces, EdgesStayWhereTwistedFacesTouch) {
  constexpr double gap = 0.002, twist = 0.3, half = 1, touch = 0.14;
  BRepBuilderAPI_Sewing sewing(2 * gap);
  sewing.Add(MakePlanarFace({-half, -half, 0}, {half, -half, 0}, {-half, 0, 0}));
  // At y = 0 the sheet runs 0.002 above the plane, and its slope 0.3 * (x - 0.14) changes sign at
  // x = 0.14. Continued, it would meet the plane at y = -gap / slope: at x = 0.24 that is -0.002 /
  // 0.03 = -0.067, and closer to 0.14 it grows without bound.
  sewing.Add(MakeSheet([](double iU, double iV) {
    const double x = half * (2 * iU - 1), y = half * iV;
    return gp_Pnt(x, y, twist * (x - touch) * y + gap);
  }));
  sewing.Perform();
  const MovedFacesResult moved = Move(sewing.SewedShape(), 0.2);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(moved.Shape, TopAbs_EDGE, edges);
  int count = 0;
  for (int i = 1; i <= edges.Extent(); i++) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edges(i)));
    const auto at = [&](double iRatio) {
      return curve.Value(curve.FirstParameter() + iRatio * (curve.LastParameter() - curve.FirstParameter()));
    };
    // The outer borders have their middles about 1 away from the origin in x or y, so this leaves
    // the edge that both faces share.
    if (std::abs(at(0.5).X()) > 0.5 || std::abs(at(0.5).Y()) > 0.5) continue;
    count++;
    for (int j = 0; j <= 100; j++) EXPECT_NEAR(at(j / 100.).Y(), 0, 0.05);
  }
  EXPECT_EQ(count, 1);
}

// A wall turns back into the round beside it. That one's border on the top, up to a slope, is shorter than the way.
TEST(MovedFaces, ShortBordersVanishBesideNewSurfaces) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {20, 10, 10});
  BRepFilletAPI_MakeFillet rounding(box);
  for (TopExp_Explorer edge(box, TopAbs_EDGE); edge.More(); edge.Next()) {
    const BRepAdaptor_Curve line(TopoDS::Edge(edge.Current()));
    // The sum takes x from one end and y from the other, so a level edge from (20, 0) to (20, 10)
    // reaches 30 as well. The direction leaves the upright edge at (20, 10).
    if (line.Value(line.FirstParameter()).X() + line.Value(line.LastParameter()).Y() > 29.9 &&
        line.Line().Direction().IsParallel(gp::DZ(), 1e-6) && rounding.Contour(TopoDS::Edge(edge.Current())) == 0)
      rounding.Add(4, TopoDS::Edge(edge.Current()));
  }
  // Turned by 45 degrees about the line y = 6.5, z = 10, this box cuts a slope that falls to z =
  // 6.5 at y = 10. The round begins at y = 6, so its border on the top is left with a length of
  // about 0.5.
  const TopoDS_Shape above = BRepPrimAPI_MakeBox(gp_Ax2({-5, 6.5, 10}, {0, 1, 1}, gp::DX()), 30, 20, 20).Shape();
  const TopoDS_Shape solid = Cut(rounding.Shape(), above);
  for (const double angle : {1., 3.}) {
    // The wall turns about its edge at y = 0. With 1 degree it meets the round at y = 6.98, with 3
    // degrees at 7.76. Both lie beyond 6.5, where the top ends, so the round no longer reaches the
    // top.
    const gp_Dir out(std::cos(angle * M_PI / 180), std::sin(angle * M_PI / 180), 0);
    const gp_Pnt axis(20, 0, 0);
    const TopoDS_Shape beyond = BRepPrimAPI_MakeBox(gp_Ax2(axis, gp::DZ(), out), 20, 30, 20).Shape();
    const MovedFacesResult moved = Resurface(solid, new Geom_Plane(axis, out), [](const gp_Pln& iPlane) {
      return iPlane.Axis().IsParallel(gp::OX(), 1e-6) && iPlane.Location().X() > 19;
    });
    ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason << angle;
    EXPECT_TRUE(IsValid(moved.Shape)) << angle;
    // The turn just takes matter away, so cutting off all beyond the new plane has to give the
    // same solid.
    EXPECT_NEAR(VolumeOf(moved.Shape), VolumeOf(Cut(solid, beyond)), 1e-3) << angle;
  }
}

// What stands on a parabola so slender that its wall turns back within a thousandth of its length.
TEST(MovedFaces, EdgesFollowTightBends) {
  // The arch is y = 100 * (1 - x * x), so rise is its slope of 200 at the foot. At its tip the
  // radius is 1 / 200 = 0.005, a twentieth of the way.
  constexpr double width = 2, height = 100, way = 0.1, rise = 4 * height / width;
  TColgp_Array1OfPnt poles(1, 3);
  poles(1) = {-width / 2, 0, 0};
  poles(2) = {0, 2 * height, 0};
  poles(3) = {width / 2, 0, 0};
  const TopoDS_Edge arch = BRepBuilderAPI_MakeEdge(GeomConvert::CurveToBSplineCurve(new Geom_BezierCurve(poles))),
                    foot = BRepBuilderAPI_MakeEdge(poles(3), poles(1));
  const TopoDS_Face outline = BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(arch, foot));
  const MovedFacesResult moved = Move(BRepPrimAPI_MakePrism(outline, gp_Vec(0, 0, 10)), way);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  const double border = width + width / 2 * (std::sqrt(1 + rise * rise) + std::asinh(rise) / rise);
  // The outline's length times the way leaves out what its turns add, here in units of way
  // squared. The arch turns by twice the slope angle and adds half of that. Each of the two sharp
  // corners at the foot adds the tangent of half its turn, as the walls there are prolonged until
  // they meet.
  const double slope = std::atan(rise), corners = slope + 2 * std::tan((M_PI - slope) / 2);
  EXPECT_NEAR(VolumeOf(moved.Shape), (10 + 2 * way) * (width * height * 2 / 3 + border * way + corners * way * way), 1e-2);
}

// A bore leaves a round plate beside its rim, below the top, at a small angle. There the bent tip of their edge moves by more
// than its radius: along the plate by many times the way.
TEST(MovedFaces, EdgesMayMoveFartherThanTheyBend) {
  constexpr double way = 0.05;
  // Builds the plate as an offset of iWay should leave it: wider and thicker, with a narrower
  // bore. With 0 it gives the input, and with the full way the expected result.
  const auto makePlate = [](double iWay) {
    const gp_Ax2 axis({-20, 14.18, 3.28}, gp::DX());
    return Divide(
        Cut(MakeCylinder({0, 0, -iWay}, 15.8 + iWay, 3.8 + 2 * iWay), BRepPrimAPI_MakeCylinder(axis, 1.136 - iWay, 40).Shape()));
  };
  // An edge counts once for each face it belongs to. That is so in both plates, so their sums can
  // be compared.
  const auto lengthOf = [](const TopoDS_Shape& iShape) {
    GProp_GProps properties;
    BRepGProp::LinearProperties(iShape, properties);
    return properties.Mass();
  };
  const MovedFacesResult moved = Move(makePlate(0), way);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_TRUE(IsValid(moved.Shape));
  EXPECT_NEAR(lengthOf(moved.Shape), lengthOf(makePlate(way)), 1e-3);
}

// Faces that stay may have a slit, which bounds nothing, from one border to another.
TEST(MovedFaces, FacesKeepTheirSlits) {
  const TopoDS_Shape block = Cut(MakeBox({0, 0, 0}, {20, 10, 10}), MakeBox({5, 3, -1}, {15, 7, 4}));
  TopoDS_Face floor;
  // The pocket opens through the floor, which therefore has two borders, its own and that of the
  // opening.
  for (TopExp_Explorer face(block, TopAbs_FACE); face.More(); face.Next())
    if (face.Current().NbChildren() == 2) floor = TopoDS::Face(face.Current());
  // The slit has to end in corners that the floor already has, as new ones at the same places
  // wouldn't connect it with the borders. Gives a null vertex where the floor has no corner.
  const auto cornerAt = [&](const gp_Pnt& iPoint) {
    for (TopExp_Explorer vertex(floor, TopAbs_VERTEX); vertex.More(); vertex.Next())
      if (BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current())).IsEqual(iPoint, 1e-6)) return TopoDS::Vertex(vertex.Current());
    return TopoDS_Vertex();
  };
  const TopoDS_Edge slit = BRepBuilderAPI_MakeEdge(cornerAt({0, 0, 0}), cornerAt({5, 3, 0}));
  const BRep_Builder make;
  TopoDS_Wire border;
  make.MakeWire(border);
  // One wire takes the edges of both borders, and the slit, passed there and back, joins them. The
  // edges are read from the floor turned forward, so that their senses don't depend on its
  // orientation in the solid.
  for (TopExp_Explorer edge(floor.Oriented(TopAbs_FORWARD), TopAbs_EDGE); edge.More(); edge.Next())
    make.Add(border, edge.Current());
  make.Add(border, slit);
  make.Add(border, slit.Reversed());
  border.Closed(true);
  TopoDS_Shape slitFloor = floor.EmptyCopied();
  // Adding to a reversed shape turns the added part round. So the border is turned beforehand and
  // is stored as it was read.
  make.Add(slitFloor, floor.Orientation() == TopAbs_REVERSED ? border.Reversed() : border);
  BRepTools_ReShape change;
  change.Replace(floor, slitFloor);
  const TopoDS_Shape solid = change.Apply(block);
  const Handle(Geom_Surface) top = new Geom_Plane(gp_Pnt(0, 0, 11), gp::DZ());
  const MovedFacesResult moved = Resurface(solid, top, IsTop);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_TRUE(IsValid(moved.Shape));
  // The pocket ends at a height of 4, so the top is whole and its rise of 1 adds the full 20 by
  // 10.
  EXPECT_NEAR(VolumeOf(moved.Shape), VolumeOf(block) + 20 * 10, 1e-3);
}

// The side of a pyramid comes forward from its foot. It leaves the tip to the other three, which meet there as before.
TEST(MovedFaces, OtherSurfacesMayLeaveCorners) {
  constexpr double half = 10, higher = 12;  // where the new side would end
  const gp_Pnt tip(0, 0, 10), foot[] = {{-half, -half, 0}, {half, -half, 0}, {half, half, 0}, {-half, half, 0}};
  BRepBuilderAPI_Sewing skin;
  skin.Add(BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakePolygon(foot[0], foot[1], foot[2], foot[3], true).Wire()).Face());
  for (const int side : {0, 1, 2, 3})
    skin.Add(BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakePolygon(foot[side], foot[(side + 1) % 4], tip, true).Wire()).Face());
  skin.Perform();
  TopoDS_Solid pyramid = BRepBuilderAPI_MakeSolid(TopoDS::Shell(skin.SewedShape()));
  // The side to replace is chosen by its outward direction, so the faces have to be oriented
  // before the move.
  BRepLib::OrientClosedSolid(pyramid);
  FaceMoves moves{[](const TopoDS_Face&) { return 0; }};
  moves.Surface = [&](const TopoDS_Face& iFace) -> Handle(Geom_Surface) {
    // The side towards x leans by 45 degrees, so its normal has 0.71 along x. The other sides and
    // the foot have 0 or less.
    if (FindPointInside(iFace)->Outwards.X() < 0.5) return {};
    // On this plane 12 * (x - 10) + 10 * z = 0. It keeps the foot at x = 10 and passes above the
    // old tip, at z = 12 over the centre.
    return new Geom_Plane(gp_Pnt(half, 0, 0), gp_Dir(higher, 0, half));
  };
  moves.Reach = half;
  moves.LeavesCorners = true;
  const MovedFacesResult moved = MoveFaces(pyramid, moves);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_TRUE(IsValid(moved.Shape));
  // At height z the solid is 2 * (10 - z) wide and 20 - 11 * z / 6 long, which adds up to 12500 /
  // 9 from 0 to 10. It ends in a short ridge from x = 0 to 5 / 3, no longer in a point.
  EXPECT_NEAR(VolumeOf(moved.Shape), 12500. / 9, 1e-3);
}

// The lower half of a wall waves about its plane. The upper one leans about their common rim and meets it there all the same, not
// in a wavy line.
TEST(MovedFaces, WallsLeanAboutRimsOfRoughFaces) {
  constexpr double size = 10, rim = 5, wave = 0.005, lean = 0.05;
  constexpr int waves = 8;
  const TopoDS_Shape post = Fuse(MakeBox({0, 0, 0}, {size, size, rim}), MakeBox({0, 0, rim}, {size, size, size}));
  TColgp_Array2OfPnt poles(1, waves + 2, 1, waves + 2);
  TColStd_Array1OfReal knots(1, waves + 1);
  TColStd_Array1OfInteger multiplicities(1, waves + 1);
  multiplicities.Init(1);
  // With 3 at both ends and 1 at the 7 knots between, they add up to 13, which is what 10 poles of
  // degree 2 need.
  multiplicities(1) = multiplicities(waves + 1) = 3;
  for (int k = 0; k <= waves; k++) knots(k + 1) = size * k / waves;
  // Knots are 1.25 apart, and the poles lie at 0, 0.625, 1.875 and so on to 9.375 and 10, the
  // means of the knots they depend on. This makes y = u and z = v exact.
  const auto placeOf = [&](int iPole) {  // so that parameters are places
    return iPole == 1 ? 0 : iPole == waves + 2 ? size : size * (iPole - 1.5) / waves;
  };
  // Poles stand out and in by turns along y. The surface can't leave their hull, so it stays
  // within 0.005 of the wall's plane.
  for (int u = 1; u <= waves + 2; u++)
    for (int v = 1; v <= waves + 2; v++) poles(u, v) = gp_Pnt(size + (u % 2 ? wave : -wave), placeOf(u), placeOf(v));
  const Handle(Geom_Surface) lower = new Geom_BSplineSurface(poles, knots, knots, multiplicities, multiplicities, 2, 2);
  const BRep_Builder make;
  TopoDS_Face upper;
  // The builder writes into the faces, edges and corners that post is made of, so post has the
  // wave afterwards without being put together again.
  for (TopExp_Explorer each(post, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face& face = TopoDS::Face(each.Current());
    const FacePoint inside = *FindPointInside(face);
    if (inside.Outwards.X() < 0.5) continue;
    if (inside.Point.Z() > rim) {
      upper = face;
      continue;
    }
    for (TopExp_Explorer border(face, TopAbs_EDGE); border.More(); border.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(border.Current());
      double from = 0, to = 0;
      const Handle(Geom_Curve) line = BRep_Tool::Curve(edge, from, to);
      // The points at 0 and 1 give the direction of the line. As y and z are the surface's
      // parameters, the same line in the plane serves as the edge's curve on the surface, with the
      // same range.
      const gp_Pnt start = line->Value(0), next = line->Value(1);
      const gp_Dir2d way(next.Y() - start.Y(), next.Z() - start.Z());
      // The surface leaves the straight edge by up to 0.005. The tolerance of 0.01 on edge,
      // corners and face covers this, as validity depends on it.
      make.UpdateEdge(edge, new Geom2d_Line(gp_Pnt2d(start.Y(), start.Z()), way), lower, {}, 2 * wave);
      make.Range(edge, lower, {}, from, to);
      for (const TopoDS_Vertex& corner : {TopExp::FirstVertex(edge), TopExp::LastVertex(edge)})
        make.UpdateVertex(corner, 2 * wave);
    }
    make.UpdateFace(face, lower, {}, 2 * wave);
  }
  ASSERT_TRUE(IsValid(post));
  TopoDS_Shape shape = post;
  // Takes its input from shape and leaves the result there, so that the second move goes on from
  // the outcome of the first.
  const auto moveAndCheck = [&](const std::function<Handle(Geom_Surface)(const TopoDS_Face&)>& iNew) {
    FaceMoves moves{[](const TopoDS_Face&) { return 0.; }};
    moves.Surface = iNew;
    moves.Reach = lean * size;
    const MovedFacesResult moved = MoveFaces(shape, moves);
    ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
    shape = moved.Shape;
    EXPECT_TRUE(IsValid(shape));
    double farthest = 0;  // from the levels of the old edges
    for (TopExp_Explorer border(shape, TopAbs_EDGE); border.More(); border.Next()) {
      const BRepAdaptor_Curve curve(TopoDS::Edge(border.Current()));
      const double low = curve.FirstParameter(), length = curve.LastParameter() - low;
      if (std::abs(curve.Value(low).Z() - curve.Value(low + length).Z()) > rim / 2) continue;  // upright
      for (const double share : {0., 0.3, 0.55, 1.}) {
        // The old edges lay at heights 0, 5 and 10, so their levels are 0, 1 and 2. A point at
        // 5.01 would have the level 1.002 and be 0.002 off.
        const double levels = curve.Value(low + share * length).Z() / rim;
        farthest = std::max(farthest, std::abs(levels - std::round(levels)));
      }
    }
    EXPECT_LT(farthest, 1e-6);
  };
  // The post itself is moved here, so the face found above can be recognised. The second move
  // works on a result and goes by the normals instead.
  moveAndCheck([&](const TopoDS_Face& iFace) {
    return iFace.IsSame(upper) ? new Geom_Plane(gp_Pnt(size, 0, rim), gp_Dir(1, 0, lean)) : Handle(Geom_Surface)();
  });
  // Then the wall beside both: their edge only gets shorter.
  const Handle(Geom_Surface) beside = new Geom_Plane(gp_Pnt(0, 0, 0), gp_Dir(0, -1, lean));
  moveAndCheck(
      [&](const TopoDS_Face& iFace) { return FindPointInside(iFace)->Outwards.Y() < -0.5 ? beside : Handle(Geom_Surface)(); });
}

// The two halves of a lid lie at slightly different heights, as in files of little precision. Their corners close all the same.
TEST(MovedFaces, SmallGapsStayClosed) {
  constexpr double gap = 0.008, offset = 0.05;
  // Where the halves meet at x = 1, one lies at 1 and the other at 1.008, while the walls beside
  // them have their corner at 1.004. No single corner there lies exactly on all of its faces.
  const std::vector<std::vector<gp_Pnt>> outlines = {
      {{0, 0, 0}, {0, 1, 0}, {2, 1, 0}, {2, 0, 0}},
      {{0, 0, 0}, {0, 0, 1}, {0, 1, 1}, {0, 1, 0}},
      {{2, 0, 0}, {2, 1, 0}, {2, 1, 1 + gap}, {2, 0, 1 + gap}},
      {{0, 0, 1}, {1, 0, 1}, {1, 1, 1}, {0, 1, 1}},
      {{1, 0, 1 + gap}, {2, 0, 1 + gap}, {2, 1, 1 + gap}, {1, 1, 1 + gap}},
      {{0, 0, 0}, {2, 0, 0}, {2, 0, 1 + gap}, {1, 0, 1 + gap / 2}, {0, 0, 1}},
      {{0, 1, 0}, {0, 1, 1}, {1, 1, 1 + gap / 2}, {2, 1, 1 + gap}, {2, 1, 0}},
  };
  BRepBuilderAPI_Sewing sewing(2 * gap);
  for (const std::vector<gp_Pnt>& outline : outlines) {
    BRepBuilderAPI_MakePolygon border;
    for (const gp_Pnt& corner : outline) border.Add(corner);
    border.Close();
    sewing.Add(BRepBuilderAPI_MakeFace(border.Wire()));
  }
  sewing.Perform();
  const TopoDS_Shape solid = BRepBuilderAPI_MakeSolid(TopoDS::Shell(sewing.SewedShape()));
  // The gaps remain in the geometry, but the tolerances no longer tell of them.
  ShapeFix_ShapeTolerance().SetTolerance(solid, 1e-7);  // as who reads a file believes it
  const MovedFacesResult moved = Move(solid, offset);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_TRUE(IsValid(moved.Shape));
}

// Two blocks that touch along an edge grow together there, or part from each other.
TEST(MovedFaces, PartsThatTouchAlongAnEdgeGrowTogetherOrPart) {
  constexpr double a = 10, height = 4;
  const TopoDS_Shape blocks = Fuse(MakeBox({0, 0, 0}, {a, a, height}), MakeBox({a, a, 0}, {2 * a, 2 * a, height}));
  BRep_Builder builder;
  TopoDS_Shell skin;
  builder.MakeShell(skin);
  // All faces go into one shell, though the blocks have just an edge in common. That edge then
  // belongs to four faces, not two.
  for (TopExp_Explorer face(blocks, TopAbs_FACE); face.More(); face.Next()) builder.Add(skin, face.Current());
  const TopoDS_Shape solid = BRepBuilderAPI_MakeSolid(skin);
  for (const double offset : {0.5, -0.5}) {
    const MovedFacesResult moved = Move(solid, offset);
    ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
    EXPECT_TRUE(IsValid(moved.Shape));
    // Grown by 0.5, both corners pass the old common edge by 0.5 in x and y, so they overlap in a
    // square of 1 by 1: the section is 2 * 121 - 1 = 241. Shrunk, the blocks lie apart and share
    // nothing.
    const double common = offset > 0 ? 4 * offset * offset : 0;
    EXPECT_NEAR(VolumeOf(moved.Shape), (2 * std::pow(a + 2 * offset, 2) - common) * (height + 2 * offset), 1e-6);
  }
}

// A lens of 4 by 0.14 in the top, as fillets leave it where they meet: its ripples are 0.0001 high, but bend with a radius of
// 0.1.
TEST(MovedFaces, SliversWithRipplesVanish) {
  constexpr int count = 23, degree = 3;
  constexpr double height = 10, width = 0.2, ripple = 3e-4;
  TColStd_Array1OfReal along(1, 2), across(1, count - degree + 1);
  TColStd_Array1OfInteger alongTimes(1, 2), acrossTimes(1, across.Upper());
  // The 21 knots are 0.01 apart, from -0.1 to 0.1. Indices beyond the ends give the end knots.
  const auto knot = [&](int i) { return width * (std::clamp(i, 0, count - degree) / double(count - degree) - 0.5); };
  along(1) = -3;
  along(2) = 3;
  alongTimes.Init(2);
  acrossTimes.Init(1);
  acrossTimes(1) = acrossTimes(across.Upper()) = degree + 1;
  for (int i = 1; i <= across.Upper(); i++) across(i) = knot(i - 1);
  TColgp_Array2OfPnt poles(1, 2, 1, count);
  // Poles lie 0.0003 above and below the top by turns. At an inner knot a cubic spline weighs
  // three of them by 1, 4 and 1 sixths, so (4 - 1 - 1) / 6, a third of the height, is left.
  for (int i = 1; i <= count; i++)
    for (const int end : {1, 2})
      poles(end, i) = gp_Pnt(along(end), (knot(i - 4) + knot(i - 3) + knot(i - 2)) / 3, height + (i % 2 ? ripple : -ripple));
  const Handle(Geom_BSplineSurface) surface = new Geom_BSplineSurface(poles, along, across, alongTimes, acrossTimes, 1, degree);
  BRepBuilderAPI_MakeWire border;
  for (const double side : {-1., 1.})  // seen from above counter-clockwise
    border.Add(BRepBuilderAPI_MakeEdge(
        GCE2d_MakeArcOfCircle(gp_Pnt2d(2 * side, 0), gp_Pnt2d(0, 0.07 * side), gp_Pnt2d(-2 * side, 0)).Value(), surface));
  const TopoDS_Face lens = BRepBuilderAPI_MakeFace(surface, border.Wire());
  // The edges were made from curves in the surface's parameters and have no curves in space yet,
  // which the sewing works with.
  BRepLib::BuildCurves3d(lens);

  const TopoDS_Shape box = MakeBox({-20, -10, 0}, {20, 10, height});
  // Wide enough for the ripples, by which the border of the lens misses the plane of the top.
  BRepBuilderAPI_Sewing sewing(1e-3);
  sewing.Add(lens);
  for (TopExp_Explorer face(box, TopAbs_FACE); face.More(); face.Next()) {
    const auto plane = Handle(Geom_Plane)::DownCast(BRep_Tool::Surface(TopoDS::Face(face.Current())));
    if (!IsTop(plane->Pln())) {
      sewing.Add(face.Current());
      continue;
    }
    BRepBuilderAPI_MakeFace top(TopoDS::Face(face.Current()));
    // The same border surrounds the lens but bounds a hole in the top, so it has to run the other
    // way here.
    top.Add(TopoDS::Wire(border.Wire().Reversed()));
    sewing.Add(top.Face());
  }
  sewing.Perform();
  TopoDS_Solid solid = BRepBuilderAPI_MakeSolid(TopoDS::Shell(sewing.SewedShape()));
  BRepLib::OrientClosedSolid(solid);
  // Either way is longer than the radius of the ripples, so the lens can't follow. The top closes
  // over it, and the volume is that of a plain box.
  for (const double way : {0.5, -0.5}) {
    const MovedFacesResult moved = Move(solid, way);
    ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
    EXPECT_TRUE(IsValid(moved.Shape));
    EXPECT_NEAR(VolumeOf(moved.Shape), (40 + 2 * way) * (20 + 2 * way) * (height + 2 * way), 1e-3);
  }
}

// Its mouth moves far, as it leaves the dome at a small angle.
TEST(MovedFaces, ABoreInADomeNarrows) {
  constexpr double radius = 1.3, apart = 13.2, round = 15, slope = 0.05;
  const TopoDS_Shape half = Cut(BRepPrimAPI_MakeSphere(round).Shape(), MakeBox({-20, -20, -20}, {20, 20, 0}));
  const TopoDS_Shape dome = Divide(Cut(half, MakeCylinder({apart, 0, -5}, radius, 30)));
  // The height where the bore comes out on the side nearest to the centre, at x = 11.9: sqrt(225 -
  // 141.61) = 9.13.
  const double top = std::sqrt(round * round - (apart - radius) * (apart - radius));
  const gp_Ax3 axis({apart, 0, top}, gp::DZ());
  FaceMoves moves{[](const TopoDS_Face&) { return 0.; }};
  moves.Surface = [&](const TopoDS_Face& iFace) {
    const bool isBore = BRepAdaptor_Surface(iFace, false).GetType() == GeomAbs_Cylinder;
    // The cone has the bore's radius at that height and narrows downwards, to 1.3 - 0.05 * 9.13 =
    // 0.84 at the foot. The change of 0.46 there is the reach below.
    return isBore ? Handle(Geom_Surface)(new Geom_ConicalSurface(axis, std::atan(slope), radius)) : nullptr;
  };
  moves.Reach = slope * top;
  moves.Tolerance = 1e-4;
  const MovedFacesResult narrowed = MoveFaces(dome, moves);
  ASSERT_FALSE(narrowed.Shape.IsNull()) << narrowed.Reason;
  EXPECT_TRUE(IsValid(narrowed.Shape));
  EXPECT_GT(VolumeOf(narrowed.Shape), VolumeOf(dome) + 1);
}

// The free form over a wall is extended for the wall's first new place, which is enough for the next ones.
TEST(MovedFaces, FreeFormsDontGrowWithEachMoveBesideThem) {
  TColgp_Array1OfPnt wave(1, 4);
  wave(1) = {0, 0, 10};
  wave(2) = {3, 0, 12};
  wave(3) = {7, 0, 8};
  wave(4) = {10, 0, 11};
  BRepBuilderAPI_MakeWire border(BRepBuilderAPI_MakeEdge(new Geom_BezierCurve(wave)).Edge());
  border.Add(BRepBuilderAPI_MakePolygon({10, 0, 11}, {10, 0, 0}, {0, 0, 0}, {0, 0, 10}).Wire());
  const TopoDS_Shape block = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(border.Wire(), true).Face(), gp_Vec(0, 10, 0)).Shape();
  TopoDS_Shape solid = BRepBuilderAPI_NurbsConvert(block, true).Shape();
  std::vector<int> poles;
  for (const double slope : {0.01, 0.02, 0.03}) {
    FaceMoves moves{[](const TopoDS_Face&) { return 0.; }};
    moves.Surface = [&](const TopoDS_Face& iFace) {
      const bool isWall = FindPointInside(iFace)->Outwards.X() > 0.9;
      // The wall goes to x = 10 + slope * z. At its top, about 11 high, it moves by 0.11 from one
      // pass to the next, well within the reach.
      return isWall ? Handle(Geom_Surface)(new Geom_Plane(gp_Pnt(10, 0, 0), gp_Dir(1, 0, -slope))) : nullptr;
    };
    moves.Reach = 0.25;
    moves.Tolerance = 1e-4;
    const MovedFacesResult moved = MoveFaces(solid, moves);
    ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
    EXPECT_TRUE(IsValid(moved.Shape));
    solid = moved.Shape;
    // Starts at 0 and collects the largest number of poles in one face. The reference stays good
    // through this pass, as the vector doesn't grow before the next one.
    int& most = poles.emplace_back();
    for (TopExp_Explorer face(solid, TopAbs_FACE); face.More(); face.Next())
      if (const auto spline = Handle(Geom_BSplineSurface)::DownCast(BRep_Tool::Surface(TopoDS::Face(face.Current())));
          !spline.IsNull())
        most = std::max(most, spline->NbUPoles() * spline->NbVPoles());
  }
  EXPECT_GT(poles[0], 0);
  // Extending the roof again with each move would add poles from pass to pass.
  EXPECT_EQ(poles[2], poles[0]);
}

// A cone may go round its axis by more than three quarters: what lies opposite to its middle hasn't passed the axis.
TEST(MovedFaces, WideConesAreTheSameAsSplines) {
  const TopoDS_Shape cone = BRepPrimAPI_MakeCone(10, 6, 5, 1.7 * M_PI).Shape();
  for (const double offset : {0.5, -0.5}) {
    // A spline surface carries no axis, so the converted cone is moved without one and its volume
    // checks that of the true cone.
    const MovedFacesResult moved = Move(cone, offset), spline = Move(BRepBuilderAPI_NurbsConvert(cone, true).Shape(), offset);
    ASSERT_FALSE(moved.Shape.IsNull() || spline.Shape.IsNull()) << moved.Reason << spline.Reason;
    EXPECT_TRUE(IsValid(spline.Shape));
    EXPECT_NEAR(VolumeOf(spline.Shape), VolumeOf(moved.Shape), 1e-3);
  }
}

// Beside a notch below a leaning ledge. The strip is bounded by two upright edges of which one reaches higher, and both pass each
// other at once.
TEST(MovedFaces, ANarrowStripVanishesBetweenEdgesOfUnequalHeight) {
  const auto makePrism = [](const std::vector<gp_Pnt>& iCorners, const gp_Vec& iWay) -> TopoDS_Shape {
    BRepBuilderAPI_MakePolygon section;
    for (const gp_Pnt& corner : iCorners) section.Add(corner);
    section.Close();
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire(), true).Face(), iWay);
  };
  const TopoDS_Shape block = makePrism({{0, 0, 0}, {4.35, 0, 0}, {2, 4, 0}, {0, 4, 0}}, {0, 0, 3});
  // The notch ends at y = 2.2, where the slanted wall is at x = 3.0575, so a strip 0.0575 wide is
  // left beside the notch's side at x = 3. That edge ends at z = 0.7, while the one on the slanted
  // wall reaches the ledge at 0.9875.
  const TopoDS_Shape notch = makePrism({{3, -1, -1}, {3, -1, 0.7}, {3.5, -1, 3.2}, {9, -1, 3.2}, {9, -1, -1}}, {0, 3.2, 0});
  // Afterwards the notch ends at y = 2.3 with its side at x = 2.9, but the slanted wall is at
  // about 2.88 there. The two edges have changed places, so no strip is left.
  const MovedFacesResult moved = Move(Cut(block, notch), -0.1);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_TRUE(IsValid(moved.Shape));
  // Neither the block nor the notch has the strip by itself, so they can be moved one by one and
  // then cut. What shrinks the solid makes the notch grow, hence the opposite sign.
  EXPECT_NEAR(VolumeOf(moved.Shape), VolumeOf(Cut(Move(block, -0.1).Shape, Move(notch, 0.1).Shape)), 1e-6);
}
