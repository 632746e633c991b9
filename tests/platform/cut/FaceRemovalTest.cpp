#include "cut/ZorFaceRemover.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorDynMassProperties3D.h"

using FaceRemoval = Operators;

static ZorListPtrZorFace RoundFaces(const ZorBody* iBody) {
  ZorListPtrZorFace faces;
  for (ZorFace* face : iBody->GetCells<ZorFace>())
    if (face->GetSurface()->GetTypeCode() != ZorType::Plane) faces.Append(face);
  return faces;
}

// A plate of 80 x 20 x 5 with three holes and a boss: the plain plate is left.
TEST_F(FaceRemoval, NeighboursGrowOverHolesAndBosses) {
  ZorBody* const plate =
      ZorCreateBodyFromShape(Factory, Fuse(MakeDrilledPlate(80, 20, 5, 2, 3), MakeCylinder({26.7, 10, 4}, 3, 9)));
  ZorListPtrZorFace features = RoundFaces(plate);
  for (ZorFace* face : plate->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetLow().Z > 12) features.Append(face);
  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  const ZorBody* const plain = Run(new ZorFaceRemover(Factory, &data, plate, features));
  ASSERT_TRUE(plain);
  EXPECT_EQ(plain->GetCells(2).Size(), 6);
  EXPECT_NEAR(ZorDynMassProperties3D(plain).GetVolume(), 8000, 1e-3);
  ExpectCompleteJournal(journal, {plate}, plain);
}

// A side of a box can't go: its neighbours never meet. The hole can.
TEST_F(FaceRemoval, FacesThatCantGoStay) {
  ZorBody* const plate = ZorCreateBodyFromShape(Factory, MakeDrilledPlate(30, 20, 5, 2, 1));
  ZorListPtrZorFace faces = RoundFaces(plate);
  ZorFace* side = nullptr;
  for (ZorFace* face : plate->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetHigh().X - face->GetBoundingBox().GetLow().X < 0.1) side = face;
  faces.Append(side);
  for (const int isPartial : {0, 1}) {
    ZorFaceRemover removal(Factory, nullptr, plate, faces);
    removal.AllowPartialRemoval(isPartial);
    removal.Run();
    EXPECT_EQ(removal.GetResult() != nullptr, isPartial == 1);
    EXPECT_EQ(removal.GetTrickyFaces().Size(), isPartial ? 1 : faces.Size());
    EXPECT_GT(removal.GetTrickyFaces().Locate(side), 0);
    if (isPartial) {
      EXPECT_NEAR(ZorDynMassProperties3D(removal.GetResult()).GetVolume(), 3000, 1e-3);
    }
  }
}
