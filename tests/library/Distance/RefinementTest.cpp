/*
 * Starts iterative searches from chosen places on two bodies and compares where they end with
 * distances worked out by hand or by the operator behind Measure. Shapes are built with Open
 * CASCADE, turned into bodies by BodyOf and wrapped in evaluators, which create, move and evaluate
 * the places that the search steps on. One group of tests looks for the smallest distance, another
 * for the largest deviation, and others drive the evaluator's moves directly. The fixture collects
 * the library's output in Trace, and a few tests read from that text which steps were taken. Tests
 * of older behaviour set Data to another version level before they make their evaluators.
 */
#include <BRepBuilderAPI_GTransform.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <cmath>
#include <functional>
#include <gp_Cylinder.hxx>
#include <gp_Pln.hxx>
#include <gp_Sphere.hxx>
#include <random>
#include <sstream>

#include "Fixture.h"
#include "ZorConvergePerDeviation.h"
#include "ZorDistanceBodyBodyConvergeGen.h"
#include "ZorTopoEvalQel.h"
#include "build/ZorTopDomains.h"
#include "search/ZorFacePosition.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/Bodies.h"
#include "support/Models.h"

namespace {

// Catches what the runs write.
class Refinement : public Distance {
 protected:
  // SetStream hands back the stream it replaces, so one call both redirects the output and
  // remembers what to restore.
  Refinement() : _Former(ZorQelOutput::GetOut().SetStream(&Trace)) {}
  // Members are destroyed after this body has run, so the output lets go of Trace while it still
  // exists.
  ~Refinement() override { ZorQelOutput::GetOut().SetStream(_Former); }

  // Runs the search and gathers its result; GetDistance fills both points and both cells through
  // its reference arguments. A failed run is recorded by EXPECT_EQ but doesn't stop here, so the
  // caller still gets an answer to compare.
  Answer Refine(ZorDistanceBodyBodyConverge& ioConverge) const {
    EXPECT_EQ(ioConverge.Run(), 0);
    Answer answer;
    answer.Distance = ioConverge.GetDistance(answer.Points[0], answer.Points[1], answer.Cells[0], answer.Cells[1]);
    return answer;
  }
  // Begins from places that were already made on the evaluators. The two start points are left at
  // their default because the places are passed as the last two arguments.
  Answer Refine(ZorTopoEvalQel& ioFirst, ZorTopoEvalParam* iFirst, ZorTopoEvalQel& ioSecond, ZorTopoEvalParam* iSecond) {
    ZorDistanceBodyBodyConvergeGen converge(&ioFirst, &ioSecond, {}, {}, Factory.get(), &Data, iFirst, iSecond);
    return Refine(converge);
  }
  // With iChecksBorders false, moves are held back by the box of the face's parameters but not by
  // its edges, as the tests of moves show.
  ZorTopoEvalQel Evaluate(ZorBody* iBody, bool iChecksBorders = true) {
    return ZorTopoEvalQel(iBody, Factory.get(), &Data, iChecksBorders);
  }

  // Must stay declared before _Former: members are built in this order, and the initializer of
  // _Former already hands out the address of Trace.
  std::ostringstream Trace;

 private:
  // Not owned; kept only to be put back by the destructor.
  std::ostream* _Former;
};

// A rectangle cut from the plane, with limits counted from the plane's own origin along its own
// two axes, not along those of the world.
TopoDS_Shape Sheet(const gp_Pln& iPlane, double iLowU, double iHighU, double iLowV, double iHighV) {
  return BRepBuilderAPI_MakeFace(iPlane, iLowU, iHighU, iLowV, iHighV);
}

// Lists of cells count from 1, so this is the first face. It fits the bodies here that have a
// single face.
ZorFace* FaceOf(const ZorBody* iBody) { return iBody->GetCells<ZorFace>()[1]; }

// A place on the vertex, edge or face of the body that holds the point.
ZorTopoEvalParam* PlaceAt(ZorTopoEvalQel& ioEval, const ZorBody* iBody, int iDimension, const ZorMathPoint& iPoint) {
  // Takes the first cell of that dimension that accepts the point, and returns null if none does.
  // A vertex accepts within 1e-6; an edge or face accepts if its curve or surface gives a
  // parameter for the point. Faces aren't tested against their borders here, so a point on a
  // border still yields a place made from the face.
  for (ZorCell* cell : iBody->GetCells(iDimension)) {
    ZorCrvParam curveParam;
    ZorSurParam surfaceParam;
    if (auto* const vertex = dynamic_cast<ZorVertex*>(cell)) {
      if (vertex->GetMathPoint().DistanceTo(iPoint) < 1e-6) return ioEval.CreateParam(vertex);
    } else if (auto* const edge = dynamic_cast<ZorEdge*>(cell)) {
      if (edge->GetEdgeCurve()->GetParam(iPoint, curveParam)) return ioEval.CreateParam(edge, curveParam.GetValue());
    } else if (auto* const face = static_cast<ZorFace*>(cell); face->GetSurface()->GetParam(iPoint, surfaceParam)) {
      const double param[] = {surfaceParam.U, surfaceParam.V};
      return ioEval.CreateParam(face, param);
    }
  }
  return nullptr;
}

}  // namespace

