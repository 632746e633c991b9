/*
 * Pins down the distances, return codes, errors and messages of the distance operator on shapes
 * whose distance can be worked out by hand. Many tests walk through a table of cases, and several
 * repeat each case with the bodies exchanged or at other version levels, since the level in Data
 * decides which searches run. Skill 1 makes an operator that waits for Run, so a bound, a
 * reference point or a warning mode can be set first. With two factories, GetResultPoints answers
 * in moved coordinates and GetLinkPoints in those of each body.
 */
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <cmath>
#include <cstring>
#include <gp_Pln.hxx>
#include <sstream>
#include <string>

#include "Fixture.h"
#include "ZorDistanceBodyBody2.h"
#include "build/ZorTopSkin.h"
#include "topology/ZorReplayReader.h"
#include "topology/ZorReplayRecorder.h"
#include "topology/ZorTopBuilder.h"

namespace {

using Operator = ZorDistanceBodyBody;

ZorMathTransformation Shift(double iX, double iY, double iZ) {
  return ZorMathTransformation({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {iX, iY, iZ});
}

class DistanceOperator : public Distance {
 protected:
  // A cube of edge 10, so Box(0) and Box(x) are x - 10 apart for x above 10: Box(15) lies 5 away.
  ZorBody* Box(double iX) { return BodyOf(MakeBox({iX, 0, 0}, {iX + 10, 10, 10})); }
  ZorBody* Plane(const ZorMathPlane& iPlane) {
    const std::unique_ptr<ZorTopSkin> skin(ZorCreateTopSkin(Factory.get(), &Data, Factory->CreatePlane(iPlane), nullptr));
    skin->Run();
    return skin->GetResult();
  }
  ZorBody* Line(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection) { return Line(iOrigin, iDirection, false); }
  ZorBody* HalfLine(const ZorMathPoint& iStart, const ZorMathVector& iDirection) { return Line(iStart, iDirection, true); }

 private:
  ZorBody* Line(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection, bool iStartsThere) {
    ZorEdgeCurve* const curve = Factory->CreateSimCurve(Factory->CreateLine(ZorMathLine(iOrigin, iDirection)));
    // The parameter 0 belongs to the line's origin, where a half line begins. Other ends lie at
    // the limits of the curve, so even an endless line is an edge with two vertices, only very far
    // out.
    const ZorCrvParam low = iStartsThere ? curve->CreateParam(0) : curve->GetLimits().GetLow(),
                      high = curve->GetLimits().GetHigh();
    ZorTopBuilder builder(Factory.get());
    return builder.CreateBody(builder.CreateEdge(curve, 1, builder.CreateVertex(curve->Eval(low).Point), low,
                                                 builder.CreateVertex(curve->Eval(high).Point), high));
  }
};

}  // namespace

TEST_F(DistanceOperator, RaisesItsErrorsForWhatItCantMeasure) {
  // Puts the first domain of each part into one new body, which may then mix solids, sheets and
  // wires.
  const auto join = [&](ZorBody* one, ZorBody* other) {
    ZorBody* const body = Factory->CreateBody();
    for (ZorBody* part : {one, other}) body->AddDomain(part->GetDomain(1));
    return body;
  };
  const auto openBox = [&](double x) {
    ZorTopBuilder builder(Factory.get());
    ZorShell* const shell = builder.CreateShell({});
    const ZorListPtrZorFace faces = Box(x)->GetCells<ZorFace>();
    // The list counts from 1, so stopping before Size leaves the last of the six faces out and the
    // shell open.
    for (int face = 1; face < faces.Size(); face++) shell->AddCell(faces[face], 1);
    return builder.CreateBody(builder.CreateVolume(ZorListPtrZorDomain(shell)));
  };
  ZorBody* const box = Box(0);
  // Runs parallel to the box's face at x = 10, 5 away from it. The cylinder below begins at x = 20
  // and Box(20) lies 10 away, so where a joined body is measured, the wire decides.
  ZorBody* const wire = BodyOf(BRepBuilderAPI_MakeEdge(gp_Pnt(15, 0, 5), gp_Pnt(15, 10, 5)));
  ZorBody* const cylinder = BodyOf(MakeCylinder({25, 5, 0}, 5, 10));
  ZorBody* const plane = Plane(ZorMathPlane({0, 0, 13}, {0, 0, 1}));
  constexpr char NotImplemented[] = "TopOpIntNotImplemented";
  struct Case {
    const char* Name;
    ZorBody *First, *Second;
    int Level;
    const char* Error;  // empty: it is measured
    double Distance;
  };
  // The small box from 3 to 6 lies within the open one, yet 3 is expected rather than 0: without a
  // closed shell nothing counts as inside, and the faces at 0 are nearer than those at 10. The two
  // planes are refused at level 0 because one body holds more than one of them.
  const Case cases[] = {
      {"empty", Factory->CreateBody(), box, NewestLevel, "TopOpInInvalidDimension", 0},
      {"empty, before", Factory->CreateBody(), box, 0, "TopOpInInvalidDimension", 0},
      {"planes and a wire", join(Box(20), wire), box, NewestLevel, "", 5},
      {"curved faces and a wire", join(cylinder, wire), box, NewestLevel, NotImplemented, 0},
      {"curved faces and a wire, to a point", join(cylinder, wire), BodyOf(BRepBuilderAPI_MakeVertex(gp_Pnt(10, 5, 5))),
       NewestLevel, "", 5},
      {"open solid", openBox(15), box, NewestLevel, "", 5},
      {"around an open solid", openBox(0), BodyOf(MakeBox({3, 3, 3}, {6, 6, 6})), NewestLevel, "", 3},
      {"two planes at once", join(plane, Plane(ZorMathPlane({0, 0, 20}, {0, 0, 1}))), plane, 0, NotImplemented, 0},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.Name);
    Data = AtLevel(each.Level);
    for (const bool isTurned : {false, true}) {
      // Skill 1 puts the error into Run, where ErrorOf catches it. With skill 0 it would already
      // come from the creation.
      const std::unique_ptr<Operator> measure(ZorCreateDistanceBodyBody(Factory.get(), &Data, isTurned ? each.Second : each.First,
                                                                        isTurned ? each.First : each.Second, Operator::Minimum,
                                                                        Operator::General, 1));
      int code = -1;
      EXPECT_EQ(ErrorOf([&] { code = measure->Run(); }), each.Error);
      if (*each.Error) continue;
      EXPECT_EQ(code, 0);
      EXPECT_NEAR(measure->GetDistance(), each.Distance, 1e-6);
    }
  }
}

