#include <algorithm>
#include <cmath>

#include "../AutoBase/RecognitionFixture.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletBuildableObjectsGenerator.h"
#include "AutoFillet/ZorAutoKeepFaceWorkBodyCreator.h"

// From a body to poly-lines and couples, as a run does it.
class FilletRecognition : public Recognition {
 protected:
  FilletRecognition() { Oracle.ActivateOracleSwitch(1); }

  std::unique_ptr<ZorAutoFilletShell> Recognise(const TopoDS_Shape& iShape, double iRadius) {
    Tool.SetRadii(iRadius, iRadius, 0);
    Tool.SetRadiusData({});
    ZorPersistentBody* const body = Cells.CreatePersistentBody(&Context, ZorCreateBodyFromShape(Factory.get(), iShape));
    body->CreateCellsFromZorBody(&Context);
    const std::unique_ptr<ZorAutoWorkBodyCreator> creator = Tool.CreateWorkBodyCreator();
    creator->SetInputBody(body);
    ZorListPtr<ZorAutoBaseAtomicOperation> shells;
    creator->CreateAtomicOperations(shells);
    if (shells.Size() != 1) return nullptr;
    std::unique_ptr<ZorAutoFilletShell> shell(shells[1]->AsFilletShell());
    shell->CreatePolyLines(Oracle.ReadProgressBar(), 1, body, false, nullptr);
    return shell;
  }
  ZorListPtrZorAutoBasePolyLineSegmentation GetSegmentations(const ZorAutoFilletShell& iShell) {
    Generator.SetTool(&Tool);
    Generator.GetPolyLineSegmentations(iShell, Segmentations, false);
    ZorListPtrZorAutoBasePolyLineSegmentation all;
    for (const auto& segmentation : Segmentations) all.Append(segmentation.get());
    return all;
  }

  ZorAutoConstantFilletTool Tool{&Oracle};
  ZorAutoFilletBuildableObjectsGenerator Generator{&Oracle};
  ZorAutoBasePolyLineSegmentation::List Segmentations;
};

TEST_F(FilletRecognition, FrontiersOfACubeRunOneRadiusInsideItsEdges) {
  const auto shell = Recognise(MakeBox({0, 0, 0}, {100, 100, 100}), 10);
  ASSERT_TRUE(shell);
  ASSERT_EQ(shell->GetNumberOfPolyLines(), 6);
  for (int i = 1; i <= 6; i++) {
    const ZorAutoBasePolyLine& line = *shell->GetPolyLine(i);
    EXPECT_TRUE(line.IsClosed());
    for (int j = 1; j <= line.GetNbPolyPoints(); j++) {
      ZorMathPoint point;
      line.GetPolyPoint(j)->GetPoint(point);
      // On a face one coordinate is at its end; the nearest end of the others is the edge.
      double gaps[3] = {std::min(point.X, 100 - point.X), std::min(point.Y, 100 - point.Y), std::min(point.Z, 100 - point.Z)};
      std::sort(gaps, gaps + 3);
      EXPECT_NEAR(gaps[0], 0, 1e-9);
      EXPECT_NEAR(gaps[1], 10, 0.01);
      EXPECT_TRUE(line.GetPolyPoint(j)->GetFilletCollidingSupport());
      EXPECT_EQ(line.GetPolyPoint(j)->GetFilletSide(), 1);
    }
  }
}

// Poly-lines = faces, bones = edges, joints = vertices.
TEST_F(FilletRecognition, SkeletonOfABoxHasItsEdgesAndVertices) {
  const auto shell = Recognise(MakeBox({0, 0, 0}, {100, 60, 40}), 5);
  ASSERT_TRUE(shell);
  const ZorListPtrZorAutoBasePolyLineSegmentation all = GetSegmentations(*shell);
  ZorListPtrZorAutoBasePolyPointCouple couples;
  Generator.FindCouples(shell.get(), all, couples, ZorAutoFilletBuildableObjectsGenerator::Bitangent, nullptr);
  ASSERT_GT(couples.Size(), 0);
  for (const ZorAutoBasePolyPointCouple* const couple : couples) {
    ZorMathVector across;
    ASSERT_TRUE(couple->GetVectorToOtherPoint(couple->GetPoint(1), across));
    EXPECT_NEAR(across.Norm(), 5 * std::sqrt(2.), 1);
    EXPECT_EQ(couple->GetOrientation(), 1);
  }
  Generator.RemoveNonNearestCouples(all, 1, couples);
  ZorListPtr<ZorAutoBasePolyLineExtractCouple> extractCouples;
  Generator.CreatePolyLineExtractCouples(
      *shell, all, couples,
      [this](ZorAutoBasePolyPointCouple* couple) { return new ZorAutoBasePolyLineExtractCouple(&Oracle, couple->GetKind()); },
      extractCouples);
  for (const ZorAutoBasePolyPointCouple* const couple : couples) delete couple;
  ZorListPtr<ZorAutoBasePolyLineExtractContainer> containers;
  for (int i = 1; i <= shell->GetNumberOfPolyLines(); i++) containers.Append(shell->GetPolyLine(i)->GetExtractContainer());
  ZorAutoBaseSkeleton skeleton(&Oracle);
  skeleton.Create(containers, extractCouples);
  EXPECT_EQ(skeleton.GetBones().size(), 12U);
  EXPECT_EQ(skeleton.GetJoints().size(), 8U);
  for (const ZorAutoBasePolyLineExtractCouple* const couple : extractCouples) delete couple;
}
