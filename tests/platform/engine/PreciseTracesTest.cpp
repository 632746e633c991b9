/*
 * Checks DrawMeetingsPrecisely, which draws edges anew where their faces meet. A test builds a few
 * faces or a solid, gives an edge a poor curve, a shifted range or a wide tolerance, and after the
 * call looks at the shape it passed in, because the work is done in place on shared cells. The
 * second argument takes an older shape to go by, or an empty or null one. The third, where given,
 * tells how rough an edge has to be to be taken. Where a test asserts IsValid before the call, a
 * later failure is the call's own doing.
 */
#include "engine/PreciseTraces.h"

#include <gtest/gtest.h>

#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Builder.hxx>
#include <BRep_TVertex.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Line.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Precision.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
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
  // With weights of 1 at the ends, a middle weight above 1 makes this conic a hyperbola. At 200 it
  // keeps close to the two sides of the pole triangle and turns sharply near the middle pole: at
  // parameter 0.5 its height is 500 / 100.5 = 4.975 of 5.
  weights(2) = weight;
  knots(1) = 0;
  knots(2) = 1;
  TColStd_Array1OfInteger multiplicities(1, 2);
  multiplicities.Init(3);
  const TopoDS_Edge border = BRepBuilderAPI_MakeEdge(new Geom_BSplineCurve(poles, weights, knots, multiplicities, 2));
  // Both faces are built with this one edge and its own vertices, so that what is changed in them
  // shows in both faces.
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
  // The kernel wants no vertex finer than an edge that ends in it, so the corners are widened
  // along with the edge.
  for (const TopoDS_Vertex& corner : {start, end}) make.UpdateVertex(corner, rough);

  // The area between the hyperbola and its chord in closed form. The root is about 199.9975 and
  // acosh(200) about 5.99, which gives 24.997, hardly less than the 25 of the pole triangle. The
  // face above has the rest of the triangle up to the top, whose area is 10 * 10 / 2 = 50.
  const double root = std::sqrt(weight * weight - 1);
  const double area = 25 * weight * (weight - std::acosh(weight) / root) / (root * root);
  // Shows that the quick integral is wrong at first. Without this the checks below could pass
  // although nothing was drawn anew.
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
  // These poles make the arch y = x * x - 0.1 * x. It starts out below the straight edge and
  // crosses it at x = 0.1, which is half the tolerance of the corner.
  poles(2) = gp_Pnt(1, -crossing, 0);
  poles(3) = top;
  BRepBuilderAPI_MakeWire border(BRepBuilderAPI_MakeEdge(corner, side), BRepBuilderAPI_MakeEdge(side, top),
                                 BRepBuilderAPI_MakeEdge(new Geom_BezierCurve(poles)));
  const TopoDS_Shape solid = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(border.Wire(), true), gp_Vec(0, 0, 1)).Shape();
  TopTools_IndexedMapOfShape cells;
  TopExp::MapShapes(solid, cells);
  const BRep_Builder make;
  // Widens the two vertices over the origin, at the bottom and on top of the prism. The others
  // stand at x = 2 and stay as they are.
  for (int i = 1; i <= cells.Extent(); ++i)
    if (cells(i).ShapeType() == TopAbs_VERTEX && BRep_Tool::Pnt(TopoDS::Vertex(cells(i))).X() < wide)
      make.UpdateVertex(TopoDS::Vertex(cells(i)), wide);
    else if (cells(i).ShapeType() == TopAbs_EDGE)
      make.UpdateEdge(TopoDS::Edge(cells(i)), rough);
  ASSERT_TRUE(IsValid(solid));
  DrawMeetingsPrecisely(solid, {});
  // Were the corner narrowed to less than 0.1, the crossing would come to lie outside of it, and
  // the outline would cut itself.
  EXPECT_TRUE(IsValid(solid));
}

