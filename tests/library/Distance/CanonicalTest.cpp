/*
 * Compares closed formulas for the distance of two cells with a slow search that needs none.
 * Shapes draws cells from a seed, Evaluate asks the formula, and WalkAlong or ZorFindNearestOnBody
 * gives the distance to compare with. A formula sees the inside of a cell and may miss places on
 * its border, so its distance must never be too small but may be too large where the nearest place
 * is on a border. Measure, which handles whole bodies, has to agree in either case.
 */
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <cmath>
#include <gp_Circ.hxx>
#include <gp_Cylinder.hxx>
#include <gp_Pln.hxx>
#include <gp_Sphere.hxx>
#include <random>

#include "Distance/ZorCanonicalDistanceMinCellCell.h"
#include "Fixture.h"
#include "search/ZorBodySearch.h"

namespace {

using Evaluator = ZorCanonicalDistanceMinCellCell;

struct Evaluation {
  Evaluator::Answer Answer;
  ZorDistanceBodyBodyResult Pair;
};
Evaluation Evaluate(ZorCell* iFirst, ZorCell* iSecond) {
  // The forms are named here because the points on the cells are built from them; they have to
  // last until Measure is done.
  const ZorCanonicalForm firstForm(iFirst), secondForm(iSecond);
  Evaluator::PointOnCellData first(iFirst, firstForm), second(iSecond, secondForm);
  Evaluation evaluation{};
  evaluation.Answer = Evaluator::Measure(first, second, ZorMathInfinite, evaluation.Pair);
  return evaluation;
}

// The nearest two places of an edge and another cell, found by walking along the edge.
struct Nearest {
  double Distance = ZorMathInfinite;
  bool IsInside = false;  // of a face; the border of an edge counts as the edge
};
// Samples 401 places and refines around each that no neighbour beats. Equal neighbours both stay,
// so a flat stretch, as between parallel lines, isn't lost. It relies on there being one lowest
// place between two steps.
Nearest WalkAlong(const ZorEdge* iEdge, const ZorBody* iOther) {
  constexpr int Steps = 400;
  const double low = iEdge->GetLimits().GetLow().GetValue(), length = iEdge->GetLimits().GetHigh().GetValue() - low;
  const auto measure = [&](double share) {
    return ZorFindNearestOnBody(iOther, iEdge->GetEdgeCurve()->EvalPoint(low + share * length));
  };
  std::vector<double> distances;
  for (int step = 0; step <= Steps; step++) distances.push_back(measure(static_cast<double>(step) / Steps).Distance);
  Nearest nearest;
  for (std::size_t step = 0; step < distances.size(); step++) {
    if ((step > 0 && distances[step - 1] < distances[step]) || (step < Steps && distances[step + 1] < distances[step])) continue;
    // One step to either side: step 100 gives 0.2475 to 0.2525. At the ends of the edge the range
    // is cut off at 0 or 1.
    double from = std::max(static_cast<double>(step) - 1, 0.0) / Steps,
           to = std::min(static_cast<double>(step) + 1, 1.0 * Steps) / Steps;
    // Each cut drops the third beyond the worse of two inner places. Sixty of them shrink the
    // range by (2/3)^60, about 3e-11.
    for (int cut = 0; cut < 60; cut++) {
      const double one = from + (to - from) / 3, other = to - (to - from) / 3;
      (measure(one).Distance < measure(other).Distance ? to : from) =
          measure(one).Distance < measure(other).Distance ? other : one;
    }
    const auto place = measure((from + to) / 2);
    // On a face the place counts as inside if the nearest cell is the face itself and not an edge
    // or vertex round it.
    if (place.Distance < nearest.Distance)
      nearest = {place.Distance, iOther->GetDimension() == 1 || place.Cell->GetDimension() == iOther->GetDimension()};
  }
  return nearest;
}

class Shapes {
 public:
  // A seed gives the same shapes again within one build. Another standard library may draw other
  // numbers from it, as it's free in how it spreads them.
  explicit Shapes(unsigned iSeed) : _Random(iSeed) {}
  double Draw(double iLow, double iHigh) { return std::uniform_real_distribution<double>(iLow, iHigh)(_Random); }
  gp_Pnt Point(double iReach) { return {Draw(-iReach, iReach), Draw(-iReach, iReach), Draw(-iReach, iReach)}; }
  // The last part is at least 0.1, so the vector can't vanish, which gp_Dir would refuse.
  gp_Dir Direction() { return {Draw(-1, 1), Draw(-1, 1), Draw(0.1, 1)}; }
  TopoDS_Shape Vertex() { return BRepBuilderAPI_MakeVertex(Point(12)).Vertex(); }
  TopoDS_Shape Segment() { return BRepBuilderAPI_MakeEdge(Point(15), Point(15)); }
  TopoDS_Shape Arc(const gp_Dir& iAxis) {
    const double from = Draw(0, 6);
    // At most 6.2 long, short of the full turn of 6.283, so an arc always has two ends.
    return BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(Point(10), iAxis), Draw(1, 9)), from, from + Draw(0.5, 6.2));
  }
  TopoDS_Shape Plane() {
    // The bounds lie on either side of 0, so the origin of the plane is inside the face and a side
    // is 2 to 18 long.
    return BRepBuilderAPI_MakeFace(gp_Pln(Point(5), Direction()), Draw(-9, -1), Draw(1, 9), Draw(-9, -1), Draw(1, 9));
  }
  TopoDS_Shape Cylinder() {  // along z
    const double from = Draw(0, 6);
    return BRepBuilderAPI_MakeFace(gp_Cylinder(gp_Ax3(), Draw(2, 8)), from, from + Draw(1, 6.2), Draw(-9, -1), Draw(1, 9));
  }
  TopoDS_Shape Sphere() {
    const double from = Draw(0, 6);
    // The latitudes stay within 1.5, short of the poles at 1.571.
    return BRepBuilderAPI_MakeFace(gp_Sphere(gp_Ax3(Point(5), Direction()), Draw(2, 8)), from, from + Draw(1, 6.2),
                                   Draw(-1.5, -0.2), Draw(0.2, 1.5));
  }
  // Both moved alike.
  std::pair<TopoDS_Shape, TopoDS_Shape> Move(const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond) {
    gp_Trsf turn, shift;
    turn.SetRotation(gp_Ax1(gp::Origin(), Direction()), Draw(0, 6));
    shift.SetTranslation(gp_Vec(Point(50).XYZ()));
    // The turn comes first, then the shift. Such a motion keeps distances but takes the axes away
    // from z, so a formula can't get by on cells that lie straight.
    const gp_Trsf motion = shift * turn;
    // With true the geometry itself is moved, rather than the shape getting a new location.
    return {BRepBuilderAPI_Transform(iFirst, motion, true).Shape(), BRepBuilderAPI_Transform(iSecond, motion, true).Shape()};
  }

 private:
  std::mt19937 _Random;
};

}  // namespace