// What stands where a removed body was is never measured in its place.
TEST_F(DistanceOperator, RefusesRemovedBodies) {
  ZorBody *const block = BodyOf(BRepPrimAPI_MakeBox(10, 10, 10).Solid()),
                 *const gone = BodyOf(BRepPrimAPI_MakeBox(gp_Pnt(40, 0, 0), gp_Pnt(50, 9, 9)).Solid());
  // With skill 1 the operator holds its two bodies without having measured them, so the removal
  // comes between creation and run.
  const std::unique_ptr<ZorDistanceBodyBody> measure(ZorCreateDistanceBodyBody(
      Factory.get(), &Data, block, gone, ZorDistanceBodyBody::Minimum, ZorDistanceBodyBody::General, 1));
  Factory->Remove(gone, 1);
  // Made right after the removal and only 1 away from the block. An operator that took it for the
  // removed body would answer 1 instead of raising an error.
  BodyOf(BRepPrimAPI_MakeBox(gp_Pnt(11, 0, 0), gp_Pnt(12, 9, 9)).Solid());
  EXPECT_EQ(ErrorOf([&] { measure->Run(); }), "TopOpInNull");
}

TEST_F(DistanceOperator, KnowsTwoMeasuresAlone) {
  ZorBody *const one = Box(0), *const other = Box(15);
  // The named values are 0 to 2, so both loops also try one number below and one above them.
  for (int type = -1; type <= 3; type++)
    for (int mode = -1; mode <= 3; mode++) {
      SCOPED_TRACE(testing::Message() << type << " " << mode);
      const std::unique_ptr<Operator> measure(ZorCreateDistanceBodyBody(Factory.get(), &Data, one, other,
                                                                        static_cast<Operator::ZorDistanceType>(type),
                                                                        static_cast<Operator::ZorDistanceMode>(mode), 1));
      int code = -1;
      const std::string error = ErrorOf([&] { code = measure->Run(); });
      const bool isMinimum = type == Operator::Minimum && mode == Operator::General;
      const bool isNumber = std::min(type, mode) < 0 || std::max(type, mode) > 2;  // none of the names: it fails silently
      EXPECT_EQ(error, isMinimum || isNumber ? "" : "TopOpIntNotImplemented");     // solids have no deviation
      // There are three outcomes: 0 for the one pair that measures solids, 1 for numbers without a
      // name, and -1 where Run raised its error before code was assigned.
      EXPECT_EQ(code, isMinimum ? 0 : error.empty() ? 1 : -1);
    }
  // A bare nullptr would fit the overloads for bodies, cells and domains alike, so the cast has to
  // choose.
  const std::unique_ptr<Operator> empty(ZorCreateDistanceBodyBody(Factory.get(), &Data, static_cast<ZorBody*>(nullptr),
                                                                  static_cast<ZorBody*>(nullptr), Operator::Minimum,
                                                                  Operator::General, 1));
  EXPECT_EQ(empty->Run(), 1);
}

TEST_F(DistanceOperator, MeasuresInfiniteLinesAndPlanes) {
  ZorBody* const box = Box(0);
  ZorBody* const cylinder = BodyOf(MakeCylinder({0, 0, 0}, 5, 10));
  const ZorMathPoint origin;
  struct Case {
    const char* Name;
    ZorBody *First, *Second;
    double Distance;
  };
  // The distances follow from the coordinates. The tilted plane is x + y + z = 60 and the box's
  // nearest corner sums to 30, so they are 30 / sqrt(3) = 10 * sqrt(3) apart. The line beside the
  // box passes its edge 4 away in x and 3 in z, which gives 5. The half line that starts at (7,
  // 12, 5) is nearest with its end, sqrt(144 + 25) = 13 from the x axis.
  const Case cases[] = {
      {"plane and box", Plane(ZorMathPlane({0, 0, 13}, {0, 0, 1})), box, 3},
      {"tilted plane and box", Plane(ZorMathPlane({20, 20, 20}, {1, 1, 1})), box, 10 * std::sqrt(3.0)},
      {"plane and cylinder", Plane(ZorMathPlane({7, 1, 2}, {1, 0, 0})), cylinder, 2},
      {"line and box", Line({14, 3, 13}, {0, 1, 0}), box, 5},
      {"line and cylinder", Line({8, 3, 13}, {0, 1, 0}), cylinder, std::sqrt(18.0)},
      {"parallel planes", Plane(ZorMathPlane({0, 0, 0}, {1, 2, 2})), Plane(ZorMathPlane({3, 6, 6}, {-1, -2, -2})), 9},
      {"planes that cross", Plane(ZorMathPlane({0, 0, 0}, {1, 2, 2})), Plane(ZorMathPlane({3, 6, 6}, {0, 1, 0})), 0},
      {"lines that pass by", Line({0, 0, 0}, {1, 0, 0}), Line({7, 0, 4}, {0, 1, 0}), 4},
      {"parallel lines", Line({0, 0, 0}, {1, 0, 0}), Line({7, 3, 4}, {1, 0, 0}), 5},
      {"line along a plane", Line({0, 0, 6}, {1, 1, 0}), Plane(ZorMathPlane(origin, {0, 0, 1})), 6},
      {"line through a plane", Line({0, 0, 6}, {1, 1, 1}), Plane(ZorMathPlane(origin, {0, 0, 1})), 0},
      // Lines with an end.
      {"one ends before the other", Line({0, 0, 0}, {1, 0, 0}), HalfLine({7, 12, 5}, {0, 1, 0}), 13},
      {"both end before", HalfLine({10, 0, 0}, {1, 0, 0}), HalfLine({7, 4, 0}, {0, 1, 0}), 5},
      {"the foot of one end lies before the other's", HalfLine({0, 0, 0}, {1, 0, 0}), HalfLine({-4, 3, 0}, {-1, 1, 0}), 5},
      {"parallel, one after the other", HalfLine({0, 0, 0}, {-1, 0, 0}), HalfLine({3, 0, 4}, {1, 0, 0}), 5},
      {"line that ends before a plane", HalfLine({0, 0, 6}, {1, 1, 1}), Plane(ZorMathPlane(origin, {0, 0, 1})), 6},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.Name);
    for (const int level : {0, TessellationLevel, NewestLevel}) {
      SCOPED_TRACE(level);
      Data = AtLevel(level);
      for (const bool isTurned : {false, true}) {
        const Answer answer = Measure(isTurned ? each.Second : each.First, isTurned ? each.First : each.Second);
        EXPECT_NEAR(answer.Distance, each.Distance, 1e-6);
        // Stops the test here, as the checks of the points mean nothing without a result.
        ASSERT_TRUE(answer.Cells[0] && answer.Cells[1]);
        // The two points must be as far apart as the distance claims, so the number and the places
        // can't come from different candidates.
        EXPECT_NEAR(answer.Points[0].DistanceTo(answer.Points[1]), each.Distance, 1e-6);
        EXPECT_LT(answer.Points[0].DistanceTo(origin), 1000);  // not somewhere at the end of the model
      }
    }
  }
}

