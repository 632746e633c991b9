#include <gtest/gtest.h>

#include <cctype>
#include <thread>

#include "support/Creations.h"
#include "support/LostMemory.h"
#include "topology/ZorBodyQueries.h"
#include "topology/ZorOperatorDoor.h"

namespace {

class BadArguments : public testing::TestWithParam<Creation> {};

std::string NameOf(const testing::TestParamInfo<Creation>& iInfo) {
  std::string name;
  for (const char letter : iInfo.param.Name) name += std::isalnum(static_cast<unsigned char>(letter)) ? letter : '_';
  return name;
}

}  // namespace

// With every argument bad in every way, one at a time: an error of ours, no operator or no result, or one that the model can
// hold. Nothing else leaves, and nothing runs on for ever.
TEST_P(BadArguments, AreRefusedOrTaken) {
  if (IsLostMemoryCounted && GetParam().Name == "ZorThickSurfacePlus")
    GTEST_SKIP() << "the engine loses some where it refuses an offset";
  for (int argument = -1; argument < GetParam().Arguments; argument++)
    for (int way = 0;; way++) {
      CreationInputs inputs;
      const auto look = [&](const ZorBody* result) {
        // Points are stored where they are told.
        if (!result || result->IsInfinite() || GetParam().Name == "ZorCreateTopPointXYZ" || result->GetNumberOfDomains() == 0)
          return;
        ASSERT_TRUE(inputs.Factory->Contains(result) || inputs.Other->Contains(result));
        const ZorMathBox& box = result->GetBoundingBox();
        EXPECT_TRUE(ZorIsWithinModel(inputs.Factory, box.GetLow()) && ZorIsWithinModel(inputs.Factory, box.GetHigh()));
      };
      SCOPED_TRACE("argument " + std::to_string(argument + 1) + ", way " + std::to_string(way + 1));
      try {
        if (!GetParam().Call(inputs, argument, way, look)) break;
      } catch (const ZorXHContext& refused) {
        EXPECT_GE(argument, 0) << refused.what();
        ZorRemoveShownBodies(*refused.Get());
      } catch (const std::exception& foreign) {
        ADD_FAILURE() << foreign.what();
      }
      // The errors of its skins, which callers may ask for, show bodies too.
      const bool hasOtherErrors = GetParam().Name == "ZorCreateTopHybridVariableOffset";
      EXPECT_TRUE(inputs.CountLeftovers() == 0 || hasOtherErrors);
    }
}

// Sound arguments, but a caller who asks too early, runs again, and removes results in between.
TEST_P(BadArguments, AreNoneWhenOperatorsRunAgain) {
  for (const bool removesResults : {false, true}) {
    SCOPED_TRACE(removesResults);
    CreationInputs inputs;
    inputs.Runs = 3;
    inputs.AsksBeforeRun = true;
    inputs.RemovesResults = removesResults;
    const auto look = [&](const ZorBody* result) {
      ASSERT_TRUE(!result || inputs.Factory->Contains(result) || inputs.Other->Contains(result));
    };
    try {
      GetParam().Call(inputs, -1, 0, look);
    } catch (const ZorXHContext& refused) {  // a second run may be
      ZorRemoveShownBodies(*refused.Get());
    } catch (const std::exception& foreign) {
      ADD_FAILURE() << foreign.what();
    }
    EXPECT_EQ(inputs.CountLeftovers(), 0);
  }
}

// A run that was stopped leaves its operator as it was. Unfolding is for one run alone.
TEST_P(BadArguments, AreNoneAfterAStoppedRun) {
  bool hasResult[2] = {};
  for (const bool stops : {false, true}) {
    CreationInputs inputs;
    inputs.StopsFirstRun = stops;
    GetParam().Call(inputs, -1, 0, [&](const ZorBody* result) { hasResult[stops] = result != nullptr; });
    EXPECT_EQ(inputs.CountLeftovers(), 0);
  }
  const bool runsOnce = GetParam().Name == "ZorCreateTopFrFShellUnfold" || GetParam().Name == "ZorCreateTopShellExpansion";
  EXPECT_EQ(hasResult[1], hasResult[0] && !runsOnce);
}
INSTANTIATE_TEST_SUITE_P(Of, BadArguments, testing::ValuesIn(GetAllCreations()), NameOf);

// Each in factories of its own, with nothing in common but the library.
TEST(CreationFunctions, RunInSeveralThreads) {
  const auto runAll = [](std::vector<ZorString>& oRefusals) {
    for (const Creation& creation : GetAllCreations()) {
      CreationInputs inputs;
      try {
        creation.Call(inputs, -1, 0, [](ZorBody*) {});
      } catch (const ZorXHContext& refused) {
        oRefusals.push_back(refused.Get()->GetMessage());
      }
    }
  };
  std::vector<ZorString> refusals[3];
  std::vector<std::thread> threads;
  for (std::vector<ZorString>& own : refusals) threads.emplace_back(runAll, std::ref(own));
  for (std::thread& thread : threads) thread.join();
  for (const std::vector<ZorString>& own : refusals) EXPECT_TRUE(own.empty()) << own.front().GetText();
}
