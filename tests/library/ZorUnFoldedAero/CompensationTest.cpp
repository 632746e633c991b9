/*
 * Slides points and wires on a plane along a reference line, by an amount that grows with their
 * distance from it and with the sine of a given angle, and checks that the reverse mode undoes it.
 * The fixture wraps the operator for whole bodies, from setting angles and mode to running it.
 * Later tests go one layer down: a ZorCompensationAngle is defined first, then evaluated in plane
 * parameters or handed to an operator that applies it to a wire. The last one turns edges into
 * point sets and back into curves.
 */
#include <BRepPrimAPI_MakeSphere.hxx>

#include "Fixture.h"
#include "ZorCompensationAngleDefine.h"
#include "ZorQelTransfo2DApply.h"
#include "ZorQelTransfo2DDefineTools.h"
#include "ZorTopCompensation.h"
#include "ZorUnFoldedAeroAttributes.h"
#include "curves/ZorFrFCompositeCurve.h"
#include "geometry/ZorLaw.h"
#include "topology/ZorDirectedEdge.h"

namespace {

class Compensation : public UnFoldedAero {
 protected:
  // The two modes that are accepted; 0 is refused.
  static constexpr int Direct = 1, Reverse = 2;
  // Without abscissas a single angle holds along the whole reference. Several angles need one
  // abscissa each, or the run is refused.
  ZorBody* Shear(ZorBody* iSupport, ZorBody* iWire, ZorBody* iBody, const std::vector<double>& iAngles, int iMode,
                 const std::vector<double>& iAbscissae = {}) {
    ZorTopCompensation* const compensation = ZorCreateTopCompensation(Factory, &Data, iSupport, iWire);
    compensation->SetAngleCompensation(ListOf(iAngles), ListOf(iAbscissae));
    compensation->SetBodyToCompensate(iBody);
    compensation->SetApplyMode(iMode);
    return Run(compensation);
  }
  // Wraps the point into a body of one vertex, as the operator takes bodies only, and reads the
  // vertex of the result.
  ZorMathPoint ShearPoint(ZorBody* iSupport, ZorBody* iWire, const ZorMathPoint& iPoint, const std::vector<double>& iAngles,
                          int iMode) {
    return CellOf<ZorVertex>(Shear(iSupport, iWire, MakeVertex(iPoint), iAngles, iMode))->GetMathPoint();
  }
  // Of a polygon of straight edges.
  static double AreaOf(const ZorBody* iWire) {
    // Sums the cross products of successive corners, which gives twice the area. The edges must
    // come in their running order and close, and z is ignored. The sign depends on the sense of
    // the wire, hence the absolute value.
    double twice = 0;
    for (const ZorDirectedEdge& edge : ZorGetDirectedEdges(iWire->GetDomain(1))) {
      const ZorMathPoint &from = edge.GetFirstVertex()->GetMathPoint(), &to = edge.GetLastVertex()->GetMathPoint();
      twice += from.X * to.Y - to.X * from.Y;
    }
    return std::abs(twice) / 2;
  }

  static ZorRawColldouble ListOf(const std::vector<double>& iValues) {
    ZorRawColldouble list;
    for (const double value : iValues) list.Append(value);
    return list;
  }
  // Null if the definition is refused; a status of 0 and an object have to come together. The
  // definition ends with this call, so the caller owns the angle and uses it without the
  // definition.
  std::unique_ptr<ZorCompensationAngle> Define(ZorBody* iSupport, const std::vector<double>& iAngles) {
    const std::unique_ptr<ZorCompensationAngleDefine> definition(
        ZorCreateCompensationAngleDefine(Factory, &Data, iSupport, Line, ListOf(iAngles), {}));
    const int status = definition->Run();
    std::unique_ptr<ZorCompensationAngle> angle(definition->GetTransformation());
    EXPECT_EQ(status == 0, angle != nullptr);
    return angle;
  }

  ZorBody* const Sheet = Rectangle(-100, 200, -100, 100);
  ZorBody* const Line = MakePolyline({{0, 0, 0}, {100, 0, 0}});
};

}  // namespace

