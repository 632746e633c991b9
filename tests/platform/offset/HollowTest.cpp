#include <TopExp_Explorer.hxx>

#include "build/ZorTopSkin.h"
#include "offset/ZorShellOperator.h"
#include "offset/ZorThickSurface.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"

namespace {

class Hollow : public Operators {
 protected:
  static double High(const ZorCell* iCell) {
    ZorMathPoint low, high;
    iCell->GetBoundingBox().GetExtremities(low, high);
    return low.Z + high.Z;
  }
  static ZorFace* TopOf(const ZorBody* iBody) {
    const ZorListPtr<ZorFace> faces = iBody->GetCells<ZorFace>();
    return *std::ranges::max_element(faces, {}, [](const ZorFace* iFace) { return High(iFace); });
  }
  static void ExpectOrigins(const ZorQelJournalList* iJournal, const ZorBody* iBody, const ZorBody* iResult) {
    for (ZorCell* cell : BorderCells(iResult)) {
      ZorQelJournal::Objects firsts;
      iJournal->FindFirsts(cell, firsts);
      ASSERT_GT(firsts.Size(), 0);
      for (ZorGeometry* first : firsts) EXPECT_TRUE(iBody->Contains(static_cast<ZorCell*>(first)));
    }
  }
};

}  // namespace

TEST_F(Hollow, TheWallLiesBetweenBothOffsets) {
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    double First, Second;
    bool IsOpen;
    double Volume;
  } cases[] = {
      {"closed box", MakeBox({0, 0, 0}, {10, 10, 10}), -1, 0, false, 1000 - 8 * 8 * 8},
      {"open box", MakeBox({0, 0, 0}, {10, 10, 10}), -1, 0, true, 1000 - 8 * 8 * 9},
      {"open box, both ways", MakeBox({0, 0, 0}, {10, 10, 10}), -1, 2, true, 14 * 14 * 12 - 8 * 8 * 9},
      {"cup", MakeCylinder({0, 0, 0}, 10, 20), -2, 0, true, M_PI * (100 * 20 - 64 * 18)},
  };
  for (const auto& [name, solid, first, second, isOpen, volume] : cases) {
    SCOPED_TRACE(name);
    ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    ZorShellOperator hollow(body, &data, first, second);
    if (isOpen) hollow.AppendOpening(TopOf(body));
    ASSERT_EQ(hollow.Run(), 1);
    EXPECT_NEAR(ZorBodyFigures(*hollow.GetResult()).Volume, volume, 1e-5 * volume);
    ExpectOrigins(journal, body, hollow.GetResult());
  }
}

TEST_F(Hollow, ASkinBecomesAVolume) {
  const ZorSurLimits limits({0, 0}, {10, 20});
  ZorBody* const skin = Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(LevelPlane({})), &limits));
  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  const std::unique_ptr<ZorThickSurface> thick(ZorCreateThickSurface(&data, skin, -1, 2));
  ASSERT_EQ(thick->Run(), 1);
  EXPECT_NEAR(ZorBodyFigures(*thick->GetResult()).Volume, 10 * 20 * 3, 1e-3);
  ExpectOrigins(journal, skin, thick->GetResult());
  // The faces of each side say so.
  int faces[3] = {};
  for (ZorQelJournal* entry = journal->Next(nullptr); entry; entry = journal->Next(entry)) {
    const ZorQelJournalItem* const item = entry->CastToReportItem();
    const auto* const cell = static_cast<ZorCell*>(item->GetConstructedObject());
    if (cell->GetDimension() != 2) continue;
    const int side = item->GetAssociatedInfo() ? item->GetAssociatedInfo()->GetNumber() : 0;
    faces[side]++;
    const double heights[] = {High(cell), -2, 4};
    EXPECT_NEAR(High(cell), heights[side], 0.01);
  }
  EXPECT_EQ(faces[0], 4);
  EXPECT_EQ(faces[1], 1);
  EXPECT_EQ(faces[2], 1);
}

TEST_F(Hollow, AClosedSkinBecomesAVolumeWithACavity) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {10, 10, 10});
  ZorBody* const skin = ZorCreateBodyFromShape(Factory, TopExp_Explorer(box, TopAbs_SHELL).Current());
  for (const auto& [first, second] : {std::pair(-1., 2.), std::pair(2., -1.)}) {
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    const std::unique_ptr<ZorThickSurface> thick(ZorCreateThickSurface(&data, skin, first, second));
    ASSERT_EQ(thick->Run(), 1);
    // The skin's normals may look either way.
    const double volume = ZorBodyFigures(*thick->GetResult()).Volume;
    const double outwards = 14 * 14 * 14 - 8 * 8 * 8, inwards = 12 * 12 * 12 - 6 * 6 * 6;
    EXPECT_LT(std::min(std::abs(volume - outwards), std::abs(volume - inwards)), 1e-3);
    ExpectOrigins(journal, skin, thick->GetResult());
  }
}

TEST_F(Hollow, ASkinWithoutThicknessIsRefused) {
  const ZorSurLimits limits({0, 0}, {10, 20});
  ZorBody* const skin = Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(LevelPlane({})), &limits));
  const std::unique_ptr<ZorThickSurface> thick(ZorCreateThickSurface(nullptr, skin, 1, 1));
  EXPECT_EQ(ErrorOf([&] { thick->Run(); }), "TopOpInTooSmallLength");
}