// A ring is lowest as far below its middle as its tube reaches when it leans.
TEST_F(DistanceOperator, OlderLevelsMissSomePlacesOverEndlessPlanes) {
  ZorBody* const plane = Plane(ZorMathPlane({0, 0, -20}, ZorMathVector(0, 0, 1)));
  int missed = 0;
  for (int turn = 1; turn <= 40; turn++) {
    SCOPED_TRACE(turn);
    const double lean = turn * 0.037;
    // The axis leans by the angle lean, towards a direction that changes with each turn, so the
    // lowest place moves around the ring.
    const gp_Ax2 axes(gp::Origin(), gp_Dir(std::sin(lean) * std::cos(turn), std::sin(lean) * std::sin(turn), std::cos(lean)));
    ZorBody* const ring = BodyOf(BRepPrimAPI_MakeTorus(axes, 10, 2).Shape());
    // The ring's middle circle reaches 10 * sin(lean) below the origin and the tube another 2,
    // over a plane at -20. At the last turn lean is 1.48, which leaves about 20 - 9.96 - 2 = 8.04.
    const double distance = 20 - 10 * std::sin(lean) - 2;
    Data = AtLevel(NewestLevel);
    EXPECT_NEAR(Measure(ring, plane).Distance, distance, 1e-6);
    // The level just before the one named here, so the answer is that of the last callers without
    // this correction.
    Data = AtLevel(ZorQelVersionLevel_DistanceBodyBody_CanonicalInitTolCheckCorrection - 1);
    const double older = Measure(ring, plane).Distance;
    // A missed place can only make the answer too large, because the place found instead is
    // farther away.
    EXPECT_GE(older, distance - 1e-6);
    EXPECT_LE(older, distance + 0.05);  // not by more than meshes err
    missed += older > distance + 1e-5;
  }
  // The older levels have to go on missing some places. If they never did, they would no longer
  // answer as their callers know it.
  EXPECT_GT(missed, 0);
}

// Of all the nearest pairs of parallel bodies the one at the reference point.
TEST_F(DistanceOperator, ReferencePointPicksThePlace) {
  for (const int level : {0, NewestLevel}) {
    SCOPED_TRACE(level);
    Data = AtLevel(level);
    const std::unique_ptr<Operator> measure(ZorCreateDistanceBodyBody(
        Factory.get(), &Data, Line({0, 0, 0}, {1, 0, 0}), Line({7, 3, 4}, {1, 0, 0}), Operator::Minimum, Operator::General, 1));
    // Has to be set before Run. The lines are 5 apart at every x, and the point's x = 30 picks
    // (30, 0, 0) and (30, 3, 4); its other coordinates don't show in the answer.
    measure->SetReferencePoint({30, 40, 50});
    EXPECT_EQ(measure->Run(), 0);
    const Answer answer = Read(*measure);
    EXPECT_LT(answer.Points[0].DistanceTo({30, 0, 0}), 1e-6);
    EXPECT_LT(answer.Points[1].DistanceTo({30, 3, 4}), 1e-6);
  }
}

// Callers who know no reference point get a place in the middle of the first line.
TEST_F(DistanceOperator, OlderLevelsPickAPlaceOnTheFirstBody) {
  // The first line's origin lies at x = 70, and the older level answers there. The newest one
  // answers at x = 0, though neither line was given with an origin there.
  const struct {
    int Level;
    double Place;
  } cases[] = {{ZorQelVersionLevel_DistanceBodyBody_WireBodyNewImpl, 70}, {NewestLevel, 0}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.Level);
    Data = AtLevel(each.Level);
    const Answer answer = Measure(Line({70, 0, 0}, {1, 0, 0}), Line({7, 3, 4}, {1, 0, 0}));
    EXPECT_LT(answer.Points[0].DistanceTo({each.Place, 0, 0}), 1e-6);
    EXPECT_LT(answer.Points[1].DistanceTo({each.Place, 3, 4}), 1e-6);
  }
}

// Where several pairs are as near, one with a vertex, and of the second body if it has any there.
TEST_F(DistanceOperator, ParallelEdgesAreNearestAtAVertexOfTheSecond) {
  const auto segment = [&](double from, double to, double y) {
    return BodyOf(BRepBuilderAPI_MakeEdge(gp_Pnt(from, y, 0), gp_Pnt(to, y, 0)));
  };
  // Dimension 0 is a vertex and 1 an edge. For 0 to 10 against 2 to 7, the second segment's ends
  // lie over the first, which gives {1, 0}. The other way round the second has no vertex over the
  // first, so one of the first is taken: {0, 1}. Equal segments meet end to end: {0, 0}.
  const struct {
    double First[2], Second[2];
    int Dimensions[2];
  } cases[] = {{{0, 10}, {2, 7}, {1, 0}},  {{2, 7}, {0, 10}, {0, 1}},  {{0, 10}, {5, 15}, {1, 0}},
               {{5, 15}, {0, 10}, {1, 0}}, {{5, 15}, {10, 0}, {1, 0}}, {{0, 10}, {0, 10}, {0, 0}}};
  for (const auto& each : cases) {
    SCOPED_TRACE(testing::Message() << each.First[0] << " " << each.Second[0]);
    const Answer answer = Measure(segment(each.First[0], each.First[1], 0), segment(each.Second[0], each.Second[1], 3));
    EXPECT_NEAR(answer.Distance, 3, 1e-9);
    for (int side = 0; side < 2; side++) EXPECT_EQ(answer.Cells[side]->GetDimension(), each.Dimensions[side]);
  }
}

