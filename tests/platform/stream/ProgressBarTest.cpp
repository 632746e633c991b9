/*
 * Checks how a progress bar maps weighted steps and child bars onto one range from 0 to 100, and
 * how a refusal in the outer bar's OnProgress comes back to the child that reported.
 */
#include <gtest/gtest.h>

#include "stream/ZorQelProgressBar.h"

namespace {

class Shown : public ZorQelProgressBar {
 public:
  std::vector<double> Seen;
  double StopAt = 1000;

 protected:
  bool OnProgress(double iProgress) override {
    Seen.push_back(iProgress);
    return iProgress < StopAt;
  }
};

TEST(ProgressBar, StepsAndChildBarsShareTheWholeByWeight) {
  Shown bar;
  // Weights 1 and 3 give step -2 the range 0 to 25 and step 7 the range 25 to 100.
  bar.AddStep(-2, 1);
  bar.AddStep(7, 3);
  bar.StartStep(-2, 5);
  bar.SetSubstep(2);
  EXPECT_DOUBLE_EQ(bar.GetProgress(), 10);
  ZorQelProgressBar child(&bar);
  child.SetProgress(50);  // not started on any step yet
  EXPECT_DOUBLE_EQ(bar.GetProgress(), 10);
  ZorQelProgressBar part(&bar);
  bar.StartStepWithChildBar(7, &part);
  EXPECT_DOUBLE_EQ(bar.GetProgress(), 25);
  part.AddStep(1, 1);
  part.AddStep(2, 1);
  part.StartStep(1, 3);
  part.SetSubstep(3);
  // Half of part's share: 25 + 75 / 2.
  EXPECT_DOUBLE_EQ(bar.GetProgress(), 62.5);
  part.SetSubstep(1);  // never back
  EXPECT_DOUBLE_EQ(bar.GetProgress(), 62.5);
  part.ForceComplete();
  EXPECT_DOUBLE_EQ(bar.GetProgress(), 100);
  EXPECT_EQ(bar.Seen, (std::vector<double>{10, 25, 62.5, 100}));
}

TEST(ProgressBar, AStopReachesTheInnermostBar) {
  Shown bar;
  bar.StopAt = 30;
  ZorQelProgressBar child;
  child.SetParentProgressBar(&bar, 0, 50);
  EXPECT_EQ(child.SetProgress(1, 2), 1);
  EXPECT_FALSE(child.IsStopRequested());
  // In the parent this is 35, beyond StopAt.
  EXPECT_EQ(child.SetProgress(70), 0);
  EXPECT_TRUE(child.IsStopRequested());
}

}  // namespace
