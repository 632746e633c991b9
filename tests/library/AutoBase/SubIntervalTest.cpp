/*
 * Checks runs of consecutive indices on open and closed poly-lines, where a closed one goes on
 * from its last index to 1. A run is kept as a start and a length in steps, so a length of 3
 * covers four indices. The tests build runs step by step, compare them with plain lists of their
 * indices, and look at how they grow, join, share out an overlap and refuse wrong calls. A set
 * then collects loose indices into runs.
 */
#include "AutoBase/ZorAutoBaseSubInterval.h"

#include <gtest/gtest.h>

#include <set>

namespace {

using SubInterval = ZorAutoBaseSubInterval;

class SubIntervals : public testing::Test {
 protected:
  // The length counts the steps after the start, so 0 gives a single index. On an open line the
  // start and length together must not exceed the number of points.
  SubInterval Make(int iStart, int iLength, bool iIsClosed = true, int iPoints = 10) {
    SubInterval run(&Oracle, iStart, iPoints, iIsClosed);
    // The remainder leads from the last point to 1: after 10 of 10 comes 10 % 10 + 1 = 1.
    for (int step = 1; step <= iLength; step++) run.AddIndex(run.GetLast() % iPoints + 1, 1);
    return run;
  }
  static std::vector<int> IndicesOf(const SubInterval& iRun) {
    ZorRawCollint indices;
    iRun.GetIndices(indices);
    return {indices.begin(), indices.end()};
  }
  // Start and length of the runs of a set.
  std::vector<std::pair<int, int>> Collect(const std::vector<int>& iIndices, bool iIsClosed) {
    ZorAutoBaseSubIntervalSet set(&Oracle, 10, iIsClosed);
    for (const int index : iIndices) set.AddIndex(index, 1);
    std::vector<std::pair<int, int>> runs;
    for (int i = 1; i <= set.GetNbSubIntervals(); i++)
      runs.emplace_back(set.GetSubInterval(i).GetStart(), set.GetSubInterval(i).GetLength());
    return runs;
  }
  template <class Action>
  static bool Fails(const Action& iAction) {
    try {
      iAction();
    } catch (const ZorXHContext&) {
      return true;
    }
    return false;
  }

