#include "engine/PreciseTraces.h"

#include <gtest/gtest.h>

#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BezierCurve.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Face.hxx>
#include <cmath>
#include <gp_Pln.hxx>
#include <vector>

#include "support/Solids.h"

// A hyperbola between two faces of one plane hardly gives its ends any parameters. Quick integrals, which look at few places of
// an edge, miss a good part of both faces.
TEST(PreciseTraces, FreeEdgesBetweenFacesThatTouchGetPlacesWhereTheyBend) {
  constexpr double weight = 200, rough = 1e-4;
  TColgp_Array1OfPnt poles(1, 3);
  poles(1) = gp_Pnt(0, 0, 0);
  poles(2) = gp_Pnt(5, 5, 0);
  poles(3) = gp_Pnt(10, 0, 0);
  TColStd_Array1OfReal weights(1, 3), knots(1, 2);
  weights.Init(1);
  weights(2) = weight;
  knots(1) = 0;
  knots(2) = 1;
  TColStd_Array1OfInteger multiplicities(1, 2);
  multiplicities.Init(3);
  const TopoDS_Edge border = BRepBuilderAPI_MakeEdge(new Geom_BSplineCurve(poles, weights, knots, multiplicities, 2));
  const TopoDS_Vertex start = TopExp::FirstVertex(border), end = TopExp::LastVertex(border);
  const TopoDS_Vertex top = BRepBuilderAPI_MakeVertex(gp_Pnt(5, 10, 0));
  const gp_Pln plane(gp::XOY());
  const TopoDS_Face below = BRepBuilderAPI_MakeFace(
      plane, BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(start, end), TopoDS::Edge(border.Reversed())).Wire());
  const TopoDS_Face above = BRepBuilderAPI_MakeFace(
      plane, BRepBuilderAPI_MakeWire(border, BRepBuilderAPI_MakeEdge(end, top), BRepBuilderAPI_MakeEdge(top, start)).Wire());
  const BRep_Builder make;
  TopoDS_Compound both, none;
  make.MakeCompound(none);
  make.MakeCompound(both);
  make.Add(both, below);
  make.Add(both, above);
  make.UpdateEdge(border, rough);
  for (const TopoDS_Vertex& corner : {start, end}) make.UpdateVertex(corner, rough);

  const double root = std::sqrt(weight * weight - 1);
  const double area = 25 * weight * (weight - std::acosh(weight) / root) / (root * root);
  EXPECT_GT(std::abs(AreaOf(below) - area), 0.1);
  DrawMeetingsPrecisely(both, none);
  EXPECT_TRUE(IsValid(both));
  EXPECT_NEAR(AreaOf(below), area, 1e-3);
  EXPECT_NEAR(AreaOf(above), 50 - area, 1e-3);
}

// An arch leaves a corner nearly along a straight edge, and crosses that within the wide corner.
TEST(PreciseTraces, LeaveCornersWideWhereFacesNeedThat) {
  constexpr double wide = 0.2, crossing = wide / 2, rough = 1e-5;
  const gp_Pnt corner, side(2, 0, 0), top(2, 2 * (2 - crossing), 0);
  TColgp_Array1OfPnt poles(1, 3);
  poles(1) = corner;
  poles(2) = gp_Pnt(1, -crossing, 0);
  poles(3) = top;
  BRepBuilderAPI_MakeWire border(BRepBuilderAPI_MakeEdge(corner, side), BRepBuilderAPI_MakeEdge(side, top),
                                 BRepBuilderAPI_MakeEdge(new Geom_BezierCurve(poles)));
  const TopoDS_Shape solid = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(border.Wire(), true), gp_Vec(0, 0, 1)).Shape();
  TopTools_IndexedMapOfShape cells;
  TopExp::MapShapes(solid, cells);
  const BRep_Builder make;
  for (int i = 1; i <= cells.Extent(); ++i)
    if (cells(i).ShapeType() == TopAbs_VERTEX && BRep_Tool::Pnt(TopoDS::Vertex(cells(i))).X() < wide)
      make.UpdateVertex(TopoDS::Vertex(cells(i)), wide);
    else if (cells(i).ShapeType() == TopAbs_EDGE)
      make.UpdateEdge(TopoDS::Edge(cells(i)), rough);
  ASSERT_TRUE(IsValid(solid));
  DrawMeetingsPrecisely(solid, {});
  EXPECT_TRUE(IsValid(solid));
}

