#include "round/ZorEdgesWithRoom.h"

#include <gtest/gtest.h>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepPrimAPI_MakePrism.hxx>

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

// A bore through a plate, beside the foot of a wall that leans over it: the strip there is more than twice as wide as the ball's
// radius, and the ball rests beyond the bore.
TEST_F(EdgesWithRoom, FindsHolesFarWithinWideStrips) {
  const TopoDS_Shape plate = Cut(MakeBox({0, 0, 0}, {30, 20, 2}), MakeCylinder({11.6, 10, -1}, 0.3, 4));
  BRepBuilderAPI_MakePolygon wall(gp_Pnt(2, 0, 1), gp_Pnt(9, 0, 1), gp_Pnt(19, 0, 11), gp_Pnt(2, 0, 11), true);
  const TopoDS_Shape leaning = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(wall.Wire()), gp_Vec(0, 20, 0)).Shape();
  const ZorBody* const solid = ZorCreateBodyFromShape(Factory, Fuse(plate, leaning));
  ZorListPtrZorFace bore;
  for (ZorFace* const face : solid->GetCells<ZorFace>())
    if (face->GetSurface()->GetTypeCode() == ZorType::Cylinder) bore.Append(face);
  ASSERT_GT(bore.Size(), 0);
  std::vector<ZorEdgeOfBall> balls;
  for (ZorEdge* const edge : solid->GetCells<ZorEdge>())
    if (edge->GetLength() > 19) balls.push_back({edge, 1});
  EXPECT_GT(ZorFindFacesInStrips(*solid, balls, bore).Size(), 0);
}

}  // namespace
