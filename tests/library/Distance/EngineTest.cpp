/*
 * Compares the distance operator with the geometry engine's own search and with itself on shapes
 * whose distance nobody has worked out beforehand. The checks therefore rest on relations: an
 * answer is not above the engine's, and it stays the same when the bodies swap places, move
 * together, shrink or were measured after others. Motions draws the random values from a fixed
 * seed, so a failing step can be repeated. Adding or removing a draw changes the values that
 * follow it in the same test.
 */
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <GeomAPI_PointsToBSpline.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <cmath>
#include <gp_Ax1.hxx>
#include <gp_Circ.hxx>
#include <random>

#include "Fixture.h"
#include "ZorDistanceBodyBody2.h"
#include "support/Models.h"

namespace {

// The last argument has the geometry itself copied and transformed, so the moved shape doesn't
// share it with the original under another location.
TopoDS_Shape MoveShape(const TopoDS_Shape& iShape, const gp_Trsf& iMotion) {
  return BRepBuilderAPI_Transform(iShape, iMotion, true).Shape();
}

class Motions {
 public:
  explicit Motions(unsigned iSeed) : _Random(iSeed) {}
  double Draw(double iLow, double iHigh) { return std::uniform_real_distribution<double>(iLow, iHigh)(_Random); }
  // The right factor acts first: the shape turns about an axis through the origin and is then
  // shifted, so the shift itself isn't turned.
  gp_Trsf Next(double iReach) {
    gp_Trsf turn, shift;
    // The last component is at least 0.1, which keeps the vector from having length zero. gp_Dir
    // raises an error for that.
    turn.SetRotation(gp_Ax1(gp::Origin(), gp_Dir(Draw(-1, 1), Draw(-1, 1), Draw(0.1, 1))), Draw(0, 2 * M_PI));
    shift.SetTranslation({Draw(-iReach, iReach), Draw(-iReach, iReach), Draw(-iReach, iReach)});
    return shift * turn;
  }

 private:
  std::mt19937 _Random;
};

// To the borders, also from inside.
double MeasureByEngine(const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond) {
  const BRepExtrema_DistShapeShape distance(iFirst, iSecond);
  // If the engine finds nothing, -1 makes a check such as "answer is at most engine + 1e-3" fail
  // for a real distance instead of passing unnoticed.
  return distance.IsDone() && distance.NbSolution() > 0 ? distance.Value() : -1;
}

// As a vertex, a point can go through MeasureByEngine, which then tells how far it lies from a
// shape's border.
TopoDS_Shape PointShape(const ZorMathPoint& iPoint) {
  return BRepBuilderAPI_MakeVertex(gp_Pnt(iPoint.X, iPoint.Y, iPoint.Z)).Vertex();
}

}  // namespace

// The engine sometimes misses the nearest pair: a smaller answer is right when its points lie on the bodies.
TEST_F(Distance, IsNeverAboveTheEnginesOnRandomSolids) {
  Motions motions(5);
  int apart = 0;
  for (unsigned seed = 1; seed <= 24; seed++) {
    SCOPED_TRACE(seed);
    // Seeds 1 to 24 meet seeds 101 to 124, so no seed is paired with itself.
    const TopoDS_Shape first = MakeRandomSolid(seed), second = MoveShape(MakeRandomSolid(seed + 100), motions.Next(40));
    const Answer answer = Measure(BodyOf(first), BodyOf(second));
    const double engine = MeasureByEngine(first, second);
    EXPECT_LE(answer.Distance, engine + 1e-3);
    // A support of dimension 3 is the solid itself, as when one body lies inside the other. The
    // engine and the older levels measure to borders, so the checks below don't hold there.
    if (answer.Cells[0]->GetDimension() == 3 || answer.Cells[1]->GetDimension() == 3) continue;
    Data = AtLevel(0);
    EXPECT_NEAR(Measure(BodyOf(first), BodyOf(second)).Distance, answer.Distance, 1e-3);
    // Measure reads Data when it creates the operator, so the level has to be put back before the
    // next seed.
    Data = AtLevel(NewestLevel);
    apart += answer.Distance > 0.001;
    EXPECT_NEAR(answer.Points[0].DistanceTo(answer.Points[1]), answer.Distance, 1e-5);
    // Together with the distance between the two points, this proves an answer smaller than the
    // engine's: both ends lie on the bodies, and they are that far apart.
    for (int side = 0; side < 2; side++) EXPECT_LE(MeasureByEngine(side ? second : first, PointShape(answer.Points[side])), 1e-3);
  }
  // More than 6 of the 24 pairs must get this far and be apart, or the checks above would have had
  // too little to work on.
  EXPECT_GT(apart, 6);
}