TEST_F(Refinement, FindsTheExactDistanceFromARoughPair) {
  // Stretches the unit sphere to half axes 3, 2 and 1.
  gp_GTrsf stretch;
  stretch.SetValue(1, 1, 3);
  stretch.SetValue(2, 2, 2);
  const TopoDS_Shape ellipsoid = BRepBuilderAPI_GTransform(BRepPrimAPI_MakeSphere(1).Shape(), stretch).Shape();
  // Passes at distance 10 from the origin, square to (1, 1, 1). In that direction the ellipsoid
  // reaches sqrt((9 + 4 + 1) / 3), about 2.16, which leaves about 7.84.
  const gp_Pln tilted(gp_Pnt(10 / std::sqrt(3.0), 10 / std::sqrt(3.0), 10 / std::sqrt(3.0)), gp_Dir(1, 1, 1));
  // The starts are rough: they lie on or near the shapes, but not at the nearest pair.
  struct Case {
    const char* Name;
    TopoDS_Shape First, Second;
    ZorMathPoint Starts[2];
    double Distance;
  };
  // The distances follow from the sizes. The torus leaves a hole of radius 10 - 2 = 8 round a
  // sphere of radius 3, hence 5. The corners (10, 10, 10) and (13, 14, 22) differ by 3, 4 and 12,
  // hence 13.
  const Case cases[] = {
      // All round the axis they are equally near.
      {"torus and sphere", BRepPrimAPI_MakeTorus(10, 2).Shape(), MakeSphere({0, 0, 0}, 3), {{7, 5, 1.5}, {0.5, 2, 2}}, 5},
      {"ellipsoid and plane", ellipsoid, Sheet(tilted, -30, 30, -30, 30), {{0.2, 0.3, 1}, {9, 2, 6}}, 10 - std::sqrt(14.0 / 3)},
      {"faces of boxes", MakeBox({0, 0, 0}, {10, 10, 10}), MakeBox({2, 3, 12.5}, {4, 5, 20}), {{9, 9, 10}, {3, 4, 12.5}}, 2.5},
      {"corners of boxes", MakeBox({0, 0, 0}, {10, 10, 10}), MakeBox({13, 14, 22}, {20, 20, 30}), {{2, 3, 10}, {18, 14, 29}}, 13},
      {"sheets that cross",
       Sheet(gp_Pln(gp::XOY()), -9, 9, -9, 9),
       Sheet(gp_Pln(gp::YOZ()), -9, 9, -9, 9),
       {{5, 1, 0}, {0, -3, 4}},
       0},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.Name);
    ZorBody *const first = BodyOf(each.First), *const second = BodyOf(each.Second);
    // Counted once both bodies exist, so that the check at the end of the loop covers just the
    // evaluators and the search, which must leave no objects behind in the factory.
    const int objects = Factory->GetNumberOfObjects();
    ZorTopoEvalQel firstEval = Evaluate(first), secondEval = Evaluate(second);
    // No places are given, so the search has to find its own from the two start points.
    ZorDistanceBodyBodyConvergeGen converge(&firstEval, &secondEval, each.Starts[0], each.Starts[1], Factory.get(), &Data,
                                            nullptr, nullptr);
    const Answer answer = Refine(converge);
    EXPECT_NEAR(answer.Distance, each.Distance, 1e-6);
    // Stops the test here, since the next check is about the cells themselves.
    ASSERT_TRUE(answer.Cells[0] && answer.Cells[1]);
    EXPECT_TRUE(first->Contains(answer.Cells[0]) && second->Contains(answer.Cells[1]));
    EXPECT_EQ(Factory->GetNumberOfObjects(), objects);
  }
}

TEST_F(Refinement, StaysOnTheEdgeOrVertexThatItBeganOn) {
  // The edges look at each other where the sheets themselves would touch.
  const TopoDS_Shape floor = Sheet(gp_Pln(gp::XOY()), -9, 9, -9, 9);
  // Lies in x = 2 and spans y from 0 to 20 and z from -6 to 3, because the first axis of the plane
  // is set to y. It cuts through the floor, so a search that slipped from the edges onto the faces
  // would end at 0 instead of 3.
  const TopoDS_Shape wall = Sheet(gp_Pln(gp_Ax3(gp_Pnt(2, 0, 0), gp::DX(), gp::DY())), 0, 20, -6, 3);
  // Dimension says on which kind of cell to begin: 0 for a vertex, 1 for an edge, 2 for a face.
  struct Place {
    TopoDS_Shape Shape;
    int Dimension;
    ZorMathPoint Start;
  };
  // Distances to spheres are taken to the centre, less the radius: from the edge y = 9 to (3, 12,
  // 4) it is 5 - 2 = 3, and from the corner to (14, 13, 22) it is 13 - 3 = 10. The torus works
  // alike with its centre circle: the point is 5 above the middle, so it is hypot(10, 5) - 2.
  const struct {
    const char* Name;
    Place Places[2];
    double Distance;
  } cases[] = {
      {"skew edges", {{floor, 1, {-8, 9, 0}}, {wall, 1, {2, 1, 3}}}, 3},
      {"parallel edges", {{floor, 1, {9, 1, 0}}, {wall, 1, {2, 7, 3}}}, std::hypot(7.0, 3.0)},
      {"edge and sphere", {{floor, 1, {-8, 9, 0}}, {MakeSphere({3, 12, 4}, 2), 2, {3, 12, 6}}}, 3},
      {"corner and sphere",
       {{MakeBox({0, 0, 0}, {10, 10, 10}), 0, {10, 10, 10}}, {MakeSphere({14, 13, 22}, 3), 2, {14, 16, 22}}},
       10},
      {"corner and edge", {{wall, 1, {2, 1, 3}}, {MakeBox({5, 6, 7}, {8, 8, 8}), 0, {5, 6, 7}}}, 5},
      {"point on the axis of a torus",
       {{BRepPrimAPI_MakeTorus(10, 2).Shape(), 2, {0, 9, std::sqrt(3.0)}}, {MakeBox({-1, -1, 5}, {0, 0, 6}), 0, {0, 0, 5}}},
       std::hypot(10.0, 5.0) - 2},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.Name);
    ZorBody *const first = BodyOf(each.Places[0].Shape), *const second = BodyOf(each.Places[1].Shape);
    ZorTopoEvalQel firstEval = Evaluate(first), secondEval = Evaluate(second);
    ZorTopoEvalParam *const one = PlaceAt(firstEval, first, each.Places[0].Dimension, each.Places[0].Start),
                            *const other = PlaceAt(secondEval, second, each.Places[1].Dimension, each.Places[1].Start);
    // The second run swaps the sides, so that each pairing of unlike cells, such as edge with
    // face, is met in both orders.
    const Answer answer = Refine(firstEval, one, secondEval, other), reverse = Refine(secondEval, other, firstEval, one);
    EXPECT_NEAR(answer.Distance, each.Distance, 1e-6);
    EXPECT_NEAR(reverse.Distance, each.Distance, 1e-6);
    // An answer may sink to a cell of lower dimension, as from an edge to its end, but must not
    // rise to the face beside it.
    for (int side = 0; side < 2; side++) EXPECT_LE(answer.Cells[side]->GetDimension(), each.Places[side].Dimension);
  }
}

