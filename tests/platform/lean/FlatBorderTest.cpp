#include "lean/FlatBorder.h"

#include <gtest/gtest.h>
#include <BRepAdaptor_Surface.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <random>

#include "support/Solids.h"

// Round and square holes, and points everywhere, also on edges and close beside them.
TEST(FlatBorder, AnswersAsTheEngineDoes) {
  const TopoDS_Shape plate = Cut(MakeDrilledPlate(60, 20, 4, 3, 3), MakeBox({12, 2, -1}, {18, 6, 5}));
  std::mt19937 random(7);
  int inside = 0, faces = 0;
  for (TopExp_Explorer each(plate, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face& face = TopoDS::Face(each.Current());
    if (BRepAdaptor_Surface(face).GetType() != GeomAbs_Plane) continue;
    FlatBorder border(face);
    BRepTopAdaptor_FClass2d exact(face, 1e-7);
    const BRepAdaptor_Surface range(face);
    const auto between = [&](double iLow, double iHigh) { return iLow + (iHigh - iLow) * (int(random() % 1201) - 100) / 1000.; };
    for (int k = 0; k < 3000; ++k) {
      const gp_XY place(between(range.FirstUParameter(), range.LastUParameter()),
                        between(range.FirstVParameter(), range.LastVParameter()));
      const bool isInside = exact.Perform(gp_Pnt2d(place)) == TopAbs_IN;
      ASSERT_EQ(border.IsInside(place), isInside) << place.X() << ' ' << place.Y();
      inside += isInside;
    }
    ++faces;
  }
  EXPECT_GE(faces, 6);
  EXPECT_GT(inside, 1000 * faces);
}