TEST_F(Distance, StaysTheSameWhenBothPartsMoveOrChangePlacesAndAtOlderLevels) {
  Motions motions(3);
  for (const PartModel& model : PartModels()) {
    SCOPED_TRACE(model.Name);
    const TopoDS_Shape part = ReadPart(model.Name);
    if (part.IsNull()) GTEST_SKIP() << model.Name << " is not there";
    // The part's own extent in x limits the shifts, so the copies stay in each other's
    // neighbourhood.
    const double reach = std::abs(model.High[0] - model.Low[0]);
    for (int placement = 0; placement < 4; placement++) {
      const TopoDS_Shape moved = MoveShape(part, motions.Next(reach));
      const gp_Trsf common = motions.Next(reach);
      ZorBody *const first = BodyOf(part), *const second = BodyOf(moved);
      const Answer answer = Measure(first, second);
      EXPECT_NEAR(Measure(second, first).Distance, answer.Distance, 1e-5);
      // The same rigid motion on both shapes leaves their distance as it was, though all
      // coordinates differ.
      EXPECT_NEAR(Measure(BodyOf(MoveShape(part, common)), BodyOf(MoveShape(moved, common))).Distance, answer.Distance, 1e-5);
      // The older levels are compared for the first of the four placements alone.
      if (placement > 0 || answer.Cells[0]->GetDimension() == 3 || answer.Cells[1]->GetDimension() == 3) continue;
      for (const int level : {0, TessellationLevel}) {  // they know borders alone
        Data = AtLevel(level);
        EXPECT_NEAR(Measure(first, second).Distance, answer.Distance, 1e-3);
      }
      Data = AtLevel(NewestLevel);
    }
  }
}

TEST_F(Distance, DoesNotDependOnWhatItMeasuredBefore) {
  Motions motions(8);
  // Without a turn the plates stay parallel, and many pairs of places are equally near.
  const auto next = [&](bool isTurned) {
    gp_Trsf motion = motions.Next(45);
    // SetTranslation turns the whole transformation into a pure shift and so drops the turn.
    // Drawing the full motion first uses up the same random values in both cases.
    if (!isTurned) motion.SetTranslation(gp_Vec(motion.TranslationPart()));
    // Value counts rows and columns from 1. Columns 1 to 3 are the images of the axes, and column
    // 4 is the shift.
    const auto column = [&](int number) {
      return ZorMathVector(motion.Value(1, number), motion.Value(2, number), motion.Value(3, number));
    };
    return ZorMathTransformation({column(1), column(2), column(3)}, column(4));
  };
  const TestFactory elsewhere = MakeFactory();
  const TopoDS_Shape plate = MakeDrilledPlate(40, 20, 6, 5, 2);
  const std::pair<TopoDS_Shape, TopoDS_Shape> pairs[] = {{MakeRandomSolid(2), MakeRandomSolid(9)}, {plate, plate}};
  for (const auto& [first, second] : pairs) {
    ZorBody *const fixed = BodyOf(first), *const moving = ZorCreateBodyFromShape(elsewhere.get(), second);
    const auto create = [&](const ZorMathTransformation& motion) {
      return std::unique_ptr<ZorDistanceBodyBody2>(
          ZorCreateDistanceBodyBody2(&Data, Factory.get(), fixed, ZorMathTransformation(), elsewhere.get(), moving, motion, 0));
    };
    // This operator lives through all 40 steps, while a fresh one is made for each step. Anything
    // it kept wrongly from an earlier place would show as a difference.
    const std::unique_ptr<ZorDistanceBodyBody2> followed = create(next(true));
    for (int step = 0; step < 40; step++) {
      SCOPED_TRACE(step);
      const ZorMathTransformation motion = next(step % 2 == 0);
      // The body replaces itself, so the motion is all that changes. The new distance is there
      // only after Run.
      followed->ReplaceBody(moving, elsewhere.get(), moving, motion);
      EXPECT_EQ(followed->Run(), 0);
      const std::unique_ptr<ZorDistanceBodyBody2> fresh = create(motion);
      EXPECT_NEAR(followed->GetDistance(), fresh->GetDistance(), 1e-6);
      if (fresh->GetDistance() < 1e-3) continue;  // bodies that cross meet in many places
      ZorCell *cells[2], *freshCells[2];
      followed->GetSupportCells(cells[0], cells[1]);
      fresh->GetSupportCells(freshCells[0], freshCells[1]);
      // Equal distances aren't enough: among equally near places, both operators must also settle
      // on the same cells.
      EXPECT_EQ(cells[0], freshCells[0]);
      EXPECT_EQ(cells[1], freshCells[1]);
    }
  }
}

