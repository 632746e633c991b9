/*
 * Offsets the wall of a cylinder by a different amount at each end and compares the area of the
 * outcome with that of a cone. The fixture cuts the wall out of a solid and gathers border edges
 * into wires by their bounding boxes. The test then hands wires and values to the offset bridge as
 * two lists of the same length.
 */
#include "build/ZorTopSkin.h"
#include "offset/ZorTopVarOffsetBridge.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"
#include "topology/ZorTopBuilder.h"

namespace {

class VarOffset : public Operators {
 protected:
  // Of a quarter of a cylinder, radius 50, along z from 0 to 100: its one wall.
  ZorBody* MakeQuarter() const {
    for (ZorFace* face :
         ZorCreateBodyFromShape(Factory, Cut(MakeCylinder({0, 0, 0}, 50, 100), MakeBox({-60, -60, -1}, {0, 60, 101})))
             ->GetCells<ZorFace>())
      if (face->GetSurface()->IsATypeOf(ZorType::Cylinder)) return ZorTopBuilder(Factory).CreateBody(face);
    return nullptr;
  }
  ZorBody* WireAt(const ZorBody* iSkin, const std::function<bool(const ZorMathBox&)>& iIsWanted) const {
    ZorListPtr<ZorCell> edges;
    for (ZorEdge* edge : iSkin->GetCells<ZorEdge>())
      if (iIsWanted(edge->GetBoundingBox())) edges.Append(edge);
    return ZorTopBuilder(Factory).CreateBody(edges);
  }
};

}  // namespace

// A quarter of a cylinder becomes one of a cone.
TEST_F(VarOffset, ACylinderWithAValueAtEachEndBecomesACone) {
  ZorBody* const skin = MakeQuarter();
  ASSERT_TRUE(skin);
  // The straight edges span z from 0 to 100: their high end isn't below 1 and their low end isn't
  // above 99, so each filter leaves just the arc at its own end.
  ZorListPtr<ZorBody> wires(WireAt(skin, [](const ZorMathBox& iBox) { return iBox.GetHigh().Z < 1; }));
  wires.Append(WireAt(skin, [](const ZorMathBox& iBox) { return iBox.GetLow().Z > 99; }));
  ZorRawColldouble values;
  values.Append(1);
  values.Append(3);
  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  const std::unique_ptr<ZorTopVarOffsetBridge> bridge(ZorTopVarOffsetBridge::Create(Factory, &data, skin, wires, values));
  ASSERT_EQ(bridge->Run(), 1);
  const ZorBody* const result = bridge->GetResult();
  ASSERT_TRUE(result);
  EXPECT_TRUE(ZorIsSoundBody(*result));
  // Radius 50 grows to 51 at one end and 53 at the other, so the slant is hypot(100, 53 - 51), and
  // a quarter of the full wall comes to about 8169.8.
  EXPECT_NEAR(ZorBodyFigures(*result).Area, M_PI * (51 + 53) * std::hypot(100, 2) / 4, 0.01);
}
