/*
 * Sweeps a straight segment along a guide wire on a reference body and checks the strip by its
 * area, corners, volume and journal entries. The tests share one order of calls: reference, angle
 * law and length laws are set first, then Run, then GetResult. The angle counts in degrees from
 * the normal of the reference, and the laws run over the guide from 0 to 1. One sweep may get new
 * laws and run again, which the ring test uses to reach the error for a length of zero.
 */
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepGProp.hxx>
#include <ElCLib.hxx>
#include <GProp_GProps.hxx>
#include <gp_Circ.hxx>

#include "build/ZorTopSkin.h"
#include "fill/ZorFrFTopologicalSegmentSweep.h"
#include "geometry/ZorLaw.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorTopBuilder.h"

namespace {

class SegmentSweep : public Operators {
 protected:
  // Two pairs make the law, one at each end of the guide. Equal values keep it constant, so
  // MakeLaw(3, 3) means length 3 all the way.
  ZorLaw* MakeLaw(double iStart, double iEnd) const {
    ZorListVal<ZorMathPoint2D> pairs;
    pairs.Append({0, iStart});
    pairs.Append({1, iEnd});
    return Factory->CreateLaw(pairs);
  }
  ZorTopData Data{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};
};

// Along a border of a level sheet, from (0, 0, 0) to (40, 0, 0). Lengths grow from 6 to 10.
TEST_F(SegmentSweep, AnglesFromTheNormal) {
  // The sheet covers y from 0 to 30, so the guide at y = 0 is its border: -90 leads away from the
  // sheet, 90 back over it, and 0 straight up.
  const ZorSurLimits limits({0, 0}, {40, 30});
  ZorBody* const sheet = Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(LevelPlane({0, 0, 0})), &limits));
  ZorBody* const guide = MakePolyline({{0, 0, 0}, {25, 0, 0}, {40, 0, 0}});
  struct Case {
    double Angle;
    ZorMathPoint Corner;  // above the end of the guide
  };
  for (const Case& test : {Case{-90, {40, -10, 0}}, Case{90, {40, 10, 0}}, Case{0, {40, 0, 10}}}) {
    const auto journal = MakeJournal();
    Data.SetJournal(journal);
    const std::unique_ptr<ZorFrFTopologicalSegmentSweep> sweep(ZorCreateFrFTopologicalSegmentSweep(Factory, &Data, {guide}));
    sweep->SetReference(sheet);
    sweep->SetAngleLaw(MakeLaw(test.Angle, test.Angle));
    sweep->SetLengthLaws(MakeLaw(6, 10));
    EXPECT_EQ(sweep->Run(), 0);
    ZorBody* const strip = sweep->GetResult();
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(strip)));
    // The lengths average (6 + 10) / 2 = 8 over a guide of 40, which gives 320 at whatever angle.
    EXPECT_NEAR(CellOf<ZorFace>(strip)->GetArea(), 40 * 8, 1e-3);
    EXPECT_TRUE(std::ranges::any_of(strip->GetCells<ZorVertex>(), [&](const ZorVertex* vertex) {
      return (vertex->GetMathPoint() - test.Corner).Norm() < 1e-6;
    })) << test.Angle;

    // The guide's own image is marked, nothing else is.
    int images = 0;
    for (ZorQelJournal* entry = journal->Next(nullptr); entry; entry = journal->Next(entry)) {
      ZorQelJournalItem* const item = entry->CastToReportItem();
      EXPECT_EQ(item->GetType(), ZorQelJournal::Creation);
      EXPECT_GT(item->GetFirstObjs().Size(), 0);
      if (!item->GetAssociatedInfo()) continue;
      EXPECT_EQ(item->GetAssociatedInfo()->GetNumber(), -2);
      const auto* const made = static_cast<ZorCell*>(item->GetConstructedObject());
      // At angle 0 the whole strip lies in y = 0, so this check alone can't single out the guide
      // there; the count of edges below does.
      EXPECT_NEAR(made->GetBoundingBox().GetLow().Y, 0, 1e-6);
      EXPECT_NEAR(made->GetBoundingBox().GetHigh().Y, 0, 1e-6);
      images += made->GetDimension() == 1;
    }
    // The guide bends nowhere but has a vertex at x = 25, so it consists of two edges, and both
    // need an image.
    EXPECT_EQ(images, 2);
  }
}

