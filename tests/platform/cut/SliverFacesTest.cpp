/*
 * Stacks or cuts solids so that faces narrower than the resolution appear, and lets
 * ZorCloseSlivers close them. It gets the solid and the body that it came from, and gives back a
 * new body, or null if everything stays. Where it succeeds, the tests expect a sound body with one
 * face less; where it must not, they also expect the solid to be as it was. What the origin
 * already had is left alone, so the choice of the origin matters as much as that of the solid.
 */
#include <gtest/gtest.h>
#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <ElCLib.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <gp.hxx>

#include "cut/ZorSliverFaces.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorEngineBridge.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"

namespace {

class SliverFaces : public Operators {
 protected:
  ZorBody* Close(ZorBody* iSolid, const ZorBody* iOrigin) {
    ZorTopData topData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
    return ZorCloseSlivers(&topData, iSolid, iOrigin);
  }
  // False, too, where the try has left its traces.
  bool Stay(const TopoDS_Shape& iSolid, const TopoDS_Shape& iOrigin) {
    // A vertex is listed once for each edge that it is met on. That does no harm, since both lists
    // come from the same body in the same order.
    const auto findWidths = [](const ZorBody* iBody) {
      std::vector<double> widths;
      for (TopExp_Explorer corner(ZorGetShapeOfBody(iBody), TopAbs_VERTEX); corner.More(); corner.Next())
        widths.push_back(BRep_Tool::Tolerance(TopoDS::Vertex(corner.Current())));
      return widths;
    };
    ZorBody* const solid = ZorCreateBodyFromShape(Factory, iSolid);
    const std::vector<double> before = findWidths(solid);
    // The order counts: the widths may be read again only after the try, and && sees to that. They
    // are compared exactly, so even a slightly widened corner shows.
    return !Close(solid, ZorCreateBodyFromShape(Factory, iOrigin)) && findWidths(solid) == before;
  }
};

// A block on another one whose wall lies behind by less than the resolution, all along or at one end.
TEST_F(SliverFaces, NeighboursMeetInTheirPlace) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {20, 10, 10});
  const ZorBody* const origin = ZorCreateBodyFromShape(Factory, block);
  // With 0 the foot reaches the block's wall at x = 20 and is 0.0008 behind it at x = 0, so the
  // ledge is a thin triangle. With 0.0008 it is a strip of even width.
  for (const double behind : {0.0, 0.0008}) {
    BRepBuilderAPI_MakePolygon foot(gp_Pnt(0, 0, 10), gp_Pnt(20, 0, 10), gp_Pnt(20, 10 - behind, 10), gp_Pnt(0, 9.9992, 10),
                                    true);
    const TopoDS_Shape upper = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(foot.Wire()), gp_Vec(0, 0, 5)).Shape();
    ZorBody* const solid = ZorCreateBodyFromShape(Factory, Fuse(block, upper));
    const ZorBody* const closed = Close(solid, origin);
    ASSERT_TRUE(closed) << behind;
    EXPECT_TRUE(ZorIsSoundBody(*closed)) << behind;
    EXPECT_EQ(closed->GetCells(2).Size(), solid->GetCells(2).Size() - 1) << behind;
    // The strip lacks 20 x 0.0008 x 5 = 0.08 of the full 3000, so the tolerance holds however the
    // walls are brought together.
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(closed)), 3000, 0.1) << behind;
    // The triangle's short side shrinks to a point. It has to vanish from the outlines and not
    // remain as an edge without length.
    for (TopExp_Explorer edge(ZorGetShapeOfBody(closed), TopAbs_EDGE); edge.More(); edge.Next())
      EXPECT_FALSE(BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) << behind << ": planes have no poles";
    EXPECT_FALSE(Close(solid, solid)) << "what was there before stays";
  }
}

