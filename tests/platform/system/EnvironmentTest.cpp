/*
 * Checks that ZorGetEnv reads the environment at any time, while the lookups and channels of
 * ZorMathDebug answer only when ZorMathDebugMode is set.
 */
#include "system/ZorEnvironment.h"

#include <gtest/gtest.h>

#include <cstdlib>

TEST(Environment, SwitchesAnswerInDebugModeAlone) {
  setenv("BrindleTestSwitch", "2", 1);
  unsetenv("ZorMathDebugMode");
  EXPECT_STREQ(ZorGetEnv("BrindleTestSwitch"), "2");
  EXPECT_EQ(ZorMathDebug::_integerGetEnv("BrindleTestSwitch"), 0);
  EXPECT_EQ(ZorMathDebug::_stringGetEnv("BrindleTestSwitch"), nullptr);
  EXPECT_EQ(ZorMathDebug::CreateChannel("TestChannel", "", 0, "STDERR", 1024), nullptr);

  setenv("ZorMathDebugMode", "1", 1);
  EXPECT_EQ(ZorMathDebug::_integerGetEnv("BrindleTestSwitch"), 2);
  EXPECT_STREQ(ZorMathDebug::_stringGetEnv("BrindleTestSwitch"), "2");
  EXPECT_EQ(ZorMathDebug::_stringGetEnv("BrindleOtherSwitch"), nullptr);
  const ZorMathDebug* const channel = ZorMathDebug::CreateChannel("TestChannel", "", 0, "STDERR", 1024);
  ASSERT_NE(channel, nullptr);
  EXPECT_FALSE(channel->IsActive());
  // A channel is switched by the variable with its own name, looked up at each question and not
  // just when the channel is made.
  setenv("TestChannel", "1", 1);
  EXPECT_TRUE(channel->IsActive());
  unsetenv("TestChannel");
  unsetenv("ZorMathDebugMode");
  unsetenv("BrindleTestSwitch");
}