TEST_F(SegmentSweep, RingRoundADisk) {
  ZorBody* const cylinder = ZorCreateBodyFromShape(Factory, MakeCylinder({0, 0, 0}, 10, 5));
  const auto faces = cylinder->GetCells<ZorFace>();
  // The wall and the bottom reach down to z = 0, the top face alone starts at z = 5.
  ZorFace* const top =
      *std::ranges::max_element(faces, {}, [](const ZorFace* face) { return face->GetBoundingBox().GetLow().Z; });
  ZorBody* const disk = ZorTopBuilder(Factory).CreateBody(top);
  ZorBody* const rim = MakeWire({Factory->CreateCircle(LevelPlane({0, 0, 5}), 10)});
  const std::unique_ptr<ZorFrFTopologicalSegmentSweep> sweep(ZorCreateFrFTopologicalSegmentSweep(Factory, &Data, {rim}));
  sweep->SetReference(disk);
  sweep->SetAngleLaw(MakeLaw(-90, -90));
  sweep->SetLengthLaws(MakeLaw(3, 3));
  EXPECT_EQ(sweep->Run(), 0);
  const TopoDS_Shape ring = ZorGetShapeOfBody(sweep->GetResult());
  EXPECT_TRUE(IsValid(ring));
  EXPECT_NEAR(AreaOf(ring), M_PI * (13 * 13 - 10 * 10), 0.01);

  sweep->SetLengthLaws(MakeLaw(0, 0));
  EXPECT_EQ(ErrorOf([&] { sweep->Run(); }), "TopOpInTooSmallLength");
}

// Two long faces stand round a plate with corners of radius 2. Seen from anywhere within, they close two thirds of their prism,
// also by the engine's plain integration: others measure with that.
TEST_F(SegmentSweep, VolumeBehindLongFaces) {
  const double length = 60, width = 40, corner = 2, height = 3;
  BRepBuilderAPI_MakeWire outline;
  const gp_Pnt centres[] = {
      {length - corner, corner, 0}, {length - corner, width - corner, 0}, {corner, width - corner, 0}, {corner, corner, 0}};
  for (const int k : {0, 1, 2, 3}) {
    const gp_Circ round({centres[k], gp::DZ()}, corner), next({centres[(k + 1) % 4], gp::DZ()}, corner);
    // The arc at corner k begins a quarter turn further than the one before. For k = 0 it runs
    // from 270 to 360 degrees, from (58, 0) to (60, 2), and the straight edge goes on to (60, 38),
    // where the next arc begins. The wire needs that order to stay connected.
    const double from = (k + 3) * M_PI / 2, to = from + M_PI / 2;
    outline.Add(BRepBuilderAPI_MakeEdge(round, from, to));
    outline.Add(BRepBuilderAPI_MakeEdge(ElCLib::Value(to, round), ElCLib::Value(to, next)));
  }
  ZorBody* const rim = ZorCreateBodyFromShape(Factory, outline.Shape());
  const std::unique_ptr<ZorFrFTopologicalSegmentSweep> sweep(ZorCreateFrFTopologicalSegmentSweep(Factory, &Data, {rim}));
  sweep->SetReference(ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeFace(outline.Wire()).Shape()));
  sweep->SetAngleLaw(MakeLaw(0, 0));
  sweep->SetLengthLaws(MakeLaw(height, height));
  EXPECT_EQ(sweep->Run(), 0);
  GProp_GProps walls;
  BRepGProp::VolumeProperties(ZorGetShapeOfBody(sweep->GetResult()), walls);
  // The four corners take (4 - pi) * 4, about 3.4, off the plate of 2400. Top and bottom would
  // close the remaining third of the prism. The mass is compared without its sign, which depends
  // on how the faces are turned.
  const double prism = height * (length * width - (4 - M_PI) * corner * corner);
  EXPECT_NEAR(std::abs(walls.Mass()), prism * 2 / 3, 1e-3 * prism);
}

}  // namespace