// Between two quarters of a bar, one of which is made of two pieces.
TEST_F(SliverFaces, RoundOnesAreFound) {
  const auto makePiece = [](double iFrom, double iTo, double iRadius, double iFoot) {
    const gp_Ax2 axes(gp_Pnt(0, 0, iFoot), gp::DZ(), gp_Dir(std::cos(iFrom), std::sin(iFrom), 0));
    return BRepPrimAPI_MakeCylinder(axes, iRadius, 10, iTo - iFrom).Shape();
  };
  const TopoDS_Shape lower = makePiece(0, M_PI / 2, 10, 0);
  // The ledge is a quarter ring 0.0004 wide. Its outer border is one arc, but the inner one is
  // two, which meet at 45 degrees.
  const TopoDS_Shape upper = Fuse(makePiece(0, M_PI / 4, 9.9996, 10), makePiece(M_PI / 4, M_PI / 2, 9.9996, 10));
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, Fuse(lower, upper));
  const ZorBody* const closed = Close(solid, ZorCreateBodyFromShape(Factory, lower));
  ASSERT_TRUE(closed);
  EXPECT_TRUE(ZorIsSoundBody(*closed));
  EXPECT_EQ(closed->GetCells(2).Size(), solid->GetCells(2).Size() - 1);
}

// A notch in the wall, hardly wider than the resolution: closed, its edges would be little longer than they may be off by.
TEST_F(SliverFaces, StayWhereCrumbsWouldBeLeft) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {20, 10, 10});
  // The notch is twice this wide, and its tip lies 0.0017 behind the wall. Its sides are about
  // 0.0013 long in the first case and 0.01 in the second.
  for (const double half : {0.001, 0.01}) {
    BRepBuilderAPI_MakePolygon foot;
    for (const auto& [x, y] : {std::pair(0.0, 0.0),
                               {20.0, 0.0},
                               {20.0, 9.9992},
                               {10 + half, 9.9992},
                               {10.0, 9.9983},
                               {10 - half, 9.9992},
                               {0.0, 9.9992}})
      foot.Add(gp_Pnt(x, y, 10));
    foot.Close();
    const TopoDS_Shape upper = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(foot.Wire()), gp_Vec(0, 0, 5)).Shape();
    const TopoDS_Shape solid = Fuse(block, upper);
    EXPECT_TRUE(Stay(solid, block)) << half;
    if (half < 0.01) continue;
    // They were so before.
    for (TopExp_Explorer corner(solid, TopAbs_VERTEX); corner.More(); corner.Next())
      if (const gp_Pnt at = BRep_Tool::Pnt(TopoDS::Vertex(corner.Current())); std::abs(at.X() - 10) < 0.1 && at.Y() > 9)
        BRep_Builder().UpdateVertex(TopoDS::Vertex(corner.Current()), 0.003);
    // The corners were already 0.003 wide this time, so closing leaves the short edges no worse
    // than they were, and it goes ahead.
    EXPECT_FALSE(Stay(solid, block));
  }
}

// Two side by side cut off the tip of a wedge. Closed alone, either leaves a corner so wide that it covers the other one's foot.
TEST_F(SliverFaces, StayWhereCornersWouldCoverEdges) {
  BRepBuilderAPI_MakePolygon foot;
  // The point at the origin divides the blunt tip into two faces, each 0.0008 wide and 5 high,
  // which share an upright edge.
  for (const auto& [x, y] : {std::pair(0.0, -0.0008), {8.0, -5.0}, {8.0, 5.0}, {0.0, 0.0008}, {0.0, 0.0}})
    foot.Add(gp_Pnt(x, y, 0));
  foot.Close();
  const TopoDS_Shape wedge = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(foot.Wire()), gp_Vec(0, 0, 5)).Shape();
  // This box has neither of the narrow faces, so they count as new and are tried.
  const TopoDS_Shape other = MakeBox({0, 0, 0}, {20, 10, 10});
  EXPECT_TRUE(Stay(wedge, other));
}

// Two ledges, one of which ends in a corner that is too wide to be closed.
TEST_F(SliverFaces, OneThatStaysDoesNotKeepTheOthers) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {20, 10, 10});
  BRepBuilderAPI_MakePolygon foot;
  // The front ledge is 0.0008 wide all along. The one at the back is 0.0004 wide but opens into a
  // square of 0.01 at x = 0, so only the front one goes and the count drops by one.
  for (const auto& [x, y] : {std::pair(0.0, 0.0008), {20.0, 0.0008}, {20.0, 9.9996}, {0.01, 9.9996}, {0.01, 9.99}, {0.0, 9.99}})
    foot.Add(gp_Pnt(x, y, 10));
  foot.Close();
  const TopoDS_Shape upper = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(foot.Wire()), gp_Vec(0, 0, 5)).Shape();
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, Fuse(block, upper));
  const ZorBody* const closed = Close(solid, ZorCreateBodyFromShape(Factory, block));
  ASSERT_TRUE(closed);
  EXPECT_TRUE(ZorIsSoundBody(*closed));
  EXPECT_EQ(closed->GetCells(2).Size(), solid->GetCells(2).Size() - 1);
}

