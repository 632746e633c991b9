#include "lean/TouchingFiller.h"

#include <gtest/gtest.h>
#include <BOPDS_DS.hxx>
#include <BRepAdaptor_Curve.hxx>
#include <BRepAlgoAPI_Splitter.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Builder.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <ctime>
#include <gp_Circ.hxx>

#include "round/CurvesThrough.h"

static int CountCells(const TopoDS_Shape& iSolid, const TopoDS_Shape& iTool) {
  TopTools_ListOfShape solids, tools;
  solids.Append(iSolid);
  tools.Append(iTool);
  TouchingFiller filler;
  filler.AddArgument(iSolid);
  filler.AddArgument(iTool);
  filler.Perform();
  BRepAlgoAPI_Splitter splitter(filler);
  splitter.SetArguments(solids);
  splitter.SetTools(tools);
  splitter.Build();
  TopTools_IndexedMapOfShape cells;
  TopExp::MapShapes(splitter.Shape(), TopAbs_SOLID, cells);
  return cells.Extent();
}

// A corrugated sheet through a box, close beside it, and with its three crests just within it.
TEST(TouchingFiller, LeavesOutNothingThatMeets) {
  constexpr double length = 6 * M_PI;
  constexpr int steps = 60;
  std::vector<gp_Pnt> points;
  for (int k = 0; k <= steps; k++) points.emplace_back(std::sin(length * k / steps), length * k / steps, -1);
  const TopoDS_Shape sheet = BRepBuilderAPI_NurbsConvert(
      BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeEdge(CurveThrough(points, 0, length)).Edge(), gp_Vec(0, 0, 12)));
  for (const auto& [from, cells] : {std::pair(-5., 2), {1.0001, 1}, {0.999, 4}})
    EXPECT_EQ(CountCells(BRepPrimAPI_MakeBox(gp_Pnt(from, 0, 0), gp_Pnt(from + 10, length, 10)).Solid(), sheet), cells) << from;
}

// It ends where it began, with knots on the way round.
TEST(TouchingFiller, KnowsClosedSplines) {
  const TopoDS_Shape tube = BRepBuilderAPI_NurbsConvert(BRepPrimAPI_MakeCylinder(2, 12).Shape());
  const TopoDS_Shape skin = TopExp_Explorer(tube, TopAbs_FACE).Current();
  for (const auto& [from, cells] : {std::pair(-5., 2), {2.0001, 1}})
    EXPECT_EQ(CountCells(BRepPrimAPI_MakeBox(gp_Pnt(from, -5, 1), gp_Pnt(from + 10, 5, 10)).Solid(), skin), cells) << from;
}

// Boxes in the middle of a disc, just within its border, across that, and beside it where its surface still goes on.
TEST(TouchingFiller, KnowsWhereFacesEnd) {
  const TopoDS_Edge circle = BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(gp::Origin(), gp::DZ()), 5));
  const TopoDS_Shape disc = BRepBuilderAPI_NurbsConvert(BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(circle)).Face());
  for (const auto& [place, cells] : {std::pair(0., 2), {3.03, 2}, {3.5, 1}, {4.1, 1}}) {
    const gp_Pnt low(place - 0.5, place - 0.5, -0.5), high(place + 0.5, place + 0.5, 0.5);
    EXPECT_EQ(CountCells(BRepPrimAPI_MakeBox(low, high).Solid(), disc), cells) << place;
  }
}