TEST_F(DistanceOperator, MeasuresCellsAndDomains) {
  ZorBody *const one = Box(0), *const other = Box(15);
  EXPECT_NEAR(Measure(one->GetDomain(1), other->GetDomain(1)).Distance, 5, 1e-9);
  // From the face at x = 0 to that at x = 25.
  const auto faceAt = [](const ZorBody* body, double x) {
    // A face square to the x axis begins and ends at the same x, so both limits of its bounding
    // box must lie within 1e-6 of the place asked for.
    for (ZorFace* face : body->GetCells<ZorFace>())
      if (face->GetBoundingBox().GetLow().X > x - 1e-6 && face->GetBoundingBox().GetHigh().X < x + 1e-6)
        return static_cast<ZorCell*>(face);
    return static_cast<ZorCell*>(nullptr);
  };
  // The boxes are 5 apart, but these two faces are the outermost ones. An answer of 25 shows that
  // the given cells alone are measured and not the bodies they belong to.
  EXPECT_NEAR(Measure(faceAt(one, 0), faceAt(other, 25)).Distance, 25, 1e-9);
}

TEST_F(DistanceOperator, RunsAgainWithAnotherBodyOrBound) {
  const std::unique_ptr<Operator> measure(
      ZorCreateDistanceBodyBody(Factory.get(), &Data, Box(0), Box(15), Operator::Minimum, Operator::General, 1));
  // The bound lies below the gap of 5, so the run ends without an answer and says so with a code
  // other than 0.
  measure->SetDistanceUpperBound(4);
  EXPECT_NE(measure->Run(), 0);
  measure->SetDistanceUpperBound(6);
  EXPECT_EQ(measure->Run(), 0);
  EXPECT_NEAR(measure->GetDistance(), 5, 1e-9);
  measure->SetDistanceUpperBound(4);
  // A run that finds nothing under its bound leaves the result of the run before in place,
  // including its points and cells, as the next checks show.
  EXPECT_NE(measure->Run(), 0);
  const Answer former = Read(*measure);
  EXPECT_NEAR(former.Distance, 5, 1e-9);
  EXPECT_NEAR(former.Points[0].DistanceTo(former.Points[1]), 5, 1e-9);
  EXPECT_TRUE(former.Cells[0] && former.Cells[1]);
  ZorBody *const near = Box(12), *const third = Box(40);
  // near is not one of the two bodies measured here, so the call changes nothing and the old
  // result stays valid.
  measure->ReplaceBody(near, third);  // a stranger
  EXPECT_NEAR(measure->GetDistance(), 5, 1e-9);
  const std::unique_ptr<Operator> second(
      ZorCreateDistanceBodyBody(Factory.get(), &Data, near, third, Operator::Minimum, Operator::General, 0));
  // near reaches from x = 12 to 22 and third begins at 40, hence 18.
  EXPECT_NEAR(second->GetDistance(), 18, 1e-9);
  second->ReplaceBody(near, Box(25));
  // Replacing one of its own bodies does drop the result: the distance is above the model size
  // again until the next Run. Then the new box ends at 35, 5 before third.
  EXPECT_GT(second->GetDistance(), Factory->GetModelSize());
  EXPECT_EQ(second->Run(), 0);
  EXPECT_NEAR(second->GetDistance(), 5, 1e-9);
}

TEST_F(DistanceOperator, FindsBodiesThatMeetUnderABoundOfZero) {
  ZorBody* const inside = BodyOf(MakeBox({4, 4, 4}, {6, 6, 6}));
  // The four bodies touch the box, overlap it, lie within it and stick out of its side. Each meets
  // it in another way, and a distance of 0 must still count as within a bound of 0.
  for (ZorBody* const other : {Box(10), Box(5), inside, BodyOf(MakeSphere({10, 5, 5}, 3))}) {
    const std::unique_ptr<Operator> measure(
        ZorCreateDistanceBodyBody(Factory.get(), &Data, Box(0), other, Operator::Minimum, Operator::General, 1));
    measure->SetDistanceUpperBound(0);
    EXPECT_EQ(measure->Run(), 0);
    EXPECT_NEAR(measure->GetDistance(), 0, 1e-6);
  }
}

TEST_F(DistanceOperator, OlderLevelsAnswerBeyondTheBound) {
  // Both bodies begin at x = 15, the cylinder because its middle is at 20 and its radius is 5.
  for (ZorBody* const other : {Box(15), BodyOf(MakeCylinder({20, 5, 0}, 5, 10))}) {
    Data = AtLevel(0);
    const std::unique_ptr<Operator> measure(
        ZorCreateDistanceBodyBody(Factory.get(), &Data, Box(0), other, Operator::Minimum, Operator::General, 1));
    measure->SetDistanceUpperBound(4);
    // The gap of 5 exceeds the bound of 4, yet this level returns 0 and the distance. The newest
    // level refuses the same bound in RunsAgainWithAnotherBodyOrBound.
    EXPECT_EQ(measure->Run(), 0);
    EXPECT_NEAR(measure->GetDistance(), 5, 1e-9);
  }
}

