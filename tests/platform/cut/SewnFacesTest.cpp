/*
 * Builds small faces by hand with Open CASCADE and compares what AreFacesValid, IsStillValid and
 * SettleNewFaces say of them with a verdict known from the geometry. The first judges faces as
 * they are, the second a shape against the one before it, and the third may also move an edge's
 * curve in place to make a face fit. Outer borders run counter-clockwise and holes clockwise
 * unless the direction itself is tested, since a wrong turn alone makes a face invalid. Tolerances
 * are set directly on shared vertices and edges, so cases that differ in them build their shape
 * anew.
 */
#include "cut/SewnFaces.h"

#include <gtest/gtest.h>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepLib.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Circle.hxx>
#include <GeomAPI.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <gp_Circ.hxx>
#include <gp_Cylinder.hxx>
#include <gp_Pln.hxx>
#include <gp_Sphere.hxx>

namespace {

struct Hole {
  double X, Y, Radius;
};

// A plate of 100 x 100 with 49 holes of radius 3, and one more.
TopoDS_Face MakePlate(const Hole& iExtra) {
  BRepBuilderAPI_MakeFace face(gp_Pln(), 0, 100, 0, 100);
  const auto add = [&](const Hole& iHole) {
    // The axis points down, so the circle runs clockwise seen from above and has the plate on its
    // left. Add takes the wire as it is drawn; the other direction would be a fault of its own.
    const gp_Circ circle(gp_Ax2(gp_Pnt(iHole.X, iHole.Y, 0), -gp::DZ()), iHole.Radius);
    face.Add(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(circle)));
  };
  // Centres stand at 12, 24 and so on to 84 both ways: i = 8 is column 1 and row 1, hence (24,
  // 24). Neighbours are 12 apart, which leaves 6 between their rims.
  for (int i = 0; i < 49; i++) add({12.0 + 12 * (i % 7), 12.0 + 12 * (i / 7), 3});
  add(iExtra);
  return face;
}

// Its top face has edges that don't lie on it.
TopoDS_Shape LiftTop(const TopoDS_Shape& iBox) {
  const Handle(BRepTools_ReShape) exchange = new BRepTools_ReShape;
  TopoDS_Shape top;
  // The loop ends on the last face, which for a box is the one at z = 1. Taken forward, it hands
  // on its wires as they are; a reversed one would turn them.
  for (TopExp_Explorer face(iBox, TopAbs_FACE); face.More(); face.Next()) top = face.Current().Oriented(TopAbs_FORWARD);
  TopoDS_Face lifted;
  // The plane is z - 1.1 = 0, so the edges hung on it are 0.1 away while the face allows 1e-7.
  // They are still the ones that the walls use, so the solid stays closed.
  BRep_Builder().MakeFace(lifted, new Geom_Plane(0, 0, 1, -1.1), 1e-7);
  for (TopoDS_Iterator wire(top); wire.More(); wire.Next()) BRep_Builder().Add(lifted, wire.Value());
  exchange->Replace(top, lifted);
  return exchange->Apply(iBox);
}

}  // namespace

TEST(SewnFaces, OnlyFaultsThatAreNewMakeASolidInvalid) {
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(1, 1, 1).Solid(), lifted = LiftTop(box);
  // The shape to judge comes first, the earlier one second. A fault counts only if the earlier
  // shape doesn't have it, which is why the lifted box passes against itself but not against the
  // sound one.
  EXPECT_TRUE(IsStillValid(box, lifted));
  EXPECT_FALSE(IsStillValid(lifted, box));
  EXPECT_TRUE(IsStillValid(lifted, lifted));
}

TEST(SewnFaces, FaultsAmongManyOutlinesAreFound) {
  // The nearest centre decides: (18, 18) is 8.5 from four others, more than the two radii of 3
  // together, while (50, 48) is only 2 from (48, 48). At x = 99 a radius of 3 reaches 102, beyond
  // the border at 100.
  const struct {
    Hole Extra;
    bool IsValid;
  } cases[] = {
      {{18, 18, 3}, true},   // between four others
      {{50, 48, 3}, false},  // across another one
      {{48, 48, 2}, false},  // within it
      {{99, 54, 3}, false},  // across the outer border
      {{120, 54, 3}, false}  // beyond it
  };
  for (const auto& [extra, isValid] : cases) EXPECT_EQ(AreFacesValid({MakePlate(extra)}), isValid) << extra.X << " " << extra.Y;
}

