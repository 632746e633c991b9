/*
 * Rounds the sharp edge between two neighbouring faces of a body and checks the solid, the journal
 * and the warnings that result. Both tests start from a box of 20 x 20 x 10 with persistent cells
 * over it, pick faces by a point in their plane and run the treatment on a list of these. The
 * second one puts a notched body behind the same persistent faces, so that they share more than
 * one edge.
 */
#include "AutoBase/ZorAutoBaseSharpEdgeTreatment.h"

#include <gtest/gtest.h>

#include "build/ZorTopBoundary.h"
#include "engine/ZorEngineBridge.h"
#include "support/Solids.h"
#include "topology/ZorDynMassProperties3D.h"
#include "topology/ZorTopTools.h"

namespace {

class SharpEdges : public testing::Test {
 protected:
  // The persistent face whose plane holds the point.
  ZorPersistentFace* FaceAt(const ZorMathPoint& iPoint) {
    // The unbounded surface is tested, so a point must lie in just one of the six planes: (5, 0,
    // 5) is only in y = 0, while (0, 0, 5) would fit two.
    for (ZorFace* const face : Box->GetCells<ZorFace>())
      if (ZorSurParam param; face->GetSurface()->GetParam(iPoint, param))
        return ZorPersistentFace::GetPersistentFaceFromZorFace(&Cells, face);
    return nullptr;
  }

  TestFactory Factory = MakeFactory();
  ZorAutoBaseThreadContext Context{Factory.get()};
  ZorHandle<ZorSoftwareConfiguration> Configuration = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  ZorPersistentCellFactory Cells{Configuration};
  ZorTopOracle Oracle{Configuration, ZorGetTolerance(Factory.get()), &Context, &Cells};
  ZorPersistentCellsJournal Journal{&Cells, Configuration, &Context};
  ZorBody* Box = ZorCreateBodyFromShape(Factory.get(), MakeBox(gp_Pnt(0, 0, 0), gp_Pnt(20, 20, 10)));
  ZorPersistentBody* Body = Cells.CreatePersistentBody(&Context, Box);
};

TEST_F(SharpEdges, ABlendTakesThePlaceOfTheEdge) {
  // This comes before FaceAt, which looks up the persistent face that belongs to a face of the
  // box.
  Body->CreateCellsFromZorBody(&Context);
  ZorListPtrZorPersistentFace faces;
  for (const ZorMathPoint& point : {ZorMathPoint(5, 0, 5), ZorMathPoint(0, 5, 5), ZorMathPoint(5, 5, 0)})
    faces.Append(FaceAt(point));  // the last one has no partner
  ZorAutoBaseSharpEdgeTreatment treatment(&Oracle, &Journal, Body, faces);
  treatment.Run();
  const ZorPersistentBody* const result = treatment.GetResult();
  ASSERT_NE(result, nullptr);
  const ZorBody* const body = result->GetBody(&Context);
  // Six faces of the box and the blend.
  EXPECT_EQ(body->GetCells(2).Size(), 7);
  // The blend is 2 mm wide in the middle of the edge of 10 mm, and nothing at its ends.
  const double volume = ZorDynMassProperties3D(body).GetVolume();
  // The box has 20 x 20 x 10 = 4000. A round of radius 2 along all 10 mm would take away 4 x (1 -
  // pi/4) x 10, about 8.6, so a blend that fades out at its ends stays within 10.
  EXPECT_LT(volume, 4000);
  EXPECT_GT(volume, 4000 - 10);
  // A closed shell shows that the blend is joined to its neighbours without a gap.
  EXPECT_TRUE(static_cast<const ZorVolume*>(body->GetCells(3)[1])->GetOwnDomains()[1]->IsClosed());
  ZorListPtrZorPersistentCell created;
  Journal.GetAllCreatedCells(created);
  ASSERT_EQ(created.Size(), 1);
  EXPECT_TRUE(result->Contains(created[1]));
  EXPECT_TRUE(result->Contains(faces[1]));
}

// A notch cuts one edge between the faces in two. With the whole edge on the other side, which is blended, or without it.
TEST_F(SharpEdges, TwoBetweenTheSameFacesAreTold) {
  Body->CreateCellsFromZorBody(&Context);
  ZorPersistentFace *const front = FaceAt({5, 0, 5}), *const side = FaceAt({0, 5, 5});
  // The journal below needs the face of the original box as the source from which the faces of the
  // notched body come.
  ZorFace* const sideOfBox = side->GetFaceRepresentation(&Context, Body);
  ZorBody* const notched = ZorCreateBodyFromShape(
      Factory.get(), Cut(MakeBox(gp_Pnt(0, 0, 0), gp_Pnt(20, 20, 10)), MakeBox(gp_Pnt(18, -1, 4), gp_Pnt(21, 2, 6))));
  for (const bool hasWholeEdge : {false, true}) {
    ZorPersistentBody* const body = Cells.CreatePersistentBody(&Context, notched);
    const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Configuration));
    for (ZorFace* const face : notched->GetCells<ZorFace>()) {
      // A point inside the face tells its plane. The walls of the notch are at x = 18, y = 2, z =
      // 4 and z = 6, so none of the conditions below picks them.
      const ZorMathPoint inside = face->GetSurface()->EvalPoint(face->GetInsideParam());
      if (inside.Y < 1e-9) front->SetRepresentationInContainer(&Context, body, face);
      if (inside.X > 20 - 1e-9 || (hasWholeEdge && inside.X < 1e-9))
        journal->Report(ZorQelJournal::Modification, ZorListPtr<ZorGeometry>(sideOfBox), ZorListPtr<ZorGeometry>(face));
    }
    const ZorTopJournalSpy spy(Configuration);
    // The side may stand for two faces of the new body, at x = 20 and x = 0, so it gets a list
    // from the journal, where the front got its single face directly.
    Body->CreateCellsListRepresentationFromJournal(&Context, side, body, journal, &spy);
    ZorListPtrZorPersistentFace faces(front);
    faces.Append(side);
    ZorTopBoundary master(Factory.get(), nullptr, Box);  // any operator
    master.SetWarningMode(701);
    Oracle.SetMasterOperator(&master);
    ZorAutoBaseSharpEdgeTreatment treatment(&Oracle, &Journal, body, faces);
    treatment.Run();
    // The whole edge at x = 0 can be blended. With only the two pieces at x = 20 there is no
    // result.
    EXPECT_EQ(treatment.GetResult() != nullptr, hasWholeEdge);
    // The warnings have to be sent to the master operator before they can be read from it.
    Oracle.ReallySendWarnings();
    const auto warning = ZorHandle<ZorTopOpInError>::Adopt(master.GetWarning());
    ASSERT_TRUE(warning);
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    warning->GetDiagnosisList(diagnoses, 1);
    ASSERT_EQ(diagnoses.Size(), 1);
    EXPECT_STREQ(diagnoses[1]->GetMsgId(), "TopOpInAutoFilletSharpEdgeGenerated_8151");
    ZorListPtrZorBody told, none;
    diagnoses[1]->GetLocation(told, none, 1);
    ASSERT_EQ(told.Size(), 1);
    // The pieces of the cut edge, from z = 0 to 4 and from z = 6 to 10, are told in both passes,
    // even when the other edge was blended.
    EXPECT_EQ(told[1]->GetCells(1).Size(), 2);
  }
}

}  // namespace