TEST_F(DistanceOperator, KeepsPointsOutsideTheModel) {
  Data = AtLevel(0);
  const double size = Factory->GetModelSize();
  // On the second line y is -4 + 2t, which is 0 at t = 2, and there x is twice the model size.
  const std::unique_ptr<Operator> measure(ZorCreateDistanceBodyBody(Factory.get(), &Data, Line({0, 0, 0}, {1, 0, 0}),
                                                                    Line({0, -4, 0}, {size, 2, 0}), Operator::Minimum,
                                                                    Operator::General, 0));  // they cross at x = 2 size
  EXPECT_NEAR(measure->GetDistance(), 0, 1e-6);
  ZorPoint *first = nullptr, *second = nullptr;
  measure->GetLinkPoints(first, second);
  // The distance is still known, but the factory holds no points that far out, so the caller gets
  // null for both.
  EXPECT_FALSE(first || second);
}

TEST_F(DistanceOperator, LeavesNothingInTheFactoryButWhatItHandsOut) {
  ZorBody *const one = Box(0), *const other = Box(15);
  Measure(one->GetDomain(1), other->GetDomain(1));  // cells may keep what they make on demand
  ZorBody* const ball = BodyOf(MakeSphere({30, 5, 5}, 4));
  // Counted after the first measurement and after the ball is made, so that neither shows up as
  // something left behind.
  const int before = Factory->GetNumberOfObjects();
  for (const int level : {TessellationLevel, NewestLevel}) {
    Data = AtLevel(level);
    Measure(one, other);
    Measure(one, ball);
    Measure(one->GetDomain(1), other->GetDomain(1));
    // Read has removed the link points it was given, so anything more in the factory would be left
    // from the search itself.
    EXPECT_EQ(Factory->GetNumberOfObjects(), before);
  }
}

TEST_F(DistanceOperator, RecordsRunAgainWithTheSameAnswer) {
  ZorBody *const one = Box(0), *const other = BodyOf(MakeSphere({30, 5, 5}, 4));
  std::stringstream file;
  // Operators that run between Start and Stop are written to the stream. Measure runs each of its
  // operators once, which makes two records.
  ZorReplayRecorder::Start(file);
  Measure(one, other);
  Measure(one->GetDomain(1), other->GetDomain(1));  // from cells
  ASSERT_TRUE(ZorReplayRecorder::Stop());

  ZorReplayReader reader(file);
  EXPECT_EQ(reader.GetNumberOfRecords(), 2);
  while (reader.Next()) {
    // The reader hands out operators of any kind, so the cast also proves that the record was read
    // back as a distance.
    auto* const replayed = dynamic_cast<Operator*>(reader.GetOperator());
    ASSERT_TRUE(replayed);
    EXPECT_EQ(replayed->Run(), 0);
    // The ball reaches down to x = 26 and the box ends at 10. The cells of the second record
    // belong to the same two bodies, so both records give 16.
    EXPECT_NEAR(replayed->GetDistance(), 16, 1e-9);
    std::ostringstream text;
    ZorQelOutput report(&text);
    // Compares the replayed result with the one in the record. Differences are written to text,
    // which is shown if the check fails.
    EXPECT_TRUE(reader.CompareOutput(report)) << text.str();
    EXPECT_EQ(replayed->CheckOutput(report), 0) << text.str();
    replayed->DumpOutput(report);
    ZorPoint *first = nullptr, *second = nullptr;
    replayed->GetLinkPoints(first, second);  // a dump doesn't take them away
    EXPECT_TRUE(first && second);
  }
}

// Writes a header as it is told to, with no target cells after their numbers.
class ForeignDistance : public ZorTopOperator {
 public:
  ForeignDistance(ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond, short iVersion, int iCells)
      : ZorTopOperator(iFirst->GetFactory(), iTopData), _Bodies{iFirst, iSecond}, _Version(iVersion), _Cells(iCells) {}
  int RunOperator() override { return 0; }
  void RequireDefinitionOfInputAndOutputObjects() override {
    for (ZorBody* body : _Bodies) AddInputBody(body, 32);
    ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
  }
  void WriteInput(ZorQelStream& ioStream) override {
    // The inherited input comes first and the header after it, in the order in which the loading
    // function reads them back.
    ZorTopOperator::WriteInput(ioStream);
    ioStream.OpenWriteStreamHeader(1);
    ioStream.WriteShort("iVersion", _Version);
    ioStream.WriteShort("ZorDistanceType", Operator::Minimum);
    ioStream.WriteShort("ZorDistanceMode", Operator::General);
    // The layout depends on the version: the reference point is written from version 2 on, and the
    // flag for its use from version 4 on. Fields that a version doesn't know must be left out, or
    // the numbers after them would be read from the wrong place.
    if (_Version >= 2)
      for (const char* label : {"_RefPoint.X", "_RefPoint.Y", "_RefPoint.Z"}) ioStream.WriteDouble(label, 7);
    if (_Version >= 4) ioStream.WriteBoolean("_UseRefPoint", true);
    // Announces target cells that never follow, so a loader can't rely on this number to match
    // what is in the stream.
    ioStream.WriteLong("NbTgtCells1", _Cells);
    ioStream.WriteLong("NbTgtCells2", _Cells);
    ioStream.CloseWriteStreamHeader();
  }

 private:
  ZorBody* _Bodies[2];
  short _Version;
  int _Cells;
};

TEST_F(DistanceOperator, LoadsRecordsOfEarlierVersionsAndRefusesUnknownOnes) {
  ZorBody *const one = Box(0), *const other = Box(15);
  // Version 1 carries no reference point, so it is read back as the origin, while versions 3 and 4
  // give 7 for each coordinate. The versions 0 and 5 are refused. A count of two billion in
  // version 4 must neither stop the loading nor change the distance.
  const struct {
    short Version;
    int Cells;
    bool IsRead;
    double Reference;
  } cases[] = {{1, 0, true, 0},          {3, 0, true, 7},  {4, 0, true, 7},
               {4, 2000000000, true, 7}, {0, 0, false, 0}, {5, 2000000000, false, 0}};
  for (const auto& each : cases) {
    SCOPED_TRACE(testing::Message() << each.Version << " " << each.Cells);
    ZorQelStream record(Factory.get());
    ForeignDistance(&Data, one, other, each.Version, each.Cells).WriteInput(record);
    ZorQelStream reader(record.GetBytes(), Factory.get());
    // Both bodies still exist in the factory, so the record can refer to them and the loaded
    // operator measures the same gap of 5.
    const std::unique_ptr<Operator> loaded(ZorLoadDistanceBodyBody(reader));
    ASSERT_EQ(loaded != nullptr, each.IsRead);
    if (!loaded) continue;
    ZorMathPoint reference;
    loaded->GetReferencePoint(reference);
    EXPECT_EQ(reference, ZorMathPoint(each.Reference, each.Reference, each.Reference));
    EXPECT_EQ(loaded->Run(), 0);
    EXPECT_NEAR(loaded->GetDistance(), 5, 1e-9);
  }
}

