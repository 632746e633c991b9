/*
 * Runs two inherited steps of the generator on poly-lines set up by hand: thinning out the couples
 * of points to those with the nearest line, and joining couples into extract couples. Both work on
 * lists of bare pointers that the tests fill, so the tests also delete what is left in them or
 * comes out of them. These lists count from 1, while the vectors that own the lines and
 * segmentations count from 0.
 */
#include "AutoBase/ZorAutoBuildableObjectsGenerator.h"
#include "DebugSwitches.h"
#include "SkeletonFixture.h"
#include "support/CapturedOutput.h"

namespace {

// Empty overrides are enough to construct a generator and to call the inherited steps directly.
class PlainGenerator : public ZorAutoBuildableObjectsGenerator {
 public:
  using ZorAutoBuildableObjectsGenerator::ZorAutoBuildableObjectsGenerator;
  ZorAutoTool* GetTool() override { return nullptr; }
  void GenerateForAtomicOperation(ZorAutoBaseAtomicOperation*, ZorListPtrZorAutoBaseZone&, ZorListPtrZorAutoBaseBuildableObject&,
                                  ZorQelProgressBar*, int) override {}
};

// The first line has couples with both others. Of equally near ones the first stays.
TEST_F(Recognition, OnlyCouplesWithTheNearestLineStay) {
  // The first two numbers are the heights of the second and third line, the last one is the place
  // of the line whose couples stay. With {2, 1, 3} the third line is 1 away and the second 2, so
  // the couples with segmentation 3 stay.
  for (const auto& [second, third, kept] : {std::array{1, 2, 2}, {2, 1, 3}, {1, -1, 2}}) {
    std::vector<std::unique_ptr<ZorAutoBasePolyLine>> lines;
    std::vector<std::unique_ptr<ZorAutoBasePolyLineSegmentation>> owned;
    ZorListPtrZorAutoBasePolyLineSegmentation segmentations;
    for (const int y : {0, second, third}) {
      ZorAutoBaseFrontier frontier = MakeFrontier({ZorMathPoint(0, y, 0), ZorMathPoint(1, y, 0), ZorMathPoint(2, y, 0)}, false);
      lines.push_back(std::make_unique<ZorAutoBasePolyLine>(&Oracle, nullptr));
      lines.back()->InitFromFrontier(&frontier, nullptr, false, nullptr);
      owned.push_back(lines.back()->CreateSegmentation());
      segmentations.Append(owned.back().get());
    }
    ZorListPtrZorAutoBasePolyPointCouple couples;
    for (const std::size_t other : {1U, 2U})
      for (int i = 1; i <= 3; ++i) {
        auto* const couple = new ZorAutoBasePolyPointCouple(&Oracle, 1);
        couple->SetPoint(1, lines[0]->GetPolyPoint(i), owned[0].get());
        couple->SetPoint(2, lines[other]->GetPolyPoint(i), owned[other].get());
        lines[0]->GetPolyPoint(i)->AddCouple(couple);
        lines[other]->GetPolyPoint(i)->AddCouple(couple);
        couples.Append(couple);
      }
    PlainGenerator generator(&Oracle);
    generator.RemoveNonNearestCouples(segmentations, 2, couples);
    // All six couples, three points times two lines, have kind 1. Asking for kind 2 must leave
    // them alone.
    EXPECT_EQ(couples.Size(), 6) << "of another kind";
    generator.RemoveNonNearestCouples(segmentations, 1, couples);
    EXPECT_EQ(couples.Size(), 3);
    for (const ZorAutoBasePolyPointCouple* const couple : couples) {
      EXPECT_EQ(couple->GetSegmentation(2), segmentations[kept]);
      delete couple;
    }
    // This point had two couples. One went in the thinning and one in the loop above, and both
    // must have taken themselves off the point, or it would keep dangling pointers.
    EXPECT_EQ(lines[0]->GetPolyPoint(1)->GetNbCouples(), 0);
  }
}

// The whole ring on both poly-lines, with the steps that close it.
TEST_F(Skeletons, CouplesOfExtractsAreShownForDebugging) {
  for (int i = 0; i < 2; ++i) AddPolyLine(12, true);
  for (int i = 1; i <= 12; ++i) Join(0, i, 1, 13 - i);
  ZorListPtrZorAutoBasePolyPointCouple couples;
  for (const auto& couple : PointCouples) couples.Append(couple.get());
  ZorListPtrZorAutoBasePolyLineSegmentation segmentations;
  for (const auto& segmentation : Segmentations) segmentations.Append(segmentation.get());
  ZorAutoBaseAtomicOperation operation(&Oracle);
  const auto factory = [&](PointCouple* couple) { return new ExtractCouple(&Oracle, couple->GetKind()); };
  const Switched on({"ZorAutoFilletExtractCouple"});
  const CapturedOutput output;
  ZorListPtr<ExtractCouple> extracts;
  PlainGenerator(&Oracle).CreatePolyLineExtractCouples(operation, segmentations, couples, factory, extracts);
  ASSERT_EQ(extracts.Size(), 1);
  delete extracts[1];
  // A closed line of 12 points has 12 steps, so two lines show 24. Without the closing steps it
  // would be 22.
  EXPECT_EQ(CountShownLines(output.Get()), 24);
}

}  // namespace
