#include <BRepPrimAPI_MakeSphere.hxx>

#include "Fixture.h"
#include "ZorTopCompensation.h"
#include "topology/ZorDirectedEdge.h"

namespace {

class Compensation : public UnFoldedAero {
 protected:
  static constexpr int Direct = 1, Reverse = 2;
  ZorBody* Shear(ZorBody* iSupport, ZorBody* iWire, ZorBody* iBody, const std::vector<double>& iAngles, int iMode,
                 const std::vector<double>& iAbscissae = {}) {
    ZorRawColldouble angles, abscissae;
    for (const double angle : iAngles) angles.Append(angle);
    for (const double abscissa : iAbscissae) abscissae.Append(abscissa);
    ZorTopCompensation* const compensation = ZorCreateTopCompensation(Factory, &Data, iSupport, iWire);
    compensation->SetAngleCompensation(angles, abscissae);
    compensation->SetBodyToCompensate(iBody);
    compensation->SetApplyMode(iMode);
    return Run(compensation);
  }
  ZorMathPoint ShearPoint(ZorBody* iSupport, ZorBody* iWire, const ZorMathPoint& iPoint, const std::vector<double>& iAngles,
                          int iMode) {
    return CellOf<ZorVertex>(Shear(iSupport, iWire, MakeVertex(iPoint), iAngles, iMode))->GetMathPoint();
  }
  // Of a polygon of straight edges.
  static double AreaOf(const ZorBody* iWire) {
    double twice = 0;
    for (const ZorDirectedEdge& edge : ZorGetDirectedEdges(iWire->GetDomain(1))) {
      const ZorMathPoint &from = edge.GetFirstVertex()->GetMathPoint(), &to = edge.GetLastVertex()->GetMathPoint();
      twice += from.X * to.Y - to.X * from.Y;
    }
    return std::abs(twice) / 2;
  }

  ZorBody* const Sheet = Rectangle(-100, 200, -100, 100);
  ZorBody* const Line = MakePolyline({{0, 0, 0}, {100, 0, 0}});
};

}  // namespace

TEST_F(Compensation, ThirtyDegreesAreAShear) {
  const double angle = M_PI / 6;
  const double side = ShearPoint(Sheet, Line, {0, 50, 0}, {angle}, Direct).X;
  EXPECT_NEAR(std::abs(side), 25, 1e-9);
  const double sign = side / 25;
  ExpectNear(ShearPoint(Sheet, Line, {30, -20, 0}, {angle}, Direct), {30 - sign * 10, -20, 0}, 1e-9);
  ExpectNear(ShearPoint(Sheet, Line, {30, 0, 0}, {angle}, Direct), {30, 0, 0}, 1e-9);

  ZorBody* const square = MakePolyline({{0, 0, 0}, {50, 0, 0}, {50, 50, 0}, {0, 50, 0}, {0, 0, 0}});
  ZorBody* const sheared = Shear(Sheet, Line, square, {angle}, Direct);
  EXPECT_EQ(sheared->GetCells<ZorEdge>().Size(), 4);
  EXPECT_NEAR(AreaOf(sheared), 2500, 1e-6);
  ExpectCompleteJournal(Journal, {square}, sheared);
  const ZorBody* const back = Shear(Sheet, Line, sheared, {angle}, Reverse);
  for (int i = 1; i <= 4; i++)
    ExpectNear(CellOf<ZorVertex>(back, i)->GetMathPoint(), CellOf<ZorVertex>(square, i)->GetMathPoint(), 1e-6);
}

// The angle changes along a curved reference: there and back again all the same.
TEST_F(Compensation, ComesBackFromChangingAngles) {
  ZorBody* const arc = Arc(gp::XOY(), 80, 0, 2);
  for (const double x : {-30.0, 20.0, 60.0, 75.0})
    for (const double y : {30.0, 50.0, 90.0}) {
      const ZorMathPoint there =
          CellOf<ZorVertex>(Shear(Sheet, arc, MakeVertex({x, y, 0}), {0.1, 0.3, -0.2}, Direct, {0, 0.4, 1}))->GetMathPoint();
      ZorBody* const back = Shear(Sheet, arc, MakeVertex(there), {0.1, 0.3, -0.2}, Reverse, {0, 0.4, 1});
      ExpectNear(CellOf<ZorVertex>(back)->GetMathPoint(), {x, y, 0}, 1e-8);
    }
}

TEST_F(Compensation, RefusesWhatItCantCarry) {
  const std::string refused = "TopOpInUnFoldedAero_ERR_6900";
  ZorBody* const point = MakeVertex({1, 1, 0});
  ZorBody* const ball = BodyOf(BRepPrimAPI_MakeSphere(10).Shell());
  EXPECT_EQ(ErrorOf([&] { Shear(Sheet, Line, point, {}, Direct); }), refused);
  EXPECT_EQ(ErrorOf([&] { Shear(Sheet, Line, point, {0.1}, 0); }), refused);
  EXPECT_EQ(ErrorOf([&] { Shear(Sheet, Line, point, {std::nan("")}, Direct); }), refused);
  EXPECT_EQ(ErrorOf([&] { Shear(Sheet, Line, point, {0.1, 0.2, 0.3}, Direct, {0, 1}); }), refused);
  EXPECT_EQ(ErrorOf([&] { Shear(ball, Line, point, {0.1}, Direct); }), refused);
  EXPECT_EQ(ErrorOf([&] { Shear(Sheet, Line, Sheet, {0.1}, Direct); }), refused);
}
