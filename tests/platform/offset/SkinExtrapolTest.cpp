/*
 * Lengthens open skins beyond chosen borders and checks the outcome mainly by its area, which
 * plain formulas give for all but the sphere. Each test takes a skin from some faces of a solid or
 * from a bounded plane, picks border edges by their bounding boxes, and hands them to an operator
 * with the length to grow by. Borders, target factory and propagation mode have to be set before
 * the operator runs. The source skin stays usable afterwards, so a test can compare with it or
 * grow it again.
 */
#include "offset/ZorSkinExtrapol.h"

#include <utility>

#include "build/ZorTopSkin.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopBuilder.h"

namespace {

class SkinExtrapol : public Operators {
 protected:
  // Faces of a solid as a skin.
  ZorBody* MakeSkin(const TopoDS_Shape& iSolid, const std::function<bool(const ZorMathBox&)>& iIsWanted) const {
    ZorListPtr<ZorCell> faces;
    for (ZorFace* face : ZorCreateBodyFromShape(Factory, iSolid)->GetCells<ZorFace>())
      if (iIsWanted(face->GetBoundingBox())) faces.Append(face);
    return ZorTopBuilder(Factory).CreateBody(faces);
  }
  static double Low(const ZorMathBox& iBox) {
    ZorMathPoint low, high;
    iBox.GetExtremities(low, high);
    return low.Z;
  }
  static double High(const ZorMathBox& iBox) {
    ZorMathPoint low, high;
    iBox.GetExtremities(low, high);
    return high.Z;
  }
  // An edge with exactly one face is a border; those between two faces of the skin are left out.
  // The table counts from 0, but the returned list from 1, so its first edge is border[1].
  static ZorListPtr<ZorEdge> BorderOf(const ZorBody* iSkin, const std::function<bool(const ZorMathBox&)>& iIsWanted) {
    const ZorBodyTable& table = iSkin->GetTable();
    ZorListPtr<ZorEdge> border;
    for (int edge = 0; edge < static_cast<int>(table.Edges().size()); edge++)
      if (table.FacesOf(edge).size() == 1 && iIsWanted(table.Edges()[edge]->GetBoundingBox())) border.Append(table.Edges()[edge]);
    return border;
  }
};

}  // namespace

// The walls of a box without its lid and floor.
TEST_F(SkinExtrapol, GrownBordersMeetInCornersAndTheRestStays) {
  // Walls are 10 high, lid and floor flat, so a height above 5 tells them apart.
  ZorBody* const skin =
      MakeSkin(MakeBox({0, 0, 0}, {10, 10, 10}), [](const ZorMathBox& iBox) { return High(iBox) - Low(iBox) > 5; });
  // Upright edges begin at 0 and drop out here, which leaves the four at the top.
  const ZorListPtr<ZorEdge> upper = BorderOf(skin, [](const ZorMathBox& iBox) { return Low(iBox) > 5; });
  ASSERT_EQ(upper.Size(), 4);
  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  ZorSkinExtrapol* const extrapol = ZorCreateSkinExtrapol(Factory, &data, skin);
  extrapol->Append(upper, 3);
  const ZorBody* const grown = Run(extrapol);
  EXPECT_NEAR(ZorBodyFigures(*grown).Area, 4 * 10 * 13, 1e-6);
  // Four edges below, four upright and four above: the walls themselves have become longer. Strips
  // set on top of them would make 20.
  EXPECT_EQ(grown->GetCells(1).Size(), 12);
  ExpectCompleteJournal(journal, {skin}, grown);
  // The lower borders must be the very same edges in the result, not equal copies.
  for (ZorEdge* edge : BorderOf(skin, [](const ZorMathBox& iBox) { return High(iBox) < 5; })) EXPECT_TRUE(grown->Contains(edge));
}

TEST_F(SkinExtrapol, TheResultMayLiveInAnotherFactory) {
  const TestFactory other = MakeFactory();
  const ZorSurLimits limits({0, 0}, {10, 20});
  ZorBody* const skin = Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(LevelPlane({})), &limits));
  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  ZorSkinExtrapol* const extrapol = ZorCreateSkinExtrapol(Factory, &data, skin);
  extrapol->DefineFactory(other.get());
  extrapol->Append(skin->GetCells<ZorEdge>(), 1);
  const ZorBody* const grown = Run(extrapol);
  EXPECT_EQ(grown->GetFactory(), other.get());
  // The plane of 10 x 20 gains 1 on all four sides. Strips alone would give 200 + 60, so the four
  // corner squares have to be filled, too: 264.
  EXPECT_NEAR(ZorBodyFigures(*grown).Area, 12 * 22, 1e-6);
  journal->Tass();
  ExpectCompleteJournal(journal, {skin}, grown);
}