// The poles of its spline lie beyond the border, and it comes first.
TEST(SewnFaces, AHoleBesideTheBorderIsNotTakenForTheOuterOutline) {
  // The circle itself ends at x = 99 and is inside. Neither the reach of its poles nor its place
  // in the list may make it the outer outline.
  const Handle(Geom_Circle) circle = new Geom_Circle(gp_Ax2(gp_Pnt(96, 54, 0), -gp::DZ()), 3);
  const TopoDS_Face plate = MakePlate({18, 18, 3});
  // The copy keeps the surface but has no wires, so the order can be chosen here: first the new
  // hole, then the border and the holes of the plate.
  TopoDS_Shape face = plate.EmptyCopied();
  BRep_Builder().Add(face, BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(GeomConvert::CurveToBSplineCurve(circle))));
  for (TopoDS_Iterator wire(plate); wire.More(); wire.Next()) BRep_Builder().Add(face, wire.Value());
  EXPECT_TRUE(AreFacesValid({face}));
}

// A square of which one side sags down to another one, or starts along a third one.
TEST(SewnFaces, AnOutlineThatHardlyMissesItselfIsValid) {
  // The curved side is lowest in its middle, at y = 5 + Pole.Y / 2: a pole at -9.999 leaves 0.0005
  // above the bottom edge, one at -10.001 ends 0.0005 below it. The pole (12, 0) makes the side
  // bulge beyond x = 10 and come back across the right edge at about y = 5.9, whereas (9.9, 0.1)
  // starts almost along that edge but stays left of it.
  const struct {
    gp_Pnt Pole;
    bool IsValid;
  } cases[] = {{{5, -9.999, 0}, true}, {{5, -10.001, 0}, false}, {{9.9, 0.1, 0}, true}, {{12, 0, 0}, false}};
  for (const auto& [pole, isValid] : cases) {
    TColgp_Array1OfPnt poles(1, 3);
    poles(1) = gp_Pnt(10, 10, 0);
    poles(2) = pole;
    poles(3) = gp_Pnt(0, 10, 0);
    const auto line = [](double iX, double iY, double iToX, double iToY) {
      return BRepBuilderAPI_MakeEdge(gp_Pnt(iX, iY, 0), gp_Pnt(iToX, iToY, 0)).Edge();
    };
    const Handle(Geom_BSplineCurve) side = GeomConvert::CurveToBSplineCurve(new Geom_BezierCurve(poles));
    BRepBuilderAPI_MakeWire outline(line(0, 0, 10, 0), line(10, 0, 10, 10), BRepBuilderAPI_MakeEdge(side), line(0, 10, 0, 0));
    // With false the face keeps the direction of the wire as drawn instead of being turned to
    // enclose the finite side.
    EXPECT_EQ(AreFacesValid({BRepBuilderAPI_MakeFace(gp_Pln(), outline.Wire(), false).Face()}), isValid)
        << pole.X() << " " << pole.Y();
  }
}