TEST_F(Compensation, ThirtyDegreesAreAShear) {
  const double angle = M_PI / 6;
  // The side to which points slide is taken from this first point: 50 * sin(30 degrees) = 25. The
  // checks after it use that sign.
  const double side = ShearPoint(Sheet, Line, {0, 50, 0}, {angle}, Direct).X;
  EXPECT_NEAR(std::abs(side), 25, 1e-9);
  const double sign = side / 25;
  // On the other side of the line the slide turns round: 20 * 0.5 = 10 the other way. A point on
  // the line has no distance and stays.
  ExpectNear(ShearPoint(Sheet, Line, {30, -20, 0}, {angle}, Direct), {30 - sign * 10, -20, 0}, 1e-9);
  ExpectNear(ShearPoint(Sheet, Line, {30, 0, 0}, {angle}, Direct), {30, 0, 0}, 1e-9);

  ZorBody* const square = MakePolyline({{0, 0, 0}, {50, 0, 0}, {50, 50, 0}, {0, 50, 0}, {0, 0, 0}});
  ZorBody* const sheared = Shear(Sheet, Line, square, {angle}, Direct);
  EXPECT_EQ(sheared->GetCells<ZorEdge>().Size(), 4);
  // Each point keeps its distance from the line, so the square becomes a parallelogram of the same
  // area, 50 * 50.
  EXPECT_NEAR(AreaOf(sheared), 2500, 1e-6);
  ExpectCompleteJournal(Journal, {square}, sheared);
  const ZorBody* const back = Shear(Sheet, Line, sheared, {angle}, Reverse);
  for (int i = 1; i <= 4; i++)
    ExpectNear(CellOf<ZorVertex>(back, i)->GetMathPoint(), CellOf<ZorVertex>(square, i)->GetMathPoint(), 1e-6);
}

// The angle changes along a curved reference: there and back again all the same.
TEST_F(Compensation, ComesBackFromChangingAngles) {
  ZorBody* const arc = Arc(gp::XOY(), 80, 0, 2);
  // The points lie inside and outside the arc of radius 80, from 42 to 117 away from its centre.
  // Between the abscissas 0.4 and 1 the angle also changes its sign.
  for (const double x : {-30.0, 20.0, 60.0, 75.0})
    for (const double y : {30.0, 50.0, 90.0}) {
      const ZorMathPoint there =
          CellOf<ZorVertex>(Shear(Sheet, arc, MakeVertex({x, y, 0}), {0.1, 0.3, -0.2}, Direct, {0, 0.4, 1}))->GetMathPoint();
      // A slid point generally has another foot on the arc, with another angle, than the point it
      // came from. Reverse therefore has to find the original foot and can't just slide back by
      // the angle at the new one.
      ZorBody* const back = Shear(Sheet, arc, MakeVertex(there), {0.1, 0.3, -0.2}, Reverse, {0, 0.4, 1});
      ExpectNear(CellOf<ZorVertex>(back)->GetMathPoint(), {x, y, 0}, 1e-8);
    }
}

// On the outside of a corner of the reference all points have one foot: they turn about it.
TEST_F(Compensation, GoesRoundCorners) {
  ZorBody* const corner = MakePolyline({{-90, 0, 0}, {0, 0, 0}, {0, -90, 0}});
  // The arc reaches 0.3 beyond the quarter that belongs to the corner at both ends, so that some
  // points have their foot on the legs and the image has to join the two kinds.
  const ZorBody* const image = Shear(Sheet, corner, Arc(gp::XOY(), 40, -0.3, M_PI / 2 + 0.3), {M_PI / 6}, Direct);
  int turned = 0;
  // The slide is square to the line from the foot: 40 out and 40 * 0.5 = 20 sideways give 40 *
  // sqrt(1.25) = 44.7. Points with a foot on the legs end elsewhere, so the test asks for a number
  // of hits and not for all points.
  for (const ZorMathPoint& point : PointsOf(image)) turned += std::abs(point.DistanceTo({0, 0, 0}) - 40 * std::sqrt(1.25)) < 1e-3;
  EXPECT_GE(turned, 30);
}

