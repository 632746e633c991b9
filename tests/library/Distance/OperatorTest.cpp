

#include <cmath>

#include <sstream>
#include <string>

#include "Fixture.h"
#include "ZorDistanceBodyBody2.h"
#include "operators/ZorTopSkin.h"
#include "topology/ZorReplayReader.h"
#include "topology/ZorReplayRecorder.h"
#include "topology/ZorTopBuilder.h"

namespace {

using Operator = ZorDistanceBodyBody;

template <class Action>
std::string ErrorOf(const Action& iAction) {
  try {
    iAction();
  } catch (ZorXHContext& caught) {
    return caught.Get()->GetMsgId();
  }
  return "";
}

ZorMathTransformation Shift(double iX, double iY, double iZ) {
  return ZorMathTransformation({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {iX, iY, iZ});
}

class DistanceOperator : public Distance {
 protected:
  ZorBody* Box(double iX) { return BodyOf(MakeBox({iX, 0, 0}, {iX + 10, 10, 10})); }
  ZorBody* Plane(const ZorMathPlane& iPlane) {
    const std::unique_ptr<ZorTopSkin> skin(ZorCreateTopSkin(Factory.get(), &Data, Factory->CreatePlane(iPlane), nullptr));
    skin->Run();
    return skin->GetResult();
  }
  ZorBody* Line(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection) {
    ZorEdgeCurve* const curve = Factory->CreateSimCurve(Factory->CreateLine(ZorMathLine(iOrigin, iDirection)));
    const ZorCrvParam low = curve->GetLimits().GetLow(), high = curve->GetLimits().GetHigh();
    ZorTopBuilder builder(Factory.get());
    return builder.CreateBody(builder.CreateEdge(curve, 1, builder.CreateVertex(curve->Eval(low).Point), low,
                                                 builder.CreateVertex(curve->Eval(high).Point), high));
  }
};

}  // namespace

TEST_F(DistanceOperator, RefusesMissingAndEqualInputs) {
  ZorBody *const one = Box(0), *const other = Box(15);
  const auto create = [&](ZorBody* first, ZorBody* second, int skill) {
    return std::unique_ptr<Operator>(
        ZorCreateDistanceBodyBody(Factory.get(), &Data, first, second, Operator::Minimum, Operator::General, skill));
  };
  EXPECT_FALSE(create(one, one, 0));
  EXPECT_FALSE(create(one, one, 1));
  EXPECT_FALSE(create(one, nullptr, 0));
  EXPECT_FALSE(ZorCreateDistanceBodyBody(nullptr, &Data, one, other));
  EXPECT_FALSE(ZorCreateDistanceBodyBody(Factory.get(), nullptr, one, other));
  const std::unique_ptr<Operator> empty = create(nullptr, nullptr, 1);
  ASSERT_TRUE(empty);
  EXPECT_NE(empty->Run(), 0);
  const std::unique_ptr<Operator> plain(ZorCreateDistanceBodyBody(Factory.get(), &Data, one, other));
  EXPECT_EQ(plain->GetDistanceType(), Operator::Deviation);
  EXPECT_EQ(plain->GetDistanceMode(), Operator::Perpendicular);
  EXPECT_GT(plain->GetDistance(), Factory->GetModelSize());
}

TEST_F(DistanceOperator, RaisesItsErrorsForWhatItCantMeasure) {
  ZorBody* const box = Box(0);
  ZorBody* const mixed = Box(15);
  mixed->AddDomain(Line({0, 0, 20}, {1, 0, 0})->GetDomain(1));
  ZorBody* const open = Factory->CreateBody();
  ZorTopBuilder builder(Factory.get());
  ZorShell* const shell = builder.CreateShell({});
  const ZorListPtrZorFace faces = Box(30)->GetCells<ZorFace>();
  for (int face = 1; face < faces.Size(); face++) shell->AddCell(faces[face], 1);
  ZorDomain* const lump = builder.CreateDomain(3);
  lump->AddCell(builder.CreateVolume(ZorListPtrZorDomain(shell)), 1);
  open->AddDomain(lump);
  struct Case {
    const char* Name;
    ZorBody* Body;
    Operator::ZorDistanceType Type;
    Operator::ZorDistanceMode Mode;
    const char* Error;
  };
  const Case cases[] = {
      {"empty", Factory->CreateBody(), Operator::Minimum, Operator::General, "TopOpInInvalidDimension"},
      {"mixed dimensions", mixed, Operator::Minimum, Operator::General, "TopOpIntNotImplemented"},
      {"open solid", open, Operator::Minimum, Operator::General, "TopOpIntNotImplemented"},
      {"deviation of solids", Box(15), Operator::Deviation, Operator::Perpendicular, "TopOpIntNotImplemented"},
      {"other mode", Box(15), Operator::Minimum, Operator::Perpendicular, "TopOpIntNotImplemented"},
      {"other type", Box(15), Operator::Maximum, Operator::General, "TopOpIntNotImplemented"},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.Name);
    for (const bool isFirst : {true, false}) {
      const std::unique_ptr<Operator> measure(ZorCreateDistanceBodyBody(Factory.get(), &Data, isFirst ? each.Body : box,
                                                                        isFirst ? box : each.Body, each.Type, each.Mode, 1));
      EXPECT_EQ(ErrorOf([&] { measure->Run(); }), each.Error);
    }
  }
}