// A piece of an edge with another one like it beside it, and a face without width between both, all shorter than the resolution.
TEST_F(SliverFaces, TinyOnesAreClosedToo) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {10, 10, 10});
  const BRep_Builder make;
  TopExp_Explorer upright(block, TopAbs_EDGE);
  while (std::abs(BRepAdaptor_Curve(TopoDS::Edge(upright.Current())).Line().Direction().Z()) < 0.5) upright.Next();
  // Taken forward, the edge has its first vertex where the line starts, so the pieces made along
  // the line join in the order of the places.
  const TopoDS_Edge whole = TopoDS::Edge(upright.Current().Oriented(TopAbs_FORWARD));
  const gp_Lin line = BRepAdaptor_Curve(whole).Line();
  const double places[] = {0, 5, 5.00002, 10};
  const TopoDS_Vertex ends[] = {TopExp::FirstVertex(whole), BRepBuilderAPI_MakeVertex(ElCLib::Value(places[1], line)),
                                BRepBuilderAPI_MakeVertex(ElCLib::Value(places[2], line)), TopExp::LastVertex(whole)};
  const auto makePiece = [&](int i) { return BRepBuilderAPI_MakeEdge(line, ends[i], ends[i + 1]).Edge(); };
  // The twins have the same line and the same two vertices, 0.00002 apart, but are separate edges.
  // Each of the two walls gets its own.
  const TopoDS_Edge foot = makePiece(0), top = makePiece(2), twins[] = {makePiece(1), makePiece(1)};
  TopoDS_Shell skin;
  make.MakeShell(skin);
  int count = 0;
  for (TopExp_Explorer face(block, TopAbs_FACE); face.More(); face.Next()) {
    TopoDS_Shape wall = face.Current();
    TopTools_IndexedMapOfShape edges;
    TopExp::MapShapes(wall, TopAbs_EDGE, edges);
    // The map compares edges without regard to their direction, so both walls that meet in this
    // edge are found, although one uses it reversed.
    if (edges.Contains(whole)) {
      TopoDS_Wire pieces;
      make.MakeWire(pieces);
      for (const TopoDS_Edge& piece : {foot, twins[count++], top}) make.Add(pieces, piece);
      // Each wall needs its own exchange, because the same edge gives way to other pieces in
      // either of them.
      BRepTools_ReShape cut;
      cut.Replace(whole, pieces);
      wall = cut.Apply(wall);
    }
    make.Add(skin, wall);
  }
  ASSERT_EQ(count, 2);
  TopoDS_Wire between;
  make.MakeWire(between);
  make.Add(between, twins[0]);
  // The outline goes up along one twin and back along the other, so it is closed but encloses
  // nothing.
  make.Add(between, twins[1].Reversed());
  // The normal is level and the line upright, so the plane contains the line.
  make.Add(skin, BRepBuilderAPI_MakeFace(gp_Pln(line.Location(), gp_Dir(1, 1, 0)), between, true).Face());
  TopoDS_Solid solid;
  make.MakeSolid(solid);
  make.Add(solid, skin);
  ZorBody* const body = ImportResult(Factory, solid, {}, {}, {}, nullptr);
  // Six walls and the face between them. If that one had been lost on the way in, the six at the
  // end would prove nothing.
  ASSERT_EQ(body->GetCells(2).Size(), 7);
  const ZorBody* const closed = Close(body, ZorCreateBodyFromShape(Factory, block));
  ASSERT_TRUE(closed);
  EXPECT_TRUE(ZorIsSoundBody(*closed));
  EXPECT_EQ(closed->GetCells(2).Size(), 6);
}

}  // namespace