// One end of a narrow strip is drawn beside its corner on the free surface, and wide enough for that. The corner isn't.
TEST(SewnFaces, AnEdgeMayBeWiderThanTheCornerThatItMisses) {
  constexpr double gap = 1e-3;
  const Handle(Geom_Surface) strip =
      GeomConvert::SurfaceToBSplineSurface(new Geom_RectangularTrimmedSurface(new Geom_Plane(gp::XOY()), 0, 10, 0, 30 * gap));
  // UpdateVertex and UpdateEdge only ever raise a tolerance, and they change the face in place.
  // Each width therefore needs a new face.
  for (const double width : {1e-7, 2 * gap}) {
    const TopoDS_Face face = BRepBuilderAPI_MakeFace(strip, 1e-7);
    const TopoDS_Edge edge = TopoDS::Edge(TopExp_Explorer(face, TopAbs_EDGE).Current());
    double from = 0, to = 0;
    const Handle(Geom2d_Curve) line = BRep_Tool::CurveOnSurface(edge, face, from, to);
    const gp_Vec2d along(line->Value(from), line->Value(to));
    // The curve on the surface slides 1e-3 along itself, so its ends miss both corners by that
    // much. The edge's own tolerance of 2e-3 covers the shift in either case; what differs is
    // whether the corners cover it, too.
    BRep_Builder().UpdateEdge(edge, Handle(Geom2d_Curve)::DownCast(line->Translated(gap * along.Normalized())), face, 2 * gap);
    for (const TopoDS_Vertex& corner : {TopExp::FirstVertex(edge), TopExp::LastVertex(edge)})
      BRep_Builder().UpdateVertex(corner, width);
    EXPECT_EQ(AreFacesValid({face}), width > gap);
    // Open CASCADE's own check has to agree in both cases.
    EXPECT_EQ(BRepCheck_Analyzer(face).IsValid(), width > gap);
  }
}

// A triangle with a tiny loop in one of its corners.
TEST(SewnFaces, WhatCrossesItselfWithinAVertexIsValid) {
  for (const double tolerance : {1e-7, 1e-2}) {
    // The curve meets itself at about (9.9995, 10.0003), some 0.0006 from the first pole, and no
    // pole is more than 0.0023 from there. A corner with a tolerance of 1e-2 swallows the whole
    // loop, one with 1e-7 none of it.
    TColgp_Array1OfPnt poles(1, 4);
    poles(1) = gp_Pnt(10, 10, 0);
    poles(2) = gp_Pnt(9.998, 10.001, 0);
    poles(3) = gp_Pnt(10.001, 10.001, 0);
    poles(4) = gp_Pnt(9.999, 10, 0);
    const Handle(Geom_BSplineCurve) loop = GeomConvert::CurveToBSplineCurve(new Geom_BezierCurve(poles));
    BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(gp_Pnt(0, 0, 0), poles(1)), BRepBuilderAPI_MakeEdge(loop),
                                    BRepBuilderAPI_MakeEdge(poles(4), gp_Pnt(0, 10, 0)),
                                    BRepBuilderAPI_MakeEdge(gp_Pnt(0, 10, 0), gp_Pnt(0, 0, 0)));
    const TopoDS_Face face = BRepBuilderAPI_MakeFace(gp_Pln(), outline.Wire(), false);
    for (TopExp_Explorer corner(face, TopAbs_VERTEX); corner.More(); corner.Next())
      BRep_Builder().UpdateVertex(TopoDS::Vertex(corner.Current()), tolerance);
    EXPECT_EQ(AreFacesValid({face}), tolerance > 1e-3);
  }
}

TEST(SewnFaces, OutlinesHaveTheFaceOnTheirLeft) {
  const auto holeIn = [](const gp_Dir& iAxis) {
    BRepBuilderAPI_MakeFace face(gp_Pln(), 0, 10, 0, 10);
    face.Add(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(gp_Pnt(5, 5, 0), iAxis), 3))));
    return face.Face();
  };
  const auto discOf = [](const gp_Dir& iAxis) {
    const TopoDS_Edge rim = BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(gp_Pnt(), iAxis), 3));
    return BRepBuilderAPI_MakeFace(gp_Pln(), BRepBuilderAPI_MakeWire(rim), false).Face();
  };
  // The last two have borders that can't simply be followed round: at the pole the sphere's upper
  // border shrinks to a point, and the full cylinder runs along its seam twice, once each way.
  const struct {
    TopoDS_Face Face;
    bool IsValid;
  } cases[] = {
      {holeIn(-gp::DZ()), true},
      {holeIn(gp::DZ()), false},
      {discOf(gp::DZ()), true},
      {discOf(-gp::DZ()), false},
      {BRepBuilderAPI_MakeFace(gp_Sphere(gp_Ax3(), 5), 0, 1, 0, M_PI / 2), true},    // with a pole
      {BRepBuilderAPI_MakeFace(gp_Cylinder(gp_Ax3(), 5), 0, 2 * M_PI, 0, 1), true},  // with a seam
  };
  for (const auto& [face, isValid] : cases) EXPECT_EQ(AreFacesValid({face}), isValid);
}

