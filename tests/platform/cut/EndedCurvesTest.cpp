/*
 * Checks that ZorEndCurvesWithEdges shortens the curves of a body to the range their edges use,
 * while the face keeps its area. The body is changed in place, so its shape is taken once before
 * the call and once after. The same face is tried with parameters that begin at 0 and at 25,
 * because its lines on the surface are treated differently.
 */
#include "cut/ZorEndedCurves.h"

#include <gtest/gtest.h>

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include "engine/ZorEngineBridge.h"
#include "support/Operators.h"
#include "support/Solids.h"

namespace {

class EndedCurves : public Operators {
 protected:
  // A part of a square bowl whose parameters begin there.
  static TopoDS_Shape MakePartOfBowl(double iStart) {
    constexpr double size = 10, depth = 1;
    TColgp_Array2OfPnt poles(1, 3, 1, 3);
    // Only the middle pole leaves the plane z = 0. Its weight at the centre is 1/4, so the bowl is
    // 0.25 deep there.
    for (int u = 0; u < 3; ++u)
      for (int v = 0; v < 3; ++v) poles(u + 1, v + 1) = gp_Pnt(size * u / 2, size * v / 2, u == 1 && v == 1 ? -depth : 0);
    TColStd_Array1OfReal knots(1, 2);
    TColStd_Array1OfInteger multiplicities(1, 2);
    knots(1) = iStart, knots(2) = iStart + size;
    // Degree 2 with threefold knots at both ends gives a single patch that starts and ends on its
    // outer poles.
    multiplicities.Init(3);
    const Handle(Geom_BSplineSurface) bowl = new Geom_BSplineSurface(poles, knots, knots, multiplicities, multiplicities, 2, 2);
    // The face stays well inside the patch, so its borders are shorter than the surface's own
    // curves.
    return BRepBuilderAPI_MakeFace(bowl, iStart + 2, iStart + 5, iStart + 3, iStart + 6, 1e-7).Shape();
  }
};

TEST_F(EndedCurves, RunNoFartherThanEdges) {
  for (const double start : {0.0, 25.0}) {
    ZorBody* const body = ZorCreateBodyFromShape(Factory, MakePartOfBowl(start));
    const double area = AreaOf(ZorGetShapeOfBody(body));
    ZorEndCurvesWithEdges(body, ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {1, 1, 1})));
    const TopoDS_Shape result = ZorGetShapeOfBody(body);
    EXPECT_TRUE(IsValid(result)) << start;
    EXPECT_NEAR(AreaOf(result), area, 1e-9) << start;
    const TopoDS_Face face = TopoDS::Face(TopExp_Explorer(result, TopAbs_FACE).Current());
    for (TopExp_Explorer each(face, TopAbs_EDGE); each.More(); each.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
      double from = 0, to = 0;
      const Handle(Geom_Curve) inSpace = BRep_Tool::Curve(edge, from, to);
      EXPECT_NEAR(inSpace->FirstParameter(), from, 1e-9) << start;
      EXPECT_NEAR(inSpace->LastParameter(), to, 1e-9) << start;
      // Lines stay where readers find them.
      const Handle(Geom2d_Curve) onFace = BRep_Tool::CurveOnSurface(edge, face, from, to);
      // With a start of 25 the curve on the face has to begin near its edge. With 0 it has to run
      // on before it, as an unbounded line does.
      EXPECT_EQ(onFace->FirstParameter() > from - 1, start > 0) << start;
    }
  }
}

}  // namespace