// A slanting face misses its border. Where the planes meet lies twice as far from that, beyond the corners.
TEST(PreciseTraces, EdgesStayWhereTheirFacesMeetBeyondTheCorners) {
  constexpr double gap = 0.01, length = 5;
  const gp_Pnt start, end(length, 0, 0);
  const TopoDS_Edge border = BRepBuilderAPI_MakeEdge(start, end);
  const gp_Dir normal(0, -0.5, std::sqrt(3) / 2);
  // Makes a rectangle from the border out to iAway. Both calls use the border with its own end
  // vertices, so that the two faces hang together there.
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
  // This plane passes the border at a distance of 0.01 along its normal. At z = 0 that means -0.5
  // * y = -0.01, so the planes meet at y = 0.02. That is beyond the 0.011 which the edge and its
  // corners get as tolerance.
  make.Add(both, faceBeside(gp_Pln(start.Translated(gp_Vec(normal) * -gap), normal), gp_Vec(0, std::sqrt(3) / 2, 0.5) * length));
  make.UpdateEdge(border, 1.1 * gap);
  for (const TopoDS_Vertex& corner : {TopExp::FirstVertex(border), TopExp::LastVertex(border)})
    make.UpdateVertex(corner, 1.1 * gap);

  DrawMeetingsPrecisely(both, none);
  double from = 0, to = 0;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(border, from, to);
  // An edge that had moved to the line where the planes meet would end 0.02 away and fail here.
  EXPECT_LT(curve->Value(from).Distance(start), gap);
  EXPECT_LT(curve->Value(to).Distance(end), gap);
}

// A plane cuts a cylinder steeply, from where it touches that on top. The edges between them are drawn through few places.
TEST(PreciseTraces, PlanesCutCylindersInEllipses) {
  constexpr double radius = 3, height = 12, slope = 0.05, rough = 1e-2;
  constexpr int places = 8;
  // The plane meets the wall at y = 3 on top and at y = 3 - 0.05 * 12 = 2.4 at the bottom, so that
  // the flat runs out to nothing at the upper rim.
  const gp_Pln plane(gp_Pnt(0, radius, height), gp_Dir(0, 1, -slope));
  const TopoDS_Shape beyond = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(plane, -50, 50, -50, 50).Face(), gp_Vec(0, 10, 0)),
                     solid = Cut(MakeCylinder(gp::Origin(), radius, height), beyond);
  // Measured before the edges are spoiled, as this is the figure they have to come back to.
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
      // The places keep the ellipse's own parameters. So the spline runs in step with the edge's
      // traces on both faces, which are left as they are.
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
  // Has to be made while the edges are still rough, because BringBack returns to this state, with
  // its splines and its tolerance of 0.01.
  const FormerCells former(solid, {});
  DrawMeetingsPrecisely(solid, {}, {2 * rough, {}});  // none is so rough
  for (const TopoDS_Edge& edge : edges) EXPECT_EQ(BRepAdaptor_Curve(edge).GetType(), GeomAbs_BSplineCurve);
  // Now the limit of 0.005 lies below the edges' tolerance of 0.01, so that they are taken. The
  // limit of 0.02 before left them alone.
  DrawMeetingsPrecisely(solid, {}, {rough / 2, 1e-5});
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
  // Wide enough for the shift of 0.003 below, so that the edge still ends within its corners.
  for (const TopoDS_Vertex& end : {TopExp::FirstVertex(edge), TopExp::LastVertex(edge)}) BRep_Builder().UpdateVertex(end, wide);
  TopoDS_Compound none;
  BRep_Builder().MakeCompound(none);
  // With the face itself as the older shape the shifted ends are kept; with an empty one they go
  // back to the corners. The range is set anew in each round, so that neither depends on what the
  // other left.
  for (const bool isOld : {true, false}) {
    BRep_Builder().Range(edge, from + beyond, to + beyond);
    DrawMeetingsPrecisely(face, isOld ? TopoDS_Shape(face) : none);
    double first = 0, last = 0;
    BRep_Tool::Range(edge, first, last);
    EXPECT_NEAR(first, isOld ? from + beyond : from, 1e-9);
    EXPECT_NEAR(last, isOld ? to + beyond : to, 1e-9);
  }
}

