/*
 * Runs the debug helper through its static functions and checks what it prints, counts and builds.
 * Its state outlives a single test, so the tests turn switches on through Switched, whose
 * destructor unsets the variables and calls Init again. The switches are environment variables,
 * and changing one takes effect at the next Init. Calls of operators are reported as begun and
 * ended by name, and output goes to a string stream so that it can be compared.
 */
#include <gtest/gtest.h>

#include <cstdio>
#include <sstream>
#include <thread>

#include "DebugSwitches.h"
#include "persistent/ZorPersistentBody.h"
#include "support/Bodies.h"
#include "support/Solids.h"

namespace {

TEST(AutomaticOperatorsDebug, SwitchesActInDebugModeFromInitToInit) {
  {
    // The variable is set but the debug mode is not, and then the switch stays off.
    const Switched outside({"ZorAutoFilletCoupling"}, false);
    EXPECT_FALSE(ZorAUTOOPDEBUG::IsCldMatchingDebugEnabled());
  }
  const Switched on({"ZorAutoFilletCoupling"});
  // Init has already read the variable, so removing it changes nothing until Init runs again
  // below.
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
    // Burns processor time instead of sleeping, because the report counts CPU time: two calls of 2
    // ms give at least 4 ms for the first operator.
    for (const ZorTimer timer; timer.GetCpu() < 0.002;) {
    }
    ZorAUTOOPDEBUG::EndCallOperator(name);
    ZorAUTOOPDEBUG::EndCallOperator(name);  // without a call
  }
  ZorAUTOOPDEBUG::DisplayOperatorsCumulatedCPU(output);
  double total = 0, joining = 0, joiningShare = 0, offset = 0, offsetShare = 0, rest = 0;
  int length = 0;
  const std::string report = text.str();
  // %n stores the length only if everything before it matched, so a length equal to the size of
  // the report proves that the whole text has this form. On a mismatch it stays 0 and the
  // assertion prints the report.
  std::sscanf(report.c_str(),
              "\nTOTAL TIME : %lf ms\nNB OF CALLS, CUMULATED CPU TIME / OPERATOR\n"
              "ZorHybAssemble : number of calls = 2, cumulated CPU time = %lf ms (%lf %%)\n"
              "ZorThick : number of calls = 1, cumulated CPU time = %lf ms (%lf %%)\nCPU TIME SPENT IN GENERAL CODE : %lf %%\n%n",
              &total, &joining, &joiningShare, &offset, &offsetShare, &rest, &length);
  ASSERT_EQ(length, static_cast<int>(report.size())) << report;
  EXPECT_GE(joining, 4);
  EXPECT_GE(offset, 2);
  EXPECT_NEAR(joiningShare, 100 * joining / total, 0.01);
  EXPECT_NEAR(rest, 100 - joiningShare - offsetShare, 0.01);
}

TEST(AutomaticOperatorsDebug, ARunInAnotherThreadForgetsNothing) {
  const Switched on({"ZorAutoBasePerfo"});
  ZorAUTOOPDEBUG::CallOperator("ZorThick");
  // Joining here makes the other thread's Init finish between the beginning and the end of the
  // call, which must still be counted.
  std::thread(ZorAUTOOPDEBUG::Init).join();
  ZorAUTOOPDEBUG::EndCallOperator("ZorThick");
  std::ostringstream text;
  ZorQelOutput output(&text);
  ZorAUTOOPDEBUG::DisplayOperatorsCumulatedCPU(output);
  EXPECT_NE(text.str().find("ZorThick : number of calls = 1"), std::string::npos) << text.str();
}

TEST(AutomaticOperatorsDebug, SilencedOutputComesBackAfterNestedCalls) {
  const Switched on({"ZorAutoFilletNoSpam"});
  std::ostringstream text;
  // SetStream returns the stream that was in use. It is kept so that the shared output can be
  // given back before the local stream is destroyed.
  std::ostream* const standard = ZorQelOutput::GetOut().SetStream(&text);
  ZorAUTOOPDEBUG::CallOperator("Outer");
  ZorQelOutput::GetOut() << "a";
  ZorAUTOOPDEBUG::CallOperator("Inner");
  ZorAUTOOPDEBUG::EndCallOperator("Inner");
  ZorAUTOOPDEBUG::EndCallOperator("Outer");
  ZorQelOutput::GetOut() << "b";
  // With 1 as second argument the call leaves the output audible, so "c" arrives while the "a"
  // written inside Outer is lost.
  ZorAUTOOPDEBUG::CallOperator("Heard", 1);
  ZorQelOutput::GetOut() << "c";
  ZorAUTOOPDEBUG::EndCallOperator("Heard");
  EXPECT_EQ(ZorQelOutput::GetOut().SetStream(standard), &text);
  EXPECT_EQ(text.str(), "bc");
}

TEST(AutomaticOperatorsDebug, GroupsOfCellsBecomeBodies) {
  const TestFactory factory = MakeFactory();
  ZorAutoBaseThreadContext context(factory.get());
  ZorPersistentCellFactory cells(nullptr);
  ZorPersistentBody* const body =
      cells.CreatePersistentBody(&context, MakeBox(factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(1, 2, 3)));
  body->CreateCellsFromZorBody(&context);
  ZorListPtrZorPersistentFace faces;
  body->GetAllFaces(faces);
  ZorAUTOOPDEBUG::Init();
  ZorAUTOOPDEBUG::AddCell(5, faces[1]);
  ZorAUTOOPDEBUG::AddCell(2, faces[3]);
  ZorAUTOOPDEBUG::AddCell(5, faces[2]);
  ZorAUTOOPDEBUG::AddShell(2, nullptr);
  // Marks the present end of the persistent tags: bodies made from here on are found under the
  // tags that follow.
  const ZorBody* const before = factory->CreateBody();
  ZorAUTOOPDEBUG::CreateGroupBodies(&context, body);
  ZorAUTOOPDEBUG::Init();
  std::vector<std::pair<std::string, int>> groups;
  for (long tag = before->GetPersistentTag() + 1L; tag < before->GetPersistentTag() + 100L; ++tag)
    if (const auto* const group = dynamic_cast<const ZorBody*>(factory->FindObject(tag)))
      groups.emplace_back(group->GetName(), group->GetCells(2).Size());
  // The groups come in the order in which their numbers were first used, 5 before 2, and the null
  // shell adds nothing to group 2.
  EXPECT_EQ(groups, (std::vector<std::pair<std::string, int>>{{"Group 5", 2}, {"Group 2", 1}}));
}

}  // namespace
