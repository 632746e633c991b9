#include "engine/PreciseTraces.h"

#include <gtest/gtest.h>

#include <BRepAdaptor_Curve.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <vector>

#include "support/Solids.h"

namespace {

std::vector<TopoDS_Shape> PartsOf(const TopoDS_Shape& iShape, TopAbs_ShapeEnum iKind) {
  TopTools_IndexedMapOfShape parts;
  TopExp::MapShapes(iShape, iKind, parts);
  return {parts.cbegin(), parts.cend()};
}

// As intersections leave them where surfaces hardly cross: to and fro across the line.
void MakeJagged(const TopoDS_Edge& ioEdge, double iWidth) {
  constexpr int count = 30;
  const BRepAdaptor_Curve curve(ioEdge);
  const double from = curve.FirstParameter(), to = curve.LastParameter();
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, count);
  const Handle(TColStd_HArray1OfReal) places = new TColStd_HArray1OfReal(1, count);
  for (int i = 1; i <= count; ++i) {
    places->SetValue(i, from + (to - from) * (i - 1) / (count - 1));
    const double side = i == 1 || i == count ? 0 : i % 2 - 0.5;
    points->SetValue(i, curve.Value(places->Value(i)).Translated({0, 0, iWidth * side}));
  }
  GeomAPI_Interpolate through(points, places, false, 1e-9);
  through.Perform();
  BRep_Builder().UpdateEdge(ioEdge, through.Curve(), iWidth);
  BRep_Builder().Range(ioEdge, from, to, true);
}

}  // namespace

// A corner beside the ends of its edges makes readers of files cut these off elsewhere.
TEST(PreciseTraces, NewEdgesLieOnBothSurfacesAndEndInTheirCorners) {
  constexpr double radius = 5, height = 10, rough = 0.01;
  const TopoDS_Shape solid = BRepPrimAPI_MakeCylinder(radius, height, M_PI / 2).Shape();
  const std::vector<TopoDS_Shape> edges = PartsOf(solid, TopAbs_EDGE), corners = PartsOf(solid, TopAbs_VERTEX);
  for (const TopoDS_Shape& edge : edges)
    if (BRepAdaptor_Curve(TopoDS::Edge(edge)).GetType() == GeomAbs_Circle) MakeJagged(TopoDS::Edge(edge), rough);
  std::vector<gp_Pnt> places;
  for (const TopoDS_Shape& corner : corners) {
    places.push_back(BRep_Tool::Pnt(TopoDS::Vertex(corner)));
    BRep_Builder().UpdateVertex(TopoDS::Vertex(corner), places.back().Translated({rough, 0, rough / 2}), 2 * rough);
  }
  ASSERT_TRUE(IsValid(solid));
  DrawMeetingsPrecisely(solid, {});
  EXPECT_TRUE(IsValid(solid));
  EXPECT_NEAR(VolumeOf(solid), M_PI * radius * radius * height / 4, 1e-4);
  for (const TopoDS_Shape& edge : edges) EXPECT_LT(BRep_Tool::Tolerance(TopoDS::Edge(edge)), 2e-7);
  for (std::size_t i = 0; i < corners.size(); ++i)
    EXPECT_LT(BRep_Tool::Pnt(TopoDS::Vertex(corners[i])).Distance(places[i]), 1e-7);
}