TEST_F(Distance, ClosedFormsOfCellsMeetAGeneralSearch) {
  using Make = TopoDS_Shape (*)(Shapes&);
  const Make segment = [](Shapes& shapes) { return shapes.Segment(); };
  // The cylinder stands along z until Move, so a circle about z lies across it.
  const Make arcAcross = [](Shapes& shapes) { return shapes.Arc(gp::DZ()); };
  // An axis without a z part puts the circle's plane along the cylinder. At least 0.1 in y keeps
  // the direction from vanishing.
  const Make arcAlong = [](Shapes& shapes) { return shapes.Arc({shapes.Draw(-1, 1), shapes.Draw(0.1, 1), 0}); };
  const Make arc = [](Shapes& shapes) { return shapes.Arc(shapes.Direction()); };
  const Make plane = [](Shapes& shapes) { return shapes.Plane(); };
  const Make cylinder = [](Shapes& shapes) { return shapes.Cylinder(); };
  const Make sphere = [](Shapes& shapes) { return shapes.Sphere(); };
  const struct {
    const char* Name;
    Make First, Edge;
  } kinds[] = {{"lines", segment, segment},
               {"plane and line", plane, segment},
               {"cylinder and line", cylinder, segment},
               {"sphere and line", sphere, segment},
               {"plane and circle", plane, arc},
               {"sphere and circle", sphere, arc},
               {"cylinder and circle across it", cylinder, arcAcross},
               {"cylinder and circle along it", cylinder, arcAlong}};
  constexpr unsigned FirstSeed = 1, Pairs = 40;
  for (const auto& kind : kinds) {
    int inside = 0;
    for (unsigned seed = FirstSeed; seed < FirstSeed + Pairs; seed++) {
      SCOPED_TRACE(std::string(kind.Name) + ", seed " + std::to_string(seed));
      Shapes shapes(seed);
      // The order matters: both draw from one generator, so swapping them changes the shapes of
      // every seed.
      const TopoDS_Shape one = kind.First(shapes), other = kind.Edge(shapes);
      const auto [first, second] = shapes.Move(one, other);
      ZorBody *const body = BodyOf(first), *const edgeBody = BodyOf(second);
      ZorCell* const cell = body->GetCells(body->GetDimension())[1];
      ZorEdge* const edge = edgeBody->GetCells<ZorEdge>()[1];
      const Nearest nearest = WalkAlong(edge, body);
      const Evaluation evaluation = Evaluate(cell, edge);
      EXPECT_NE(evaluation.Answer, Evaluator::Answer::NoClosedForm);
      const bool isFound = evaluation.Answer == Evaluator::Answer::Found;
      // Too small a distance is wrong in any case. Too large a one is allowed where the nearest
      // place is on the border of the face, and there the formula may also find nothing.
      EXPECT_GE(evaluation.Pair.Distance, nearest.Distance - 1e-6);
      EXPECT_TRUE(isFound || !nearest.IsInside);
      EXPECT_TRUE(!nearest.IsInside || evaluation.Pair.Distance <= nearest.Distance + 1e-6);
      inside += nearest.IsInside;
      EXPECT_NEAR(Measure(body, edgeBody).Distance, nearest.Distance, 1e-6);
      EXPECT_NEAR(Measure(edgeBody, body).Distance, nearest.Distance, 1e-6);
    }
    // Without enough pairs inside, the upper limit above would hardly be put to the test.
    EXPECT_GT(inside, 3) << kind.Name;
  }
}

