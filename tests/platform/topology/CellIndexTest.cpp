#include "topology/ZorCellIndex.h"

#include <gtest/gtest.h>

#include <array>

// Lists from callers hold nulls: they have no number, and take none from those that come later.
TEST(CellIndex, NullIsNoEntry) {
  ZorCellIndex index;
  const std::array<int, 100> keys{};
  index[nullptr] = 7;
  EXPECT_FALSE(index.Add(nullptr));
  for (const int& key : keys) EXPECT_TRUE(index.Add(&key));
  EXPECT_EQ(index.Find(nullptr), ZorCellIndex::Absent);
  EXPECT_EQ(index.GetSize(), keys.size());
}