// Straight edges have one nearest pair: an end that a step has come to must not hold the place.
TEST_F(Refinement, FindsTheNearestPairOfStraightEdgesFromAnywhere) {
  ZorBody *const first = BodyOf(MakeBox({0, 0, 0}, {10, 10, 10})), *const second = BodyOf(MakeBox({12, -3, 12}, {20, 4, 20}));
  ZorTopoEvalQel firstEval = Evaluate(first), secondEval = Evaluate(second);
  int pairs = 0;
  for (ZorEdge* one : first->GetCells<ZorEdge>())
    for (ZorEdge* other : second->GetCells<ZorEdge>()) {
      // Only distances are compared, not points: parallel edges can have many pairs that are
      // equally near.
      const double exact = Measure<ZorCell>(one, other).Distance;
      for (const double ratio : {0.0, 0.4, 1.0})
        for (const double otherRatio : {0.0, 0.6, 1.0}) {
          // The ratio is turned into a parameter between the edge's limits, so 0 and 1 begin
          // exactly at the two vertices. The inner ratios differ between the edges so that the
          // starts aren't alike.
          ZorCrvParam start, otherStart;
          start.SetParam(ratio, one->GetLimits());
          otherStart.SetParam(otherRatio, other->GetLimits());
          const Answer answer = Refine(firstEval, firstEval.CreateParam(one, start.GetValue()), secondEval,
                                       secondEval.CreateParam(other, otherStart.GetValue()));
          EXPECT_NEAR(answer.Distance, exact, 1e-6);
          pairs++;
        }
    }
  // Each box has 12 edges and each pair of edges gets 3 * 3 starts, 1296 runs in all. Without this
  // check a body that came without edges would pass unnoticed.
  EXPECT_EQ(pairs, 12 * 12 * 9);
}

// Two round rods, and places on them that mirror each other: their steps are opposite, so that the sum of both is nothing.
TEST_F(Refinement, ShortensOppositeStepsUntilTheyFit) {
  // The first axis of each cylinder points to the other rod, so that angle 0 is where they are
  // nearest. The angles from -3 to 3 leave a narrow gap at the back, away from the answer.
  const auto rod = [](double x, double side) {
    return TopoDS_Shape(
        BRepBuilderAPI_MakeFace(gp_Cylinder(gp_Ax3(gp_Pnt(x, 0, 0), gp::DZ(), gp_Dir(side, 0, 0)), 5), -3, 3, -10, 10));
  };
  ZorBody *const first = BodyOf(rod(0, 1)), *const second = BodyOf(rod(12, -1));
  // Ends before 3, since the faces reach only that far.
  for (double angle = 0.1; angle < 3; angle += 0.2) {
    SCOPED_TRACE(angle);
    ZorTopoEvalQel firstEval = Evaluate(first), secondEval = Evaluate(second);
    // On these faces the first parameter is a length along the round, radius times angle, hence
    // the factor 5. The second rod is turned round, so the opposite sign puts both places at the
    // same height in y.
    const double onFirst[] = {5 * angle, 1}, onSecond[] = {-5 * angle, 1};
    ZorTopoEvalParam *const one = firstEval.CreateParam(FaceOf(first), onFirst), *const other = secondEval.CreateParam(
                                                                                     FaceOf(second), onSecond);
    ZorDistanceBodyBodyConvergeGen converge(&firstEval, &secondEval, {}, {}, Factory.get(), &Data, one, other);
    // The single step below is called without Run, so the preparation has to be asked for here.
    ASSERT_EQ(converge.InitNewton(), 0);
    ZorTopoEvalParam *nextOne = nullptr, *nextOther = nullptr;
    double distance = 0;
    int isChanged = 0;
    EXPECT_EQ(converge.NewtonStepSurSur(one, other, nextOne, nextOther, distance, isChanged), ZorMathOK);
    // At the start the places are 12 - 10 * cos(angle) apart: about 2.05 at angle 0.1 and about
    // 21.7 at 2.9. One step must already bring them nearer.
    EXPECT_LT(distance, 12 - 10 * std::cos(angle));
    // The same search then goes on to the end: the axes are 12 apart and each radius is 5, which
    // leaves 2.
    EXPECT_NEAR(Refine(converge).Distance, 2, 1e-6);
  }
  // Trace gathers the output of all angles, so it is enough that one of them had to shorten its
  // step.
  EXPECT_NE(Trace.str().find("Looping again"), std::string::npos);
}