TEST_F(Distance, ClosedFormsFindFeetOfVerticesAndNearestPointsOfSpheres) {
  int feet = 0, pairs = 0;
  for (unsigned seed = 1; seed <= 60; seed++) {
    SCOPED_TRACE(seed);
    Shapes shapes(seed);
    const TopoDS_Shape carriers[] = {shapes.Segment(), shapes.Arc(shapes.Direction()), shapes.Plane(), shapes.Cylinder(),
                                     shapes.Sphere()};
    ZorBody* const vertexBody = BodyOf(shapes.Vertex());
    ZorVertex* const vertex = vertexBody->GetCells<ZorVertex>()[1];
    for (const TopoDS_Shape& carrier : carriers) {
      ZorBody* const body = BodyOf(carrier);
      ZorCell* const cell = body->GetCells(body->GetDimension())[1];
      const auto nearest = ZorFindNearestOnBody(body, vertex->GetMathPoint());
      const Evaluation evaluation = Evaluate(vertex, cell);
      EXPECT_GE(evaluation.Pair.Distance, nearest.Distance - 1e-6);
      // For a segment or arc the distance must be right even at its ends; for a face just where
      // the foot lies within it.
      EXPECT_TRUE((cell->GetDimension() == 2 && nearest.Cell != cell) || evaluation.Pair.Distance <= nearest.Distance + 1e-6);
      EXPECT_NEAR(Measure(vertexBody, body).Distance, nearest.Distance, 1e-6);
      feet += nearest.Cell == cell;
    }
    // Whole spheres over wide planes: by their radius and height.
    const gp_Pln plane(shapes.Point(5), shapes.Direction());
    const gp_Pnt centre = shapes.Point(15);
    const double radius = shapes.Draw(1, 9);
    // Wide enough for the foot of any centre: the points are at most 20 apart along each axis, so
    // less than 35 in all.
    ZorBody *const sheet = BodyOf(BRepBuilderAPI_MakeFace(plane, -60, 60, -60, 60)),
                   *const ball = BodyOf(BRepPrimAPI_MakeSphere(gp_Ax2(centre, shapes.Direction()), radius).Shape());
    const auto measureFaces = [](const ZorBody* one, const ZorBody* other) {
      double distance = ZorMathInfinite;
      // A whole sphere may come as several faces, so the least over all pairs counts.
      for (ZorFace* half : one->GetCells<ZorFace>())
        for (ZorFace* otherHalf : other->GetCells<ZorFace>())
          distance = std::min(distance, Evaluate(half, otherHalf).Pair.Distance);
      return distance;
    };
    const double distance = measureFaces(sheet, ball);
    // A centre 12 above the plane with radius 5 leaves 7; at height 3 the sphere cuts the plane
    // and leaves 0.
    EXPECT_NEAR(distance, std::max(plane.Distance(centre) - radius, 0.0), 1e-9);
    pairs += distance > 0.1;
    const gp_Pnt beside = shapes.Point(15);
    const double apart = beside.Distance(centre), other = shapes.Draw(1, 19);
    ZorBody* const otherBall = BodyOf(BRepPrimAPI_MakeSphere(gp_Ax2(beside, shapes.Direction()), other).Shape());
    // Apart, one inside the other, or crossing. Radii 9 and 2 with centres 4 apart give -7 and 3,
    // so the small sphere lies 3 from the large one.
    EXPECT_NEAR(measureFaces(ball, otherBall), std::max({apart - radius - other, std::abs(radius - other) - apart, 0.0}), 1e-9);
  }
  EXPECT_GT(feet, 60);
  EXPECT_GT(pairs, 5);
}

