#include "fill/ZorFilling.h"

#include "search/ZorBodySearch.h"
#include "support/Operators.h"
#include "support/Solids.h"

namespace {

using Filling = Operators;

// Arcs on a ball of radius 50 round its top, 20 mm from the axis, with the ball as support: the face is a piece of it, and
// larger.
TEST_F(Filling, ContinuesABall) {
  ZorBody* const ball = ZorCreateBodyFromShape(Factory, Cut(MakeSphere({0, 0, 0}, 50), MakeCylinder({0, 0, 0}, 20, 60)));
  const std::unique_ptr<ZorFilling> filling(ZorCreateFilling(Factory, nullptr));
  const double height = std::sqrt(50 * 50 - 20 * 20);
  for (ZorFace* face : ball->GetCells<ZorFace>())
    for (ZorCell* edge : face->GetBoundary(1))
      if (face->GetSurface()->GetTypeCode() == ZorType::Sphere && edge->GetBoundingBox().GetLow().Z > height - 0.01) {
        EXPECT_EQ(filling->Add(static_cast<ZorEdge*>(edge), face, 1, 0.001, 0, 0.5), 0);
      }
  EXPECT_EQ(filling->IsInitialSurfacePlane(), 1);
  EXPECT_EQ(filling->Run(), 0);
  ZorFace* const face = filling->Face();
  ASSERT_TRUE(face);
  EXPECT_GT(face->GetArea(), 1600);  // the square round the ring
  for (const double x : {-19., 0., 7.}) {
    const ZorMathPoint onBall{x, 5, std::sqrt(50 * 50 - x * x - 25)};
    EXPECT_LT(ZorFindNearestOnBody(filling->GetResult(), onBall).Distance, 0.2);  // as a paraboloid on the ring
  }
}

// The wall of a cylinder of radius 50, from -60 to 60 degrees round x, which has to pass a point 2 mm outside of it. Seen from
// any plane some of it would stand on edge.
TEST_F(Filling, StartsFromAnySurface) {
  constexpr double radius = 50, reach = M_PI / 3;
  ZorFace* wall = nullptr;
  for (ZorFace* face : ZorCreateBodyFromShape(Factory, MakeCylinder({0, 0, -50}, radius, 100))->GetCells<ZorFace>())
    if (face->GetSurface()->IsATypeOf(ZorType::Cylinder)) wall = face;
  ASSERT_TRUE(wall);
  const std::unique_ptr<ZorFilling> filling(ZorCreateFilling(Factory, nullptr));
  const auto add = [&](double iAngle, double iHeight, double iRadius) {
    const ZorMathPoint point{iRadius * std::cos(iAngle), iRadius * std::sin(iAngle), iHeight};
    EXPECT_EQ(filling->Add(Factory->CreatePoint(point), 0.001), 0);
    return point;
  };
  for (int i = 0; i <= 10; i++)
    for (const double height : {-20., 20.}) add(reach * (i / 5. - 1), height, radius);
  const ZorMathPoint raised = add(0, 0, radius + 2);
  filling->SetInitialSurface(wall->GetSurface(), 1);
  EXPECT_EQ(filling->IsInitialSurfacePlane(), 0);
  EXPECT_EQ(filling->Run(), 0);
  EXPECT_LT(ZorFindNearestOnBody(filling->GetResult(), raised).Distance, 0.01);
  for (const double angle : {-0.95 * reach, 0.5 * reach}) {
    const ZorMathPoint onWall{radius * std::cos(angle), radius * std::sin(angle), 20};
    EXPECT_LT(ZorFindNearestOnBody(filling->GetResult(), onWall).Distance, 0.05);
  }
}

TEST_F(Filling, IsPulledTowardsPoints) {
  const std::unique_ptr<ZorFilling> filling(ZorCreateFilling(Factory, nullptr));
  ZorBody* const square = MakePolyline({{0, 0, 0}, {30, 0, 0}, {30, 30, 0}, {0, 30, 0}, {0, 0, 0}});
  for (ZorEdge* edge : square->GetCells<ZorEdge>()) EXPECT_EQ(filling->Add(edge, 0, 0.001, 0), 0);
  ZorPoint* const point = Factory->CreatePoint({15, 15, 4});
  EXPECT_EQ(filling->Add(point, 0.01), 0);
  EXPECT_EQ(filling->Add(static_cast<ZorPoint*>(nullptr), 0.01), 1);
  Factory->Remove(point, 1);
  EXPECT_EQ(filling->Run(), 0);
  EXPECT_NEAR(filling->Face()->GetBoundingBox().GetHigh().Z, 4, 0.2);
}

}  // namespace