TEST_F(Compensation, RefusesWhatItCantCarry) {
  const std::string refused = "TopOpInUnFoldedAero_ERR_6900";
  ZorBody* const point = MakeVertex({1, 1, 0});
  ZorBody* const ball = BodyOf(BRepPrimAPI_MakeSphere(10).Shell());
  // Each call departs in one respect from a good one: no angle, no valid mode, an angle that is no
  // number, three angles for two abscissas, a support that isn't plane, and a skin as the body to
  // carry.
  EXPECT_EQ(ErrorOf([&] { Shear(Sheet, Line, point, {}, Direct); }), refused);
  EXPECT_EQ(ErrorOf([&] { Shear(Sheet, Line, point, {0.1}, 0); }), refused);
  EXPECT_EQ(ErrorOf([&] { Shear(Sheet, Line, point, {std::nan("")}, Direct); }), refused);
  EXPECT_EQ(ErrorOf([&] { Shear(Sheet, Line, point, {0.1, 0.2, 0.3}, Direct, {0, 1}); }), refused);
  EXPECT_EQ(ErrorOf([&] { Shear(ball, Line, point, {0.1}, Direct); }), refused);
  EXPECT_EQ(ErrorOf([&] { Shear(Sheet, Line, Sheet, {0.1}, Direct); }), refused);
}

// In the parameters of the plane: the sine of 30 degrees is a half.
TEST_F(Compensation, MovesParametersOfThePlane) {
  const std::unique_ptr<ZorCompensationAngle> angle = Define(Sheet, {M_PI / 6});
  ASSERT_TRUE(angle);
  ZorLaw* law = nullptr;
  ZorMathPlane* plane = nullptr;
  angle->GetLaw(law);
  angle->GetPlane(plane);
  // The law holds the angle with a full turn added, which leaves its sine as it was.
  EXPECT_NEAR(law->Eval(0.3), M_PI / 6 + 2 * M_PI, 1e-12);
  // The axes of the plane needn't be those of space. Projecting a step of 1 across the line and
  // one along it gives both directions in parameters.
  const ZorMathPoint2D from = plane->Project({40, 10, 0}), side = plane->Project({40, 11, 0}),
                       along = plane->Project({41, 10, 0});
  const ZorMathVector2D across = side - from, way = along - from;
  double u, v, du, dv;
  ASSERT_EQ(angle->Eval(from.X, from.Y, 1, 0, 0, u, v, du, dv), 0);
  const ZorMathPoint image = plane->EvalPoint(u, v);
  // The point is 10 away from the line, so this is the slide for each unit of distance. Its sign
  // is left open, as the sense depends on the plane.
  const double slide = (image.X - 40) / 10;
  EXPECT_NEAR(std::abs(slide), 0.5, 1e-9);
  EXPECT_NEAR(image.Y, 10, 1e-9);
  ASSERT_EQ(angle->Eval(from.X, from.Y, 2, across.X, across.Y, u, v, du, dv), 0);
  // A step across the line comes out as itself plus the slide for one unit along the line. This is
  // the derivative of the shear, the same at any point while the angle is constant.
  EXPECT_NEAR((ZorMathVector2D(du, dv) - across - way * slide).Norm(), 0, 1e-6);
  // Back with the vector, in one go.
  double backU, backV, backDU, backDV;
  ASSERT_EQ(angle->ReverseEval(u, v, 1, du, dv, backU, backV, backDU, backDV), 0);
  EXPECT_NEAR(from.DistanceTo({backU, backV}), 0, 1e-8);
  EXPECT_NEAR((ZorMathVector2D(backDU, backDV) - across).Norm(), 0, 1e-6);
  EXPECT_FALSE(Define(BodyOf(BRepPrimAPI_MakeSphere(10).Shell()), {0.1})) << "no plane";
  EXPECT_FALSE(Define(Sheet, {0.1, 0.2, 0.3})) << "three angles and no abscissas";
}