// Half a tube that ends on a box's side, a whole one, a cone that begins on the skin of half a rod, and a flat spline across a
// box.
TEST(TouchingFiller, LeavesOutNoArcsBetweenBorders) {
  const gp_Ax2 below(gp_Pnt(0, 0, -1), gp::DZ(), -gp::DY());
  const auto skinOf = [](const TopoDS_Shape& iShape) { return TopExp_Explorer(iShape, TopAbs_FACE).Current(); };
  const TopoDS_Shape half = BRepPrimAPI_MakeBox(gp_Pnt(0, -5, 0), gp_Pnt(5, 5, 10)).Solid(),
                     whole = BRepPrimAPI_MakeBox(gp_Pnt(-5, -5, 0), gp_Pnt(5, 5, 10)).Solid(),
                     rod = BRepPrimAPI_MakeCylinder(2, 10, M_PI).Shape();
  EXPECT_EQ(CountCells(half, skinOf(BRepPrimAPI_MakeCylinder(below, 2, 12, M_PI).Shape())), 2);
  EXPECT_EQ(CountCells(whole, skinOf(BRepPrimAPI_MakeCylinder(below, 2, 12).Shape())), 2);
  EXPECT_EQ(CountCells(rod, skinOf(BRepPrimAPI_MakeCone(gp_Ax2(gp_Pnt(0, 0, 5), gp::DZ()), 2, 1, 5, M_PI).Shape())), 2);
  const TopoDS_Shape middle = BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(1, 0, 5), gp::DX()), -6, 6, -6, 6);
  EXPECT_EQ(CountCells(whole, BRepBuilderAPI_NurbsConvert(middle)), 2);
}

// A patch that leaves a plane along their common border, and one with a dent through that plane.
TEST(TouchingFiller, LooksForLinesBesideCommonBorders) {
  const TopoDS_Shape plane = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), gp::DZ()), 0, 3, 0, 3);
  for (const auto& [height, hasLines] : {std::pair(1., false), {-6., true}}) {
    TColgp_Array2OfPnt poles(0, 3, 0, 3);
    for (int u = 0; u <= 3; u++)
      for (int v = 0; v <= 3; v++) poles(u, v) = gp_Pnt(u, v, v == 0 ? 0 : v == 2 && u % 3 != 0 ? height : 1);
    TouchingFiller filler;
    filler.AddArgument(plane);
    filler.AddArgument(BRepBuilderAPI_MakeFace(new Geom_BezierSurface(poles), 1e-7));
    filler.Perform();
    int lines = 0;
    for (const BOPDS_InterfFF& meeting : filler.PDS()->InterfFF())
      for (const BOPDS_Curve& line : meeting.Curves()) lines += !line.PaveBlocks().IsEmpty();
    EXPECT_EQ(lines > 0, hasLines) << height;
  }
}

// A dome over a disc as one patch: at its four corners both borders run the same way. An edge that leaves one of them along the
// border gets its curve on the patch at once, for which the engine would look all over it again and again.
TEST(TouchingFiller, FindsCurvesOnSplinesAtOnce) {
  const double side = std::sqrt(0.5);
  TColgp_Array2OfPnt poles(1, 3, 1, 3);
  TColStd_Array2OfReal weights(1, 3, 1, 3);
  for (int u = 1; u <= 3; u++)
    for (int v = 1; v <= 3; v++) {
      const bool isCorner = u != 2 && v != 2, isMiddle = u == 2 && v == 2;
      const double out = isCorner ? side : 2 * side;
      poles(u, v) = gp_Pnt(out * (u - 2), out * (v - 2), isMiddle ? 0.8 : 0);
      weights(u, v) = isCorner || isMiddle ? 1 : side;
    }
  const Handle(Geom_BSplineSurface) dome = GeomConvert::SurfaceToBSplineSurface(new Geom_BezierSurface(poles, weights));
  dome->IncreaseDegree(6, 8);
  std::vector<gp_Pnt> points;
  constexpr int steps = 24;
  for (int k = 0; k <= steps; k++) points.push_back(dome->Value(0.6 * k / steps, 0.5 * std::pow(0.6 * k / steps, 2)));
  const TopoDS_Shape face = BRepBuilderAPI_MakeFace(dome, 1e-7);
  const auto measure = [&](BOPAlgo_PaveFiller& ioFiller) {
    const TopoDS_Edge edge = BRepBuilderAPI_MakeEdge(CurveThrough(points, 0, 1));
    BRep_Builder().UpdateEdge(edge, 5e-6);
    ioFiller.AddArgument(face);
    ioFiller.AddArgument(edge);
    const std::clock_t start = std::clock();
    ioFiller.Perform();
    EXPECT_EQ(ioFiller.DS().FaceInfo(0).PaveBlocksIn().Extent(), 1);
    return std::clock() - start;
  };
  BOPAlgo_PaveFiller plain;
  TouchingFiller quick;
  EXPECT_LT(5 * measure(quick), measure(plain));
}

