/*
 * Checks HasPlainBorders against planar faces built by hand and against the faces of a solid.
 * Corner lists become closed wires at z = 0, the wires become faces, and a table pairs each face
 * with the expected answer. Winding matters throughout: outer borders run counterclockwise and
 * holes clockwise, and some cases fail only because that is reversed.
 */
#include "offset/PlainBorders.h"

#include <gtest/gtest.h>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Wire.hxx>
#include <gp_Circ.hxx>
#include <gp_Pln.hxx>
#include <numbers>
#include <vector>

namespace {

using Corners = std::vector<gp_XY>;

TopoDS_Wire Through(const Corners& iCorners) {
  BRepBuilderAPI_MakePolygon border;
  for (const gp_XY& corner : iCorners) border.Add(gp_Pnt(corner.X(), corner.Y(), 0));
  border.Close();
  return border.Wire();
}

// The square is centred on y = 5, so SquareAt(3, 4, true) spans 3 to 7 both ways, inside the 10 by
// 10 outer square.
Corners SquareAt(double iX, double iSize, bool iIsClockwise) {
  const double low = 5 - iSize / 2, high = 5 + iSize / 2;
  Corners square{{iX, low}, {iX + iSize, low}, {iX + iSize, high}, {iX, high}};
  // Swapping the second and fourth corners reverses the winding but keeps the starting corner.
  if (iIsClockwise) std::swap(square[1], square[3]);
  return square;
}

TopoDS_Face FaceWithin(const TopoDS_Wire& iOuter, const TopoDS_Wire& iHole = {}) {
  // Passing false stops OCCT from reorienting the wire to make the face finite, so a clockwise
  // outer border really yields the unbounded outside.
  BRepBuilderAPI_MakeFace face(gp_Pln(), iOuter, false);
  if (!iHole.IsNull()) face.Add(iHole);
  return face.Face();
}

}  // namespace

TEST(PlainBorders, TellFacesThatAreSoundForCertain) {
  const Corners outer = SquareAt(0, 10, false);
  // The axis points down, so the arcs run clockwise seen from above, as a hole must.
  const gp_Circ circle(gp_Ax2(gp_Pnt(5, 5, 0), -gp::DZ()), 2);
  const gp_Pnt left(3, 5, 0), right(7, 5, 0);
  const TopoDS_Wire bore = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(circle, left, right).Edge(),
                                                   BRepBuilderAPI_MakeEdge(circle, right, left).Edge())
                               .Wire();
  const struct {
    const char* What;
    TopoDS_Face Face;
    bool IsSound;
  } cases[] = {
      {"a square", FaceWithin(Through(outer)), true},
      {"with a square hole", FaceWithin(Through(outer), Through(SquareAt(3, 4, true))), true},
      {"with a bore", FaceWithin(Through(outer), bore), true},
      {"all but what it encloses", FaceWithin(Through(SquareAt(0, 10, true))), false},
      {"a border that crosses itself", FaceWithin(Through({{0, 0}, {10, 10}, {10, 0}, {0, 9}})), false},
      {"a border that runs back along itself", FaceWithin(Through({{0, 0}, {10, 0}, {10, 10}, {10, 0.1}, {0, 10}})), false},
      {"a hole through the border", FaceWithin(Through(outer), Through(SquareAt(8, 4, true))), false},
      {"a hole beside the face", FaceWithin(Through(outer), Through(SquareAt(12, 4, true))), false},
      {"an island in the face", FaceWithin(Through(outer), Through(SquareAt(3, 4, false))), false},
  };
  for (const auto& [what, face, isSound] : cases) EXPECT_EQ(HasPlainBorders(face), isSound) << what;

  // Half a cylinder adds a curved wall to the flat faces.
  const TopoDS_Shape half = BRepPrimAPI_MakeCylinder(5, 10, std::numbers::pi).Shape();
  for (TopExp_Explorer face(half, TopAbs_FACE); face.More(); face.Next())
    EXPECT_TRUE(HasPlainBorders(TopoDS::Face(face.Current())));
}
