/*
 * Fills the gap between two facing ends of a solid and compares the volume with that of the solid
 * without a gap. One solid has sides that can be carried on across the gap, the other needs new
 * ones. FindFace picks the two ends by a point on each, and the operator needs a parting besides
 * them before it gives a body. The fill runs twice with its result removed in between, to show
 * that it can be repeated and leaves nothing in the factory.
 */
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <GC_MakeArcOfCircle.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <TopoDS_Wire.hxx>
#include <cmath>
#include <gp_Pln.hxx>

#include "ZorTopGapFill.h"
#include "search/ZorBodySearch.h"
#include "support/Operators.h"
#include "support/Solids.h"

namespace {

class GapFill : public Operators {
 protected:
  static TopoDS_Shape MakePrism(const TopoDS_Wire& iSection, double iLength) {
    // The section has to be flat and in a plane across x, along which it is drawn out.
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(iSection, true).Face(), gp_Vec(iLength, 0, 0)).Shape();
  }
  // A house with a gap in its roof, down to the eaves.
  static TopoDS_Shape MakeHouse() {
    BRepBuilderAPI_MakePolygon section;
    for (const auto& [y, z] : {std::pair{-20, 0}, {20, 0}, {20, 20}, {0, 35}, {-20, 20}}) section.Add(gp_Pnt(0, y, z));
    section.Close();
    // The box takes away what is above z = 20 between x = 40 and 60. The ends of the gap are thus
    // the two triangles of the roof's section.
    return Cut(MakePrism(section.Wire(), 100), MakeBox({40, -30, 20}, {60, 30, 50}));
  }
  // Two ridges in a row on a plate, out of which their flanks rise smoothly.
  static TopoDS_Shape MakeRidges() {
    // Points of a circle with radius 40 whose centre is 40 above the foot of the flank. It
    // therefore touches the plate at y = 20 without a corner; 10 further in it is at about 1.27,
    // and at the ridge at about 5.36.
    const double top = 40 - std::sqrt(1200), middle = 40 - std::sqrt(1500);
    const auto makeFlank = [&](double x, int side) {
      return BRepBuilderAPI_MakeEdge(
          GC_MakeArcOfCircle(gp_Pnt(x, -20 * side, 0), gp_Pnt(x, -10 * side, middle), gp_Pnt(x, 0, top)).Value());
    };
    TopoDS_Shape solid = MakeBox({0, -60, -10}, {100, 60, 0});
    for (const double x : {0.0, 60.0}) {
      BRepBuilderAPI_MakeWire section(makeFlank(x, 1), makeFlank(x, -1),
                                      BRepBuilderAPI_MakeEdge(gp_Pnt(x, -20, 0), gp_Pnt(x, 20, 0)));
      solid = Fuse(solid, MakePrism(section.Wire(), 40));
    }
    return solid;
  }
  ZorFace* FindFace(const ZorBody* iBody, const ZorMathPoint& iPoint) const {
    return dynamic_cast<ZorFace*>(ZorFindNearestOnBody(iBody, iPoint).Cell);
  }

  // The upright plane y = 0 runs lengthwise through the gap and halves both of its ends.
  ZorBody* const Wall =
      ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeFace(gp_Pln({50, 0, 0}, {0, 1, 0}), -200, 200, -200, 200).Shape());
  ZorTopData Data{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};
};

TEST_F(GapFill, ClosesTheGapTwiceInARow) {
  // Area of both flanks in the section: under each arc a rectangle of 20 * 40 = 800 less the part
  // of the circle, about 765.3, leaves 34.7. Over the full length of 100 both add about 6942 to
  // the plate's 1.2e5.
  const double flanks = 2 * (800 - (20 * std::sqrt(1200) + 1600 * M_PI / 6) / 2);
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    double Height, Volume, Tolerance;
  } cases[] = {{"sides that are there", MakeHouse(), 25, 1.1e5, 0.1}, {"new sides", MakeRidges(), 2, 1.2e5 + 100 * flanks, 20}};
  for (const auto& [name, solid, height, volume, tolerance] : cases) {
    ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
    const std::unique_ptr<ZorTopGapFill> fill(
        ZorCreateTopGapFill(Factory, &Data, body, FindFace(body, {40, 0, height}), FindFace(body, {60, 0, height})));
    // With both faces but no parting yet, the run reports 0 and still has no body to give; a
    // missing face gives 1.
    EXPECT_EQ(fill->Run(), 0) << name;
    EXPECT_EQ(fill->GetResultBody(), nullptr) << name;  // without a parting
    const std::unique_ptr<ZorTopGapFill> lacking(
        ZorCreateTopGapFill(Factory, &Data, body, FindFace(body, {40, 0, height}), nullptr));
    EXPECT_EQ(lacking->Run(), 1) << name;
    fill->SetPartingElement(Wall);
    for (int run = 0; run < 2; run++) {
      // Counted anew in each round, after the last result is gone, so anything a run left behind
      // besides its result would show.
      const int before = Factory->GetNumberOfObjects();
      int status = -1;
      EXPECT_EQ(ErrorOf([&] { status = fill->Run(); }), "") << name;
      EXPECT_EQ(status, 0) << name;
      ZorBody* const filled = fill->GetResultBody();
      if (!filled) continue;
      EXPECT_TRUE(IsValid(ZorGetShapeOfBody(filled))) << name;
      EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(filled)), volume, tolerance) << name;
      Factory->Remove(filled, 1);
      // The operator must notice that its result was removed and not hand out the dead body.
      EXPECT_EQ(fill->GetResultBody(), nullptr) << name;
      EXPECT_EQ(Factory->GetNumberOfObjects(), before) << name;
    }
    fill->SetPartingElement(nullptr);
    // Taking the parting away again is answered with 1, unlike the first run, before one had been
    // set.
    EXPECT_EQ(fill->Run(), 1) << name;
  }
}

}  // namespace