TEST_F(DistanceOperator, MeasuresInfiniteLinesAndPlanes) {
  ZorBody* const box = Box(0);
  const ZorMathPoint origin;
  struct Case {
    const char* Name;
    ZorBody *First, *Second;
    double Distance;
  };
  const Case cases[] = {
      {"plane and box", Plane(ZorMathPlane({0, 0, 13}, {0, 0, 1})), box, 3},
      {"tilted plane and box", Plane(ZorMathPlane({20, 20, 20}, {1, 1, 1})), box, 10 * std::sqrt(3.0)},
      {"line and box", Line({14, 3, 13}, {0, 1, 0}), box, 5},
      {"parallel planes", Plane(ZorMathPlane({0, 0, 0}, {1, 2, 2})), Plane(ZorMathPlane({3, 6, 6}, {-1, -2, -2})), 9},
      {"planes that cross", Plane(ZorMathPlane({0, 0, 0}, {1, 2, 2})), Plane(ZorMathPlane({3, 6, 6}, {0, 1, 0})), 0},
      {"lines that pass by", Line({0, 0, 0}, {1, 0, 0}), Line({7, 0, 4}, {0, 1, 0}), 4},
      {"parallel lines", Line({0, 0, 0}, {1, 0, 0}), Line({7, 3, 4}, {1, 0, 0}), 5},
      {"line along a plane", Line({0, 0, 6}, {1, 1, 0}), Plane(ZorMathPlane(origin, {0, 0, 1})), 6},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.Name);
    for (const bool isTurned : {false, true}) {
      const Answer answer = Measure(isTurned ? each.Second : each.First, isTurned ? each.First : each.Second);
      EXPECT_NEAR(answer.Distance, each.Distance, 1e-6);
      ASSERT_TRUE(answer.Cells[0] && answer.Cells[1]);
      EXPECT_NEAR(answer.Points[0].DistanceTo(answer.Points[1]), each.Distance, 1e-6);
      EXPECT_LT(answer.Points[0].DistanceTo(origin), 1000);  // not somewhere at the end of the model
    }
  }
}

TEST_F(DistanceOperator, MeasuresCellsAndDomains) {
  ZorBody *const one = Box(0), *const other = Box(15);
  EXPECT_NEAR(Measure(one->GetDomain(1), other->GetDomain(1)).Distance, 5, 1e-9);
  // From the face at x = 0 to that at x = 25.
  const auto faceAt = [](const ZorBody* body, double x) {
    for (ZorFace* face : body->GetCells<ZorFace>())
      if (face->GetBoundingBox().GetLow().X > x - 1e-6 && face->GetBoundingBox().GetHigh().X < x + 1e-6)
        return static_cast<ZorCell*>(face);
    return static_cast<ZorCell*>(nullptr);
  };
  EXPECT_NEAR(Measure(faceAt(one, 0), faceAt(other, 25)).Distance, 25, 1e-9);
}