// The other way to the answer is the operator's search, which knows nothing of the start. Edges of these parts run up to some
// thousandths beside their faces.
TEST_F(Refinement, AgreesWithTheOperatorOnFacesOfParts) {
  // A fixed seed repeats the same choice of faces and starts, so that a failure can be met again.
  std::mt19937 random(4);
  const auto draw = [&](double low, double high) { return std::uniform_real_distribution<double>(low, high)(random); };
  for (const PartModel& model : PartModels()) {
    SCOPED_TRACE(model.Name);
    const TopoDS_Shape part = ReadPart(model.Name);
    // The skip returns from the whole test, so the models after a missing one aren't tried either.
    if (part.IsNull()) GTEST_SKIP() << model.Name << " is not there";
    const double size = model.High[0] - model.Low[0];
    gp_Trsf turn, shift;
    turn.SetRotation(gp_Ax1(gp::Origin(), gp_Dir(1, 2, 0.5)), 0.7);
    shift.SetTranslation({size, size / 3, -size / 5});
    // The rightmost factor acts first: the copy is turned about the origin and then shifted, in x
    // by the full width of the part.
    const ZorBody* const bodies[] = {BodyOf(part), BodyOf(BRepBuilderAPI_Transform(part, shift * turn, true).Shape())};
    constexpr int Pairs = 25;
    int equal = 0;
    for (int pair = 0; pair < Pairs; pair++) {
      ZorFace* faces[2];
      for (int side = 0; side < 2; side++) {
        const ZorListPtrZorFace all = bodies[side]->GetCells<ZorFace>();
        // The draw stays below the size and is cut to a whole number, so with 4 faces it gives 0
        // to 3, and adding 1 fits the list's first index.
        faces[side] = all[1 + static_cast<int>(draw(0, all.Size()))];
      }
      const Answer exact = Measure<ZorCell>(faces[0], faces[1]);
      std::unique_ptr<ZorTopoEvalQel> evals[2];
      ZorTopoEvalParam* places[2];
      ZorTemporary<ZorBody> alone[2];
      for (int side = 0; side < 2; side++) {
        // Each face gets a body of its own, so that the evaluator works on this face alone and not
        // on its neighbours in the part. That matches the exact answer, which was measured between
        // the two faces only.
        alone[side].reset(Factory->CreateBody());
        ZorListPtrZorCell cells;
        cells.Append(faces[side]);
        ZorCreateTopCreateDomains(alone[side].get(), cells, nullptr, nullptr, &Data);
        evals[side] = std::make_unique<ZorTopoEvalQel>(alone[side].get(), Factory.get(), &Data, 1);
        // Somewhere about the right place, by up to a fifth of the face's size.
        double lowU, highU, lowV, highV;
        faces[side]->GetLimits()->GetExtremities(lowU, highU, lowV, highV);
        // The start is preset to a parameter inside the face, which is kept if none of the 100
        // tries below finds a better one.
        ZorSurParam near = faces[side]->GetInsideParam(), start = near;
        faces[side]->GetSurface()->GetParam(exact.Points[side], near);
        for (int tries = 0; tries < 100; tries++) {
          const ZorSurParam next{near.U + draw(-0.2, 0.2) * (highU - lowU), near.V + draw(-0.2, 0.2) * (highV - lowV)};
          // The box of limits is the first sieve; after it only a negative side is accepted, so a
          // start on the border or beyond it is drawn anew.
          if (!faces[side]->GetLimits()->IsContaining(next) || ZorFindPosition(faces[side], next).Side >= 0) continue;
          start = next;
          break;
        }
        const double param[] = {start.U, start.V};
        places[side] = evals[side]->CreateParam(faces[side], param);
      }
      const Answer answer = Refine(*evals[0], places[0], *evals[1], places[1]);
      // A refined distance can't honestly be shorter than the exact one; the margin covers edges
      // that run beside their faces. Being longer is no failure by itself, it only isn't counted
      // as equal.
      EXPECT_GE(answer.Distance, exact.Distance - 0.003);
      equal += answer.Distance < exact.Distance + 0.003;
    }
    EXPECT_GE(equal, Pairs - 1);  // a face may have a second valley nearby
  }
}

namespace {

// An L in the plane z = 0: 10 long and high, its arms 4 wide.
TopoDS_Shape Angle() {
  // The corners are added in order round the L, and Close joins the last to the first. The notch
  // is the square from (4, 4) to (10, 10), inside the box of the face but outside its border.
  BRepBuilderAPI_MakePolygon border;
  for (const auto& [x, y] : {std::pair(0, 0), {10, 0}, {10, 4}, {4, 4}, {4, 10}, {0, 10}}) border.Add(gp_Pnt(x, y, 0));
  border.Close();
  return BRepBuilderAPI_MakeFace(border.Wire());
}

// What one call of Move reported, with the point and the dimension of the cell where the place is
// afterwards.
struct Moved {
  int Answer = 0, IsChanged = 0, Dimension = 0;
  ZorTopoEvalClosePointDiagnostics Diagnostic = ZorMovedInFull;
  double Ratio = 0;
  ZorMathPoint Point;
};

// Sends the place towards iTo by the given share of the way. The step is the difference of two
// parameters on the face's own surface, so a test can speak of points in space and needn't know
// how the surface is laid out. MoveParam works on ioParam itself, so later calls go on from
// wherever this one left it.
Moved Move(ZorTopoEvalQel& ioEval, ZorFace* iFace, ZorTopoEvalParam* ioParam, const ZorMathPoint& iTo, double iShare = 1) {
  double point[3];
  ZorCell* cell = nullptr;
  // The origin of the step is asked of the place and not passed in, because an earlier move may
  // have shifted it.
  ioEval.EvalPoint(ioParam, point, cell);
  ZorSurParam from, to;
  iFace->GetSurface()->GetParam({point[0], point[1], point[2]}, from);
  iFace->GetSurface()->GetParam(iTo, to);
  Moved moved;
  moved.Answer = ioEval.MoveParam(ioParam, iShare * (to.U - from.U), iShare * (to.V - from.V), moved.Diagnostic, moved.Ratio,
                                  moved.IsChanged);
  ioEval.EvalPoint(ioParam, point, cell);
  moved.Point = {point[0], point[1], point[2]};
  moved.Dimension = cell->GetDimension();
  return moved;
}

}  // namespace