TEST_F(DistanceOperator, TellsOfEveryRun) {
  // What it tells, with # for each number and without the lines about cells.
  const auto tell = [&](int level, ZorBody* first, ZorBody* second) {
    Data = AtLevel(level);
    const CapturedOutput output;
    Measure(first, second);
    std::string text;
    for (const char letter : output.Get()) {
      // These characters can belong to a number, but e, dots and dashes also occur in words, so
      // the place before them has to decide as well.
      const bool isNumber = std::strchr("0123456789.e+-", letter) != nullptr;
      const bool isBehindSpace = text.size() > 1 && text.back() == ' ' && std::strchr(":,=;*", text[text.size() - 2]);
      // In "Dist = 8.66" the 8 stands behind "= " and becomes #, and the rest of the number is
      // dropped because the text already ends in #. In "Dim=3" no space comes before the digit, so
      // it stays and is compared.
      if (isNumber && isBehindSpace)
        text += '#';
      else if (!isNumber || text.back() != '#')
        text += letter;
    }
    return text;
  };
  const std::string begin = "ZorDistancePolyPointMeshDistance Creator Registered\n";
  const auto time = [](const std::string& step) {
    return "  CPU CPU CPU > " + step + " computation is iCPU : # s \t, Elapsed : # s \n";
  };
  const std::string end = time("Total DistanceBodyBody ");
  const auto enter = [](const std::string& step) {
    return ">>>>>>>>>>> ZorDistanceMinBodyBodyR17Driver::" + step + "() <<<<<<<<<<\n";
  };
  const auto solid = [](const std::string& name) {
    return name + " has 6 faces.\n" + name + " has 12 edges.\n" + name + " has 8 vertices.\n";
  };
  // The box and the cube from 15 to 20 are nearest with the corners (10, 10, 10) and (15, 15, 15),
  // which is why the search by vertices reports the result.
  ZorBody *const box = Box(0), *const cylinder = BodyOf(MakeCylinder({20, 5, 0}, 3, 10));
  EXPECT_EQ(
      tell(NewestLevel, box, BodyOf(MakeBox({15, 15, 15}, {20, 20, 20}))),
      begin + "Body1 Dim=3, Body2 Dim=3\n" + solid("Body1") + solid("Body2") + "Vertex-Vertex Kernel returned Dist = #\n" + end);
  EXPECT_EQ(tell(0, box, Box(15)), begin + end);
  EXPECT_EQ(tell(0, Line({0, 0, 0}, {1, 0, 0}), Line({7, 3, 4}, {1, 0, 0})),
            begin + enter("CalculateGenMinDistanceInfiniteInfinite") + time("ExactProcessInfiniteInfinite") + end);
  std::string told = tell(TessellationLevel, box, cylinder);
  const std::string refine = time("FineMinDistanceConvergence");
  // How often the refining step reports itself is left open. Each round takes one of two
  // neighbouring copies out, so three in a row shrink to two and then to one, as the expected text
  // has it.
  for (std::size_t twice; (twice = told.find(refine + refine)) != std::string::npos;) told.erase(twice, refine.size());
  EXPECT_EQ(told, begin + time("Tessellate             ") + enter("CalculateGenMinDistance") +
                      enter("CalculateGenMinDistanceDiscretePtPt") +
                      "--> PointCount 1 : #    VoxelCount 1 : #\n    NSub1 : # ; # ; #\n"
                      "--> PointCount 2 : #    VoxelCount 2 : #\n    NSub2 : # ; # ; #\n"
                      "   >nbPoints1, nbPoints2 : #, #\n   >PtPtComparisonCount : #  nbPoints1*nbPoints2 : #\n"
                      "   >VoxelVoxelComparisonCount : #  VoxelCount1*VoxelCount2 : #\n" +
                      time("DiscreteProcess        ") + refine + enter("CalculateGenMinDistanceDiscretePtTri") +
                      time("ExactProcess           ") + end);
}

TEST_F(DistanceOperator, SwitchesOfTheDebugModeChooseTheSearches) {
  ZorBody *const box = Box(0), *const cylinder = BodyOf(MakeCylinder({20, 5, 0}, 3, 10));
  struct Case {
    int Level;
    std::vector<const char*> Switches;
    const char* Told;
    int Code;
  };
  // Without the starts from points, level 0 finds nothing and returns 1, unless the extra search
  // between triangles is switched on. The level with tessellation goes on from points to triangles
  // and still succeeds. The cylinder begins at x = 17 and the box ends at 10, hence 7.
  const Case cases[] = {
      {0, {"Dze_DISABLE_PTPT_INITS"}, "CalculateGenMinDistance()", 1},
      {TessellationLevel, {"Dze_DISABLE_PTPT_INITS"}, "CalculateGenMinDistanceDiscretePtTri()", 0},
      {0, {"Dze_DISABLE_PTPT_INITS", "Dze_ENABLE_EXTRA_TRITRI_INITS"}, "CalculateGenMinDistanceDiscreteTriTri()", 0},
      {NewestLevel, {}, "DistanceBodyBody returned Distance=7", 0},
  };
  setenv("ZorMathDebugMode", "1", 1);
  for (const Case& each : cases) {
    SCOPED_TRACE(each.Told);
    // The switches are set before the operator is created, because creation with skill 0 already
    // runs the search.
    for (const char* name : each.Switches) setenv(name, "1", 1);
    Data = AtLevel(each.Level);
    const CapturedOutput output;
    const std::unique_ptr<Operator> measure(
        ZorCreateDistanceBodyBody(Factory.get(), &Data, box, cylinder, Operator::Minimum, Operator::General, 0));
    // The run during creation gives no code to the caller, so it is run once more to get it.
    EXPECT_EQ(measure->Run(), each.Code);
    if (each.Code == 0) {
      EXPECT_NEAR(measure->GetDistance(), 7, 1e-6);
    }
    EXPECT_NE(output.Get().find(each.Told), std::string::npos) << output.Get();
    // The environment belongs to the whole process, and a switch left on would also change the
    // cases and tests that follow.
    for (const char* name : each.Switches) unsetenv(name);
  }
  unsetenv("ZorMathDebugMode");
}

