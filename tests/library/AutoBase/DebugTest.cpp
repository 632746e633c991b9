#include <gtest/gtest.h>

#include <cstdlib>
#include <regex>
#include <sstream>

#include "ZorAUTOOPDEBUG.h"

namespace {

// The variables, in debug mode, until the end of the block.
class Switched {
 public:
  explicit Switched(std::vector<std::string> iNames, bool iDebugMode = true) : _Names(std::move(iNames)) {
    if (iDebugMode) _Names.emplace_back("ZorMathDebugMode");
    for (const std::string& name : _Names) setenv(name.c_str(), "1", 1);
    ZorAUTOOPDEBUG::Init();
  }
  ~Switched() {
    for (const std::string& name : _Names) unsetenv(name.c_str());
    ZorAUTOOPDEBUG::Init();
  }

 private:
  std::vector<std::string> _Names;
};

TEST(AutomaticOperatorsDebug, SwitchesActInDebugModeFromInitToInit) {
  {
    const Switched outside({"ZorAutoFilletCoupling"}, false);
    EXPECT_FALSE(ZorAUTOOPDEBUG::IsCldMatchingDebugEnabled());
  }
  const Switched on({"ZorAutoFilletCoupling"});
  unsetenv("ZorAutoFilletCoupling");
  EXPECT_TRUE(ZorAUTOOPDEBUG::IsCldMatchingDebugEnabled());
  EXPECT_TRUE(ZorAUTOOPDEBUG::IsNoCleanNewerUnusedEnabled());
  EXPECT_TRUE(ZorAUTOOPDEBUG::ShouldKeepInputBodyVisible());
  EXPECT_FALSE(ZorAUTOOPDEBUG::IsNoCleanDebugEnabled());
  EXPECT_FALSE(ZorAUTOOPDEBUG::IsShowPolyhedronEnabled());
  ZorAUTOOPDEBUG::Init();
  EXPECT_FALSE(ZorAUTOOPDEBUG::IsCldMatchingDebugEnabled());
}

TEST(AutomaticOperatorsDebug, ReportsTheTimeOfEachOperator) {
  std::ostringstream text;
  ZorQelOutput output(&text);
  ZorAUTOOPDEBUG::DisplayOperatorsCumulatedCPU(output);
  EXPECT_EQ(text.str(), "");

  const Switched on({"ZorAutoBasePerfo"});
  for (const char* name : {"ZorHybAssemble", "ZorThick", "ZorHybAssemble"}) {
    ZorAUTOOPDEBUG::CallOperator(name);
    for (const ZorTimer timer; timer.GetCpu() < 0.002;) {
    }
    ZorAUTOOPDEBUG::EndCallOperator(name);
    ZorAUTOOPDEBUG::EndCallOperator(name);  // without a call
  }
  ZorAUTOOPDEBUG::DisplayOperatorsCumulatedCPU(output);
  const std::string number = "(-?[0-9.]+(?:e-?[0-9]+)?)",
                    time = ", cumulated CPU time = " + number + " ms \\(" + number + " %\\)\n";
  std::smatch figures;
  const std::string report = text.str();
  ASSERT_TRUE(std::regex_match(report, figures,
                               std::regex("\nTOTAL TIME : " + number + " ms\nNB OF CALLS, CUMULATED CPU TIME / OPERATOR\n" +
                                          "ZorHybAssemble : number of calls = 2" + time + "ZorThick : number of calls = 1" +
                                          time + "CPU TIME SPENT IN GENERAL CODE : " + number + " %\n")))
      << report;
  const auto figure = [&](std::size_t place) { return std::stod(figures[place]); };
  EXPECT_GE(figure(2), 4);
  EXPECT_GE(figure(4), 2);
  EXPECT_NEAR(figure(3), 100 * figure(2) / figure(1), 0.01);
  EXPECT_NEAR(figure(6), 100 - figure(3) - figure(5), 0.01);
}

TEST(AutomaticOperatorsDebug, SilencedOutputComesBackAfterNestedCalls) {
  const Switched on({"ZorAutoFilletNoSpam"});
  std::ostringstream text;
  std::ostream* const standard = ZorQelOutput::GetOut().SetStream(&text);
  ZorAUTOOPDEBUG::CallOperator("Outer");
  ZorQelOutput::GetOut() << "a";
  ZorAUTOOPDEBUG::CallOperator("Inner");
  ZorAUTOOPDEBUG::EndCallOperator("Inner");
  ZorAUTOOPDEBUG::EndCallOperator("Outer");
  ZorQelOutput::GetOut() << "b";
  ZorAUTOOPDEBUG::CallOperator("Heard", 1);
  ZorQelOutput::GetOut() << "c";
  ZorAUTOOPDEBUG::EndCallOperator("Heard");
  EXPECT_EQ(ZorQelOutput::GetOut().SetStream(standard), &text);
  EXPECT_EQ(text.str(), "bc");
}

}  // namespace
