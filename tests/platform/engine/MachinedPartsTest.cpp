/*
 * Builds parts from forty fixed seeds and checks that each is a valid solid which the factory
 * takes as a single volume of the same size. MakeMachinedPart also tells which features it used;
 * these names gather over the seeds and must in the end be exactly the known ones.
 */
#include <gtest/gtest.h>

#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>

#include "engine/ZorEngineBridge.h"
#include "support/MachinedParts.h"
#include "support/Solids.h"

static int CountFaces(const TopoDS_Shape& iShape) {
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(iShape, TopAbs_FACE, faces);
  return faces.Size();
}

TEST(MachinedParts, AreSoundSolidsThatEnterTheFactory) {
  const TestFactory factory = MakeFactory();
  std::set<std::string> seen;
  for (unsigned seed = 0; seed < 40; seed++) {
    SCOPED_TRACE(seed);
    std::set<std::string> features;
    const TopoDS_Shape part = MakeMachinedPart(seed, &features), again = MakeMachinedPart(seed);
    seen.merge(features);
    ASSERT_EQ(part.ShapeType(), TopAbs_SOLID);
    EXPECT_TRUE(IsValid(part));
    const double volume = VolumeOf(part);
    EXPECT_GT(volume, 0);
    // Compared without any tolerance, as one seed has to give the same part down to the last bit.
    EXPECT_EQ(VolumeOf(again), volume);
    EXPECT_EQ(CountFaces(again), CountFaces(part));

    const ZorBody* const body = ZorCreateBodyFromShape(factory.get(), part);
    EXPECT_EQ(body->GetCells(3).Size(), 1);
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(body)), volume, 1e-6 * volume);
  }
  EXPECT_EQ(seen, (std::set<std::string>{"plate", "slanted plate", "pocket", "slanted pocket", "slot", "hole", "countersunk hole",
                                         "boss", "rib", "slanted rib", "cone", "dome", "dimple", "turned part", "bolt circle",
                                         "bore", "ball end", "cross hole"}));
}
