/*
 * Checks the list classes, whose entries are counted from 1, above all when an argument is an
 * entry of the list being changed or that list itself.
 */
#include "system/ZorList.h"

#include <gtest/gtest.h>

namespace {

ZorListVal<int> List(std::initializer_list<int> iEntries) {
  ZorListVal<int> list;
  for (int entry : iEntries) list.Append(entry);
  return list;
}
std::vector<int> Entries(const ZorListVal<int>& iList) { return {iList.begin(), iList.end()}; }

}  // namespace

// Entries and lists given to a list may be its own.
TEST(List, TakesItsOwnEntries) {
  ZorListVal<int> list = List({3, 1, 3, 2});
  // The argument refers into the list, whose entries move during the insertion; the 2 must arrive
  // all the same.
  list.Insert(1, list[4]);
  EXPECT_EQ(Entries(list), (std::vector{2, 3, 1, 3, 2}));
  list.Remove(list[2]);
  EXPECT_EQ(Entries(list), (std::vector{2, 1, 2}));
  // Only the three entries present at the start are added.
  list.Append(list);
  EXPECT_EQ(Entries(list), (std::vector{2, 1, 2, 2, 1, 2}));
  list.RemoveDuplicates();
  EXPECT_EQ(Entries(list), (std::vector{2, 1}));
  list.Remove(list);
  EXPECT_EQ(list.Size(), 0);
}

TEST(List, IntersectKeepsOrderAndRepetitions) {
  ZorListVal<int> list = List({5, 1, 5, 4, 2});
  list.Intersect(List({2, 5, 9}));
  EXPECT_EQ(Entries(list), (std::vector{5, 5, 2}));
  EXPECT_EQ(list.Locate(2), 3);
  // 0 means not found.
  EXPECT_EQ(list.Locate(1), 0);
}

TEST(List, QuickSortHandsPointersToEntries) {
  int values[] = {4, 2, 3};
  ZorRawCollPV pointers;
  for (int& value : values) pointers.Append(&value);
  pointers.QuickSort([](const void* iFirst, const void* iSecond) {
    // The entries are pointers and the comparison gets pointers to them, hence two dereferences.
    return **static_cast<int* const*>(iFirst) - **static_cast<int* const*>(iSecond);
  });
  EXPECT_EQ(pointers[1], &values[1]);
  EXPECT_EQ(pointers[3], &values[0]);
}