TEST_F(Refinement, MovesOverFacesAsFarAsTheyReach) {
  ZorBody* const body = BodyOf(Angle());
  ZorFace* const face = FaceOf(body);
  const int objects = Factory->GetNumberOfObjects();
  // The ratio is the share of the way that fits. Into the notch, from y = 1 to 7, the border at 4
  // allows 3 / 6; out of the box, from 2 to 18, the side at 10 allows 8 / 16. Over the notch the
  // straight way leaves the face and comes back, yet the move counts in full because its end lies
  // on the face.
  const struct {
    const char* Name;
    bool ChecksBorders;
    ZorMathPoint From, To;
    double Ratio;
  } cases[] = {
      {"inside", true, {2, 2, 0}, {8, 3, 0}, 1},
      {"into the notch", true, {6, 1, 0}, {6, 7, 0}, 0.5},
      {"over the notch", true, {8, 3, 0}, {3, 8, 0}, 1},
      {"out of the box", true, {2, 2, 0}, {2, 18, 0}, 0.5},
      {"without borders, into the notch", false, {6, 1, 0}, {6, 7, 0}, 1},
      {"without borders, out of the box", false, {6, 1, 0}, {6, 19, 0}, 0.5},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.Name);
    ZorTopoEvalQel eval = Evaluate(body, each.ChecksBorders);
    ZorTopoEvalParam* const place = PlaceAt(eval, body, 2, each.From);
    const Moved moved = Move(eval, face, place, each.To);
    EXPECT_NEAR(moved.Ratio, each.Ratio, 1e-9);
    EXPECT_EQ(moved.Diagnostic, each.Ratio < 1 ? ZorMoveCutShort : ZorMovedInFull);
    // A move that doesn't fit isn't made in part: the place stays where it was, and only the ratio
    // tells how far it could have gone.
    EXPECT_LT(moved.Point.DistanceTo(each.Ratio < 1 ? each.From : each.To), 1e-9);
    EXPECT_EQ(moved.Dimension, 2);
    EXPECT_EQ(moved.IsChanged, 0);
    if (each.Ratio == 1) continue;
    // Asking again with that ratio makes the move, and it ends exactly on the limit. If borders
    // are checked, the place now rests on an edge and says that its support has changed; otherwise
    // it remains on the face.
    const Moved fitting = Move(eval, face, place, each.To, moved.Ratio);
    EXPECT_LT(fitting.Point.DistanceTo(each.From + (each.To - each.From) * each.Ratio), 1e-9);
    EXPECT_EQ(fitting.Dimension, each.ChecksBorders ? 1 : 2);
    EXPECT_EQ(fitting.IsChanged, each.ChecksBorders);
  }
  EXPECT_EQ(Factory->GetNumberOfObjects(), objects);
}

TEST_F(Refinement, OlderLevelsDontLeaveTheBoxFromItsSides) {
  ZorBody* const body = BodyOf(Angle());
  for (const bool isOlder : {true, false}) {
    // One below the named level is the last one with the older behaviour. It is set before the
    // evaluator is made, which takes the address of Data.
    Data = AtLevel(isOlder ? ZorQelVersionLevel_DistanceBodyBody_FpControlForTessMaxAngle - 1 : NewestLevel);
    ZorTopoEvalQel eval = Evaluate(body, false);
    // Begins on the side x = 0 of the box and aims at x = 20, so the far side at 10 allows half.
    // Older levels allow nothing here, though the next check shows that they do move when the
    // target at x = 9 lies within the box.
    const Moved across = Move(eval, FaceOf(body), PlaceAt(eval, body, 2, {0, 2, 0}), {20, 2, 0});
    EXPECT_NEAR(across.Ratio, isOlder ? 0 : 0.5, 1e-9);
    EXPECT_NEAR(Move(eval, FaceOf(body), PlaceAt(eval, body, 2, {0, 2, 0}), {9, 2, 0}).Ratio, 1, 1e-9);
  }
}

TEST_F(Refinement, OlderLevelsPerturbPlacesOnCrossingPlanes) {
  ZorBody* const flat = BodyOf(Sheet(gp_Pln(gp::Origin(), gp::DZ()), -10, 10, -10, 10));
  ZorBody* const steep = BodyOf(Sheet(gp_Pln(gp::Origin(), gp::DX()), -10, 10, -10, 10));
  for (const bool isOlder : {true, false}) {
    Data = AtLevel(isOlder ? ZorQelVersionLevel_DistanceBodyBody_NewConvergenceDirectionPlanePlane - 1 : NewestLevel);
    // Emptied for each level, or the words written by the older one would still be found in the
    // newer one's turn.
    Trace.str("");
    ZorTopoEvalQel first = Evaluate(flat), second = Evaluate(steep);
    // The planes cross along the y axis, so the distance is 0 at both levels; they differ only in
    // the way there, which the trace shows.
    const Answer answer = Refine(first, PlaceAt(first, flat, 2, {4, 3, 0}), second, PlaceAt(second, steep, 2, {0, 1, 5}));
    EXPECT_NEAR(answer.Distance, 0, 1e-6);
    EXPECT_EQ(Trace.str().find("PerturbParam") != std::string::npos, isOlder);
  }
}

