#include "round/StripSplitting.h"

#include <gtest/gtest.h>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepLib.hxx>
#include <GCE2d_MakeSegment.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <TopoDS_Wire.hxx>
#include <ctime>

// A ball of radius 1 has rolled along the foot of a bore, by more than a turn, and touches a wall of the same bore that begins a
// little higher up: as exactly as balls are found, which lets the engine look for the line between both for ten seconds.
TEST(StripSplitting, WallsThatOnlyTouchCutNothing) {
  constexpr double bore = 2.2, ball = 1, turn = 8.9, hair = 1.8e-10;
  const gp_Ax3 floor(gp_Pnt(0, 0, 0), gp_Dir(0, 0, 1)), way(gp_Pnt(-hair, 0, 0), gp_Dir(0, 0, 1), gp_Dir(0.967, -0.255, 0));
  const Handle(Geom_Surface) tube = new Geom_ToroidalSurface(way, bore - ball + hair / 4, ball);
  const gp_Pnt2d corners[] = {{0, 1.5 * M_PI}, {turn, 1.5 * M_PI}, {turn, 2 * M_PI}, {0, 2 * M_PI}};
  BRepBuilderAPI_MakeWire outline;
  for (const int k : {3, 0, 1, 2})
    outline.Add(BRepBuilderAPI_MakeEdge(GCE2d_MakeSegment(corners[k], corners[(k + 1) % 4]).Value(), tube));
  StripFaces strip;
  strip.Faces.push_back(BRepBuilderAPI_MakeFace(tube, outline));
  BRepLib::BuildCurves3d(strip.Faces[0]);
  const TopoDS_Face wall = BRepBuilderAPI_MakeFace(new Geom_CylindricalSurface(floor, bore), 0, M_PI, -0.5, 1, 1e-7);
  const std::clock_t start = std::clock();
  const StripSplitting splitting(strip, {{wall}, {}, {}}, 1e-5);
  EXPECT_LT(double(std::clock() - start) / CLOCKS_PER_SEC, 3);
  EXPECT_TRUE(splitting.IsDone());
  EXPECT_EQ(splitting.PiecesOf(strip.Faces[0]).size(), 1);
}