TEST_F(DistanceOperator, OlderLevelsMeasureAcrossFactories) {
  const TestFactory elsewhere = MakeFactory();
  ZorBody* const fixed = Box(0);
  const ZorMathTransformation turn(ZorPIBY2, ZorMathLine(ZorMathPoint(), ZorMathVector(0, 0, 1)));
  // The box then lies from x = -10 to 0. A cylinder along z and a box turn to it with their side at x = -8.
  for (const TopoDS_Shape& shape : {MakeCylinder({0, 0, 1}, 8, 3), MakeBox({-8, -8, 1}, {8, 8, 4})}) {
    // The sides at x = -8 are moved by 20 to x = 12, while the turned box ends at 0, so both
    // shapes are 12 away.
    ZorBody* const moving = ZorCreateBodyFromShape(elsewhere.get(), shape);
    for (const int level : {0, NewestLevel}) {
      SCOPED_TRACE(level);
      Data = AtLevel(level);
      const int before = Factory->GetNumberOfObjects();
      const std::unique_ptr<ZorDistanceBodyBody2> measure(
          ZorCreateDistanceBodyBody2(&Data, Factory.get(), fixed, turn, elsewhere.get(), moving, Shift(20, 5, 5), 0));
      ASSERT_TRUE(measure);
      EXPECT_EQ(Factory->GetNumberOfObjects(), before);  // nothing of the other body is left here
      EXPECT_NEAR(measure->GetDistance(), 12, 1e-7);
      ZorMathPoint points[2];
      measure->GetResultPoints(points[0], points[1]);
      EXPECT_NEAR(points[0].X, 0, 1e-6);
      EXPECT_NEAR(points[1].X, 12, 1e-6);
      ZorPoint* links[2];
      measure->GetLinkPoints(links[0], links[1]);
      // The link point lies on the body where its own factory has it, so the shift has to be taken
      // off the result point before the two can be compared.
      EXPECT_LT(links[1]->GetMathPoint().DistanceTo(points[1] - ZorMathVector(20, 5, 5)), 1e-6);
      ZorCell* cells[2];
      measure->GetSupportCells(cells[0], cells[1]);
      // The cells must be those of the two bodies handed in, whatever was made for the
      // measurement.
      EXPECT_TRUE(fixed->Contains(cells[0]) && moving->Contains(cells[1]));
    }
  }
}

TEST_F(DistanceOperator, TakesMotionsThatScale) {
  const auto scale = [](double factor, const ZorMathVector& shift) {
    // The x axis goes to y and the y axis to -x, each stretched by the factor.
    return ZorMathTransformation({{0, factor, 0}, {-factor, 0, 0}, {0, 0, factor}}, shift);  // with a quarter turn about z
  };
  const TestFactory elsewhere = MakeFactory();
  ZorBody* const fixed = Box(0);                                                                   // then from x = -20 to 0
  ZorBody* const moving = ZorCreateBodyFromShape(elsewhere.get(), MakeCylinder({0, 0, 0}, 4, 8));  // then of radius 2
  for (const int level : {0, TessellationLevel, NewestLevel}) {
    SCOPED_TRACE(level);
    Data = AtLevel(level);
    const std::unique_ptr<ZorDistanceBodyBody2> measure(ZorCreateDistanceBodyBody2(
        &Data, Factory.get(), fixed, scale(2, {}), elsewhere.get(), moving, scale(0.5, {9, 10, 3}), 0));
    ASSERT_TRUE(measure);
    // The box ends at x = 0. The cylinder of radius 2 stands at x = 9 and so begins at 7.
    EXPECT_NEAR(measure->GetDistance(), 7, 1e-7);
    ZorMathPoint first, second;
    measure->GetResultPoints(first, second);
    EXPECT_NEAR(first.X, 0, 1e-6);
    EXPECT_LT(second.DistanceTo({7, 10, first.Z}), 1e-5);
    ZorPoint *own = nullptr, *other = nullptr;
    measure->GetLinkPoints(own, other);  // on the bodies as they are
    // Turning back and halving takes (0, 10, z) to (5, 0, z / 2). For the cylinder, (7, 10, z)
    // less the shift is (-2, 0, z - 3), and turning back and doubling gives (0, 4, 2 * (z - 3)).
    EXPECT_LT(own->GetMathPoint().DistanceTo({5, 0, first.Z / 2}), 1e-5);
    EXPECT_LT(other->GetMathPoint().DistanceTo({0, 4, (second.Z - 3) * 2}), 1e-5);
    ZorCell *cell = nullptr, *otherCell = nullptr;
    measure->GetSupportCells(cell, otherCell);
    EXPECT_TRUE(fixed->Contains(cell) && moving->Contains(otherCell));
  }
}

