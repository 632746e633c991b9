/*
 * Builds spline curves and surfaces from knots, control points and weights and compares them with
 * shapes whose formula is known, then with themselves after a round trip. The round trip starts
 * from an engine circle and torus, reads knots, points and weights back through the getters, and
 * feeds them to the factory again. The last test gives the factory data that do not fit and
 * expects an exception.
 */
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ToroidalSurface.hxx>

#include "Fixture.h"
#include "system/ZorError.h"

class Nurbs : public GeometryTest {};

TEST_F(Nurbs, ControlPointsMakeTheKnownShape) {
  // A quarter of a circle of radius 5 as a rational parabola, and the saddle z = x y.
  const ZorKnotVector arc(2, 0, 1), straight(1, 0, 2);
  // The middle weight is the cosine of 45 degrees. At parameter 0.5 the weights add up to 0.25 +
  // 0.354 + 0.25 = 0.854, and x and y are both (1.25 + 1.768) / 0.854 = 3.54, which is 5 from the
  // origin.
  const ZorNurbsCurve* const quarter = Factory->CreateNurbsCurve(arc, {{5, 0, 0}, {5, 5, 0}, {0, 5, 0}}, {1, std::sqrt(0.5), 1});
  ZorMathGridOfPoints corners(2, 2);
  for (int u = 0; u < 2; u++)
    for (int v = 0; v < 2; v++) corners.SetPoint(u, v, {2.0 * u, 2.0 * v, 4.0 * u * v});
  const ZorNurbsSurface* const saddle = Factory->CreateNurbsSurface(straight, straight, corners);
  for (int i = 0; i < 20; i++) {
    const double u = Between(0, 2), v = Between(0, 2);
    // The knots of the quarter end at 1 and those of the saddle at 2, hence the half.
    EXPECT_NEAR((quarter->EvalPoint(u / 2) - ZorMathPoint()).Norm(), 5, 1e-12);
    ExpectNear(saddle->EvalPoint({u, v}), ZorMathPoint{u, v, u * v}, 1e-12);
  }
  EXPECT_TRUE(quarter->IsRational());
  EXPECT_FALSE(saddle->IsRational());
}

// Closed splines have no ends in the engine. Made again from what they answer, they are the same.
TEST_F(Nurbs, AnswersMakeTheSameAgain) {
  const gp_Ax3 frame(gp_Pnt(1, 2, 3), gp_Dir(0, 1, 1));
  const Handle(Geom_BSplineCurve) ring = GeomConvert::CurveToBSplineCurve(new Geom_Circle(frame.Ax2(), 4));
  const Handle(Geom_BSplineSurface) torus = GeomConvert::SurfaceToBSplineSurface(new Geom_ToroidalSurface(frame, 9, 2));
  ASSERT_TRUE(ring->IsPeriodic() && torus->IsUPeriodic());
  const auto* const curve = dynamic_cast<ZorNurbsCurve*>(
      Factory->CreateEngineCurve(MakeEngineRef(ring), {ring->FirstParameter(), ring->LastParameter()}));
  const auto* const surface = dynamic_cast<ZorNurbsSurface*>(Factory->CreateEngineSurface(MakeEngineRef(torus)));
  ASSERT_TRUE(curve && surface);
  const ZorNurbsCurve* const curveAgain =
      Factory->CreateNurbsCurve(curve->GetKnots(), curve->GetControlPoints(), curve->GetWeights());
  std::vector<double> weights;
  const ZorMathGridOfPoints points = surface->GetControlPoints();
  // The weights go in with u running fastest, and GetWeight counts from 1.
  for (int v = 1; v <= points.GetNumberV(); v++)
    for (int u = 1; u <= points.GetNumberU(); u++) weights.push_back(surface->GetWeight(u, v));
  const ZorNurbsSurface* const surfaceAgain =
      Factory->CreateNurbsSurface(surface->GetKnotsU(), surface->GetKnotsV(), points, weights);
  for (int i = 0; i < 20; i++) {
    const double u = Between(0, Zor2PI), v = Between(0, Zor2PI);
    ExpectNear(curveAgain->EvalPoint(u), curve->EvalPoint(u), 1e-9);
    ExpectNear(surfaceAgain->EvalPoint({u, v}), surface->EvalPoint({u, v}), 1e-9);
  }
}

TEST_F(Nurbs, RefusesWhatDoesNotFitTogether) {
  const std::vector<ZorMathPoint> three{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}};
  // The knot vectors are built outside EXPECT_THROW, so it is CreateNurbsCurve that has to refuse
  // them. In the fourth case the number of points would fit, 2 + 3 - 1 - 1 = 3, but the end knot
  // comes three times where degree 1 allows two.
  const struct {
    ZorKnotVector Knots;
    std::vector<double> Weights;
  } cases[] = {{{3, 0, 1}, {}},                  // four points wanted
               {{2, 1, 0}, {}},                  // falling
               {{2, {0, 0, 1}, {3, 1, 3}}, {}},  // twice the same knot
               {{1, {0, 1}, {2, 3}}, {}},        // more than clamped
               {{0, 0, 1}, {}},
               {{2, 0, 1}, {1, 1}},
               {{2, 0, 1}, {1, -1, 1}}};
  for (const auto& [knots, weights] : cases) EXPECT_THROW(Factory->CreateNurbsCurve(knots, three, weights), ZorXHContext);
}