// Two borders of a sliver meet beside a precise corner that one of them runs past: without that piece the outline would be open.
TEST(PreciseTraces, EdgesGoOnPastCornersWhereSliversNeedThat) {
  constexpr double beside = 2e-4, length = 1, width = 30 * beside;
  TColgp_Array2OfPnt poles(1, 2, 1, 2);
  for (const int i : {1, 2})
    for (const int k : {1, 2}) poles(i, k) = gp_Pnt(i == 1 ? 0 : length, k == 1 ? 0 : width, 0);
  for (const gp_Pnt& place : {poles(1, 1), poles(1, 2), poles(2, 1), poles(2, 2)}) {
    // Built anew for each corner, since the lines below change its vertices and tolerances in
    // place.
    const TopoDS_Face face = BRepBuilderAPI_MakeFace(new Geom_BezierSurface(poles), Precision::Confusion());
    TopTools_IndexedMapOfShape cells;
    TopExp::MapShapes(face, cells);
    for (int i = 1; i <= cells.Extent(); ++i)
      if (const auto corner = Handle(BRep_TVertex)::DownCast(cells(i).TShape()); !corner.IsNull()) {
        // Moves one vertex into the face along the short side: from y = 0 to 0.0002, or from 0.006
        // to 0.0058. Its tolerance stays, while the edges get 0.0004. So the corner is precise,
        // and the short border runs past it.
        if (corner->Pnt().IsEqual(place, beside)) corner->Pnt(gp_Pnt(place.X(), std::abs(place.Y() - beside), 0));
      } else if (cells(i).ShapeType() == TopAbs_EDGE) {
        BRep_Builder().UpdateEdge(TopoDS::Edge(cells(i)), 2 * beside);
      }
    ASSERT_TRUE(IsValid(face));
    DrawMeetingsPrecisely(face, {});
    EXPECT_TRUE(IsValid(face)) << place.X() << " " << place.Y();
  }
}

