/*
 * Checks the object that a run asks about its switches, errors, progress, warnings and traces. The
 * fixture builds a configuration, a context and a cell factory, and hands them to one oracle,
 * which googletest makes afresh for each test. Callers put things in, such as a bar, an error or a
 * master operator, and the tests look at what comes out at the other end. Warnings and errors are
 * counted objects, so the tests also settle who releases them.
 */
#include <gtest/gtest.h>

#include "persistent/ZorTopOracle.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/Solids.h"

namespace {

class Oracle : public testing::Test {
 protected:
  // The order of these members matters: the context needs the factory, the cells need the
  // configuration and the oracle needs all of them. They are destroyed in the opposite order, so
  // the oracle goes first.
  TestFactory Factory = MakeFactory();
  ZorHandle<ZorSoftwareConfiguration> Configuration =
      ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(1805));
  ZorAutoBaseThreadContext Context{Factory.get()};
  ZorPersistentCellFactory Cells{Configuration};
  ZorTopOracle Asked{Configuration, ZorGetTolerance(Factory.get()), &Context, &Cells};
};

TEST_F(Oracle, SwitchesFollowTheConfiguration) {
  EXPECT_TRUE(Asked.IsSwitchActive(ZorQelVersionLevel_Fillet_R18SP5));
  EXPECT_FALSE(Asked.IsSwitchActive(ZorQelVersionLevel_Fillet_R18SP6));
}

TEST_F(Oracle, KeepsTheFirstError) {
  EXPECT_TRUE(Asked.NoErrorAttached());
  Asked.AttachError(new ZorTopOpInError(1, "First", "Catalog"));
  // The second error is dropped, not queued: the message found below is still the first one.
  Asked.AttachError(new ZorTopOpInError(2, "Second", "Catalog"), 1);
  EXPECT_FALSE(Asked.NoErrorAttached());
  // Taking hands the error over and empties the oracle. The count is 1, so the caller holds the
  // last reference and must flush it; a second call gives null.
  ZorError* const error = Asked.TakeAttachedError();
  EXPECT_STREQ(error->GetMsgId(), "First");
  EXPECT_EQ(error->GetReferenceCount(), 1u);
  error->Flush();
  EXPECT_EQ(Asked.TakeAttachedError(), nullptr);
}

TEST_F(Oracle, AStopOfTheCallersBarInterruptsTheRun) {
  const auto bar = ZorHandle<ZorQelProgressBar>::Adopt(new ZorQelProgressBar);
  Asked.SetQelProgressBar(bar);
  Asked.ReadProgressBar()->SetProgress(40);
  EXPECT_DOUBLE_EQ(bar->GetProgress(), 40);
  Asked.CheckForInterruption();
  // The stop is set on the caller's own bar, not on the one that the oracle gives out. The next
  // check has to see it and throw.
  bar->RequestStop();
  try {
    Asked.CheckForInterruption();
    FAIL() << "goes on";
  } catch (ZorXHContext& caught) {
    EXPECT_TRUE(caught.Get()->IsAKindOf("ZorQelInterruptionError"));
  }
}

TEST_F(Oracle, ASecondRunShowsItsProgressAnew) {
  for (int run = 1; run <= 2; ++run) {
    const auto bar = ZorHandle<ZorQelProgressBar>::Adopt(new ZorQelProgressBar);
    Asked.SetQelProgressBar(bar, 10, 50);
    // The steps weigh 1 and 3 in the range from 10 to 50. The first one takes a quarter of 40, so
    // the bar stands at 10 + 10 = 20 when the second one starts.
    Asked.ReadProgressBar()->AddStep(0, 1);
    Asked.ReadProgressBar()->AddStep(1, 3);
    Asked.ReadProgressBar()->StartStep(0);
    Asked.ReadProgressBar()->StartStep(1, 2);
    EXPECT_DOUBLE_EQ(bar->GetProgress(), 20);
    Asked.ReadProgressBar()->ForceComplete();
    EXPECT_DOUBLE_EQ(bar->GetProgress(), 50);
    Asked.ReadProgressBar()->RequestStop();  // ends that run alone
  }
  // Without a bar there is nothing to interrupt, even though the last run was asked to stop.
  Asked.SetQelProgressBar(nullptr);
  Asked.CheckForInterruption();
}

class Silent : public ZorTopOperator {
 public:
  using ZorTopOperator::ZorTopOperator;
  int RunOperator() override { return 0; }
};

