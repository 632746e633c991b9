#include <BRepPrimAPI_MakeBox.hxx>
#include <cmath>
#include <gp_Circ.hxx>

#include "Fixture.h"
#include "ZorCreateTopCircleCenterRadius.h"
#include "ZorTopLineTangentCrvCrvOperator.h"
#include "ZorTopLineTangentPtCrvOperator.h"
#include "ZorTopPlaneOperator.h"
#include "build/ZorTopSkin.h"

class TangentLine : public BasicTopology {
 protected:
  ZorBody* Floor() {
    const ZorTemporary<ZorPlane> plane(Factory->CreatePlane(ZorMathPlane(ZorMathPoint(), ZorMathDirection(0, 0, 1))));
    const ZorSurLimits limits({-500, -500}, {500, 500});
    const std::unique_ptr<ZorTopSkin> skin(ZorCreateTopSkin(Factory, &Data, plane.get(), &limits));
    skin->Run();
    return skin->GetResult();
  }
  ZorBody* Circle(double iX, double iRadius) {
    const gp_Circ circle(gp_Ax2(gp_Pnt(iX, 0, 0), gp::DZ()), iRadius);
    return ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeEdge(circle).Shape());
  }
  // The lengths of all results, sorted.
  static std::vector<double> LengthsOf(ZorTopMultiResult& ioLines) {
    std::vector<double> lengths;
    ioLines.BeginningResult();
    while (ioLines.NextResult()) lengths.push_back(ioLines.GetResult()->GetCells<ZorEdge>()[1]->GetLength());
    std::ranges::sort(lengths);
    return lengths;
  }
  static void ExpectLengths(ZorTopMultiResult& ioLines, const std::vector<double>& iExpected) {
    const std::vector<double> lengths = LengthsOf(ioLines);
    ASSERT_EQ(lengths.size(), iExpected.size());
    for (std::size_t i = 0; i < lengths.size(); i++) EXPECT_NEAR(lengths[i], iExpected[i], 1e-5);
  }
};

// Radii 30 and 10, 100 apart: outer tangents sqrt(100^2 - 20^2) long, inner ones sqrt(100^2 - 40^2).
TEST_F(TangentLine, BetweenTwoCircles) {
  const double outer = 97.97959, inner = 91.65151;
  const std::unique_ptr<ZorTopLineTangentCrvCrvOperator> lines(
      ZorCreateTopLineTangentCrvCrvOperator(Factory, &Data, Circle(0, 30), Circle(100, 10), Floor()));
  lines->Run();
  ExpectLengths(*lines, {inner, inner, outer, outer});

  // The line runs with the first circle: one outer and one inner line do. Then with both: the outer one alone.
  lines->SetTangentOrientation(1, 1);
  lines->Run();
  ExpectLengths(*lines, {inner, outer});
  lines->SetTangentOrientation(1, 2);
  lines->Run();
  ExpectLengths(*lines, {outer});
}

TEST_F(TangentLine, FromAPointToACircle) {
  ZorBody* const point = Point(50, 0, 0);
  ZorBody* const circle = Circle(0, 30);
  const std::unique_ptr<ZorTopLineTangentPtCrvOperator> lines(
      ZorCreateTopLnTgtPtCrvOperator(Factory, &Reported, point, circle, Floor()));
  lines->Run();
  ExpectLengths(*lines, {40, 40});

  // Each line tells its origins, its ends and the inputs.
  lines->BeginningResult();
  lines->NextResult();
  const ZorBody* const line = lines->GetResult(Journal);
  Journal->Tass();
  ZorListPtrZorGeometry origins;
  Journal->FindFirsts(line->GetCells<ZorEdge>()[1], origins);
  EXPECT_EQ(origins.Size(), 2);
  EXPECT_GT(origins.Locate(point->GetCells<ZorVertex>()[1]), 0);
  std::vector<int> marks;
  for (const Item& item : Items())
    if (item.Info) marks.push_back(item.Info);
  EXPECT_EQ(marks, (std::vector<int>{1, 2}));

  lines->SetPoint(Point(10, 0, 0));
  lines->Run();
  EXPECT_EQ(lines->GetNumberOfResults(), 0);
}

TEST_F(TangentLine, RefusesOtherInputs) {
  ZorBody* const floor = Floor();
  ZorBody* const circle = Circle(0, 30);
  EXPECT_NE(ErrorOf([&] { ZorCreateTopLnTgtPtCrvOperator(Factory, &Data, circle, circle, floor); }), "");
  EXPECT_NE(ErrorOf([&] { ZorCreateTopLnTgtPtCrvOperator(Factory, &Data, Point(0, 0, 0), circle, circle); }), "");
  EXPECT_NE(ErrorOf([&] { ZorCreateTopLineTangentCrvCrvOperator(Factory, &Data, circle, Point(0, 0, 0), floor); }), "");
}

class AngledPlane : public TangentLine {};

TEST_F(AngledPlane, HoldsTheLineAndTheAngle) {
  ZorBody* const x = Polyline({{0, 0, 0}, {10, 0, 0}});
  for (const double sign : {1.0, -1.0}) {
    const std::unique_ptr<ZorTopPlaneOperator> plane(
        ZorCreateTopPlaneByLineAngularOperator(Factory, &Reported, Floor(), x, sign * ZorPI / 6));
    plane->Run();
    ZorMathVector normal;
    plane->GetPlaneNormal(normal);
    ExpectNear(normal, {0, -0.5 * sign, std::sqrt(0.75)});
    ASSERT_TRUE(plane->GetResult());
  }
  struct Case {
    ZorMathPoint To;
    double Angle;
    const char* Error;
  };
  const Case cases[] = {
      {{0, 0, 10}, 0.5, "TopOpInBasicBodyPlanar_ERR_6827"},   // the line stands on the plane
      {{10, 0, 10}, 0.5, "TopOpInBasicBodyPlanar_ERR_6825"},  // no plane through it leans so little
      {{10, 0, 10}, 1.0, ""},
  };
  for (const Case& test : cases) {
    ZorBody* const line = Polyline({{0, 0, 0}, test.To});
    const std::unique_ptr<ZorTopPlaneOperator> plane(
        ZorCreateTopPlaneByLineAngularOperator(Factory, &Data, Floor(), line, test.Angle));
    EXPECT_EQ(ErrorOf([&] { plane->Run(); }), test.Error);
  }
}

TEST_F(TangentLine, CircleAroundAVertexOfASkin) {
  ZorBody* const skin = SkinOf(BRepPrimAPI_MakeBox(100, 100, 50).Shape());
  const std::unique_ptr<ZorTopCircle> circle(ZorCreateTopCircleCenterRadius(Factory, &Data, Point(50, 50, 50), skin, 20));
  circle->SetReferencePoint({80, 50, 50});
  circle->SetStartAngle(0);
  circle->SetEndAngle(ZorPI / 2);
  circle->Run();
  const ZorBody* const arc = circle->GetResult();
  ASSERT_TRUE(arc);
  EXPECT_NEAR(arc->GetCells<ZorEdge>()[1]->GetLength(), 10 * ZorPI, 1e-6);
  ZorMathPoint start, end;
  ZorTopBasicTools::GetWireEndPoints(arc, start, end);
  ExpectNear(start, {70, 50, 50});
}
