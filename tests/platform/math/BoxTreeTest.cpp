/*
 * Compares ZorBoxTree with a plain loop over the same boxes, for those that meet a box and for
 * those near a point. Both must give the same indices in the same order.
 */
#include <gtest/gtest.h>

#include <random>

#include "math/ZorBoxTree.h"

namespace {

// Some of them empty, some alike.
std::vector<ZorMathBox> MakeBoxes(int iCount) {
  std::mt19937 random(5);
  std::uniform_int_distribution<int> place(0, 20), size(0, 4);
  std::vector<ZorMathBox> boxes(static_cast<std::size_t>(iCount));
  for (ZorMathBox& box : boxes) {
    // About one in five stays empty but keeps its index, so the tree must skip it without shifting
    // the others.
    if (size(random) == 0) continue;
    const ZorMathPoint low(place(random), place(random), place(random));
    box.AddInside(low);
    box.AddInside(low + ZorMathVector(size(random), size(random), size(random)));
  }
  return boxes;
}

TEST(BoxTree, AnswersAsAllBoxesOneByOne) {
  std::mt19937 random(6);
  std::uniform_real_distribution<double> place(-3, 27);
  for (const int count : {0, 1, 2, 300}) {
    const std::vector<ZorMathBox> boxes = MakeBoxes(count);
    const ZorBoxTree tree(boxes);
    for (int trial = 0; trial < 50; ++trial) {
      const ZorMathPoint point(place(random), place(random), place(random));
      ZorMathBox other;
      other.AddInside(point);
      other.Inflate(3);
      const double bound = 6;
      std::vector<int> meeting;
      std::vector<std::pair<double, int>> near, visited;
      for (int i = 0; i < count; ++i) {
        const ZorMathBox& box = boxes[static_cast<std::size_t>(i)];
        if (box.IsIntersecting(other, 0)) meeting.push_back(i);
        if (const double distance = box.DistanceTo(point); distance <= bound) near.emplace_back(distance, i);
      }
      // Equal distances are ordered by index, and the tree has to visit them that way too.
      std::ranges::sort(near);
      EXPECT_EQ(tree.FindMeeting(other), meeting);
      // The first limit is beyond any distance here, yet below the ZorMathInfinite that empty
      // boxes give. What the visitor returns then narrows the search to 6.
      tree.VisitNear(point, ZorMathInfinite / 2, [&](int box, double distance) {
        visited.emplace_back(distance, box);
        return bound;
      });
      // With nothing within 6, the tree may still report a box further off before the visitor has
      // narrowed the limit.
      if (near.empty()) continue;
      EXPECT_EQ(visited, near);
    }
  }
}

}  // namespace