// Between the corners of a hole that reaches from corner to corner the plate is two.
TEST(SewnFaces, AHoleMayTouchTheBorderOnce) {
  const auto vertexAt = [](double x, double y) { return BRepBuilderAPI_MakeVertex(gp_Pnt(x, y, 0)).Vertex(); };
  const auto outline = [](const std::vector<TopoDS_Vertex>& corners) {
    BRepBuilderAPI_MakeWire wire;
    // The modulo leads the last edge back to the first corner, which closes the wire.
    for (std::size_t i = 0; i < corners.size(); i++)
      wire.Add(BRepBuilderAPI_MakeEdge(corners[i], corners[(i + 1) % corners.size()]));
    return wire.Wire();
  };
  // Both outlines get these same vertices, so where they touch they share a corner and don't
  // merely come close.
  const TopoDS_Vertex low = vertexAt(0, 0), high = vertexAt(10, 10);
  for (const auto& [end, isValid] : {std::pair(vertexAt(9, 9), true), std::pair(high, false)}) {
    BRepBuilderAPI_MakeFace plate(gp_Pln(), outline({low, vertexAt(10, 0), high, vertexAt(0, 10)}));
    plate.Add(outline({low, vertexAt(4, 6), end, vertexAt(6, 4)}));
    EXPECT_EQ(AreFacesValid({plate}), isValid);
  }
}

// It did so before, and a border that has changed elsewhere isn't to blame.
TEST(SewnFaces, AHoleMayTouchTheBorderAsBefore) {
  TopoDS_Vertex corners[7];
  const gp_Pnt points[] = {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {5, 10, 0}, {0, 5, 0}, {4, 6, 0}, {6, 4, 0}};
  for (int i = 0; i < 7; i++) corners[i] = BRepBuilderAPI_MakeVertex(points[i]);
  const auto outline = [&](const std::vector<int>& iPlaces) {
    BRepBuilderAPI_MakeWire wire;
    for (std::size_t i = 0; i < iPlaces.size(); i++)
      wire.Add(BRepBuilderAPI_MakeEdge(corners[iPlaces[i]], corners[iPlaces[(i + 1) % iPlaces.size()]]));
    return wire.Wire();
  };
  BRepBuilderAPI_MakeFace plate(gp_Pln(), outline({0, 1, 2, 3, 4}));
  plate.Add(outline({0, 5, 2, 6}));
  // The hole touches the border at corners 0 and 2. Leaving out the edge from 3 to 4 changes
  // neither place, but the edge from 1 to 2 ends in one of them, so that this touch counts as new.
  for (const auto& [changed, isValid] : {std::pair(3, true), std::pair(1, false)}) {  // the corner where the new edge begins
    TopoDS_Compound old;
    BRep_Builder().MakeCompound(old);
    // The old shape holds the very same edges, not copies. The one left out is thereby the only
    // new one.
    for (TopExp_Explorer edge(plate, TopAbs_EDGE); edge.More(); edge.Next())
      if (!TopExp::FirstVertex(TopoDS::Edge(edge.Current())).IsSame(corners[changed])) BRep_Builder().Add(old, edge.Current());
    EXPECT_EQ(SettleNewFaces({plate}, old, 1e-2).empty(), isValid);
  }
}

