/*
 * Sends lines through solids and compares the places where FreeBorder meets a face with those of
 * the engine's IntCurvesFace_Intersector. One helper does this for the faces of one surface type.
 * The tests feed it a ring turned into splines and a star-shaped prism, both cut so that borders
 * cross their surfaces.
 */
#include "lean/FreeBorder.h"

#include <gtest/gtest.h>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineCurve.hxx>
#include <IntCurvesFace_Intersector.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <random>

#include "support/Solids.h"

// Lines all over a solid, whose free faces must be met where the engine says.
static void CompareLinesWithEngine(const TopoDS_Shape& iSolid, GeomAbs_SurfaceType iType, int iLeastHits) {
  constexpr double far = 1000;
  Bnd_Box box;
  BRepBndLib::Add(iSolid, box);
  const gp_XYZ low = box.CornerMin().XYZ(), size = box.CornerMax().XYZ() - low;
  std::mt19937 random(7);
  // Both 0 and 1 can come up, so lines may start anywhere in the bounding box, its sides included.
  const auto share = [&] { return int(random() % 1001) / 1000.; };
  int hits = 0;
  for (TopExp_Explorer each(iSolid, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face& face = TopoDS::Face(each.Current());
    if (BRepAdaptor_Surface(face).GetType() != iType) continue;
    FreeBorder border(face);
    IntCurvesFace_Intersector exact(face, 1e-6, true, false);
    for (int k = 0; k < 300; ++k) {
      const gp_XYZ place(share() * size.X(), share() * size.Y(), share() * size.Z());
      // Shares less a half give directions of either sign. gp_Dir brings them to unit length, so
      // places along the line are lengths, and so is the 1e-5 allowed between them below.
      const gp_Lin line(low + place, gp_Dir(share() - 0.5, share() - 0.5, share() - 0.5));
      std::vector<double> expected, met;
      // Hits are counted from 1. Those with the state TopAbs_ON, right on the border, aren't
      // expected.
      exact.Perform(line, -far, far);
      for (int hit = 1; hit <= exact.NbPnt(); ++hit)
        if (exact.State(hit) == TopAbs_IN) expected.push_back(exact.WParameter(hit));
      // Returning false lets the search go on, as the comparison needs all places and not just the
      // first.
      border.AnyPlaceOn(line, -far, far, [&](double iPlace) {
        met.push_back(iPlace);
        return false;
      });
      // Neither list need come in order along the line; sorted, they can be compared pair by pair.
      std::ranges::sort(expected);
      std::ranges::sort(met);
      // This has to stop a mismatch before the loop, which reads both lists by the size of one.
      ASSERT_EQ(met.size(), expected.size()) << k;
      for (std::size_t hit = 0; hit < met.size(); ++hit) EXPECT_NEAR(met[hit], expected[hit], 1e-5) << k;
      hits += int(met.size());
    }
  }
  // Without a least number of hits, lines that miss everything would pass as agreement.
  EXPECT_GT(hits, iLeastHits);
}

TEST(FreeBorder, MeetsLinesWhereTheEngineDoes) {
  const TopoDS_Shape ring = BRepPrimAPI_MakeTorus(20, 6).Shape(), ball = BRepPrimAPI_MakeSphere(gp_Pnt(20, 3, 4), 5).Shape();
  // The conversion comes last, so that the cut faces are splines as the type filter demands.
  CompareLinesWithEngine(BRepBuilderAPI_NurbsConvert(Cut(Cut(ring, ball), MakeBox({-30, -30, -10}, {30, 0, 10}))).Shape(),
                         GeomAbs_BSplineSurface, 200);
}

// As the walls of letters are.
TEST(FreeBorder, MeetsLinesOnSweptFaces) {
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, 6);
  for (int k = 0; k < 6; ++k) {
    // Radii of 10 and 5 by turns, 60 degrees apart, make a star with three tips.
    const double radius = k % 2 == 0 ? 10 : 5, angle = k * M_PI / 3;
    points->SetValue(k + 1, gp_Pnt(radius * std::cos(angle), radius * std::sin(angle), 0));
  }
  // Being periodic, the curve closes by itself; the first point must not be given again at the
  // end.
  GeomAPI_Interpolate curve(points, true, 1e-7);
  curve.Perform();
  const TopoDS_Wire border = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(curve.Curve()).Edge());
  const TopoDS_Shape star = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(border), gp_Vec(0, 0, 8)).Shape();
  // Takes the top 3 of the height of 8 away where x is below 0, so the upper border of the wall
  // has a step.
  CompareLinesWithEngine(Cut(star, MakeBox({-20, -20, 5}, {0, 20, 20})), GeomAbs_SurfaceOfExtrusion, 200);
}
