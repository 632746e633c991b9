/*
 * Checks how a polyline is divided into extracts, each a range of one-based point numbers.
 * Extracts are created by the container of a polyline, handed back to it, sorted, and completed by
 * fillers for the gaps. Neighbours share their end point, and on a closed line a range may run
 * past the last point to the first. Once the gaps are filled, extracts and couples can be reached
 * from one another along the line.
 */
#include "AutoBase/ZorAutoBasePolyLineExtractContainer.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "RecognitionFixture.h"

namespace {

using Extract = ZorAutoBasePolyLineExtract;
using Ranges = std::vector<std::pair<int, int>>;

class ExtractContainers : public Recognition {
 protected:
  static Ranges RangesOf(const ZorAutoBasePolyLineExtractContainer& iContainer) {
    ZorListPtrZorAutoBasePolyLineExtract extracts;
    iContainer.GetExtracts(extracts);
    Ranges ranges;
    for (const Extract* const extract : extracts) {
      ranges.emplace_back();
      extract->GetIndexRange(ranges.back().first, ranges.back().second);
    }
    return ranges;
  }
};

TEST_F(ExtractContainers, CoverThePolyLineInOrder) {
  struct Case {
    bool Closed;
    Ranges Coupled, Sorted, Filled;
  };
  // Each row gives the ranges as added, as sorted by their first point, and as completed. On an
  // open line a gap without length still gets a filler at each end and between touching extracts,
  // such as {1, 1}, {8, 8} and {20, 20}. On a closed line the last gap goes round through point
  // 20, as {15, 5} does.
  const Case cases[] = {
      {false, {}, {}, {{1, 20}}},
      {false, {{12, 15}, {5, 8}}, {{5, 8}, {12, 15}}, {{1, 5}, {5, 8}, {8, 12}, {12, 15}, {15, 20}}},
      {false, {{8, 20}, {1, 8}}, {{1, 8}, {8, 20}}, {{1, 1}, {1, 8}, {8, 8}, {8, 20}, {20, 20}}},
      {true, {{12, 15}, {5, 8}}, {{5, 8}, {12, 15}}, {{5, 8}, {8, 12}, {12, 15}, {15, 5}}},
      {true, {{18, 2}, {10, 12}, {3, 6}}, {{3, 6}, {10, 12}, {18, 2}}, {{3, 6}, {6, 10}, {10, 12}, {12, 18}, {18, 2}, {2, 3}}},
      {true, {{5, 8}}, {{5, 8}}, {{5, 8}, {8, 5}}},
  };
  for (const Case& now : cases) {
    const auto polyLine = MakePolyLine(std::vector<int>(20, 0), now.Closed);
    ZorAutoBasePolyLineExtractContainer& container = *polyLine->GetExtractContainer();
    ZorAutoBasePolyLineExtractCouple couple(&Oracle, 1);
    for (const auto& [from, to] : now.Coupled) {
      auto extract = container.CreateExtract(from, to);
      extract->SetCouple(&couple);
      container.AddExtract(std::move(extract));
    }
    container.SortExtracts();
    EXPECT_EQ(RangesOf(container), now.Sorted);
    container.FillGaps();
    EXPECT_EQ(RangesOf(container), now.Filled);
  }
}

TEST_F(ExtractContainers, LeaveOutWhatOverlaps) {
  const auto polyLine = MakePolyLine(std::vector<int>(20, 0), false);
  ZorAutoBasePolyLineExtractContainer& container = *polyLine->GetExtractContainer();
  // {7, 10} overlaps {5, 8} and is left out without an error. {8, 10} shares just the end point 8
  // and is accepted.
  for (const auto& [from, to] : Ranges{{5, 8}, {7, 10}, {8, 10}}) container.AddExtract(container.CreateExtract(from, to));
  EXPECT_EQ(RangesOf(container), (Ranges{{5, 8}, {8, 10}}));
}

// Three quarters of the points lose their places when a run is over.
TEST_F(ExtractContainers, KeepTheirMeasuresWithoutInnerPoints) {
  const auto polyLine = MakePolyLine(std::vector<int>(20, 0), false);
  const auto extract = polyLine->GetExtractContainer()->CreateExtract(3, 18);
  // The first pass measures with all points, the second after the inner ones are deactivated, and
  // both must agree. Point n lies at x = n, so the range from 3 to 18 has length 15, middle 10.5
  // and squared distance 2 * 2 = 4 from x = 1.
  for (const bool isWhole : {true, false}) {
    ZorMathPoint middle;
    EXPECT_NEAR(extract->GetLength(), 15, 1e-9);
    EXPECT_TRUE(extract->GetMiddlePoint(middle));
    EXPECT_NEAR(middle.X, 10.5, 1e-9);
    EXPECT_NEAR(extract->SquareDistanceTo(ZorMathPoint(1, 0, 0)), 4, 1e-9);
    if (isWhole) extract->DeactivateInnerPoints();
  }
}

TEST_F(ExtractContainers, LeadFromCoupleToCouple) {
  const auto polyLine = MakePolyLine(std::vector<int>(20, 0), true);
  ZorAutoBasePolyLineExtractContainer& container = *polyLine->GetExtractContainer();
  ZorAutoBasePolyLineExtractCouple first(&Oracle, 1), second(&Oracle, 1);
  auto ofFirst = container.CreateExtract(5, 8), ofSecond = container.CreateExtract(12, 15);
  // Taken before the container becomes the owner, since the unique pointers are empty after the
  // moves below.
  Extract *const one = ofFirst.get(), *const other = ofSecond.get();
  first.SetExtract(2, one);
  second.SetExtract(1, other);
  container.AddExtract(std::move(ofFirst));
  container.AddExtract(std::move(ofSecond));
  container.FillGaps();
  // The filler from 8 to 12 follows one extract and precedes the other. The filler from 15 to 5
  // closes the circle, which is why going backwards from the first extract leads to the second as
  // well.
  EXPECT_EQ(one->GetAdjacentExtract(1), other->GetAdjacentExtract(-1));
  EXPECT_EQ(one->GetAdjacentExtract(-1)->GetNeighbourExtract(-1), other);
  int side = 0;
  EXPECT_EQ(first.GetNeighbourCouple(1, -1, side), &second);
  EXPECT_EQ(side, 1);
  EXPECT_EQ(second.GetNeighbourCouple(1, 1, side), &first);
  EXPECT_EQ(side, 1);
}

}  // namespace
