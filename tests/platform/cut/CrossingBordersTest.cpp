/*
 * Builds prisms in which two borders leave a corner almost side by side, and has
 * ZorPartCrossingBorders separate them. The parted solid must be valid and keep its volume within
 * a small tolerance. A null result means that there was nothing to part, which the tests expect
 * for borders at an angle and for a solid that has been parted before.
 */
#include <gtest/gtest.h>

#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Builder.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_Circle.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <gp_Circ.hxx>

#include "cut/ZorCrossingBorders.h"
#include "engine/ZorEngineBridge.h"
#include "support/Operators.h"
#include "support/Solids.h"

namespace {

class CrossingBorders : public Operators {
 protected:
  const ZorBody* Part(const TopoDS_Shape& iSolid) {
    ZorTopData topData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
    return ZorPartCrossingBorders(&topData, ZorCreateBodyFromShape(Factory, iSolid),
                                  ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {1, 1, 1})));
  }
  // Two parabolas leave the origin nearly side by side, and cross once more that far from it.
  static TopoDS_Shape MakeHorn(double iCrossing) {
    constexpr double length = 10, bend = 0.05, wide = 1e-3;
    // The curves are y = slope * x - bend * x² and y = bend * x², which meet at x = 0 and at x =
    // slope / (2 * bend). For a crossing at 9e-4 the slope is 9e-5. A negative crossing puts the
    // second meeting behind the tip, so the borders part at once, at an angle.
    const double slope = 2 * bend * iCrossing;
    const TopoDS_Vertex tip = BRepBuilderAPI_MakeVertex(gp_Pnt());
    // The tip's tolerance of 1e-3 covers the farthest crossing tested, 9e-4. The horn can
    // therefore count as valid although its borders cross.
    BRep_Builder().UpdateVertex(tip, wide);
    const auto draw = [&](double iSlope, double iBend, const TopoDS_Vertex& iEnd) {
      // The first pole isn't set, as a default point already lies at the origin, where the tip is.
      TColgp_Array1OfPnt poles(1, 3);
      poles(2) = gp_Pnt(length / 2, iSlope * length / 2, 0);
      poles(3) = gp_Pnt(length, iSlope * length + iBend * length * length, 0);
      return BRepBuilderAPI_MakeEdge(GeomConvert::CurveToBSplineCurve(new Geom_BezierCurve(poles)), tip, iEnd).Edge();
    };
    // These ends repeat the last poles of the two curves, or the edges couldn't be made between
    // the vertices: y is 5 above and slope * 10 - 5 below.
    const TopoDS_Vertex low = BRepBuilderAPI_MakeVertex(gp_Pnt(length, slope * length - bend * length * length, 0));
    const TopoDS_Vertex high = BRepBuilderAPI_MakeVertex(gp_Pnt(length, bend * length * length, 0));
    BRepBuilderAPI_MakeWire outline(draw(slope, -bend, low), BRepBuilderAPI_MakeEdge(low, high), draw(0, bend, high));
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire(), true), gp_Vec(0, 0, 5)).Shape();
  }
};

TEST_F(CrossingBorders, AreTurnedAside) {
  for (const double crossing : {0.0, 1e-4, 9e-4}) {  // they may only touch
    const TopoDS_Shape horn = MakeHorn(crossing);
    ASSERT_TRUE(IsValid(horn));
    const ZorBody* const parted = Part(horn);
    ASSERT_TRUE(parted) << crossing;
    const TopoDS_Shape result = ZorGetShapeOfBody(parted);
    EXPECT_TRUE(IsValid(result)) << crossing;
    EXPECT_NEAR(VolumeOf(result), VolumeOf(horn), 1e-6) << crossing;
    // A second pass over the result finds nothing more to do.
    EXPECT_FALSE(Part(result)) << crossing << ", once more";
  }
  EXPECT_FALSE(Part(MakeHorn(-0.1))) << "borders at an angle stay";
}

// A line and an arc leave a corner side by side, and lie closer to each other than readers of files can tell for a while.
TEST_F(CrossingBorders, OfArcsAreTurnedAsideUntilTheyPart) {
  constexpr double radius = 10;
  const gp_Pnt tip, low(radius, 0, 0), high(radius, radius, 0);
  // The circle touches the x axis at the tip, so arc and line start in the same direction. The arc
  // is a quarter, up to (10, 10).
  const gp_Circ circle(gp_Ax2({0, radius, 0}, gp::DZ()), radius);
  const Handle(Geom_Curve) spline = GeomConvert::CurveToBSplineCurve(new Geom_Circle(circle));  // it closes
  ASSERT_TRUE(spline->IsPeriodic());
  for (const TopoDS_Edge& arc :
       {BRepBuilderAPI_MakeEdge(circle, tip, high).Edge(), BRepBuilderAPI_MakeEdge(spline, tip, high).Edge()}) {
    BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(tip, low), BRepBuilderAPI_MakeEdge(low, high), arc);
    const TopoDS_Shape horn = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire(), true), gp_Vec(0, 0, 5)).Shape();
    const ZorBody* const parted = Part(horn);
    ASSERT_TRUE(parted);
    const TopoDS_Shape result = ZorGetShapeOfBody(parted);
    EXPECT_TRUE(IsValid(result));
    EXPECT_NEAR(VolumeOf(result), VolumeOf(horn), 1e-5);
    for (TopExp_Explorer edge(result, TopAbs_EDGE); edge.More(); edge.Next()) {
      const BRepAdaptor_Curve border(TopoDS::Edge(edge.Current()));
      if (border.GetType() != GeomAbs_BSplineCurve) continue;
      // A border may run either way. The arc's other end is at x = 10, so x < 1 tells the tip's
      // end.
      const bool startsAtTip = border.Value(border.FirstParameter()).X() < 1;
      for (const double away : {3e-4, 1e-3, 3e-3}) {
        // Turns a length into a step of the parameter, by the speed of the curve at its start.
        const double way = away / border.DN(border.FirstParameter(), 1).Magnitude();
        // The plain arc rises by about x² / 20 over the line: 4.5e-9 at 3e-4, 5e-8 at 1e-3 and
        // 4.5e-7 at 3e-3. The first two are below the limit, so the border must really have been
        // moved away there.
        EXPECT_GT(border.Value(startsAtTip ? border.FirstParameter() + way : border.LastParameter() - way).Y(), 1.5e-7) << away;
      }
    }
  }
}

}  // namespace
