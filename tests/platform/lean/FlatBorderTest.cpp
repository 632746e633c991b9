/*
 * Puts points in the parameter plane of a face to FlatBorder and to the engine's
 * BRepTopAdaptor_FClass2d, and wants the same answer from both. The tests cut up solids and pass
 * them with a surface type to one helper, which goes through the faces of that type. A face for
 * which no border is found fails, as does a single point told differently.
 */
#include "lean/FlatBorder.h"

#include <gtest/gtest.h>
#include <BRepAdaptor_Surface.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <random>

#include "support/Solids.h"

// Points everywhere, also on edges and close beside them.
static void CompareWithEngine(const TopoDS_Shape& iSolid, GeomAbs_SurfaceType iType, int iLeastFaces) {
  // A fixed seed gives the same points in each run, so a failure can be repeated.
  std::mt19937 random(7);
  int inside = 0, faces = 0;
  for (TopExp_Explorer each(iSolid, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face& face = TopoDS::Face(each.Current());
    if (BRepAdaptor_Surface(face).GetType() != iType) continue;
    const std::unique_ptr<FlatBorder> border = FlatBorder::Find(face);
    ASSERT_TRUE(border);
    BRepTopAdaptor_FClass2d exact(face, 1e-7);
    const BRepAdaptor_Surface range(face);
    // Goes from a tenth of the range below it to a tenth above: 0 to 60 gives -6 to 66, in steps
    // of 0.06, with both ends met exactly. The cast must come before the subtraction, which would
    // wrap round in unsigned numbers.
    const auto between = [&](double iLow, double iHigh) { return iLow + (iHigh - iLow) * (int(random() % 1201) - 100) / 1000.; };
    for (int k = 0; k < 3000; ++k) {
      const gp_XY place(between(range.FirstUParameter(), range.LastUParameter()),
                        between(range.FirstVParameter(), range.LastVParameter()));
      const bool isInside = exact.Perform(gp_Pnt2d(place)) == TopAbs_IN;
      ASSERT_EQ(border->IsInside(place), isInside) << place.X() << ' ' << place.Y();
      inside += isInside;
    }
    ++faces;
  }
  EXPECT_GE(faces, iLeastFaces);
  // Agreement on points outside alone would prove little, so over a third of the 3000 for each
  // face must lie inside on average.
  EXPECT_GT(inside, 1000 * faces);
}

TEST(FlatBorder, AnswersAsTheEngineDoes) {
  const TopoDS_Shape holes = Cut(MakeDrilledPlate(60, 20, 4, 3, 3), MakeBox({12, 2, -1}, {18, 6, 5}));
  CompareWithEngine(holes, GeomAbs_Plane, 6);
}

// Part of a turn, with a round hollow and a slanting top.
TEST(FlatBorder, AnswersAsTheEngineDoesOnRoundFaces) {
  // In radians, so less than a full turn: the round faces get straight sides too.
  constexpr double turn = 4;
  const gp_Ax2 upright(gp_Pnt(1, 2, 3), gp_Dir(0, 0, 1));
  const TopoDS_Shape hollow = BRepPrimAPI_MakeSphere(gp_Pnt(-9, 1, 10), 3).Shape(),
                     above = BRepPrimAPI_MakeBox(gp_Ax2(gp_Pnt(-20, -20, 20), gp_Dir(0.1, 0, 1)), 50, 50, 20).Shape();
  CompareWithEngine(Cut(Cut(BRepPrimAPI_MakeCylinder(upright, 10, 20, turn).Shape(), hollow), above), GeomAbs_Cylinder, 1);
  CompareWithEngine(Cut(Cut(BRepPrimAPI_MakeCone(upright, 12, 7, 20, turn).Shape(), hollow), above), GeomAbs_Cone, 1);
}