// Half a pipe with a hole in its wall, above it, or in the half that isn't there.
TEST(SewnFaces, HolesOfACurvedFaceLieWithinIt) {
  const struct {
    double Angle, Height;
    bool IsValid;
  } cases[] = {{1, 5, true}, {1, 12, false}, {4, 5, false}};
  for (const auto& [angle, height, isValid] : cases) {
    BRepBuilderAPI_MakeFace face(gp_Cylinder(gp_Ax3(), 5), 0, M_PI, 0, 10);
    // The circle is drawn in the surface's parameters, angle and height, and runs clockwise there
    // as a hole must. The half pipe covers angles from 0 to pi and heights from 0 to 10, so an
    // angle of 4 is past its end.
    const Handle(Geom2d_Circle) circle = new Geom2d_Circle(gp_Ax2d(gp_Pnt2d(angle, height), gp_Dir2d(1, 0)), 0.2, false);
    const TopoDS_Edge rim = BRepBuilderAPI_MakeEdge(circle, BRep_Tool::Surface(face));
    // An edge made from a curve on a surface has no curve in space until this call.
    BRepLib::BuildCurve3d(rim);
    face.Add(BRepBuilderAPI_MakeWire(rim));
    EXPECT_EQ(AreFacesValid({face}), isValid) << angle << " " << height;
  }
}

// A border that sags down to another one touches it at their vertex. It ends a little beyond that, and so crosses the other one
// beside it. Its poles are close to each other there. It may be drawn on the plane, too.
TEST(SewnFaces, BordersComeToTheirVerticesWithoutABend) {
  // With s = 1 - t the border runs at x = 10 s and about y = 10 s² - 2e-5, so it crosses the
  // bottom edge at s = 0.0014, x = 0.014. That is far outside the corner's tolerance of 4e-5,
  // which therefore can't excuse it.
  const double missed = 2e-5;
  TColgp_Array1OfPnt poles(1, 3);
  poles(1) = gp_Pnt(10, 10, 0);
  poles(2) = gp_Pnt(5, -missed, 0);
  poles(3) = gp_Pnt(0, -missed, 0);
  const Handle(Geom_BSplineCurve) drawn = GeomConvert::CurveToBSplineCurve(new Geom_BezierCurve(poles));
  // New knots keep the shape but crowd the poles: the last two are then 0.005 apart. Moving only
  // the last one by 2e-5 would turn the end by about 0.004, far more than the 1e-5 allowed below.
  for (const double knot : {0.5, 0.99, 0.999}) drawn->InsertKnot(knot);
  for (const bool isOnPlane : {false, true}) {
    const TopoDS_Vertex corners[] = {BRepBuilderAPI_MakeVertex(gp_Pnt(0, 0, 0)), BRepBuilderAPI_MakeVertex(gp_Pnt(10, 0, 0)),
                                     BRepBuilderAPI_MakeVertex(gp_Pnt(10, 10, 0))};
    // This has to come before the edge is made, as the curve ends 2e-5 from the corner and must be
    // within its tolerance.
    BRep_Builder().UpdateVertex(corners[0], 2 * missed);
    const TopoDS_Edge border = BRepBuilderAPI_MakeEdge(drawn, corners[2], corners[0]);
    BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(corners[0], corners[1]),
                                    BRepBuilderAPI_MakeEdge(corners[1], corners[2]), border);
    const TopoDS_Face face = BRepBuilderAPI_MakeFace(gp_Pln(), outline.Wire(), false);
    if (isOnPlane) BRep_Builder().UpdateEdge(border, GeomAPI::To2d(drawn, gp_Pln()), face, BRep_Tool::Tolerance(border));
    EXPECT_FALSE(AreFacesValid({face}));
    EXPECT_TRUE(SettleNewFaces({face}, {}, 1e-2).empty()) << isOnPlane;
    double from = 0, to = 0;
    // Settling has changed the edge itself, so its curve is read again. It has to end in the
    // corner and keep its old direction along the way, up to the end.
    const Handle(Geom_Curve) settled = BRep_Tool::Curve(border, from, to);
    EXPECT_LT(settled->Value(to).Distance(gp_Pnt()), 1e-12);
    for (const double at : {0.1, 0.9, 0.995, 1.0}) EXPECT_LT(settled->DN(at, 1).Angle(drawn->DN(at, 1)), 1e-5) << at;
  }
}
