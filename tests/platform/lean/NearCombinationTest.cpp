#include "lean/NearCombination.h"

#include <gtest/gtest.h>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Builder.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <numbers>

#include "support/Solids.h"

static TopTools_IndexedMapOfShape FacesOf(const TopoDS_Shape& iShape) {
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(iShape, TopAbs_FACE, faces);
  return faces;
}
static TopoDS_Shape BoxAt(double iX, double iY, double iZ, double iWidth, double iDepth, double iHeight) {
  return BRepPrimAPI_MakeBox(gp_Pnt(iX, iY, iZ), iWidth, iDepth, iHeight).Solid();
}

// A plate of 40 x 20 x 10 with a bore at its far end.
static TopoDS_Shape MakePlate() {
  const TopoDS_Shape bore = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(30, 10, -1), gp::DZ()), 3, 12).Solid();
  BRepAlgoAPI_Cut cut(BoxAt(0, 0, 0, 40, 20, 10), bore);
  TopTools_IndexedMapOfShape solids;
  TopExp::MapShapes(cut.Shape(), TopAbs_SOLID, solids);
  return solids(1);
}

TEST(NearCombination, ChangesWhatIsNearAlone) {
  const TopoDS_Shape plate = MakePlate();
  const double before = 8000 - 90 * std::numbers::pi;
  TopTools_ListOfShape small;
  small.Append(BoxAt(-2, 5, 5, 4, 10, 2));  // half of it lies in the plate
  for (const bool isAdding : {true, false}) {
    const NearCombination made = CombineNear(plate, small, isAdding);
    ASSERT_FALSE(made.Shape.IsNull());
    EXPECT_TRUE(BRepCheck_Analyzer(made.Shape).IsValid());
    EXPECT_NEAR(VolumeOf(made.Shape), isAdding ? before + 40 : before - 40, 1e-6);
    const TopTools_IndexedMapOfShape old = FacesOf(plate), now = FacesOf(made.Shape);
    EXPECT_EQ(now.Extent(), 12);
    int same = 0;
    for (int k = 1; k <= old.Extent(); ++k) same += now.Contains(old(k));
    EXPECT_EQ(same, 6);  // all but the side that has got a border
  }
}

TEST(NearCombination, CrumbsMayComeOff) {
  TopTools_ListOfShape small;
  small.Append(BoxAt(1, -1, -1, 1, 22, 12));  // it cuts off 200
  EXPECT_TRUE(CombineNear(MakePlate(), small, false, 199).Shape.IsNull());
  const TopoDS_Shape left = CombineNear(MakePlate(), small, false, 201).Shape;
  ASSERT_FALSE(left.IsNull());
  EXPECT_NEAR(VolumeOf(left), 7600 - 90 * std::numbers::pi, 1e-6);
}

TEST(NearCombination, VoidsAreFilled) {
  // A cup, and a lid that closes it.
  const TopoDS_Shape cup = BRepAlgoAPI_Cut(BoxAt(0, 0, 0, 10, 10, 10), BoxAt(2, 2, 2, 6, 6, 10)).Shape();
  TopTools_IndexedMapOfShape solids;
  TopExp::MapShapes(cup, TopAbs_SOLID, solids);
  TopTools_ListOfShape small;
  small.Append(BoxAt(1, 1, 9, 8, 8, 2));
  const TopoDS_Shape made = CombineNear(solids(1), small, true).Shape;
  ASSERT_FALSE(made.IsNull());
  EXPECT_NEAR(VolumeOf(made), 1064, 1e-6);
}

// As a face does that the engine hasn't found to be one with another on which it lies.
TEST(NearCombination, IsSoundOrNoneWhereAFaceLooksInwards) {
  const BRep_Builder make;
  TopoDS_Shell skin;
  make.MakeShell(skin);
  const TopTools_IndexedMapOfShape faces = FacesOf(BoxAt(0, 0, 0, 40, 20, 10));
  for (int k = 1; k <= faces.Extent(); ++k) make.Add(skin, k == 2 ? faces(k).Reversed() : faces(k));
  skin.Closed(true);
  TopoDS_Solid plate;
  make.MakeSolid(plate);
  make.Add(plate, skin);
  TopTools_ListOfShape small;
  small.Append(BoxAt(-2, 5, 5, 4, 10, 2));
  for (const bool isAdding : {true, false}) {
    const TopoDS_Shape made = CombineNear(plate, small, isAdding).Shape;
    EXPECT_TRUE(made.IsNull() || BRepCheck_Analyzer(made).IsValid());
  }
}

// The engine takes the sides of the boss and of the hole round it for two, with a gap between.
TEST(NearCombination, ClosesGapsOfSlightlyTiltedParts) {
  for (const double tilt : {2e-6, 1e-5}) {
    const TopoDS_Shape boss = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(20, 10, 5), gp_Dir(tilt, 0, 1)), 3, 15).Solid();
    const TopoDS_Shape hole = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(20, 10, 5), gp::DZ()), 3, 15).Solid();
    const TopoDS_Shape solid = BRepAlgoAPI_Fuse(BoxAt(0, 0, 0, 40, 20, 10), boss).Shape();
    TopTools_ListOfShape small;
    small.Append(TopExp_Explorer(BRepAlgoAPI_Cut(BoxAt(12, 2, 10, 16, 16, 2), hole).Shape(), TopAbs_SOLID).Current());
    const TopoDS_Shape made = CombineNear(TopExp_Explorer(solid, TopAbs_SOLID).Current(), small, true).Shape;
    ASSERT_FALSE(made.IsNull()) << tilt;
    EXPECT_TRUE(BRepCheck_Analyzer(made).IsValid());
    EXPECT_EQ(FacesOf(made).Extent(), 13) << tilt;  // six of the plate, five of the small one, side and top of the boss
  }
}

// The wedge of a wall goes on a little into what stands beside that. There only its sharp edge meets the face above, where it
// left a line that bounds nothing; files and their readers take such lines for borders.
TEST(NearCombination, EdgesThatTouchAFaceLeaveNoLine) {
  BRepBuilderAPI_MakePolygon outline;
  for (const gp_Pnt& place :
       {gp_Pnt(0, 0, 0), gp_Pnt(20, 0, 0), gp_Pnt(20, 20, 0), gp_Pnt(10, 20, 0), gp_Pnt(10, 10, 0), gp_Pnt(0, 10, 0)})
    outline.Add(place);
  outline.Close();
  const TopoDS_Face floor = BRepBuilderAPI_MakeFace(outline.Wire());
  const TopoDS_Shape corner = BRepPrimAPI_MakePrism(floor, gp_Vec(0, 0, 10)).Shape();
  const TopoDS_Face side = BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakePolygon({0, 10, 10}, {0, 10, 0}, {0, 11, 0}, true).Wire());
  TopTools_ListOfShape wedges;
  wedges.Append(BRepPrimAPI_MakePrism(side, gp_Vec(12, 0, 0)).Shape());
  const TopoDS_Shape whole = CombineNear(corner, wedges, true).Shape;
  ASSERT_FALSE(whole.IsNull());
  for (TopExp_Explorer edge(whole, TopAbs_EDGE); edge.More(); edge.Next())
    EXPECT_NE(edge.Current().Orientation(), TopAbs_INTERNAL);
}