// Points that an edge holds go with it, in the sense of the new edge; others come by themselves.
TEST_F(Compensation, LeavesPointsOnEdges) {
  // The operator below is given a bare pointer to the angle. Declared first, the angle is
  // destroyed last.
  const std::unique_ptr<ZorCompensationAngle> angle = Define(Sheet, {M_PI / 6});
  ZorBody* const wire = MakePolyline({{0, 0, 0}, {0, 40, 0}, {60, 40, 0}});
  ZorMathSetOfPointsND points(3);
  // Both ends of the first edge and a point between them, 7 away from the line.
  for (const double height : {0.0, 7.0, 40.0}) points.AddPoint(ZorMathPoint(0, height, 0));
  ZorUnFoldedAeroArrayUtilities::CreateArrayAttribute(CellOf<ZorEdge>(wire, 1), points);
  const std::unique_ptr<ZorQelTransfo2DApply> application(ZorCreateQelTransfo2DApply(Factory, &Data, angle.get()));
  application->SetBody(wire);
  application->Run();
  // A missing mode gives no result here, whereas the operator for whole bodies throws on a mode of
  // 0.
  EXPECT_FALSE(application->GetResult()) << "without mode";
  application->SetApplyMode(Direct);
  application->Run();
  ASSERT_TRUE(application->GetResult());
  const ZorEdge* const first = CellOf<ZorEdge>(application->GetResult(), 1);
  ASSERT_EQ(ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(CellOf<ZorEdge>(application->GetResult(), 1), points), S_OK);
  ASSERT_EQ(points.GetNumberOfPoints(), 3);
  // 7 * 0.5 = 3.5. The middle point stays in the middle even if the new edge runs the other way,
  // so this check doesn't depend on the sense.
  EXPECT_NEAR(std::abs(points.GetPoint(1)[0]), 3.5, 1e-6);
  // The last point has to lie at the end of the new edge, which shows that the points follow its
  // sense.
  EXPECT_NEAR(points.GetPoint(2)[1], first->GetEndVertex()->GetMathPoint().Y, 1e-6);
  ASSERT_EQ(ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(CellOf<ZorEdge>(application->GetResult(), 2), points), S_OK);
  // The second edge was given no points, yet its image carries some, at least for its two ends.
  EXPECT_GE(points.GetNumberOfPoints(), 2);
  // The operator is used again after a success: the refused skin must not leave the former result
  // in place.
  application->SetBody(Sheet);
  application->Run();
  EXPECT_FALSE(application->GetResult()) << "a skin";
}

// A rim as points in the parameters of its surface, and a curve through them again.
TEST_F(Compensation, TurnsEdgesIntoPointsAndBack) {
  const std::unique_ptr<ZorQelTransfo2DDefineTools> tools(ZorCreateQelTransfo2DDefineTools(Factory, Newest));
  const TopoDS_Wire rim = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(gp_Circ(gp::XOY(), 80)).Edge()).Wire();
  const ZorBody* const disc = BodyOf(BRepBuilderAPI_MakeFace(gp_Pln(gp::XOY()), rim).Face());
  ZorSurface* const surface = CellOf<ZorFace>(disc)->GetSurface();
  ZorMathSetOfPointsNDWithVectors points(2);
  ZorRawCollint counts;
  ZorListPtr<ZorSurface> surfaces;
  for (ZorEdge* const edge : disc->GetCells<ZorEdge>()) {
    // Points are appended to those of earlier edges, so the number before the call is also the
    // index of the first new one, counted from 0.
    const int before = points.GetNumberOfPoints();
    ASSERT_EQ(tools->ExtractPointsFromEdge(edge, points), S_OK);
    counts.Append(points.GetNumberOfPoints() - before);
    surfaces.Append(surface);
    const double* const start = points.GetPoint(before);
    ExpectNear(surface->EvalPoint({start[0], start[1]}), edge->GetStartVertex()->GetMathPoint(), 1e-6);
  }
  ZorListPtr<ZorPCurve> curves;
  // The points of all edges lie in one set. The counts tell how many belong to each curve, and the
  // surfaces go with them one for one, so the three have to be filled in the same order.
  ASSERT_EQ(tools->CreatePCurves(points, counts, surfaces, curves), S_OK);
  ASSERT_EQ(curves.Size(), counts.Size());
  for (const ZorPCurve* const curve : curves)
    for (const double ratio : {0.0, 0.13, 0.5, 0.98, 1.0}) {
      ZorCrvParam param;
      param.SetParam(ratio, curve->GetLimits());
      EXPECT_NEAR(curve->Eval(param).Point.DistanceTo({0, 0, 0}), 80, 1e-3);
    }
  // Asks for one point more than the set holds, which has to be refused and not read past the end.
  counts[1] = points.GetNumberOfPoints() + 1;
  EXPECT_EQ(tools->CreatePCurves(points, counts, surfaces, curves), E_FAIL);
  EXPECT_EQ(tools->ExtractPointsFromEdge(CellOf<ZorEdge>(Line), points), E_FAIL) << "on no surface";
  EXPECT_EQ(ErrorOf([&] { ZorCreateQelTransfo2DDefineTools(Factory, nullptr); }), "TopOpInNull");
}
