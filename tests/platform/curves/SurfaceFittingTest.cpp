/*
 * Fits spline surfaces without weights to the surfaces of faces, and measures how far they are
 * from the originals. A fit is created for a surface and its limits, may then be given bounds on
 * degree and arcs, and has a result once it has run with return value 0. The faces come from
 * simple solids, from the machined parts and from shapes that are hard to fit: closed splines, a
 * cone and a ball. Nearly all tests share one measure, which compares both surfaces on a grid of
 * points.
 */
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>

#include "curves/ZorSurFittingToNurbsSur.h"
#include "support/Models.h"
#include "support/Operators.h"
#include "support/Solids.h"

class SurfaceFitting : public Operators {
 protected:
  using Fitting = std::unique_ptr<ZorSurFittingToNurbsSur>;
  // The caller owns the fit and still has to call Run, which leaves time to set bounds first.
  Fitting Fit(const ZorFace* iFace, double iTolerance) {
    return Fitting(ZorCreateSurFittingToNurbsSur(Factory, nullptr, iFace->GetSurface(), *iFace->GetLimits(), iTolerance, 0, 1));
  }
  // The largest distance at equal parameters of the engine.
  static double MeasureDeviation(const ZorFace* iFace, const ZorSurface* iFitted) {
    return MeasureDeviation(iFace->GetSurface(), *iFace->GetLimits(), iFitted);
  }
  // The fitted surface takes the parameters divided by the scales of the original one. Without
  // this division the two points would not belong together, and the distance would say nothing
  // about the fit.
  static double MeasureDeviation(const ZorSurface* iSurface, const ZorSurLimits& iLimits, const ZorSurface* iFitted) {
    double worst = 0;
    // 23 steps make 24 values each way, both borders included, so 576 points are compared.
    for (int i = 0; i <= 23; i++)
      for (int j = 0; j <= 23; j++) {
        const ZorSurParam at = iLimits.GetParam(i / 23.0, j / 23.0);
        worst = std::max(worst, iSurface->EvalPoint(at).DistanceTo(
                                    iFitted->EvalPoint({at.U / iSurface->GetScaleU(), at.V / iSurface->GetScaleV()})));
      }
    return worst;
  }
};

TEST_F(SurfaceFitting, StaysWithinTheTolerance) {
  std::vector<TopoDS_Shape> solids;
  for (const SolidModel& model : ClosedFaceModels()) solids.push_back(model.Shape);
  // Parts that cannot be read are left out, and the simple solids are still checked.
  for (const PartModel& part : PartModels())
    if (const TopoDS_Shape shape = ReadPart(part.Name); !shape.IsNull()) solids.push_back(shape);
  for (const TopoDS_Shape& solid : solids)
    for (const ZorFace* face : ZorCreateBodyFromShape(Factory, solid)->GetCells<ZorFace>())
      for (const double tolerance : {1e-3, 1e-1}) {
        const Fitting fitting = Fit(face, tolerance);
        ASSERT_EQ(fitting->Run(), 0);
        EXPECT_LE(MeasureDeviation(face, fitting->GetResult()), tolerance);
        // Round faces too must come out without weights, so they are met within the tolerance
        // only, not exactly.
        EXPECT_FALSE(fitting->GetResult()->IsRational());
      }
}