// A line along a free-form sheet, which the engine follows for a minute.
TEST(TouchingFiller, LeavesOutLinesCloseBesideSheets) {
  const gp_Vec way(6, -6, 13);
  TColgp_Array2OfPnt poles(0, 2, 0, 1);
  for (int u = 0; u <= 2; u++)
    for (int v = 0; v <= 1; v++) poles(u, v) = gp_Pnt(u < 2 ? 3 : 0, u > 0 ? 3 : 0, 0).Translated(way * v);
  const Handle(Geom_BSplineSurface) sheet = GeomConvert::SurfaceToBSplineSurface(new Geom_BezierSurface(poles));
  sheet->IncreaseDegree(8, 3);
  sheet->InsertUKnot(0.92, 6, 0);
  sheet->InsertVKnot(0.98, 1, 0);
  gp_Pnt start;
  gp_Vec along, across;
  sheet->D1(0.55, 0.01, start, along, across);
  start.Translate((along ^ across).Normalized() * 1.3e-3);
  TouchingFiller filler;
  filler.AddArgument(BRepBuilderAPI_MakeFace(sheet, 0.5, 0.58, 0.01, 0.99, 1e-7));
  filler.AddArgument(BRepBuilderAPI_MakeEdge(start, start.Translated(way * 0.97)));
  const std::clock_t before = std::clock();
  filler.Perform();
  EXPECT_LT(std::clock() - before, CLOCKS_PER_SEC);
  EXPECT_TRUE(filler.PDS()->InterfEF().IsEmpty());
}

// A wall that leans by a hair and a tube that lies against it meet in a low ring, which the engine follows twice.
TEST(TouchingFiller, GoesOnceRoundRings) {
  gp_Ax3 upright({9.4529009167170006, -8.2245966623480005, 11.975654156892251}, gp::DZ(),
                 gp_Dir(-0.80565388285042405, 0.59238654698434468, 0));
  upright.YReverse();
  const Handle(Geom_Surface) wall = new Geom_ConicalSurface(upright, 0.00090575022534463844, 3.3000000000000007);
  const gp_Ax3 lying({14.586126378494061, -9.5000000007686474, 13.000000000000014}, gp::DY(), gp::DZ());
  const Handle(Geom_Surface) tube = new Geom_CylindricalSurface(lying, 2.0999999999999446);
  TopTools_ListOfShape faces;
  faces.Append(BRepBuilderAPI_MakeFace(wall, 0, 4.89538, 0, 23.2667, 1e-7).Face());
  faces.Append(BRepBuilderAPI_MakeFace(tube, 0, 2 * M_PI, -15.4364, 14.9365, 1e-7).Face());
  TouchingFiller filler;
  ASSERT_TRUE(filler.Intersect(faces, {}));
  BRepAlgoAPI_Splitter splitter(filler);
  splitter.SetArguments(faces);
  splitter.SetTools(faces);
  splitter.Build();
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(splitter.Shape(), TopAbs_EDGE, edges);
  double length = 0;
  for (int i = 1; i <= edges.Extent(); i++)
    if (const BRepAdaptor_Curve curve(TopoDS::Edge(edges(i))); curve.GetType() == GeomAbs_BSplineCurve)
      length += GCPnts_AbscissaPoint::Length(curve);
  EXPECT_NEAR(length, 7.4, 0.5);
}

// As strips do that cross each other all over: to cut them up would take minutes, and leave nothing sound.
TEST(TouchingFiller, GivesUpWhereAllCross) {
  for (const int count : {40, 50}) {
    TopTools_ListOfShape sheets, lines;
    for (int k = 1; k <= count; k++) {
      sheets.Append(BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, k), gp::DZ()), 0, count + 1, -1, 1).Face());
      lines.Append(BRepBuilderAPI_MakeEdge(gp_Pnt(k, 0, 0), gp_Pnt(k, 0, count + 1)).Edge());
    }
    EXPECT_EQ(TouchingFiller().Intersect(sheets, lines), count == 40) << count;
  }
}
