/*
 * Runs the operators that make tangent lines, angled planes and circles, and compares the results
 * with lengths, normals and ends worked out by hand. The fixture builds flat inputs at height 0
 * and reduces a set of results to sorted lengths. An operator is set up, then run, and only then
 * read; several tests change a setting or an input and run the same one again. Some cases repeat
 * at two version levels that number lines or treat angles differently.
 */
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <ElCLib.hxx>
#include <cmath>
#include <gp_Circ.hxx>

#include "Fixture.h"
#include "ZorCreateTopCircleCenterRadius.h"
#include "ZorTopLineTangentCrvCrvOperator.h"
#include "ZorTopLineTangentPtCrvOperator.h"
#include "ZorTopPlaneOperator.h"
#include "build/ZorTopSkin.h"
#include "stream/ZorQelVersionLevel.h"

class TangentLine : public BasicTopology {
 protected:
  // The body is returned after its operator is gone, so it belongs to the factory and not to the
  // operator.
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
  // A wire of arcs with a radius of 30, clockwise where the angle falls. Gaps are closed by lines.
  struct Arc {
    double X, Y, From, To;
  };
  ZorBody* Arcs(const std::vector<Arc>& iArcs) {
    BRepBuilderAPI_MakeWire wire;
    gp_Pnt end;
    for (const Arc& arc : iArcs) {
      const bool isForward = arc.To > arc.From;
      // An edge needs a rising parameter range, so a falling arc turns about the reversed axis
      // with both angles negated. From 90 to 0 degrees becomes -90 to 0 about -z, which still
      // starts at the top of the circle and ends at its right.
      const gp_Circ circle(gp_Ax2(gp_Pnt(arc.X, arc.Y, 0), isForward ? gp::DZ() : gp::DZ().Reversed(), gp::DX()), 30);
      const double from = isForward ? arc.From : -arc.From, to = isForward ? arc.To : -arc.To;
      const gp_Pnt start = ElCLib::Value(from, circle);
      // The first arc has no predecessor, and arcs that already meet need no line: an edge of no
      // length could not be made.
      if (&arc != &iArcs.front() && start.Distance(end) > 1e-6) wire.Add(BRepBuilderAPI_MakeEdge(end, start).Edge());
      wire.Add(BRepBuilderAPI_MakeEdge(circle, from, to).Edge());
      end = ElCLib::Value(to, circle);
    }
    return ZorCreateBodyFromShape(Factory, wire.Shape());
  }
  // The lengths of all results, sorted.
  static std::vector<double> LengthsOf(ZorTopMultiResult& ioLines) {
    std::vector<double> lengths;
    // Rewinds, since an earlier reading may have left the position at the end. NextResult then
    // steps before each read, and ranks of cells start at 1.
    ioLines.BeginningResult();
    while (ioLines.NextResult()) lengths.push_back(ioLines.GetResult()->GetCells<ZorEdge>()[1]->GetLength());
    std::ranges::sort(lengths);
    return lengths;
  }
  static void ExpectLengths(ZorTopMultiResult& ioLines, const std::vector<double>& iExpected) {
    const std::vector<double> lengths = LengthsOf(ioLines);
    // Stops only this helper when the counts differ, which keeps the loop below within both
    // vectors; the calling test goes on.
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
  // sqrt(50^2 - 30^2) = 40, once on each side of the x axis.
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

  // Only 10 from the centre of a circle of radius 30, so no tangent exists: that is an empty
  // result and no error.
  lines->SetPoint(Point(10, 0, 0));
  lines->Run();
  EXPECT_EQ(lines->GetNumberOfResults(), 0);
}

// Two quarters meet at the origin, each tangent to the x axis there and on its own side of it.
TEST_F(TangentLine, AtAnInflexionOnceForEachSide) {
  // The arcs run from (-30, 30) to the origin and on to (30, -30). From (50, 0) the other tangent
  // to either circle touches outside its quarter, which leaves the origin, 50 away, once for each
  // arc.
  ZorBody* const wire = Arcs({{0, 30, ZorPI, 1.5 * ZorPI}, {0, -30, ZorPI / 2, 0}});
  const std::unique_ptr<ZorTopLineTangentPtCrvOperator> lines(
      ZorCreateTopLnTgtPtCrvOperator(Factory, &Data, Point(50, 0, 0), wire, Floor()));
  lines->Run();
  ExpectLengths(*lines, {50, 50});
  for (const int side : {-1, 1}) {
    lines->SetCurvatureOrientation(side, 1);
    lines->Run();
    ExpectLengths(*lines, {50});
  }
}

// Two bumps of one group, the second 0.0005 nearer: less than the resolution. They are numbered along the wire, once by length.
TEST_F(TangentLine, NumbersLinesOfOneLength) {
  const double degree = ZorPI / 180;
  // Each arc holds one of the two points where a line from the origin touches its circle: 107.5
  // degrees lies in 80 to 130, and 197.5 in 170 to 220. The lengths are about 95.3944 and 95.3939.
  ZorBody* const wire = Arcs({{100.0005, 0, 80 * degree, 130 * degree}, {0, 100, 170 * degree, 220 * degree}});
  const struct {
    int Level;
    int IndexOfFirst;
  } cases[] = {{ZorQelVersionLevel_BitangentLine_ImproveIndexStabilization - 1, 2},
               {ZorQelVersionLevel_BitangentLine_ImproveIndexStabilization, 1}};
  for (const auto& [level, indexOfFirst] : cases) {
    ZorTopData data = DataOfLevel(level);
    const std::unique_ptr<ZorTopLineTangentPtCrvOperator> lines(
        ZorCreateTopLnTgtPtCrvOperator(Factory, &data, Point(0, 0, 0), wire, Floor()));
    lines->Run();
    ASSERT_EQ(lines->GetNumberOfResults(), 2);
    lines->BeginningResult();
    while (lines->NextResult()) {
      ZorMathPoint start, end;
      ZorTopBasicTools::GetWireEndPoints(lines->GetResult(), start, end);
      // The line ends near (91, 28.6) on the first arc and near (-28.6, 91) on the second, so X
      // tells them apart.
      const bool isFirst = end.X > 50;
      int tangent = 0, curvature = 0, index = 0, conflict = 0;
      lines->GetSolutionInfo(tangent, curvature, index, conflict);
      EXPECT_EQ(index, isFirst ? indexOfFirst : 3 - indexOfFirst);
      EXPECT_EQ(conflict, 2);
    }
  }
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
    // The floor's normal (0, 0, 1) turned about x by 30 degrees: sin 30 = 0.5 goes against y for a
    // positive angle, cos 30 = sqrt(0.75) stays in z.
    ExpectNear(normal, {0, -0.5 * sign, std::sqrt(0.75)});
    ASSERT_TRUE(plane->GetResult());
  }
  struct Case {
    ZorMathPoint To;
    double Angle;
    const char* Error;
  };
  // A plane through a line leans at least as much as the line does. The oblique one rises at 45
  // degrees, about 0.785, so 0.5 is out of reach and 1.0 is not.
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

// Beside a half turn by less than the angular resolution: leaning by that little, once the reversed reference plane itself.
TEST_F(AngledPlane, BesideAHalfTurn) {
  const double lean = Factory->GetResolution(1) / 2;
  for (const bool isOld : {false, true}) {
    // isOld counts as 1 in the subtraction and gives the level just below the change.
    ZorTopData data = DataOfLevel(ZorQelVersionLevel_Simplify_AutoIntersectingSurface - isOld);
    const std::unique_ptr<ZorTopPlaneOperator> plane(
        ZorCreateTopPlaneByLineAngularOperator(Factory, &data, Floor(), Polyline({{0, 0, 0}, {10, 0, 0}}), ZorPI - lean));
    plane->Run();
    ZorMathVector normal;
    plane->GetPlaneNormal(normal);
    // The two expected normals differ by about lean in y, so the tolerance must stay well below
    // that to tell them apart.
    ExpectNear(normal, isOld ? ZorMathVector(0, 0, -1) : ZorMathVector(0, -std::sin(lean), -std::cos(lean)), lean / 10);
  }
}

TEST_F(TangentLine, CircleAroundAVertexOfASkin) {
  ZorBody* const skin = SkinOf(BRepPrimAPI_MakeBox(100, 100, 50).Shape());
  const std::unique_ptr<ZorTopCircle> circle(ZorCreateTopCircleCenterRadius(Factory, &Data, Point(50, 50, 50), skin, 20));
  // The reference point gives the direction of angle 0: radius 20 towards +x puts the start at
  // (70, 50, 50), and a quarter turn is 20 * pi / 2 = 10 pi long.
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
