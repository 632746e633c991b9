/*
 * Fuses a small block onto a wide plate, tilts both by a hair, and checks that FindMouldIslands
 * finds one island whose own shape is valid.
 */
#include <gtest/gtest.h>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <TopExp_Explorer.hxx>
#include <gp_Ax1.hxx>
#include <gp_Trsf.hxx>

#include "lean/MouldIslands.h"
#include "support/Solids.h"

// A letter far from the origin of its ground's plane, which tilts by a ten millionth.
TEST(MouldIslands, AreSoundOnGroundThatIsNearlyLevel) {
  gp_Trsf tilt;
  tilt.SetRotation(gp_Ax1(gp::Origin(), gp::DY()), 1e-7);
  const TopoDS_Shape plate = MakeBox({0, 0, 0}, {200, 20, 5}), letter = MakeBox({190, 5, 4}, {195, 10, 6});
  // At x = 190 the turn shifts heights by 190 * 1e-7 = 1.9e-5, far more than the engine's usual
  // tolerance of 1e-7.
  const TopoDS_Shape solid = BRepBuilderAPI_Transform(Fuse(plate, letter), tilt, true);
  TopTools_MapOfShape faces;
  for (TopExp_Explorer face(solid, TopAbs_FACE); face.More(); face.Next()) faces.Add(face.Current());
  const std::vector<MouldIsland> islands = FindMouldIslands(solid, gp::DZ(), 0.05, {faces, faces, 100});
  ASSERT_EQ(islands.size(), 1);
  EXPECT_TRUE(BRepCheck_Analyzer(islands[0].Alone).IsValid());
}