// A slanting face misses its border. Where the planes meet lies twice as far from that, beyond the corners.
TEST(PreciseTraces, EdgesStayWhereTheirFacesMeetBeyondTheCorners) {
  constexpr double gap = 0.01, length = 5;
  const gp_Pnt start, end(length, 0, 0);
  const TopoDS_Edge border = BRepBuilderAPI_MakeEdge(start, end);
  const gp_Dir normal(0, -0.5, std::sqrt(3) / 2);
  const auto faceBeside = [&](const gp_Pln& iPlane, const gp_Vec& iAway) {
    const TopoDS_Vertex first = TopExp::FirstVertex(border), last = TopExp::LastVertex(border),
                        beyond = BRepBuilderAPI_MakeVertex(end.Translated(iAway)),
                        beside = BRepBuilderAPI_MakeVertex(start.Translated(iAway));
    BRepBuilderAPI_MakeWire wire(border, BRepBuilderAPI_MakeEdge(last, beyond), BRepBuilderAPI_MakeEdge(beyond, beside));
    wire.Add(BRepBuilderAPI_MakeEdge(beside, first));
    return BRepBuilderAPI_MakeFace(iPlane, wire.Wire()).Face();
  };
  const BRep_Builder make;
  TopoDS_Compound both, none;
  make.MakeCompound(none);
  make.MakeCompound(both);
  make.Add(both, faceBeside(gp_Pln(gp::XOY()), gp_Vec(0, -length, 0)));
  make.Add(both, faceBeside(gp_Pln(start.Translated(gp_Vec(normal) * -gap), normal), gp_Vec(0, std::sqrt(3) / 2, 0.5) * length));
  make.UpdateEdge(border, 1.1 * gap);
  for (const TopoDS_Vertex& corner : {TopExp::FirstVertex(border), TopExp::LastVertex(border)})
    make.UpdateVertex(corner, 1.1 * gap);

  DrawMeetingsPrecisely(both, none);
  double from = 0, to = 0;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(border, from, to);
  EXPECT_LT(curve->Value(from).Distance(start), gap);
  EXPECT_LT(curve->Value(to).Distance(end), gap);
}

// A plane cuts a cylinder steeply, from where it touches that on top. The edges between them are drawn through few places.
TEST(PreciseTraces, PlanesCutCylindersInEllipses) {
  constexpr double radius = 3, height = 12, slope = 0.05, rough = 1e-2;
  constexpr int places = 8;
  const gp_Pln plane(gp_Pnt(0, radius, height), gp_Dir(0, 1, -slope));
  const TopoDS_Shape beyond = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(plane, -50, 50, -50, 50).Face(), gp_Vec(0, 10, 0)),
                     solid = Cut(MakeCylinder(gp::Origin(), radius, height), beyond);
  const double volume = VolumeOf(solid);
  const BRep_Builder make;
  std::vector<TopoDS_Edge> edges;
  for (TopExp_Explorer each(solid, TopAbs_EDGE); each.More(); each.Next()) {
    const TopoDS_Edge edge = TopoDS::Edge(each.Current().Oriented(TopAbs_FORWARD));
    const BRepAdaptor_Curve ellipse(edge);
    if (ellipse.GetType() != GeomAbs_Ellipse) continue;
    const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, places);
    const Handle(TColStd_HArray1OfReal) parameters = new TColStd_HArray1OfReal(1, places);
    for (int i = 1; i <= places; ++i) {
      const double from = ellipse.FirstParameter(), to = ellipse.LastParameter();
      parameters->SetValue(i, from + (to - from) * (i - 1) / (places - 1));
      points->SetValue(i, ellipse.Value(parameters->Value(i)));
    }
    GeomAPI_Interpolate through(points, parameters, false, 1e-9);
    through.Perform();
    make.UpdateEdge(edge, through.Curve(), rough);
    for (const TopoDS_Vertex& corner : {TopExp::FirstVertex(edge), TopExp::LastVertex(edge)}) make.UpdateVertex(corner, rough);
    edges.push_back(edge);
  }
  ASSERT_FALSE(edges.empty());
  ASSERT_TRUE(IsValid(solid));
  const FormerCells former(solid, {});
  DrawMeetingsPrecisely(solid, {});
  EXPECT_TRUE(IsValid(solid));
  EXPECT_NEAR(VolumeOf(solid), volume, 1e-6);
  for (const TopoDS_Edge& edge : edges) {
    EXPECT_EQ(BRepAdaptor_Curve(edge).GetType(), GeomAbs_Ellipse);
    EXPECT_LT(BRep_Tool::Tolerance(edge), 1e-6);
  }
  former.BringBack();  // for solids that share them
  EXPECT_TRUE(IsValid(solid));
  for (const TopoDS_Edge& edge : edges) {
    EXPECT_EQ(BRepAdaptor_Curve(edge).GetType(), GeomAbs_BSplineCurve);
    EXPECT_EQ(BRep_Tool::Tolerance(edge), rough);
  }
}

// A straight edge runs past one of its corners and ends before the other one, within their tolerances.
TEST(PreciseTraces, NewEdgesEndBesideTheirCorners) {
  constexpr double wide = 0.01, beyond = 0.003;
  const TopoDS_Face face = BRepBuilderAPI_MakeFace(gp_Pln(gp::XOY()), 0, 10, 0, 5);
  const TopoDS_Edge edge = TopoDS::Edge(TopExp_Explorer(face, TopAbs_EDGE).Current().Oriented(TopAbs_FORWARD));
  double from = 0, to = 0;
  BRep_Tool::Range(edge, from, to);
  for (const TopoDS_Vertex& end : {TopExp::FirstVertex(edge), TopExp::LastVertex(edge)}) BRep_Builder().UpdateVertex(end, wide);
  TopoDS_Compound none;
  BRep_Builder().MakeCompound(none);
  for (const bool isOld : {true, false}) {
    BRep_Builder().Range(edge, from + beyond, to + beyond);
    DrawMeetingsPrecisely(face, isOld ? TopoDS_Shape(face) : none);
    double first = 0, last = 0;
    BRep_Tool::Range(edge, first, last);
    EXPECT_NEAR(first, isOld ? from + beyond : from, 1e-9);
    EXPECT_NEAR(last, isOld ? to + beyond : to, 1e-9);
  }
}
