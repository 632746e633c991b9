/*
 * Fills a ZorPolyVoxelTree with points, a triangle and boxes, then looks them up by cell number,
 * by box query and by a walk from the root through the children. Elements are plain numbers that
 * the tests match with their own lists. MakeTree ties the removal of a tree to its pointer through
 * a custom deleter, while refused arguments go straight to the static creator.
 */
#include "mesh/ZorPolyVoxelTree.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>

namespace {

using Tree = std::unique_ptr<ZorPolyVoxelTree, void (*)(ZorPolyVoxelTree*)>;
Tree MakeTree(const ZorMathPoint& iLow, const ZorMathPoint& iHigh, const int (&iCounts)[3], int iDepth) {
  ZorMathBox box;
  box.AddInside(iLow);
  box.AddInside(iHigh);
  return {ZorPolyVoxelTree::CreatePolyVoxelTree(box, 8, iCounts[0], iCounts[1], iCounts[2], iDepth, 1),
          [](ZorPolyVoxelTree* tree) { ZorPolyVoxelTree::RemovePolyVoxelTree(tree); }};
}

// Cells count from 1, along x first, then y, then z: in this grid of 4 by 3 by 2, the first cell
// of the second layer is 1 + 4 * 3 = 13. Points outside go to the border cell beside them, so x =
// 99 in the second row gives 4 + 4 = 8.
TEST(VoxelTree, PutsPointsIntoTheirCells) {
  const Tree tree = MakeTree({0, 0, 0}, {4, 3, 2}, {4, 3, 2}, 2);
  ASSERT_EQ(tree->GetNumberOfVoxels(), 24);
  const struct {
    ZorMathPoint Point;
    int Cell;
  } cases[] = {{{0.5, 0.5, 0.5}, 1}, {{3.5, 0.5, 0.5}, 4}, {{0.5, 1.5, 0.5}, 5}, {{0.5, 0.5, 1.5}, 13},
               {{4, 3, 2}, 24},      {{-9, -9, -9}, 1},    {{99, 1.5, 0}, 8}};
  ZorPolyVoxelTree::Element element = 0;
  for (const auto& [point, cell] : cases) {
    tree->Insert(++element, point);
    EXPECT_EQ(tree->GetElements(cell).back(), element);
  }
  EXPECT_EQ(tree->GetElements(1).size(), 2u);
  EXPECT_TRUE(tree->IsEmpty(2));

  std::vector<int> cells;
  ZorMathBox box;
  box.AddInside(ZorMathPoint(1.5, 1.5, 0.5));
  box.AddInside(ZorMathPoint(2.5, 1.6, 1.5));
  tree->GetCells(box, cells);
  EXPECT_EQ(cells, (std::vector<int>{6, 7, 18, 19}));
  // The triangle itself doesn't touch cell 6, but its bounding box up to (1.9, 1.2) does, and that
  // decides.
  tree->Insert(77, ZorMathPoint(0.1, 0.1, 0.1), ZorMathPoint(1.9, 0.1, 0.1), ZorMathPoint(0.1, 1.2, 0.1));
  for (const int cell : {1, 2, 5, 6}) EXPECT_EQ(tree->GetElements(cell).back(), 77);
}

// Every box is found again by walking down the voxels that meet it, and stands in one that holds it whole.
TEST(VoxelTree, KeepsBoxesWhole) {
  const Tree tree = MakeTree({0, 0, 0}, {100, 100, 1}, {2, 2, 1}, 8);
  std::mt19937 random(1);
  std::uniform_real_distribution<double> place(0, 90), size(0, 10);
  std::vector<ZorMathBox> boxes(500);
  for (std::size_t number = 0; number < boxes.size(); number++) {
    const ZorMathPoint low(place(random), place(random), 0);
    boxes[number].AddInside(low);
    boxes[number].AddInside(low + ZorMathVector(size(random), number % 2 ? 0 : size(random), 1));
    tree->Insert(static_cast<ZorPolyVoxelTree::Element>(number), boxes[number]);
  }
  std::vector<int> found(boxes.size()), waiting = {tree->GetRoot()}, children;
  std::size_t inRoot = 0;
  while (!waiting.empty()) {
    const int voxel = waiting.back();
    waiting.pop_back();
    for (const ZorPolyVoxelTree::Element element : tree->GetElements(voxel)) {
      found[static_cast<std::size_t>(element)]++;
      EXPECT_TRUE(tree->GetBox(voxel).IsContaining(boxes[static_cast<std::size_t>(element)], 1e-12));
      // A tree that left the boxes in voxel 0 would pass the other checks, hence the limit of 125
      // out of 500 below.
      inRoot += voxel == 0;
    }
    tree->GetChildren(voxel, children);
    waiting.insert(waiting.end(), children.begin(), children.end());
  }
  EXPECT_TRUE(std::all_of(found.begin(), found.end(), [](int count) { return count == 1; }));
  EXPECT_LT(inRoot, boxes.size() / 4) << "most go deeper";
}

TEST(VoxelTree, IsRefusedWithoutCells) {
  EXPECT_EQ(ZorPolyVoxelTree::CreatePolyVoxelTree({}, 8, 1, 1, 1, 2, 1), nullptr);
  ZorMathBox box;
  box.AddInside(ZorMathPoint());
  EXPECT_EQ(ZorPolyVoxelTree::CreatePolyVoxelTree(box, 8, 1, 0, 1, 2, 1), nullptr);
}

}  // namespace