// An arc may hold but one of the places where its circle comes nearest.
TEST_F(Distance, ArcInACylinderIsNearestAtEitherSide) {
  const TopoDS_Shape cylinder = BRepBuilderAPI_MakeFace(gp_Cylinder(gp_Ax3(), 10), 0, 2 * M_PI, -20, 20);
  const gp_Circ circle(gp_Ax2(gp_Pnt(1, 0, 0), gp::DY(), gp::DX()), 2);  // round (1, 0, 0), from x = 3
  // At 0 the circle is at x = 3, which is 7 from the wall of radius 10; at pi it's at x = -1,
  // which is 9 from it. An arc reaches 0.4 to either side and holds one of the two, so the answer
  // of the whole circle, 7, would be wrong for the second.
  const struct { double Middle, Distance; } cases[] = {{0, 7}, {M_PI, 9}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.Distance);
    ZorBody *const tube = BodyOf(cylinder), *const arc =
                                                BodyOf(BRepBuilderAPI_MakeEdge(circle, each.Middle - 0.4, each.Middle + 0.4));
    const Evaluation evaluation = Evaluate(tube->GetCells<ZorFace>()[1], arc->GetCells<ZorEdge>()[1]);
    ASSERT_EQ(evaluation.Answer, Evaluator::Answer::Found);
    EXPECT_NEAR(evaluation.Pair.Distance, each.Distance, 1e-9);
    EXPECT_NEAR(Measure(arc, tube).Distance, each.Distance, 1e-9);
  }
}
