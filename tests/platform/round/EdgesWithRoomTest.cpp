#include "round/ZorEdgesWithRoom.h"

#include <gtest/gtest.h>

#include "engine/ZorEngineBridge.h"
#include "support/Operators.h"
#include "support/Solids.h"

namespace {

using EdgesWithRoom = Operators;

// A ball rolls along the rim of a pocket that is too narrow to hold it, but not round its floor.
TEST_F(EdgesWithRoom, NotOnTheFloorOfANarrowPocket) {
  const TopoDS_Shape pocketed = Cut(MakeBox({0, 0, 0}, {20, 20, 10}), MakeBox({9.5, 9.5, 4}, {10.5, 10.5, 11}));
  const ZorBody* const solid = ZorCreateBodyFromShape(Factory, pocketed);
  for (const double radius : {1.0, 0.2}) {
    std::vector<ZorEdgeOfBall> balls;
    for (ZorEdge* const edge : solid->GetCells<ZorEdge>()) balls.push_back({edge, radius});
    const std::vector<bool> haveRoom = ZorFindEdgesWithRoom(*solid, balls);
    for (std::size_t i = 0; i < balls.size(); i++) {
      const ZorMathBox box = balls[i].Edge->GetBoundingBox();
      const bool isOfFloor = box.GetLow().Z > 3 && box.GetHigh().Z < 5;
      EXPECT_EQ(haveRoom[i], !isOfFloor || radius < 0.5)
          << "radius " << radius << ", edge at " << box.GetLow().X << " " << box.GetLow().Y << " " << box.GetLow().Z;
    }
  }
}

}  // namespace