// Faces from files run on over the start of a closed spline, if only by a rounding error. This one is the same after each third
// of a turn, so there is a part of the same shape that lies inside.
TEST_F(SurfaceFitting, FollowsAClosedSplineOverItsStart) {
  const Handle(Geom_BSplineSurface) closed = GeomConvert::SurfaceToBSplineSurface(
      new Geom_RectangularTrimmedSurface(new Geom_CylindricalSurface(gp::XOY(), 10), 0., 2 * M_PI, 0., 2.));
  ASSERT_TRUE(closed->IsUPeriodic());
  const Handle(Geom_Surface) extruded =
      new Geom_SurfaceOfLinearExtrusion(GeomConvert::CurveToBSplineCurve(new Geom_Circle(gp::XOY(), 10)), gp::DZ());
  for (const Handle(Geom_Surface) & shape : {Handle(Geom_Surface)(closed), extruded}) {
    // The face spans only 1 to 2 in U, well inside the spline. It serves to get at the surface,
    // and the limits that matter are given to each fit below.
    const TopoDS_Shape sheet = BRepBuilderAPI_MakeFace(shape, 1, 2, 0, 2, 1e-7).Face();
    ZorSurface* const surface = CellOf<ZorFace>(ZorCreateBodyFromShape(Factory, sheet))->GetSurface();
    // Gives the number of arcs in U, or -1 where the fit fails.
    const auto fit = [&](double low, double high, double tolerance) {
      const ZorSurLimits part({low, 0}, {high, 2});
      const Fitting fitting(ZorCreateSurFittingToNurbsSur(Factory, nullptr, surface, part, tolerance, 0, 1));
      if (fitting->Run() != 0) return -1;
      EXPECT_LE(MeasureDeviation(surface, part, fitting->GetResult()), tolerance);
      return fitting->GetResult()->GetKnotsU().GetNumberOfArcs();
    };
    const double third = 2 * M_PI / 3;
    // Each range runs over the start or the end of the turn, and the shift moves it inside: -0.5
    // to 3.0 becomes about 1.59 to 5.09. Since the shape repeats, both fits need the same number
    // of arcs. The first range starts below 0 by no more than a rounding error.
    for (const auto& [low, high, turn] : {std::array{-2e-16, M_PI, third}, {-0.5, 3.0, third}, {3.0, 2 * M_PI + 1, -third}})
      for (const double tolerance : {1e-3, 1e-1})
        EXPECT_EQ(fit(low, high, tolerance), fit(low + turn, high + turn, tolerance)) << low << ", " << tolerance;
  }
}

// Also where the fit is just good enough, at the widest part.
TEST_F(SurfaceFitting, HoldsAtTheWideEndOfACone) {
  const ZorBody* const cone = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeCone(30, 1, 10).Shape());
  for (const ZorFace* face : cone->GetCells<ZorFace>())
    for (double tolerance = 1e-4; tolerance < 1; tolerance *= 1.5) {
      const Fitting fitting = Fit(face, tolerance);
      ASSERT_EQ(fitting->Run(), 0);
      EXPECT_LE(MeasureDeviation(face, fitting->GetResult()), tolerance);
    }
}

TEST_F(SurfaceFitting, KeepsToItsBounds) {
  const ZorBody* const ball = ZorCreateBodyFromShape(Factory, MakeSphere({0, 0, 0}, 50));
  const ZorFace* const face = CellOf<ZorFace>(ball);
  const Fitting free = Fit(face, 1e-3), few = Fit(face, 1e-3), low = Fit(face, 1e-3), impossible = Fit(face, 1e-3);
  free->Run();
  // The fit without bounds sets the measure: the next one gets one arc less and must still keep to
  // 1e-3.
  const int arcs = free->GetResult()->GetKnotsU().GetNumberOfArcs();
  ASSERT_GT(arcs, 1);
  few->SetMaxArcsU(arcs - 1);
  EXPECT_EQ(few->Run(), 0);
  EXPECT_LT(few->GetResult()->GetKnotsU().GetNumberOfArcs(), arcs);
  EXPECT_LE(MeasureDeviation(face, few->GetResult()), 1e-3);
  low->SetMaxDegreeU(3);
  EXPECT_EQ(low->Run(), 0);
  EXPECT_LE(low->GetResult()->GetKnotsU().GetDegree(), 3);
  impossible->SetMaxDegreeU(3);
  impossible->SetMaxArcsU(1);
  // One arc of degree 3 in U cannot follow this face to 1e-3. The return value is then 1 and there
  // is no result, rather than a poor one.
  EXPECT_EQ(impossible->Run(), 1);
  EXPECT_FALSE(impossible->GetResult());
  // A spline is its own fit.
  const Fitting again(ZorCreateSurFittingToNurbsSur(Factory, nullptr, free->GetResult(), {}, 1e-3, 0, 0));
  // Created with 0 as the last argument, this fit has its result without a call of Run, and it is
  // the same object, not a copy.
  EXPECT_EQ(again->GetResult(), free->GetResult());
}
