#include "offset/MovedFaces.h"

#include <gtest/gtest.h>
#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepFilletAPI_MakeChamfer.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRep_Tool.hxx>
#include <Geom_Plane.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>

#include <gp.hxx>
#include <gp_Ax1.hxx>

#include "support/Solids.h"

namespace {

MovedFacesResult Move(const TopoDS_Shape& iShape, double iOffset) {
  return MoveFaces(iShape, {[=](const TopoDS_Face&) { return iOffset; }});
}

}  // namespace

TEST(MovedFaces, ABoxGrowsAndComesBack) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {100, 100, 100});
  const MovedFacesResult grown = Move(box, 5);
  ASSERT_FALSE(grown.Shape.IsNull()) << grown.Reason;
  EXPECT_TRUE(IsValid(grown.Shape));
  EXPECT_NEAR(VolumeOf(grown.Shape), 110 * 110 * 110, 1e-3);
  EXPECT_EQ(grown.Images.Extent(), 6 + 12 + 8);
  const MovedFacesResult back = Move(grown.Shape, -5);
  ASSERT_FALSE(back.Shape.IsNull()) << back.Reason;
  EXPECT_NEAR(VolumeOf(back.Shape), 100 * 100 * 100, 1e-3);
}

// Inwards a small chamfer gets narrower: it has gone before the faces beside it are where they should be.
TEST(MovedFaces, FacesThatVanishGo) {
  gp_Trsf slant;
  slant.SetRotation(gp_Ax1({100, 0, 100}, gp::DY()), -M_PI / 4);
  const TopoDS_Shape corner = BRepBuilderAPI_Transform(MakeBox({99, -1, 90}, {120, 101, 110}), slant).Shape();
  const TopoDS_Shape chamfered = Cut(MakeBox({0, 0, 0}, {100, 100, 100}), corner);
  ASSERT_NEAR(VolumeOf(chamfered), 1e6 - 100, 1e-3);
  const MovedFacesResult shrunk = Move(chamfered, -5);
  ASSERT_FALSE(shrunk.Shape.IsNull()) << shrunk.Reason;
  EXPECT_TRUE(IsValid(shrunk.Shape));
  EXPECT_NEAR(VolumeOf(shrunk.Shape), 90 * 90 * 90, 1e-3);
}

// The floor of a pocket, 4 thick, goes when it loses 3 on either side; so does a rib 2 thick.
TEST(MovedFaces, ThinWallsVanish) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {100, 100, 20});
  const MovedFacesResult pierced = Move(Cut(block, MakeBox({20, 20, 4}, {80, 80, 30})), -3);
  ASSERT_FALSE(pierced.Shape.IsNull()) << pierced.Reason;
  EXPECT_TRUE(IsValid(pierced.Shape));
  EXPECT_NEAR(VolumeOf(pierced.Shape), (94 * 94 - 66 * 66) * 14, 1e-3);
  const MovedFacesResult flat = Move(Fuse(block, MakeBox({49, 10, 10}, {51, 90, 40})), -2);
  ASSERT_FALSE(flat.Shape.IsNull()) << flat.Reason;
  EXPECT_TRUE(IsValid(flat.Shape));
  EXPECT_NEAR(VolumeOf(flat.Shape), 96 * 96 * 16, 1e-3);
}

// One value for each face; a free border grows without moving its face.
TEST(MovedFaces, FacesMoveAndBordersGrowByTheirOwnValues) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {10, 20, 30});
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(box, TopAbs_FACE, faces);
  const MovedFacesResult moved =
      MoveFaces(box, {[&](const TopoDS_Face& iFace) { return static_cast<double>(faces.FindIndex(iFace)); }});
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_NEAR(VolumeOf(moved.Shape), (10 + 1 + 2) * (20 + 3 + 4) * (30 + 5 + 6), 1e-3);

  TopExp_Explorer edge(faces(1), TopAbs_EDGE);
  const TopoDS_Shape border = edge.Current();
  const MovedFacesResult grown = MoveFaces(faces(1), {[](const TopoDS_Face&) { return 0.; },
                                                      [&](const TopoDS_Edge& iEdge) { return iEdge.IsSame(border) ? 2. : 0.; }});
  ASSERT_FALSE(grown.Shape.IsNull()) << grown.Reason;
  EXPECT_NEAR(AreaOf(grown.Shape), 22 * 30, 1e-3);
}

// A plane that turns about a round it touches goes on touching it: places that both have in common lie all about, but the edge is
// as straight as ever.
TEST(MovedFaces, TouchingFacesMeetInALine) {
  constexpr double radius = 4, angle = M_PI / 180;
  const TopoDS_Shape corner = Cut(MakeBox({16, -1, 6}, {21, 21, 11}),
                                  BRepPrimAPI_MakeCylinder(gp_Ax2({16, -2, 6}, gp::DY()), radius, 30)),
                     round = Cut(MakeBox({0, 0, 0}, {20, 20, 10}), corner);
  BRepFilletAPI_MakeChamfer chamfer(round);
  for (TopExp_Explorer edge(round, TopAbs_EDGE); edge.More(); edge.Next()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
    const gp_Pnt middle = curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2);
    if (middle.Y() > 19.99 && middle.Z() > 9.9 && chamfer.Contour(TopoDS::Edge(edge.Current())) == 0)
      chamfer.Add(0.3, TopoDS::Edge(edge.Current()));
  }
  const TopoDS_Shape block = chamfer.Shape();
  const gp_Pnt axis(16, 0, 6);
  const gp_Dir normal(std::sin(angle), 0, std::cos(angle));
  const Handle(Geom_Surface) turned = new Geom_Plane(axis.Translated(radius * gp_Vec(normal)), normal);
  FaceMoves moves{[](const TopoDS_Face&) { return 0.; }};
  moves.Surface = [&](const TopoDS_Face& iFace) {
    const auto plane = Handle(Geom_Plane)::DownCast(BRep_Tool::Surface(iFace));
    const bool isTop = !plane.IsNull() && plane->Axis().IsParallel(gp::OZ(), 1e-6) && plane->Location().Z() > 9;
    return isTop ? turned : Handle(Geom_Surface)();
  };
  moves.Reach = 1;
  moves.Tolerance = 1e-4;
  const MovedFacesResult moved = MoveFaces(block, moves);
  ASSERT_FALSE(moved.Shape.IsNull()) << moved.Reason;
  EXPECT_TRUE(IsValid(moved.Shape));
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(moved.Shape, TopAbs_EDGE, edges);
  int count = 0;
  for (int i = 1; i <= edges.Extent(); i++) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edges(i)));
    const gp_Pnt middle = curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2);
    if (middle.Distance({16, 9.85, 10}) > 0.1) continue;
    EXPECT_EQ(curve.GetType(), GeomAbs_Line);
    count++;
  }
  EXPECT_EQ(count, 1);
}