TEST_F(Oracle, WarningsReachTheMasterOperatorWhenTheyAreSent) {
  Silent master(Factory.get());
  master.SetWarningMode(701);
  Asked.SetMasterOperator(&master);
  const auto diagnosis = ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis("Thin", "Catalog"));
  Asked.SendWarning(diagnosis);
  // Sending only stores the warning. The master operator has none until the stored ones are really
  // sent.
  EXPECT_EQ(master.GetWarning(), nullptr);
  Asked.ReallySendWarnings();
  ZorTopOpInError* const warning = master.GetWarning();
  ASSERT_NE(warning, nullptr);
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  warning->GetDiagnosisList(diagnoses, 1);
  EXPECT_EQ(diagnoses.Size(), 1);
  warning->Flush();
}

// With the bodies that they show.
TEST_F(Oracle, WarningsAreDroppedByTheirNumbers) {
  Silent master(Factory.get());
  master.SetWarningMode(701);
  Asked.SetMasterOperator(&master);
  // Each call of send makes a body, so the number of objects tells whether a dropped warning has
  // taken its body along.
  const int before = Factory->GetNumberOfObjects();
  const auto send = [&](const char* key) {
    const auto warning = ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis(key, "Catalog"));
    warning->SetLocation(Factory->CreateBody(), {}, 0);
    Asked.SendWarning(warning);
  };
  for (const char* key : {"TooMany_6121", "Few_121", "TooMany_6121"}) send(key);
  // Takes away both warnings whose key ends in 6121. Few_121 stays, so the whole number is
  // compared and not just its last digits.
  Asked.RemoveWarning(6121);
  Asked.ActivateWarnings(false);
  send("Unheard_1");
  Asked.ReallySendWarnings();
  ZorTopOpInError* const warning = master.GetWarning();
  ASSERT_NE(warning, nullptr);
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  warning->GetDiagnosisList(diagnoses, 1);
  ASSERT_EQ(diagnoses.Size(), 1);
  EXPECT_STREQ(diagnoses[1]->GetMsgId(), "Few_121");
  warning->Flush();
  // Of the four bodies only that of Few_121 is left: two went with their removed warnings, one
  // with the warning sent while they were switched off.
  EXPECT_EQ(Factory->GetNumberOfObjects(), before + 1);

  Asked.ActivateWarnings(true);
  // Mode 0 on the master operator has the same effect as switching warnings off: the body of this
  // one disappears too.
  master.SetWarningMode(0);
  send("Unasked_2");
  Asked.ReallySendWarnings();
  EXPECT_EQ(Factory->GetNumberOfObjects(), before + 1);
}

TEST_F(Oracle, ACopyKnowsTheRunButNotItsTroubles) {
  const auto bar = ZorHandle<ZorQelProgressBar>::Adopt(new ZorQelProgressBar);
  Asked.SetQelProgressBar(bar);
  Asked.ReadProgressBar()->SetProgress(40);
  Asked.ActivateOracleSwitch(1);
  Asked.AttachError(new ZorTopOpInError(1, "First", "Catalog"));
  ZorTopOracle copy(Asked);
  EXPECT_TRUE(copy.IsOracleSwitchActive(1));
  EXPECT_FALSE(copy.IsOracleSwitchActive(2));
  EXPECT_TRUE(copy.NoErrorAttached());
  // The copy has its own progress, so completing it leaves the caller's bar at 40. A stop on that
  // bar still reaches the copy.
  copy.ReadProgressBar()->ForceComplete();
  EXPECT_DOUBLE_EQ(bar->GetProgress(), 40);
  copy.CheckForInterruption();
  bar->RequestStop();
  EXPECT_THROW(copy.CheckForInterruption(), ZorXHContext);
}

// Objects are numbered anew in each run, so that two runs write the same.
TEST_F(Oracle, TracesNameTheirObjects) {
  class Object : public ZorOracleObject {
   public:
    using ZorOracleObject::ZorOracleObject;
    const char* GetClassNameW() const override { return "Zone"; }
  };
  std::ostringstream text;
  std::ostream* const before = ZorQelOutput::GetOut().SetStream(&text);
  // The next object gets number 3 and the one after it 4, whatever ran before; the expected text
  // relies on this.
  ZorTopRibObject::ResetMaxTag(2);
  Object zone(&Asked), other(&Asked);
  zone.Trace("#t : silent", {}, 0);
  setenv("ZorMathDebugMode", "1", 1);
  zone.Trace("#t : can't join #o", &other);
  zone.AutoFilletTrace("Curve creation error A");
  unsetenv("ZorMathDebugMode");
  // The old stream must be back before the local text goes out of scope, or later output would go
  // to a dead object.
  ZorQelOutput::GetOut().SetStream(before);
  EXPECT_EQ(text.str(), "Zone_3 : can't join Zone_4\nCurve creation error A\n");
}

}  // namespace
