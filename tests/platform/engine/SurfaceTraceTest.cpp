#include "engine/SurfaceTrace.h"

#include <gtest/gtest.h>
#include <Geom2d_Line.hxx>
#include <GeomAPI_PointsToBSpline.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array2OfPnt.hxx>

// The corner of an old fillet: all of its last line is one point. A foot there may be anywhere on that line.
TEST(SurfaceTrace, EndsAtAPoleWhereTheCurveComesFrom) {
  TColgp_Array2OfPnt poles(1, 3, 1, 3);
  for (int i = 1; i <= 3; i++) {
    const gp_Pnt base(i - 2, i == 2 ? 1 : 0, 0), top(0, 0, 2);
    poles(i, 1) = base;
    poles(i, 2) = gp_Pnt((base.XYZ() + top.XYZ()) / 2 + gp_XYZ(0, 0.3, 0));
    poles(i, 3) = top;
  }
  poles(1, 2) = gp_Pnt(-0.5, 0.1, 1);
  const Handle(Geom_Surface) surface = GeomConvert::SurfaceToBSplineSurface(new Geom_BezierSurface(poles));
  constexpr int count = 41;
  constexpr double from = 0.2, to = 0.7;
  TColgp_Array1OfPnt points(1, count);
  for (int i = 0; i < count; i++) {
    const double share = i / (count - 1.0);
    points(i + 1) = surface->Value(from + share * (to - from), share);
  }
  const Handle(Geom_BSplineCurve) curve = GeomAPI_PointsToBSpline(points, 3, 8, GeomAbs_C2, 1e-9).Curve();
  const double first = curve->FirstParameter(), last = curve->LastParameter();
  const Handle(Geom2d_Curve) trace = TraceOnSurface(new ShapeAnalysis_Surface(surface), curve, first, last);
  ASSERT_FALSE(trace.IsNull());
  EXPECT_NEAR(trace->Value(first).X(), from, 1e-4);
  EXPECT_NEAR(trace->Value(last).X(), to, 0.02);
  EXPECT_NEAR(trace->Value(last).Y(), 1, 1e-6);
  EXPECT_LT(GapBetween(surface, trace, curve, first, last), 1e-5);
}

// The engine brings a far place back turn by turn, which never ends where a turn is less than the last digit.
TEST(SurfaceTrace, OneThatRunsAwayRoundASurfaceIsFarOff) {
  const Handle(Geom_Surface) surface =
      new Geom_SurfaceOfLinearExtrusion(GeomConvert::CurveToBSplineCurve(new Geom_Circle(gp::XOY(), 5)), gp::DZ());
  const Handle(Geom_Curve) curve = new Geom_Line(gp_Pnt(5, 0, 0), gp::DZ());
  EXPECT_LT(GapBetween(surface, new Geom2d_Line({0, 0}, {0, 1}), curve, 0, 2), 1e-9);
  EXPECT_GT(GapBetween(surface, new Geom2d_Line({-7e31, 0}, {0, 1}), curve, 0, 2), 1e9);
}