// One side of a slot, 20 long, whose ends are round.
TEST_F(SkinExtrapol, ABorderThatGoesOnSmoothlyGrowsStraightOut) {
  const TopoDS_Shape slot =
      Fuse(Fuse(MakeBox({-10, -5, 0}, {10, 5, 10}), MakeCylinder({-10, 0, 0}, 5, 10)), MakeCylinder({10, 0, 0}, 5, 10));
  ZorBody* const skin =
      MakeSkin(Cut(MakeBox({-30, -20, 0}, {30, 20, 10}), slot), [](const ZorMathBox& iBox) { return Low(iBox) > 5; });
  const double area = ZorBodyFigures(*skin).Area;
  // Only the straight edge stays within 0.1 of y = 5. The arcs reach from -5 to 5, and the outer
  // borders lie at 20 or run across from -20 to 20.
  const ZorListPtr<ZorEdge> side = BorderOf(
      skin, [](const ZorMathBox& iBox) { return std::abs(iBox.GetLow().Y - 5) < 0.1 && std::abs(iBox.GetHigh().Y - 5) < 0.1; });
  ASSERT_EQ(side.Size(), 1);
  ZorTopData data;
  ZorSkinExtrapol* const extrapol = ZorCreateSkinExtrapol(Factory, &data, skin);
  extrapol->Append(side, 1);
  // The new part is a plain rectangle of 20 x 1: its ends don't follow the arcs.
  EXPECT_NEAR(ZorBodyFigures(*Run(extrapol)).Area, area + 20 * 1, 1e-6);
}

TEST_F(SkinExtrapol, OneBorderOfACylinderGrowsBetweenSteps) {
  ZorBody* const skin =
      MakeSkin(MakeCylinder({0, 0, 0}, 10, 20), [](const ZorMathBox& iBox) { return High(iBox) - Low(iBox) > 5; });
  const ZorListPtr<ZorEdge> upper = BorderOf(skin, [](const ZorMathBox& iBox) { return Low(iBox) > 5; });
  ASSERT_EQ(upper.Size(), 2);
  ZorSkinExtrapol* const extrapol = ZorCreateSkinExtrapol(Factory, nullptr, skin);
  extrapol->Append(upper[1], 4);
  const ZorBody* const grown = Run(extrapol);
  // The wall consists of two halves, each 10 pi wide. One stays 20 high and the other becomes 24,
  // which leaves a step where they meet.
  EXPECT_NEAR(ZorBodyFigures(*grown).Area, M_PI * 10 * (2 * 20 + 4), 1e-3);

  // The same single border, but now growth passes on to the half beside it, so both become 24
  // high. It starts from the old skin, not from the one grown above.
  ZorSkinExtrapol* const spreading = ZorCreateSkinExtrapol(Factory, nullptr, skin);
  spreading->SetPropagationMode(1);
  spreading->Append(upper[1], 4);
  EXPECT_NEAR(ZorBodyFigures(*Run(spreading)).Area, 2 * M_PI * 10 * 24, 1e-3);
}

// The borders of half a sphere end at its poles, where the face has an edge without a length.
TEST_F(SkinExtrapol, ABorderThatEndsAtAPoleGrows) {
  // The predicate ignores the box and keeps a state of its own: it accepts the first face it is
  // asked about and no other.
  ZorBody* const skin =
      MakeSkin(MakeSphere({0, 0, 0}, 10), [first = true](const ZorMathBox&) mutable { return std::exchange(first, false); });
  const ZorListPtr<ZorEdge> border = BorderOf(skin, [](const ZorMathBox&) { return true; });
  ASSERT_EQ(border.Size(), 2);
  ZorSkinExtrapol* const extrapol = ZorCreateSkinExtrapol(Factory, nullptr, skin);
  extrapol->Append(border[1], 1);
  // Half the sphere has 2 pi 100, about 628; growing has to add something to that, however much it
  // is.
  EXPECT_GT(ZorBodyFigures(*Run(extrapol)).Area, 2 * M_PI * 100);
}
