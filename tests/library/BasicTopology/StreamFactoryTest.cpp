/*
 * Checks the class that tells which library holds an operator, and the record objects that an
 * operator hands out. The first test gets a creator from a class name, lets it make the instance
 * and then asks that instance for libraries and identifiers.
 */
#include <gtest/gtest.h>

#include "Registration/ZorOperatorIds.h"
#include "ZorBrinopStreamFactory.h"
#include "ZorTopPointOperator.h"

static std::string LibraryOf(ZorExtQelReplay& iReplay, const char* iOperatorId) {
  char* name = nullptr;
  iReplay.GetSharedlibOfOperator(iOperatorId, name);
  // The callee allocates the name and leaves it to the caller: the unique_ptr frees it once the
  // returned string has copied the characters.
  const std::unique_ptr<char[]> library(name);
  return library.get();
}

TEST(StreamFactory, IsMadeByItsLateType) {
  const auto creator = ZorHandle<ZorICreateInstance>::Adopt(
      static_cast<ZorICreateInstance*>(ZorInstantiateInterface("ZorBrinopStreamFactory", ZorICreateInstance::ClassId())));
  ASSERT_TRUE(creator);
  void* made = nullptr;
  ASSERT_EQ(creator->CreateInstance(&made), S_OK);
  const auto replay = ZorHandle<ZorBrinopStreamFactory>::Adopt(static_cast<ZorBrinopStreamFactory*>(made));
  EXPECT_STREQ(replay->IsA(), "ZorBrinopStreamFactory");
  const char* const cases[][2] = {{"TopLineOperator", "ZorBrindle"},
                                  {"", "ZorBrindle"},
                                  {"NoOperator", "ZorBrindle"},
                                  {"FuzzySimplify", "ZorFuzzySurfaceOffset"},
                                  {"FuzzySurfaceOffset", "ZorFuzzySurfaceOffset"},
                                  {"FuzzySimplify1", "ZorBrindle"},
                                  {"PrasqShapeSelectFace", "ZorPrasqOperator"}};
  for (const auto& one : cases) EXPECT_EQ(LibraryOf(*replay, one[0]), one[1]);

  ZorListVal<ZorString> ids;
  ids.Append("before");
  // Appends to what the list holds, and ranks start at 1: "before" keeps rank 1 and 34 identifiers
  // take 2 to 35.
  replay->GetAvailableOperators(ids);
  ASSERT_EQ(ids.Size(), 35);
  EXPECT_STREQ(ids[1].GetText(), "before");
  EXPECT_STREQ(ids[2].GetText(), "TopPointOperator");
  EXPECT_STREQ(ids[30].GetText(), "TopGeodesicPtPt");
}

TEST(StreamFactory, OperatorsAnswerANewOneEachTime) {
  const std::unique_ptr<ZorTopPointOperator> point(ZorCreateTopPointOperator(nullptr, nullptr));
  EXPECT_STREQ(point->GetOperatorId().GetText(), "TopPointOperator");
  short first = 0, second = 0;
  const auto replay = ZorHandle<ZorExtQelReplay>::Adopt(point->IsRecordable(first, second));
  // Both records are held at once, so different addresses prove two objects and not reused memory.
  const auto other = ZorHandle<ZorExtQelReplay>::Adopt(point->IsRecordable(first, second));
  EXPECT_NE(replay, other);
  EXPECT_EQ(first, 1);
  EXPECT_EQ(second, 2);
}
