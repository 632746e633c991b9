/*
 * Parts hollows that touch along a line, and checks that the new body is valid, keeps its volume
 * and has two faces at each edge. Bodies with nothing to part, or with a contact that can be read
 * in two ways, must give null.
 */
#include "round/ZorTouchingHollows.h"

#include <algorithm>

#include "stream/ZorSoftwareConfiguration.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorTopTools.h"

namespace {

class TouchingHollows : public Operators {
 protected:
  // The result is a body of its own, which the caller has to release, or null.
  ZorBody* Part(const TopoDS_Shape& iSolid) {
    ZorSoftwareConfiguration configuration;
    const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(&configuration));
    return ZorPartTouchingHollows(ZorCreateBodyFromShape(Factory, iSolid), journal);
  }
};

// Two holes side by side, and one that touches the side of the block.
TEST_F(TouchingHollows, GetEdgesOfTheirOwn) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {100, 60, 20}), drilled = Cut(block, MakeCylinder({30, 30, 0}, 10, 20));
  // The holes about x = 30 and 50 meet at x = 40; the one about y = 10 reaches the side y = 0.
  for (const TopoDS_Shape& solid :
       {Cut(drilled, MakeCylinder({50, 30, 0}, 10, 20)), Cut(block, MakeCylinder({30, 10, 0}, 10, 20))}) {
    const ZorTemporary<ZorBody> parted(Part(solid));
    ASSERT_TRUE(parted);
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(parted.get())));
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(parted.get())), VolumeOf(solid), 1e-6 * VolumeOf(solid));
    for (const ZorEdge* const edge : parted->GetCells<ZorEdge>())
      EXPECT_EQ(ZorTopTools::GetBorderedFaces(edge, parted.get()).Size(), 2);
  }
}

// Blocks that touch in an edge may be meant to be one, or two.
TEST_F(TouchingHollows, AreNotThereOrNotPlain) {
  EXPECT_EQ(Part(MakeBox({0, 0, 0}, {10, 10, 10})), nullptr);
  // The boxes cut out share only the line x = y = 8.
  EXPECT_EQ(Part(Cut(MakeBox({0, 0, 0}, {20, 20, 10}), Fuse(MakeBox({2, 2, 0}, {8, 8, 10}), MakeBox({8, 8, 0}, {14, 14, 10})))),
            nullptr);
}

}  // namespace
