/*
 * Builds a vertex-on-parting object from a box corner and a small body of its own, tests that it
 * knows the corner by cell and by place, and that its end clears that body.
 */
#include "AutoBase/ZorAutoBasePartingContact.h"

#include "RecognitionFixture.h"

namespace {

TEST_F(Recognition, AVertexOnAPartingKnowsItsPlaceAndTakesItsBodiesAlong) {
  const auto box = MakeOperation(ZorCreateBodyFromShape(Factory.get(), MakeBox({0, 0, 0}, {10, 10, 10})));
  ZorVertex* const vertex = box->GetBody()->GetBody(&Context)->GetCells<ZorVertex>()[1];
  ZorPersistentVertex* const kept = Cells.GetUniquePersistentCell(vertex)->CastToVertex();
  ZorPersistentBody* const own =
      Cells.CreatePersistentBody(&Context, ZorCreateBodyFromShape(Factory.get(), MakeBox({0, 0, 0}, {1, 1, 1})));
  const ZorMathPoint place = vertex->GetMathPoint();
  {
    const ZorPersistentVertexOnParting onParting(&Oracle, kept, nullptr, own);
    EXPECT_TRUE(onParting.IsOnVertex(kept));
    EXPECT_TRUE(onParting.IsAtPoint(&Context, box->GetBody(), place));
    // A hundredth off the corner already counts as another place.
    EXPECT_FALSE(onParting.IsAtPoint(&Context, box->GetBody(), place + ZorMathVector(0.01, 0, 0)));
    EXPECT_NE(own->GetBody(&Context), nullptr);
  }
  // Leaving the block destroyed onParting, and the body of own went with it.
  EXPECT_EQ(own->GetBody(&Context), nullptr);
}

}  // namespace