// A plane all but touches a wavy spline along a straight edge. Where the engine cuts them, the new edge winds about the old one.
TEST(PreciseTraces, SurfacesGoOnMeetingWhereTheyMetBefore) {
  constexpr double length = 3, width = 2, wave = 0.002, bend = 0.25, beside = 0.02, rough = 0.004;
  TColgp_Array2OfPnt poles(1, 7, 1, 3);
  for (int i = 1; i <= 7; ++i) {
    const double x = length * (i - 1) / 6, z = i % 2 == 0 ? -wave : wave;
    // Together the poles give z = bend * y * y + wave * (1 - 2 * x / length)^6. Over y from -1 to
    // 2 the square has the poles 1, -2 and 4, and the alternating waves add up to the power. So
    // along y = 0 the spline touches the plane at x = 1.5 and stands 0.002 above it at both ends.
    poles(i, 1) = gp_Pnt(x, -1, z + bend);
    poles(i, 2) = gp_Pnt(x, (width - 1) / 2, z - bend * width);
    poles(i, 3) = gp_Pnt(x, width, z + bend * width * width);
  }
  TColStd_Array1OfReal alongX(1, 2), alongY(1, 2);
  alongX(1) = 0, alongX(2) = length;
  alongY(1) = -1, alongY(2) = width;
  TColStd_Array1OfInteger ends(1, 2), fewer(1, 2);
  ends.Init(7), fewer.Init(3);
  const Handle(Geom_Surface) plane = new Geom_Plane(gp::XOY()),
                             spline = new Geom_BSplineSurface(poles, alongX, alongY, ends, fewer, 6, 2);

  // On both surfaces x and y are the parameters.
  const BRep_Builder make;
  // Makes the face between iBorder and the line y = iFar. Its sides begin at the y of the border's
  // own vertices, which is 0 for the straight border and -0.02 for the winding one.
  const auto addSide = [&](const TopoDS_Edge& iBorder, const Handle(Geom_Surface) & iSurface, double iFar) {
    const TopoDS_Vertex near[] = {TopExp::FirstVertex(iBorder), TopExp::LastVertex(iBorder)};
    TopoDS_Vertex far[2];
    for (const int end : {0, 1}) make.MakeVertex(far[end], iSurface->Value(end * length, iFar), 1e-7);
    // Makes an edge from iFirst to iLast on a curve whose parameter is x or y. Where iFrom is the
    // greater one the way goes against the curve: a range has to rise, so its ends and the
    // vertices are swapped, and the edge is returned reversed.
    const auto edgeOn = [&](const Handle(Geom_Curve) & iCurve, const gp_Lin2d& iTrace, const TopoDS_Vertex& iFirst,
                            const TopoDS_Vertex& iLast, double iFrom, double iTo) {
      TopoDS_Edge edge;
      make.MakeEdge(edge, iCurve, 1e-7);
      make.UpdateEdge(edge, new Geom2d_Line(iTrace), iSurface, {}, 1e-7);
      make.Add(edge, (iFrom < iTo ? iFirst : iLast).Oriented(TopAbs_FORWARD));
      make.Add(edge, (iFrom < iTo ? iLast : iFirst).Oriented(TopAbs_REVERSED));
      make.Range(edge, std::min(iFrom, iTo), std::max(iFrom, iTo));
      return TopoDS::Edge(edge.Oriented(iFrom < iTo ? TopAbs_FORWARD : TopAbs_REVERSED));
    };
    const auto across = [&](int iEnd, bool iIsAway) {
      const double from = BRep_Tool::Pnt(near[iEnd]).Y();
      return edgeOn(iSurface->UIso(iEnd * length), gp_Lin2d(gp_Pnt2d(iEnd * length, 0), gp::DY2d()),
                    iIsAway ? near[iEnd] : far[iEnd], iIsAway ? far[iEnd] : near[iEnd], iIsAway ? from : iFar,
                    iIsAway ? iFar : from);
    };
    const TopoDS_Edge back = edgeOn(iSurface->VIso(iFar), gp_Lin2d(gp_Pnt2d(0, iFar), gp::DX2d()), far[1], far[0], length, 0);
    TopoDS_Wire wire;
    make.MakeWire(wire);
    for (const TopoDS_Edge& edge : {iBorder, across(1, true), back, across(0, false)}) make.Add(wire, edge);
    wire.Closed(true);
    TopoDS_Face face;
    make.MakeFace(face, iSurface, 1e-7);
    // Border, side, back and side run counterclockwise if iFar is positive. Otherwise they run
    // clockwise and would enclose all that lies outside, so the wire goes in reversed.
    make.Add(face, iFar > 0 ? wire : wire.Reversed());
    return TopoDS::Face(face.Oriented(iFar > 0 ? TopAbs_FORWARD : TopAbs_REVERSED));
  };
  struct Sides {
    TopoDS_Edge Border;
    TopoDS_Face Flat;
    TopoDS_Compound Both;
  };
  const auto makeSides = [&](const Handle(Geom_Curve) & iCurve, const Handle(Geom2d_Curve) & iTrace) {
    Sides sides;
    // Each pair of faces has a copy of its own, so that old and new splines are equal in shape but
    // are not the same object.
    const Handle(Geom_Surface) own = Handle(Geom_Surface)::DownCast(spline->Copy());
    sides.Border = BRepBuilderAPI_MakeEdge(iCurve, 0, length);
    // The tolerance of 0.004 covers the 0.002 by which the spline rises above the plane along y =
    // 0, and also the 0.25 * 0.02 * 0.02 = 0.0001 that is added where the border winds.
    make.UpdateEdge(sides.Border, iTrace, own, {}, rough);
    for (const TopoDS_Vertex& corner : {TopExp::FirstVertex(sides.Border), TopExp::LastVertex(sides.Border)})
      make.UpdateVertex(corner, 2 * rough);
    sides.Flat = addSide(sides.Border, plane, -width);
    make.MakeCompound(sides.Both);
    make.Add(sides.Both, sides.Flat);
    make.Add(sides.Both, addSide(sides.Border, own, width));
    return sides;
  };
  const Sides old = makeSides(new Geom_Line(gp::OX()), new Geom2d_Line(gp::OX2d()));
  ASSERT_TRUE(IsValid(old.Both));

  TColgp_Array1OfPnt places(1, 9);
  TColgp_Array1OfPnt2d traced(1, 9);
  TColStd_Array1OfReal knots(1, 7);
  TColStd_Array1OfInteger multiplicities(1, 7);
  multiplicities.Init(1), multiplicities(1) = 4, multiplicities(7) = 4;
  for (int i = 1; i <= 7; ++i) knots(i) = length * (i - 1) / 6;
  for (int i = 1; i <= 9; ++i) {
    // The mean of the three knots that belong to a pole of a cubic, held within the ends. Poles at
    // these places make x equal to the parameter, as it is on the straight line. The second one,
    // for instance, lies at (0 + 0 + 0.5) / 3.
    const double x = (knots(std::max(1, i - 2)) + knots(std::clamp(i - 1, 1, 7)) + knots(std::min(7, i))) / 3;
    traced(i) = gp_Pnt2d(x, i % 2 == 0 ? beside : -beside);
    places(i) = gp_Pnt(traced(i).X(), traced(i).Y(), 0);
  }
  const auto makeWinding = [&] {
    return makeSides(new Geom_BSplineCurve(places, knots, multiplicities, 3),
                     new Geom2d_BSplineCurve(traced, knots, multiplicities, 3));
  };
  const Sides winding = makeWinding();
  ASSERT_TRUE(IsValid(winding.Both));
  DrawMeetingsPrecisely(winding.Both, old.Both);
  EXPECT_TRUE(IsValid(winding.Both));
  EXPECT_EQ(BRepAdaptor_Curve(winding.Border).GetType(), GeomAbs_Line);
  EXPECT_NEAR(AreaOf(winding.Flat), length * width, 1e-6);  // its corners have followed

  // A spline doesn't go on beyond its end, where a wide corner may lie.
  const Sides ending = makeSides(GeomConvert::CurveToBSplineCurve(new Geom_TrimmedCurve(new Geom_Line(gp::OX()), 0, length)),
                                 new Geom2d_Line(gp::OX2d())),
              other = makeWinding();
  const TopoDS_Vertex corner = TopExp::FirstVertex(other.Border);
  // The corner now lies 0.004 before the place where the older spline starts, yet within its own
  // tolerance of 0.008.
  make.UpdateVertex(corner, BRep_Tool::Pnt(corner).Translated(gp_Vec(-rough, 0, 0)), 2 * rough);
  EXPECT_NO_THROW(DrawMeetingsPrecisely(other.Both, ending.Both));
}

