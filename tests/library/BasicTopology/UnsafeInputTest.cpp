/*
 * Feeds operators what they must refuse or survive: no factory, inputs removed before the run, a
 * body of the wrong dimension, coordinates that are no numbers and null pointers. One table of
 * makers builds operators of several kinds from the same five bodies, and two tests go through it.
 * Refusals are read as error text; survival is judged by the length of the result and by the count
 * of objects left in the factory.
 */
#include <functional>
#include <limits>

#include "Fixture.h"
#include "ZorCreateGeodesicLinePtPt.h"
#include "ZorCreateTop3DCorner.h"
#include "ZorCreateTopCircleCenterRadius.h"
#include "ZorTopExtractEdge.h"
#include "ZorTopExtractFace.h"
#include "ZorTopGeodesicLineOperator.h"
#include "ZorTopHelixOperator.h"
#include "ZorTopPlaneOperator.h"
#include "ZorTopSplineOperator.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"

namespace {

class UnsafeInput : public BasicTopology {
 protected:
  struct Inputs {
    ZorBody *Floor, *Line, *Axis, *Centre, *Aside;
  };
  Inputs MakeInputs() {
    return {BodyOf(CellsAtHeight<ZorFace>(SkinOf(MakeBox({-50, -50, -10}, {50, 50, 0})), 0)[1]),
            Polyline({{0, 0, 0}, {20, 0, 0}}), Polyline({{0, 0, 0}, {0, 0, 20}}), Point(0, 0, 0), Point(10, 0, 0)};
  }
  using Maker = std::function<ZorTopOperator*(ZorGeoFactory*, const Inputs&)>;
  // The lambdas capture the fixture but take the factory as an argument, so that a test can pass
  // null for it while Data stays valid.
  const std::vector<std::pair<const char*, Maker>> Makers{
      {"helix",
       [&](auto* factory, auto& in) { return ZorCreateTopHelixOperator(factory, &Data, in.Axis, 1, in.Aside, 0, 9, 5, 1); }},
      {"corner", [&](auto* factory, auto& in) { return CreateTop3DCorner(factory, &Data, in.Line, in.Axis, 2); }},
      {"circle", [&](auto* factory, auto& in) { return ZorCreateTopCircleCenterRadius(factory, &Data, in.Centre, in.Floor, 5); }},
      {"plane",
       [&](auto* factory, auto& in) { return ZorCreateTopPlaneByLineAngularOperator(factory, &Data, in.Floor, in.Line, 1); }},
      {"geodesic",
       [&](auto* factory, auto& in) {
         return ZorCreateTopGeodesicLineOperatorFromDirection(factory, &Data, in.Floor, in.Centre, {1, 1, 0}, 0, 10);
       }},
      {"geodesic between points",
       [&](auto* factory, auto& in) { return ZorCreateGeodesicLinePtPt(factory, &Data, in.Centre, in.Aside, in.Floor); }},
      {"spline",
       [&](auto* factory, auto& in) {
         ZorBody* const points[] = {in.Centre, in.Aside};
         return ZorCreateTopSplineOperator(factory, &Data, 2, points, nullptr, nullptr, nullptr);
       }},
      {"edge extraction",
       [&](auto* factory, auto& in) {
         // The type of in is deduced here, so the word template is needed for the call to parse.
         return new ZorTopExtractEdge(factory, &Data, in.Line->template GetCells<ZorEdge>()[1], 1);
       }},
      {"face extraction",
       [&](auto* factory, auto& in) {
         return new ZorTopExtractFace(factory, &Data, in.Floor->template GetCells<ZorFace>()[1], 1);
       }},
  };
};

}  // namespace

// Making and running are watched together, so the refusal may come from either.
TEST_F(UnsafeInput, NoFactoryIsRefused) {
  const Inputs inputs = MakeInputs();
  for (const auto& [name, make] : Makers)
    EXPECT_EQ(ErrorOf([&] { std::unique_ptr<ZorTopOperator>(make(nullptr, inputs))->Run(); }), "TopOpInNull") << name;
}

TEST_F(UnsafeInput, InputsLiveAsLongAsTheirOperator) {
  for (const auto& [name, make] : Makers) {
    // The run with its inputs kept gives the length that the run without them must reach.
    double lengths[2];
    for (const bool isRemoved : {false, true}) {
      const int before = Factory->GetNumberOfObjects();
      const Inputs inputs = MakeInputs();
      std::unique_ptr<ZorTopOperator> operation(make(Factory, inputs));
      const auto removeAll = [&] {
        for (ZorBody* input : {inputs.Floor, inputs.Line, inputs.Axis, inputs.Centre, inputs.Aside}) Factory->Remove(input, 1);
      };
      // Must come between making and running, where only what the operator itself holds can keep
      // the inputs alive.
      if (isRemoved) removeAll();
      operation->Run();
      ZorBody* const result = operation->GetResult();
      ASSERT_TRUE(result) << name;
      lengths[isRemoved] = ZorBodyFigures(*result).Length;
      EXPECT_GT(lengths[isRemoved], 0) << name;
      if (!isRemoved) continue;
      // Result and operator must both be gone before counting, as what they hold would be taken
      // for leftovers.
      Factory->Remove(result, 1);
      operation.reset();
      // The rest of the box under the floor stays.
      const int left = Factory->GetNumberOfObjects() - before;
      const int alone = Factory->GetNumberOfObjects();
      // Makes and removes the same inputs with no operator in between, to learn how much stays
      // anyway; the operator may add nothing to that.
      const Inputs again = MakeInputs();
      for (ZorBody* input : {again.Floor, again.Line, again.Axis, again.Centre, again.Aside}) Factory->Remove(input, 1);
      EXPECT_EQ(left, Factory->GetNumberOfObjects() - alone) << name;
    }
    EXPECT_NEAR(lengths[0], lengths[1], 1e-9) << name;
  }
}

TEST_F(UnsafeInput, ASolidIsNoWire) {
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {10, 20, 30}));
  EXPECT_EQ(ErrorOf([&] { ZorCreateTopPointOnWire(Factory, &Data, solid, 5, Point(0, 0, 0), ZocTopPointLength); }),
            "TopOpInInvalidDimension 1");
}

TEST_F(UnsafeInput, SplineRefusesAPointThatIsNoNumber) {
  // NaN fails every ordered comparison while infinity passes some, so a check that stops one need
  // not stop the other.
  for (const double wrong : {std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::infinity()}) {
    ZorBody* const points[] = {Point(0, 0, 0), Point(5, wrong, 0), Point(10, 0, 0)};
    EXPECT_EQ(ErrorOf([&] { ZorCreateTopSpline(Factory, &Data, 3, points, nullptr, nullptr, nullptr); }),
              "TopOpInSplineInvalidConfusedBodies_ERR_6751");
  }
}

TEST_F(UnsafeInput, GeodesicRefusesMissingStartingValues) {
  const Inputs inputs = MakeInputs();
  const std::unique_ptr<ZorTopGeodesicPtPt> geodesic(
      ZorCreateGeodesicLinePtPt(Factory, &Data, inputs.Centre, inputs.Aside, inputs.Floor));
  ZorMathVector direction;
  double length = 0;
  // The operator is made from valid inputs and each call has one null pointer, so that null alone
  // can be the cause.
  EXPECT_EQ(ErrorOf([&] { geodesic->SetInit(nullptr, 1, 0); }), "TopOpInNull");
  EXPECT_EQ(ErrorOf([&] { geodesic->GetInit(&direction, &length, nullptr); }), "TopOpInNull");
}