TEST_F(Refinement, OlderLevelsBeginOnTheBorderThatHoldsThePlace) {
  ZorBody* const flat = BodyOf(Sheet(gp_Pln(gp::Origin(), gp::DZ()), -10, 10, -10, 10));
  ZorBody* const ball = BodyOf(MakeSphere({3, 2, 9}, 4));
  for (const bool isOlder : {true, false}) {
    Data = AtLevel(isOlder ? ZorQelVersionLevel_DistanceBodyBody_FpControlForTessMaxAngle - 1 : NewestLevel);
    Trace.str("");
    ZorTopoEvalQel first = Evaluate(flat), second = Evaluate(ball);
    // The first place lies on the sheet's side x = 10, the second on the ball. The nearest point
    // (3, 2, 0) is well inside the sheet, 9 below the centre and so 5 from the ball, which means
    // that a search begun on the border has to leave it again.
    const Answer answer = Refine(first, PlaceAt(first, flat, 2, {10, 1, 0}), second, PlaceAt(second, ball, 2, {5.4, 3.92, 6.44}));
    EXPECT_NEAR(answer.Distance, 5, 1e-6);
    const std::string steps = Trace.str();
    // A text that isn't found gives npos, the largest position. So the comparison is false as well
    // if no step from a curve was taken at all, which is what the newest level may do.
    EXPECT_EQ(steps.find("CRV-SUR") < steps.find("SUR-SUR"), isOlder);
  }
}

TEST_F(Refinement, MovesAlongEdgesToTheirVertices) {
  ZorBody* const body = BodyOf(Angle());
  ZorTopoEvalQel eval = Evaluate(body);
  ZorTopoEvalParam* const place = PlaceAt(eval, body, 2, {6, 4, 0});  // on the border, between (10, 4) and (4, 4)
  // The place was made from the face, but the evaluator sees that it lies on the border and treats
  // it as one on an edge, as the moves along the edge below require.
  ASSERT_EQ(eval.GetParamSupportDimension(place), 1);
  ZorCrvEvalLocal local;
  ASSERT_EQ(eval.MonoParEvaluate(place, ZorCrvEvalCommand::EvalFirstDerivative, local), 1);
  // The change of parameter that goes one unit towards larger x. Its sign follows from the
  // derivative, so the test doesn't depend on which way the edge runs.
  const double right = 1 / local.First.X;
  double ratio = 0;
  int isChanged = 0;
  ZorTopoEvalClosePointDiagnostics diagnostic;
  // Only 4 units remain from x = 6 to the vertex at 10, so 5 are cut short at 4 / 5 = 0.8. The
  // call still returns 1, and the place hasn't moved.
  EXPECT_EQ(eval.MoveMonoParam(place, 5 * right, diagnostic, ratio, isChanged), 1);
  EXPECT_EQ(diagnostic, ZorMoveCutShort);
  EXPECT_NEAR(ratio, 0.8, 1e-9);
  EXPECT_EQ(isChanged, 0);
  EXPECT_EQ(eval.MoveMonoParam(place, 0, diagnostic, ratio, isChanged), 1);
  EXPECT_EQ(isChanged, 0);
  // Exactly the length that remains: the place reaches the vertex, which becomes its support, so
  // the change is reported.
  EXPECT_EQ(eval.MoveMonoParam(place, 4 * right, diagnostic, ratio, isChanged), 1);
  EXPECT_EQ(diagnostic, ZorMovedInFull);
  EXPECT_EQ(isChanged, 1);
  double point[3];
  ZorCell* cell = nullptr;
  EXPECT_EQ(eval.EvalPoint(place, point, cell), 1);
  EXPECT_EQ(cell->GetDimension(), 0);
  EXPECT_LT(ZorMathPoint(point[0], point[1], point[2]).DistanceTo({10, 4, 0}), 1e-9);
  // Makes the place count as one on the face again, although it lies at a corner.
  place->ForceOnlyFaceSupport();
  EXPECT_EQ(eval.GetParamSupportDimension(place), 2);
}

TEST_F(Refinement, FindsPlacesOfPointsInSpace) {
  ZorBody* const box = BodyOf(MakeBox({0, 0, 0}, {10, 10, 10}));
  ZorTopoEvalQel eval = Evaluate(box);
  const int objects = Factory->GetNumberOfObjects();
  // Projection needs a foot inside a face. From (12, 4, 12) the foot on the top would be at x =
  // 12, beyond the box, so that mode finds nothing, while the nearest place is on the edge at (10,
  // 4, 10).
  const struct {
    const char* Name;
    ZorMathPoint Point;
    ZorTopoEvalCreateParamMode Mode;
    bool IsFound;
    ZorMathPoint Place;
    int Dimension;
  } cases[] = {
      {"above a face", {3, 4, 12}, ZorProjectOnly, true, {3, 4, 10}, 2},
      {"beside an edge", {12, 4, 12}, ZorNearestOnly, true, {10, 4, 10}, 1},
      {"beside an edge has no foot", {12, 4, 12}, ZorProjectOnly, false, {}, 0},
      {"beside an edge, by either", {12, 4, 12}, ZorProjectElseNearest, true, {10, 4, 10}, 1},
      {"at a corner stays on the face", {12, 12, 12}, ZorNearestOnly, true, {10, 10, 10}, 2},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.Name);
    const double coords[] = {each.Point.X, each.Point.Y, each.Point.Z};
    ZorTopoEvalParam* const place = eval.CreateParam(coords, each.Mode);
    ASSERT_EQ(place != nullptr, each.IsFound);
    // Reached with null only if that was expected, since the assertion above has ended the test
    // otherwise.
    if (!place) continue;
    double point[3];
    ZorCell* cell = nullptr;
    EXPECT_EQ(eval.EvalPoint(place, point, cell), 1);
    EXPECT_LT(ZorMathPoint(point[0], point[1], point[2]).DistanceTo(each.Place), 1e-9);
    EXPECT_EQ(eval.GetParamSupportDimension(place), each.Dimension);
  }
  EXPECT_EQ(Factory->GetNumberOfObjects(), objects);
}