TEST_F(DistanceOperator, FollowsABodyThatMovesInAnotherFactory) {
  const TestFactory elsewhere = MakeFactory();
  ZorBody* const fixed = Box(0);
  ZorBody* const moving = ZorCreateBodyFromShape(elsewhere.get(), MakeSphere({0, 0, 0}, 4));
  const ZorMathTransformation turn(ZorPIBY2,
                                   ZorMathLine(ZorMathPoint(), ZorMathVector(0, 0, 1)));  // the box then lies from x = -10 to 0
  const std::unique_ptr<ZorDistanceBodyBody2> measure(
      ZorCreateDistanceBodyBody2(&Data, Factory.get(), fixed, turn, elsewhere.get(), moving, Shift(20, 5, 5), 0));
  ASSERT_TRUE(measure);
  // The turned box ends at x = 0, and the ball of radius 4 around x = 20 begins at 16.
  EXPECT_NEAR(measure->GetDistance(), 16, 1e-7);
  ZorMathPoint first, second;
  measure->GetResultPoints(first, second);
  EXPECT_LT(first.DistanceTo({0, 5, 5}), 1e-6);
  EXPECT_LT(second.DistanceTo({16, 5, 5}), 1e-6);
  ZorPoint *own = nullptr, *other = nullptr;
  measure->GetLinkPoints(own, other);
  EXPECT_EQ(other->GetFactory(), elsewhere.get());
  // The nearest point (0, 5, 5) of the turned box is (5, 0, 5) on the box as it lies in its
  // factory.
  EXPECT_LT(own->GetMathPoint().DistanceTo({5, 0, 5}), 1e-6);
  ZorCell *cell = nullptr, *otherCell = nullptr;
  measure->GetSupportCells(cell, otherCell);
  EXPECT_TRUE(fixed->Contains(cell) && moving->Contains(otherCell));

  // The ball comes nearer and then enters the box: its middle at 9 gives 5 and at 4.5 gives 0.5,
  // while 3 and -5 give 0. The operator is kept, so each step also depends on the result before
  // being dropped.
  for (const double x : {9.0, 4.5, 3.0, -5.0}) {
    measure->ReplaceBody(moving, elsewhere.get(), moving, Shift(x, 5, 5));
    EXPECT_EQ(measure->Run(), 0);
    EXPECT_NEAR(measure->GetDistance(), std::max(x - 4, 0.0), 1e-6);
  }
  // Stretches x and y but not z. Under such a motion the ball would no longer be a ball, and Run
  // refuses it with 1.
  const ZorMathTransformation flat({{2, 0, 0}, {0, 2, 0}, {0, 0, 1}}, {});
  measure->ReplaceBody(moving, elsewhere.get(), moving, flat);
  EXPECT_EQ(measure->Run(), 1);
  EXPECT_FALSE(ZorCreateDistanceBodyBody2(&Data, Factory.get(), fixed, turn, Factory.get(), Box(15), turn, 0));
}

// The ball stands in the hollow of the face, before the place where its border crosses itself.
TEST_F(DistanceOperator, TellsWhenAFaceIsMissing) {
  ZorBody* const face = BodyOf(MakeTwistedFace());
  ZorBody* const ball = BodyOf(MakeSphere({7, 0, 2}, 1));
  for (const int level : {NewestLevel, TessellationLevel, 0}) {
    SCOPED_TRACE(level);
    Data = AtLevel(level);
    const std::unique_ptr<ZorDistanceBodyBody> measure(ZorCreateDistanceBodyBody(
        Factory.get(), &Data, face, ball, ZorDistanceBodyBody::Minimum, ZorDistanceBodyBody::General, 1));
    // Set before Run, whose code 2 stands for a finished run with a warning.
    measure->SetWarningMode(701);
    EXPECT_EQ(measure->Run(), 2);
    // The handle takes over the warning and releases it at the end of the statement.
    EXPECT_TRUE(ZorHandle<ZorTopOpInError>::Adopt(measure->GetWarning()));
    if (level == NewestLevel) {
      EXPECT_NEAR(measure->GetDistance(), 2, 1e-5);  // to its border
      std::ostringstream told;
      ZorQelOutput output(&told);
      measure->DumpOutput(output);
      EXPECT_NE(told.str().find(" Warning :"), std::string::npos);
      measure->SetDistanceUpperBound(1);  // nothing is so near, as far as that can be told
      // Even without a result under the bound the code stays 2. The missing face might be nearer
      // than its border, so the run can't claim that nothing is there.
      EXPECT_EQ(measure->Run(), 2);
      // Lifts the bound again, so that it can't limit the run with the box below.
      measure->SetDistanceUpperBound(1e9);
    }
    measure->ReplaceBody(face, Box(0));
    // With the face gone the warning goes too, so nothing of it is carried over from the earlier
    // runs.
    EXPECT_EQ(measure->Run(), 0);
  }
}

// Three sheets that meet in one edge.
TEST_F(DistanceOperator, TellsOfMeshesThatBranch) {
  // The last argument allows an edge to be shared by more than two faces, which the three sheets
  // need.
  BRepBuilderAPI_Sewing sheets(1e-6, true, true, true, true);
  for (int sheet = 0; sheet < 3; sheet++) {
    const gp_Dir along(std::cos(2 * sheet), std::sin(2 * sheet), 0);
    // Each sheet reaches 10 outwards from the z axis and 10 up along it. The directions are 2
    // radians apart, so the sheets share just the edge on the axis.
    sheets.Add(BRepBuilderAPI_MakeFace(gp_Pln(gp_Ax3(gp::Origin(), along ^ gp::DZ(), along)), 0, 10, 0, 10));
  }
  sheets.Perform();
  const auto layFlat = [&](double height) {
    return BodyOf(BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, height), gp::DZ()), -50, 50, -50, 50));
  };
  const auto tellsOf = [&](ZorBody* measured) {
    const CapturedOutput output;
    // The deviation is measured from a flat sheet below that is wide enough to reach past the
    // others on all sides.
    Measure(layFlat(-20), measured, ZorDistanceBodyBody::Deviation);
    return output.Get().find("MESH is NON MANIFOLD") != std::string::npos;
  };
  EXPECT_TRUE(tellsOf(BodyOf(sheets.SewedShape())));
  // A single flat sheet has no branching edge, so the message must not appear for it.
  EXPECT_FALSE(tellsOf(layFlat(0)));
}

TEST_F(DistanceOperator, RecordsNameBodiesThatHaveNoName) {
  ZorBody *const one = Box(0), *const other = Box(15);
  other->SetName("lid");
  const std::unique_ptr<Operator> measure(
      ZorCreateDistanceBodyBody(Factory.get(), &Data, one, other, Operator::Minimum, Operator::General, 1));
  // This step comes before a record is written, and it names a body that has no name after its
  // place among the inputs. A name given by the caller is kept.
  measure->RequireDefinitionOfInputAndOutputObjects();
  EXPECT_STREQ(one->GetName(), "_Body1");
  EXPECT_STREQ(other->GetName(), "lid");
}