// Where walls meet almost in a point they leave an edge that is shorter than any gap. It has no places to be drawn through.
TEST(PreciseTraces, EdgesWithoutLengthStay) {
  constexpr double shortest = 9e-8, rough = 1e-4;
  const BRep_Builder make;
  // Both vertices have the kernel's usual tolerance of 1e-7 and so cover each other, as they are
  // only 9e-8 apart.
  const TopoDS_Vertex start = BRepBuilderAPI_MakeVertex(gp::Origin()), end = BRepBuilderAPI_MakeVertex(gp_Pnt(shortest, 0, 0));
  TopoDS_Edge border;
  make.MakeEdge(border, new Geom_Line(gp::OX()), rough);
  make.Add(border, start.Oriented(TopAbs_FORWARD));
  make.Add(border, end.Oriented(TopAbs_REVERSED));
  make.Range(border, 0, shortest);
  TopoDS_Compound both, none;
  make.MakeCompound(none);
  make.MakeCompound(both);
  for (const gp_Pnt& place : {gp_Pnt(0, 5, 0), gp_Pnt(0, 0, 5)}) {
    const TopoDS_Vertex top = BRepBuilderAPI_MakeVertex(place);
    TopoDS_Wire wire;
    make.MakeWire(wire);
    for (const TopoDS_Edge& edge : {border, BRepBuilderAPI_MakeEdge(end, top).Edge(), BRepBuilderAPI_MakeEdge(top, start).Edge()})
      make.Add(wire, edge);
    // The normals give the planes z = 0 and y = 0, which meet along the x axis, where the border
    // lies.
    make.Add(both, BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), gp::DX() ^ gp_Dir(place.XYZ())), wire));
  }
  ASSERT_EQ(both.NbChildren(), 2);
  EXPECT_NO_THROW(DrawMeetingsPrecisely(both, none));
}