namespace {

// Gives the key of the pending warning, or an empty text if there is none. The key is copied
// before Flush, so that the result doesn't depend on the warning afterwards.
std::string WarningOf(const ZorTopOperator& iOperator) {
  ZorTopOpInError* const warning = iOperator.GetWarning();
  const std::string key = warning ? warning->GetMsgId() : "";
  if (warning) warning->Flush();
  return key;
}

// The cap of a sphere of radius 10 round the origin, cut where its radius is 6: it reaches from z = 8 to 10.
TopoDS_Shape Cap() { return BRepBuilderAPI_MakeFace(gp_Sphere(gp_Ax3(gp::XOY()), 10), 0, 2 * M_PI, std::acos(0.6), M_PI / 2); }

}  // namespace

TEST_F(Refinement, ClimbsToTheLargestDeviation) {
  const gp_Pln level(gp_Pnt(0, 0, 8), gp::DZ());
  gp_Trsf turn;
  turn.SetRotation(gp_Ax1(gp::Origin(), gp_Dir(1, 1, 0)), 0.3);
  // The largest deviation is a local one in general, so each case says where the climb begins.
  struct Case {
    const char* Name;
    TopoDS_Shape First, Second;
    ZorMathPoint Starts[2];
    double Deviation;
  };
  // Over the plane at 8 the cap rises to 10, hence 2. If the plane begins at x = 2, the highest
  // point above it is at sqrt(100 - 4), about 9.80, hence about 1.80. The ring's inner side is 3
  // from the centre, and so 7 from the sphere of radius 10. The plate's highest corner comes from
  // turning the corner itself, about 11.82.
  const Case cases[] = {
      {"plane and cap", Sheet(level, -20, 20, -20, 20), Cap(), {{3, 2, 8}, {3, 2, std::sqrt(87)}}, 2},
      {"from the cap's border", Sheet(level, -20, 20, -20, 20), Cap(), {{0, 5.9, 8}, {0, 5.9, 8.07}}, 2},
      {"from the top", Sheet(level, -20, 20, -20, 20), Cap(), {{0, 0, 8}, {0, 0, 10}}, 2},
      // Only feet on the first skin count.
      {"plane that ends beside the top",
       Sheet(level, 2, 20, -20, 20),
       Cap(),
       {{4, 4, 8}, {4, 4, std::sqrt(68)}},
       std::sqrt(96.0) - 8},
      {"tilted plate, at a corner",
       Sheet(gp_Pln(gp::XOY()), -40, 40, -40, 40),
       Sheet(level, -10, 10, -10, 10).Moved(turn),
       {{1, 2, 0}, {1, 2, 8}},
       gp_Pnt(-10, 10, 8).Transformed(turn).Z()},
      {"sphere round a ring", MakeSphere({0, 0, 0}, 10), BRepPrimAPI_MakeTorus(4, 1).Shape(), {{6, 0, 8}, {3.5, 0, 0.8}}, 7},
      {"parallel sheets", Sheet(gp_Pln(gp::XOY()), -9, 9, -9, 9), Sheet(level, -5, 5, -5, 5), {{1, 2, 0}, {1, 2, 8}}, 8},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.Name);
    ZorBody *const first = BodyOf(each.First), *const second = BodyOf(each.Second);
    const int objects = Factory->GetNumberOfObjects();
    // Unlike the search for the distance, this one takes the bodies themselves and is given no
    // evaluators.
    ZorConvergePerDeviation converge(first, second, each.Starts[0], each.Starts[1], Factory.get(), &Data);
    EXPECT_EQ(converge.Run(), 0);
    // The margin is wider than the 1e-6 used for distances, but the points must agree with the
    // reported value far more closely.
    EXPECT_NEAR(converge.GetDistance(), each.Deviation, 3e-4);
    ZorMathPoint points[2];
    ZorCell* cells[2];
    converge.GetMathPoints(points[0], points[1]);
    converge.GetSupportCells(cells[0], cells[1]);
    EXPECT_NEAR(points[0].DistanceTo(points[1]), converge.GetDistance(), 1e-9);
    EXPECT_TRUE(first->Contains(cells[0]) && second->Contains(cells[1]));
    EXPECT_EQ(Factory->GetNumberOfObjects(), objects);
  }
}

TEST_F(Refinement, TellsInWarningsWhatFailed) {
  ZorBody* const first = BodyOf(Sheet(gp_Pln(gp::XOY()), -9, 9, -9, 9));
  ZorBody* const second = BodyOf(Cap());
  ZorTopoEvalQel firstEval = Evaluate(first), secondEval = Evaluate(second);
  // The class to make is told by the type of the first argument, whose value isn't used. That lets
  // one lambda build both the general class and the one derived for the steps.
  const auto create = [&]<class Converge>(std::type_identity<Converge>, ZorTopoEval* other) {
    return std::make_unique<Converge>(&firstEval, other, ZorMathPoint(1, 2, 0), ZorMathPoint(1, 1, 10), Factory.get(), &Data,
                                      nullptr, nullptr);
  };
  // Both sides begin at the same point in space, so the test needs no separate start on each body.
  const auto deviate = [&](ZorBody* other, const ZorMathPoint& start) {
    return std::make_unique<ZorConvergePerDeviation>(first, other, start, start, Factory.get(), &Data);
  };
  // The general class by itself only projects the start points, and its warning says so; the other
  // class takes the steps.
  constexpr std::type_identity<ZorDistanceBodyBodyConverge> frame;
  constexpr std::type_identity<ZorDistanceBodyBodyConvergeGen> steps;
  const struct {
    std::unique_ptr<ZorTopOperator> Operator;
    const char* Key;
  } cases[] = {
      {create(steps, &secondEval), ""},
      {create(steps, nullptr), "TopOpInDistanceCalcWarningFailed_ERR_5024"},
      {create(frame, &secondEval), "TopOpInDistanceCalcWarningOnlyProjectedSol_ERR_5026"},
      {deviate(second, {1, 2, 9}), ""},
      {deviate(nullptr, {1, 2, 9}), "TopOpInDistanceMaxWarning_ERR_5019"},
      {deviate(second, {0, 0, 10}), "TopOpInDistanceMaxWarning_ERR_5021"},  // nothing above the top
  };
  for (const auto& [refinement, key] : cases) {
    // Warnings have to be switched on before Run. The return value is 0 in the failing cases too,
    // so the warning is the only sign of failure checked here.
    refinement->SetWarningMode(701);
    EXPECT_EQ(refinement->Run(), 0);
    EXPECT_EQ(WarningOf(*refinement), key);
  }

  // The same missing body as above, but without the warning mode: the run ends alike and nothing
  // is reported.
  const std::unique_ptr<ZorTopOperator> silent = deviate(nullptr, {1, 2, 9});
  EXPECT_EQ(silent->Run(), 0);
  EXPECT_EQ(WarningOf(*silent), "");

  // A body of one edge without a face, asked for the place of a null point, gives null and a
  // warning of its own.
  ZorBody* const wire = BodyOf(BRepBuilderAPI_MakeEdge(gp_Pnt(0, 0, 0), gp_Pnt(1, 0, 0)).Edge());
  ZorTopoEvalQel wireEval = Evaluate(wire);
  wireEval.SetWarningMode(701);
  EXPECT_EQ(wireEval.CreateParam(nullptr, ZorProjectElseNearest), nullptr);
  EXPECT_EQ(WarningOf(wireEval), "TopOpInNewtonConvergeKO_ERR_5020");
}