  ZorTopOracle Oracle{nullptr, ZorGetDefaultTolerance(), nullptr, nullptr};
};

TEST_F(SubIntervals, RunOverTheEndOfClosedPolyLines) {
  SubInterval run = Make(9, 3);
  EXPECT_EQ(IndicesOf(run), (std::vector<int>{9, 10, 1, 2}));
  EXPECT_EQ(run.GetLast(), 2);
  EXPECT_EQ(run.GetIndexAt(3), 1);
  EXPECT_EQ(run.GetNbIndices(), 4);
  // The first argument picks the end to count from. Three steps back from the last index, 2, are
  // 1, 10, 9, and two steps on from the first, 9, are 10, 1.
  EXPECT_EQ(run.GetIndexFromEnd(1, -3), 9);
  EXPECT_EQ(run.GetIndexFromEnd(-1, 2), 1);
  EXPECT_EQ(run.GetIndexFromEnd(-1, 3), 0);

  SubInterval loop = Make(3, 4, true, 4);
  EXPECT_TRUE(loop.IsFullLoop());
  // A full loop lists its start again at the end, yet counts each index once.
  EXPECT_EQ(IndicesOf(loop), (std::vector<int>{3, 4, 1, 2, 3}));
  EXPECT_EQ(loop.GetNbIndices(), 4);
  // Three steps reach all four points, and only the step back to the start is left out.
  EXPECT_TRUE(Make(3, 3, true, 4).IsAllButClosing());
}

TEST_F(SubIntervals, GrowAndJoin) {
  SubInterval far = Make(9, 3), run = Make(8, 1);
  const SubInterval start = Make(1, 3);
  // With true the call only tells whether the runs could be united. The length is still 3
  // afterwards.
  EXPECT_TRUE(far.Unite(&start, true));
  EXPECT_EQ(far.GetLength(), 3);
  EXPECT_TRUE(far.Unite(&start, false));
  EXPECT_EQ(IndicesOf(far), (std::vector<int>{9, 10, 1, 2, 3, 4}));

  run.ExtendTo(2, 1);
  EXPECT_EQ(IndicesOf(run), (std::vector<int>{8, 9, 10, 1, 2}));
  run = Make(8, 1);
  run.ExtendTo(6, -1);
  EXPECT_EQ(IndicesOf(run), (std::vector<int>{6, 7, 8, 9}));
  const SubInterval next = Make(9, 2);
  // The runs 6 to 9 and 9 to 1 share index 9, which is the last of the first run, so they fit at
  // that end only.
  EXPECT_FALSE(run.Concatenate(&next, -1, false));
  EXPECT_TRUE(run.Concatenate(&next, 1, false));
  EXPECT_EQ(run.GetLast(), 1);

  // From 3 to 5 are 2 steps and from 5 on to 3 are 8, so the arc starts at 5. For 2 and 7 both
  // arcs have 5 steps, and the first index is the start.
  for (const auto& [first, second, startOfArc, length] :
       std::vector<std::array<int, 4>>{{3, 5, 5, 8}, {2, 7, 2, 5}, {9, 1, 1, 8}, {1, 10, 1, 9}}) {
    run.SetToLongerArc(first, second);
    EXPECT_EQ(run.GetStart(), startOfArc);
    EXPECT_EQ(run.GetLength(), length);
  }
}

TEST_F(SubIntervals, AnswerForTheirEnds) {
  const SubInterval run = Make(4, 3, false), single = Make(5, 0, false), low = Make(3, 2, false);
  for (int index = 1; index <= 10; index++) {
    // An index belongs to a run in a direction if a step that way within the run arrives at it, so
    // 4 to 7 leaves out 4 going forward and 7 going back. A single index counts both ways.
    EXPECT_EQ(run.Contains(index, 1), index >= 5 && index <= 7) << index;
    EXPECT_EQ(run.Contains(index, -1), index >= 4 && index <= 6) << index;
    EXPECT_EQ(single.Contains(index, 1) && single.Contains(index, -1), index == 5) << index;
    EXPECT_EQ(low.CanAddIndex(index, 1), index == 6) << index;
    EXPECT_EQ(low.CanAddIndex(index, -1), index == 2) << index;
  }
  // The counter is shared by the whole program, so only its growth is compared. An index beyond
  // the line is refused with a notice, not an exception.
  const unsigned notices = ZorGetQelnullCount();
  EXPECT_FALSE(low.CanAddIndex(11, 1));
  EXPECT_EQ(ZorGetQelnullCount(), notices + 1);
}

// Against sets of indices and steps, for all pairs of runs of a small poly-line.
TEST_F(SubIntervals, RelateAsTheirIndicesDo) {
  constexpr int points = 6;
  std::vector<std::pair<SubInterval, std::vector<int>>> runs[2];
  for (const bool isClosed : {false, true})
    for (int start = 1; start <= points; start++)
      for (int length = 0; length < points && (isClosed || start + length <= points); length++)
        runs[isClosed].emplace_back(Make(start, length, isClosed, points), std::vector<int>());
  for (auto& group : runs)
    for (auto& [run, indices] : group) indices = IndicesOf(run);
  for (const auto& group : runs)
    for (const auto& [first, ofFirst] : group)
      for (const auto& [second, ofSecond] : group) {
        const auto shared =
            std::ranges::count_if(ofFirst, [&](int index) { return std::ranges::find(ofSecond, index) != ofSecond.end(); });
        EXPECT_EQ(first.Intersects(&second, false), shared > 0);
        // Copies, as sharing out the overlap changes both runs.
        SubInterval left = first, right = second;
        // On a closed line of 6, for example, 1 to 4 and 4 to 1 meet at both 1 and 4.
        if (first.OverlapsAtBothEnds(&second, false)) continue;                         // more than one stretch to share out
        if (shared == std::ssize(ofFirst) || shared == std::ssize(ofSecond)) continue;  // one would vanish
        EXPECT_EQ(left.ResolveOverlap(&right), shared > 0);
        EXPECT_FALSE(left.Intersects(&right, false));
        std::set<int> all(ofFirst.begin(), ofFirst.end()), kept;
        all.insert(ofSecond.begin(), ofSecond.end());
        for (const SubInterval* run : {&left, &right})
          for (const int index : IndicesOf(*run)) kept.insert(index);
        // No index may get lost: those shared before now belong to one of the two runs.
        EXPECT_EQ(kept, all);
        const auto difference = [&](const SubInterval& run, const std::vector<int>& before) {
          return static_cast<int>(before.size()) - run.GetNbIndices();
        };
        // Both give up the same number, or differ by one if the shared number is odd.
        EXPECT_LE(std::abs(difference(left, ofFirst) - difference(right, ofSecond)), 1);
      }
}

TEST_F(SubIntervals, SetsCollectIndicesIntoRuns) {
  using Runs = std::vector<std::pair<int, int>>;
  // The late 6 extends the run 3 to 5 but does not join it to 7.
  EXPECT_EQ(Collect({3, 4, 5, 7, 6}, false), (Runs{{3, 3}, {7, 0}}));
  // The second 1 comes after 10 and ties both stretches into one run over the end, 9 to 2.
  EXPECT_EQ(Collect({1, 2, 9, 10, 1}, true), (Runs{{9, 3}}));
  // Ten indices and the step back to 1 give a full loop of length 10.
  EXPECT_EQ(Collect({1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 1}, true), (Runs{{1, 10}}));
  const unsigned notices = ZorGetQelnullCount();
  EXPECT_EQ(Collect({0, 11}, true), Runs());
  // One notice for each of the two indices outside 1 to 10.
  EXPECT_EQ(ZorGetQelnullCount(), notices + 2);
}

TEST_F(SubIntervals, RefuseWhatBreaksTheirRules) {
  SubInterval open = Make(4, 3, false), closed = Make(4, 3);
  // In turn: an open line cannot loop, the start moves only on a full loop, 9 would leave a gap
  // after 7, going forward to 2 would pass the end of an open line, and open and closed runs do
  // not mix.
  EXPECT_TRUE(Fails([&] { open.SetFullLoop(); }));
  EXPECT_TRUE(Fails([&] { closed.SetLoopStart(2); }));
  EXPECT_TRUE(Fails([&] { open.AddIndex(9, 1); }));
  EXPECT_TRUE(Fails([&] { open.ExtendTo(2, 1); }));
  EXPECT_TRUE(Fails([&] { open.Unite(&closed, true); }));
  closed.SetFull();
  closed.SetLoopStart(2);
  // A full loop ends where it starts, so moving the start moves the last index as well.
  EXPECT_EQ(closed.GetLast(), 2);
  open.SetFull();
  EXPECT_EQ(open.GetNbIndices(), 10);
}

}  // namespace
