#include <gtest/gtest.h>

#include <cstdlib>

#include "Registration/ZorBrindleLoad.h"

// The library reads its switches while it is loaded, so each case needs a process of its own: a death test starts the program
// again, in the environment that was set before.
static int ReadSwitches() {
  return ZorSwitch.DebugGeodesicPtPtOp * 1 + ZorSwitch.UnFoldedAero_ForceQualityImprovement * 2 +
         ZorSwitch.UnFoldedAero_QualityImprovementMarching * 4 + (ZorSwitch.ZorOffset_BorderDerivationCleaner == 7) * 8 +
         (ZorSwitch.ForceQuickComputation != nullptr) * 16 + (ZorTrace.ZorAFSHOW != nullptr) * 32 +
         ZorSwitch.ZorRegularisator * 64;
}

TEST(Registrations, SwitchesCountInDebugModeAlone) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  setenv("DebugGeodesicPtPtOp", "2", 1);                   // anything but 0
  setenv("UnFoldedAero_ForceQualityImprovement", "2", 1);  // only 1 counts
  setenv("UnFoldedAero_QualityImprovementMarching", "1", 1);
  setenv("ZorOffset_BorderDerivationCleaner", "7", 1);
  setenv("ForceQuickComputation", "", 1);
  setenv("ZorRegularisator", "", 1);  // counts always
  unsetenv("ZorMathDebugMode");
  EXPECT_EXIT(std::_Exit(ReadSwitches()), testing::ExitedWithCode(64), "");
  setenv("ZorMathDebugMode", "1", 1);
  EXPECT_EXIT(std::_Exit(ReadSwitches()), testing::ExitedWithCode(1 + 4 + 8 + 16 + 32 + 64), "");
  unsetenv("ZorMathDebugMode");
}

TEST(Registrations, AttributesAreKnownByName) {
  const struct {
    const ZorQelAttrId& Id;
    const char* Name;
    bool IsStreamed;
  } cases[] = {{ZorAttributeId.ZorFaceAutoBaseAttr, "ZorFaceAutoBaseAttr", false},
               {ZorAttributeId.ZorVLXAutoBaseCheckData, "ZorVLXAutoBaseCheckData", true},
               {ZorAttributeId.ZorWyb_ArrayAttribute, "ZorWyb_ArrayAttribute", true},
               {ZorAttributeId.ZorWallThicknessVertexAttribute, "ZorWallThicknessVertexAttribute", false}};
  for (const auto& one : cases) {
    EXPECT_NE(one.Id.GetNumber(), 0);
    EXPECT_EQ(ZorQelAttrId::Find(one.Name), one.Id);
    EXPECT_EQ(one.Id.IsStreamed(), one.IsStreamed);
  }
}