TEST_F(Refinement, AnswersMissingInputsWithFailureValues) {
  ZorBody* const body = BodyOf(Angle());
  ZorBody* const wire = BodyOf(BRepBuilderAPI_MakeEdge(gp_Pnt(0, 0, 0), gp_Pnt(1, 0, 0)).Edge());
  ZorTopoEvalQel eval = Evaluate(body), empty(nullptr, Factory.get(), &Data, 1);
  // ZordoubleMax marks a parameter as not given: a face with both unset, or an edge with its only
  // one unset, gets no place.
  const double unset[] = {ZordoubleMax, ZordoubleMax}, halfSet[] = {ZordoubleMax, 1};
  EXPECT_EQ(eval.CreateParam(FaceOf(body), unset), nullptr);
  EXPECT_EQ(eval.CreateParam(FaceOf(body), nullptr), nullptr);
  EXPECT_EQ(eval.CreateParam(static_cast<ZorFace*>(nullptr), halfSet), nullptr);
  EXPECT_EQ(eval.CreateParam(body->GetCells<ZorEdge>()[1], ZordoubleMax), nullptr);
  EXPECT_EQ(eval.CreateParam(static_cast<ZorVertex*>(nullptr)), nullptr);

  ZorTopoEvalParam* const place = PlaceAt(eval, body, 2, {1, 1, 0});
  // This edge belongs to the other body and borders no face. A place can be made on it, but the
  // calls that need a face refuse it.
  ZorTopoEvalParam* const onFreeEdge = eval.CreateParam(wire->GetCells<ZorEdge>()[1], 0.5);
  ZorTopoEvalParam* const atVertex = eval.CreateParam(body->GetCells<ZorVertex>()[1]);
  // Recognizable values, so that the last check can tell whether a call wrote to them.
  double coords[3] = {7, 8, 9}, ratio = 0;
  int isChanged = 0;
  ZorCell* cell = nullptr;
  ZorCrvEvalLocal curve;
  ZorSurEvalLocal surface;
  ZorTopoEvalClosePointDiagnostics diagnostic;
  // Calls that must answer 0, whatever their kind of result: no place made, nothing done, or a
  // dimension of 0. Two of them have a valid place on the wrong support: MoveParam is refused at a
  // vertex and MoveMonoParam inside a face.
  const std::function<int()> refusals[] = {
      [&] { return eval.CreateParam(static_cast<ZorTopoEvalParam*>(nullptr)) != nullptr; },
      [&] { return empty.CreateParam(coords, ZorNearestOnly) != nullptr; },
      [&] { return eval.SetParam(place, nullptr); },
      [&] { return eval.SetParam(nullptr, place); },
      [&] { return eval.GetParamSupportDimension(nullptr); },
      [&] { return eval.GetParamSupportDimension(onFreeEdge); },  // no face tells where it is
      [&] { return eval.EvalPoint(nullptr, coords, cell); },
      [&] { return eval.MonoParEvaluate(nullptr, 1, curve); },
      [&] { return eval.Evaluate(nullptr, 1, surface); },
      [&] { return eval.PerturbParam(nullptr); },
      [&] { return eval.PerturbParam(onFreeEdge); },
      [&] { return eval.MoveParam(nullptr, 1, 1, diagnostic, ratio, isChanged); },
      [&] { return eval.MoveParam(atVertex, 1, 1, diagnostic, ratio, isChanged); },
      [&] { return eval.MoveMonoParam(place, 1, diagnostic, ratio, isChanged); },
      [&] { return eval.MoveMonoParam(nullptr, 1, diagnostic, ratio, isChanged); },
  };
  for (std::size_t number = 0; number < std::size(refusals); number++) {
    SCOPED_TRACE(number);
    // A refusal must also raise the count of notices, so that a missing input isn't passed over in
    // silence.
    const unsigned notices = ZorGetQelnullCount();
    EXPECT_EQ(refusals[number](), 0);
    EXPECT_GT(ZorGetQelnullCount(), notices);
  }
  // Here the return value is 1 although neither the cell nor the coordinates were filled in, so a
  // caller can't tell from it alone that a point was found.
  EXPECT_EQ(eval.EvalPoint(onFreeEdge, coords, cell), 1);
  EXPECT_EQ(cell, nullptr);
  EXPECT_EQ(coords[0], 7);
}