TEST_F(DistanceOperator, RunsAgainWithAnotherBodyOrBound) {
  const std::unique_ptr<Operator> measure(
      ZorCreateDistanceBodyBody(Factory.get(), &Data, Box(0), Box(15), Operator::Minimum, Operator::General, 1));
  measure->SetDistanceUpperBound(4);
  EXPECT_NE(measure->Run(), 0);
  measure->SetDistanceUpperBound(6);
  EXPECT_EQ(measure->Run(), 0);
  EXPECT_NEAR(measure->GetDistance(), 5, 1e-9);
  ZorBody *const near = Box(12), *const third = Box(40);
  measure->ReplaceBody(near, third);  // a stranger
  EXPECT_NEAR(measure->GetDistance(), 5, 1e-9);
  const std::unique_ptr<Operator> second(
      ZorCreateDistanceBodyBody(Factory.get(), &Data, near, third, Operator::Minimum, Operator::General, 0));
  EXPECT_NEAR(second->GetDistance(), 18, 1e-9);
  second->ReplaceBody(near, Box(25));
  EXPECT_GT(second->GetDistance(), Factory->GetModelSize());
  EXPECT_EQ(second->Run(), 0);
  EXPECT_NEAR(second->GetDistance(), 5, 1e-9);
}

TEST_F(DistanceOperator, LeavesNothingInTheFactoryButWhatItHandsOut) {
  ZorBody *const one = Box(0), *const other = Box(15);
  Measure(one->GetDomain(1), other->GetDomain(1));  // cells may keep what they make on demand
  const int before = Factory->GetNumberOfObjects();
  Measure(one, other);
  Measure(one->GetDomain(1), other->GetDomain(1));
  EXPECT_EQ(Factory->GetNumberOfObjects(), before);
}

TEST_F(DistanceOperator, RecordsRunAgainWithTheSameAnswer) {
  ZorBody *const one = Box(0), *const other = BodyOf(MakeSphere({30, 5, 5}, 4));
  std::stringstream file;
  ZorReplayRecorder::Start(file);
  Measure(one, other);
  Measure(one->GetDomain(1), other->GetDomain(1));  // from cells
  ASSERT_TRUE(ZorReplayRecorder::Stop());

  ZorReplayReader reader(file);
  EXPECT_EQ(reader.GetNumberOfRecords(), 2);
  while (reader.Next()) {
    auto* const replayed = dynamic_cast<Operator*>(reader.GetOperator());
    ASSERT_TRUE(replayed);
    EXPECT_EQ(replayed->Run(), 0);
    EXPECT_NEAR(replayed->GetDistance(), 16, 1e-9);
    std::ostringstream text;
    ZorQelOutput report(&text);
    EXPECT_TRUE(reader.CompareOutput(report)) << text.str();
    EXPECT_EQ(replayed->CheckOutput(report), 0) << text.str();
    replayed->DumpOutput(report);
    ZorPoint *first = nullptr, *second = nullptr;
    replayed->GetLinkPoints(first, second);  // a dump doesn't take them away
    EXPECT_TRUE(first && second);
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
  EXPECT_NEAR(measure->GetDistance(), 16, 1e-7);
  ZorMathPoint first, second;
  measure->GetResultPoints(first, second);
  EXPECT_LT(first.DistanceTo({0, 5, 5}), 1e-6);
  EXPECT_LT(second.DistanceTo({16, 5, 5}), 1e-6);
  ZorPoint *own = nullptr, *other = nullptr;
  measure->GetLinkPoints(own, other);
  EXPECT_EQ(other->GetFactory(), elsewhere.get());
  EXPECT_LT(own->GetMathPoint().DistanceTo({5, 0, 5}), 1e-6);
  ZorCell *cell = nullptr, *otherCell = nullptr;
  measure->GetSupportCells(cell, otherCell);
  EXPECT_TRUE(fixed->Contains(cell) && moving->Contains(otherCell));

  for (const double x : {9.0, 4.5, 3.0, -5.0}) {
    measure->ReplaceBody(moving, elsewhere.get(), moving, Shift(x, 5, 5));
    EXPECT_EQ(measure->Run(), 0);
    EXPECT_NEAR(measure->GetDistance(), std::max(x - 4, 0.0), 1e-6);
  }
  const ZorMathTransformation twice({{2, 0, 0}, {0, 2, 0}, {0, 0, 2}}, {});
  measure->ReplaceBody(moving, elsewhere.get(), moving, twice);
  EXPECT_EQ(measure->Run(), 1);
  EXPECT_FALSE(ZorCreateDistanceBodyBody2(&Data, Factory.get(), fixed, turn, Factory.get(), Box(15), turn, 0));
}
