/*
 * Checks that an output object writes to the std::ostream it was last given, and that version
 * flags follow the release number inside their name. The two outputs got from GetOut and GetErr
 * are shared by the whole process, so a test that swaps their streams puts the former ones back.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "stream/ZorQelOutput.h"
#include "stream/ZorQelVersionLevel.h"
#include "stream/ZorSoftwareConfiguration.h"

TEST(Output, WritesWhereItIsSentAndIsSilentWithoutStream) {
  std::ostringstream first, second;
  ZorQelOutput output(&first);
  output.SetSetprecisionFormat(12);
  output << "x = " << 1.0 / 3 << ZorString(" mm");
  // SetStream answers the stream it replaces, which is what a caller needs to restore it later.
  EXPECT_EQ(output.SetStream(nullptr), &first);
  output << "lost";
  output.SetStream(&second);
  output << 7;
  EXPECT_EQ(first.str(), "x = 0.333333333333 mm");
  EXPECT_EQ(second.str(), "7");
}

TEST(Output, SilencesErrorsWithIt) {
  ZorQelOutput &out = ZorQelOutput::GetOut(), &errors = ZorQelOutput::GetErr();
  std::ostream* const before = out.SetStream(nullptr);
  EXPECT_TRUE(errors.IsSilent());
  out.SetStream(before);
  EXPECT_FALSE(errors.IsSilent());
  std::ostringstream text;  // errors that go somewhere of their own
  std::ostream* const console = errors.SetStream(&text);
  out.SetStream(nullptr);
  errors << "wrong";
  out.SetStream(before);
  errors.SetStream(console);
  EXPECT_EQ(text.str(), "wrong");
}

// The name ending in 16SP9 is compared as 1609, so a level of 1608 falls short.
TEST(Configuration, FlagsFollowTheReleaseInTheirName) {
  ZorSoftwareConfiguration newest, before(1608), at(1609), undated(ZorQelVersionLevel_PolarExtremum_Point);
  EXPECT_TRUE(newest.IsFlagSet("VANTOR_HFR16SP9"));
  EXPECT_TRUE(at.IsFlagSet("VANTOR_HFR16SP9"));
  EXPECT_FALSE(before.IsFlagSet("VANTOR_HFR16SP9"));
  EXPECT_FALSE(undated.IsFlagSet("VANTOR_HFR16SP9"));
  EXPECT_FALSE(newest.IsFlagSet("VANTOR_HFR16"));
  EXPECT_EQ(GetQelLevel(nullptr), 0);
  EXPECT_EQ(GetQelLevel(&newest, "any"), ZorQelVersionLevel_Newest);
}
