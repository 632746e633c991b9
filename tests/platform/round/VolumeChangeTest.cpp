#include "round/VolumeChange.h"

#include <gtest/gtest.h>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepGProp.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <GProp_GProps.hxx>
#include <GeomFill.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include "support/Solids.h"

// A round wall may be one spline of an eighth and three eighths of a turn, as a full round over a bevelled rim is. Where these
// meet its parameters change their speed at once. Between the wall and its axis lies half a pillar, whichever way has more spans.
TEST(VolumeMeter, IsExactOnWallsOfUnequalArcs) {
  constexpr double radius = 2, height = 10, middle = M_PI / 4;
  TColgp_Array1OfPnt poles(1, 5);
  TColStd_Array1OfReal weights(1, 5), knots(1, 3);
  TColStd_Array1OfInteger counts(1, 3);
  const auto setPole = [&](int iPole, double iAngle, double iWeight) {
    poles(iPole) = gp_Pnt(std::cos(iAngle) * radius / iWeight, std::sin(iAngle) * radius / iWeight, 0);
    weights(iPole) = iWeight;
  };
  setPole(1, 0, 1);
  setPole(2, middle / 2, std::cos(middle / 2));
  setPole(3, middle, 1);
  setPole(4, (middle + M_PI) / 2, std::cos((M_PI - middle) / 2));
  setPole(5, M_PI, 1);
  for (const int knot : {1, 2, 3}) {
    knots(knot) = knot == 3 ? 6 : knot;
    counts(knot) = knot == 2 ? 2 : 3;
  }
  const Handle(Geom_BSplineCurve) arcs = new Geom_BSplineCurve(poles, weights, knots, counts, 2);
  const Handle(Geom_Curve) above = Handle(Geom_Curve)::DownCast(arcs->Translated(gp_Vec(0, 0, height)));
  const Handle(Geom_BSplineSurface) wall = Handle(Geom_BSplineSurface)::DownCast(GeomFill::Surface(arcs, above));
  wall->IncreaseDegree(2, 3);
  for (const bool hasSpans : {false, true}) {
    for (const double share : {0.3, 0.6})
      if (hasSpans) wall->InsertVKnot((1 - share) * wall->VKnot(1) + share * wall->VKnot(wall->NbVKnots()), 1, 1e-9);
    const double half = M_PI * radius * radius / 2;
    const std::vector<MissingFace> flat{
        {{0, 0, 0}, {0, 0, -half}}, {{0, 0, height}, {0, 0, half}}, {{0, 0, 0}, {0, -2 * radius * height, 0}}};
    const TopoDS_Face face = BRepBuilderAPI_MakeFace(wall, 1e-7).Face();
    const double volume = VolumeMeter().FindChange({}, {face}, flat);
    EXPECT_NEAR(volume, half * height, 1e-3) << hasSpans;
  }
}

// With a slot through each, whose borders are no lines in the parameters.
TEST(AreaOfTurned, IsThatOfTheEngine) {
  for (const TopoDS_Shape& solid : {BRepPrimAPI_MakeCylinder(10, 20).Shape(), BRepPrimAPI_MakeCone(12, 7, 20).Shape(),
                                    BRepPrimAPI_MakeSphere(10).Shape(), BRepPrimAPI_MakeTorus(10, 4).Shape()}) {
    int faces = 0;
    for (TopExp_Explorer each(Cut(solid, MakeBox({-20, 1, 2}, {20, 4, 3})), TopAbs_FACE); each.More(); each.Next()) {
      const TopoDS_Face face = TopoDS::Face(each.Current().Oriented(TopAbs_FORWARD));
      const auto area = AreaOfTurned(face);
      EXPECT_EQ(area.has_value(), BRepAdaptor_Surface(face).GetType() != GeomAbs_Plane);
      if (!area) continue;
      GProp_GProps exact;
      BRepGProp::SurfaceProperties(face, exact, 1e-8);
      EXPECT_NEAR(*area, exact.Mass(), 1e-5 * exact.Mass());
      ++faces;
    }
    EXPECT_GE(faces, 1);
  }
}