// Many of the nearest places lie beside the one where the ring begins and ends.
TEST_F(Distance, IsTheSameWhereverARingBegins) {
  // The circle starts where its X axis points: at (5, 0, 0) for one ring and at (-5, 0, 0) for the
  // other. Both are the same set of points.
  const auto makeRing = [&](const gp_Dir& begin) {
    return BodyOf(BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(gp::Origin(), gp::DZ(), begin), 5)));
  };
  ZorBody *const ring = makeRing(gp::DX()), *const turned = makeRing(-gp::DX());
  Motions motions(1);
  for (int step = 0; step < 60; step++) {
    SCOPED_TRACE(step);
    // These ranges surround (5, 0, 0), the start of the first ring, which is halfway round on the
    // second.
    const gp_Pnt middle(motions.Draw(3, 8), motions.Draw(-1.5, 1.5), motions.Draw(-2, 2));
    const gp_Vec along(motions.Draw(-4, 4), motions.Draw(-4, 4), motions.Draw(-4, 4));
    ZorBody* const line = BodyOf(BRepBuilderAPI_MakeEdge(middle.Translated(-along), middle.Translated(along)));
    EXPECT_NEAR(Measure(ring, line).Distance, Measure(turned, line).Distance, 1e-6);
  }
}

TEST_F(Distance, SmallPartsAreMeasuredLikeLargeOnes) {
  Motions motions(7);
  // Shrinking both shapes about the origin multiplies their distance by 0.02, so a distance of 5
  // has to come out as 0.1.
  constexpr double Scale = 0.02;
  gp_Trsf shrink;
  shrink.SetScale(gp::Origin(), Scale);
  const auto draw = [&] { return gp_Pnt(motions.Draw(-6, 6), motions.Draw(-6, 6), motions.Draw(-6, 6)); };
  for (int step = 0; step < 100; step++) {
    SCOPED_TRACE(step);
    TColgp_Array1OfPnt places(1, 6);
    for (gp_Pnt& place : places) place = draw();
    // Both degree limits are 3, which keeps the curve cubic.
    const TopoDS_Shape spline = BRepBuilderAPI_MakeEdge(GeomAPI_PointsToBSpline(places, 3, 3).Curve());
    const TopoDS_Shape ring =
        BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(draw(), gp_Dir(motions.Draw(-1, 1), motions.Draw(-1, 1), 1)), motions.Draw(1, 6)));
    EXPECT_NEAR(Measure(BodyOf(MoveShape(spline, shrink)), BodyOf(MoveShape(ring, shrink))).Distance,
                Measure(BodyOf(spline), BodyOf(ring)).Distance * Scale, 1e-6);
  }
}

// A tangle comes close to itself in many places, where one way down doesn't stand for the others.
TEST_F(Distance, FindsTheNearestPartOfATangle) {
  Motions motions(4);
  for (int step = 0; step < 60; step++) {
    SCOPED_TRACE(step);
    const auto draw = [&](double reach) {
      return gp_Pnt(motions.Draw(-reach, reach), motions.Draw(-reach, reach), motions.Draw(-reach, reach));
    };
    // Thirty places in a cube of edge 6 make the curve double back many times.
    TColgp_Array1OfPnt places(1, 30);
    for (gp_Pnt& place : places) place = draw(3);
    const TopoDS_Shape tangle = BRepBuilderAPI_MakeEdge(GeomAPI_PointsToBSpline(places, 3, 3).Curve());
    const TopoDS_Shape ring = BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(draw(4), gp_Dir(draw(1).XYZ())), motions.Draw(1, 6)));
    // Checked from above alone, since the engine may miss the nearest place and then gives too
    // large a value.
    EXPECT_LE(Measure(BodyOf(tangle), BodyOf(ring)).Distance, MeasureByEngine(tangle, ring) + 1e-6);
  }
}
