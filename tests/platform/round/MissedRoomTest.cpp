#include "round/MissedRoom.h"

#include <gtest/gtest.h>
#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <gp.hxx>

#include "support/Solids.h"

// The ball has no room on the low step along one edge. On the others, which are equally long, all is missed that stays sharp.
TEST(MissedRoom, CountsWhereTheBallFits) {
  const double size = 100, radius = 2;
  const TopoDS_Shape block = Cut(MakeBox({0, 0, 0}, {size, size, size}), MakeBox({-1, -1, size - 1}, {size + 1, 1, size + 1}));
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(block, TopAbs_EDGE, edges);
  std::vector<EdgeToRound> all, upright;
  for (int i = 1; i <= edges.Extent(); ++i) {
    const TopoDS_Edge& edge = TopoDS::Edge(edges(i));
    all.push_back({edge, radius});
    const BRepAdaptor_Curve line(edge);
    const double height = std::abs(line.Value(line.LastParameter()).Z() - line.Value(line.FirstParameter()).Z());
    if (height > size / 2) upright.push_back({edge, radius});
  }
  ASSERT_EQ(upright.size(), 4u);
  const MissedRoom room(block, {all, false, true});
  EXPECT_EQ(room.FindShare({block, {}, {}}), 1);
  const RoundedSolid rounded = RoundEdges(block, upright);
  EXPECT_NEAR(room.FindShare(rounded), 7. / 11, 0.03);
  const TopTools_MapOfShape missed = room.FindEdges(rounded);
  EXPECT_EQ(missed.Extent(), 7);
  for (const EdgeToRound& edge : upright) EXPECT_FALSE(missed.Contains(edge.Edge));
}

// A ball fits between the sides of a wedge, but no strip along its blade stays: that the blade is sharp isn't missed.
TEST(MissedRoom, LeavesBladesOut) {
  const gp_Pnt tip(0, 0, 0);
  const TopoDS_Face side = BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakePolygon(tip, {50, 0, 0}, {50, 5, 0}, true).Wire());
  const TopoDS_Shape wedge = BRepPrimAPI_MakePrism(side, gp_Vec(0, 0, 100)).Shape();
  std::vector<EdgeToRound> upright;
  for (TopExp_Explorer edge(wedge, TopAbs_EDGE); edge.More(); edge.Next()) {
    const BRepAdaptor_Curve line(TopoDS::Edge(edge.Current()));
    if (line.Line().Direction().IsParallel(gp::DZ(), 0.1)) upright.push_back({TopoDS::Edge(edge.Current()), 0.5});
  }
  const TopTools_MapOfShape missed = MissedRoom(wedge, {upright, false, true}).FindEdges({wedge, {}, {}});
  EXPECT_EQ(missed.Extent(), 2);
  for (TopTools_MapOfShape::Iterator edge(missed); edge.More(); edge.Next())
    EXPECT_GT(BRepAdaptor_Curve(TopoDS::Edge(edge.Value())).Value(0).Distance(tip), 10);
}
