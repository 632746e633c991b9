/*
 * Tests what an operator promises its caller: the code, result and errors of a run, the clean-up
 * after an interruption, the life of result and engine, warnings, and the walk over several
 * solutions. Small operators defined here make bodies of a single vertex, whose x coordinate can
 * tell who made them. A test sets such an operator up, calls Run, which comes to RunOperator, and
 * then looks at the operator and at the factory that holds the bodies.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "engine/ZorEngineBridge.h"
#include "stream/ZorWatchedRun.h"
#include "support/Solids.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopOperator.h"

namespace {

ZorBody* MakeVertexBody(ZorGeoFactory* iFactory, double iX) {
  ZorTopBuilder builder(iFactory);
  return builder.CreateBody(ZorListPtr<ZorCell>(builder.CreateVertex({iX, 0, 0})));
}

// Does what a test tells it.
class Scripted : public ZorTopOperator {
 public:
  using ZorTopOperator::ZorTopOperator;
  int RunOperator() override {
    // Throws before a result is set, so a failed run makes no body.
    if (Held) Held->Throw();
    for (const char* key : Warnings) AppendWarning(ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis(key, "")));
    SetResult(MakeVertexBody(GetFactory(), 1));
    return 7;
  }
  ZorError* Held = nullptr;
  std::vector<const char*> Warnings;
};

class Engine : public ZorExtTopOperator {
 public:
  static inline int alive = 0;
  Engine() { ++alive; }
  ~Engine() override { --alive; }
  // With 0 a second Run doesn't come to RunOperator again but gives the first code and body once
  // more.
  int AllowMultiRun() override { return 0; }
  int RunOperator() override {
    SetResult(MakeVertexBody(GetFactory(), 2));
    return 3;
  }
};

// Goes on until it is stopped, and then still takes every error for a failure of one of its attempts.
class Endless : public ZorTopOperator {
 public:
  using ZorTopOperator::ZorTopOperator;
  int RunOperator() override {
    for (int i = 0; i < 100; ++i) {
      ZorBody* const body = MakeVertexBody(GetFactory(), i);
      // The previous result now holds a domain of the newer body, so clean-up meets references
      // from old objects to new ones.
      if (_Result) _Result->AddDomain(body->GetDomain(1));  // older than what it uses
      SetResult(body);
    }
    // Once the run is stopped, ZorGoOn throws. Three throws are swallowed and the method returns 0
    // as if all were well, so Run itself must still report the interruption.
    for (int failures = 0; failures < 3;) try {
        ZorGoOn();
      } catch (ZorXHContext&) {
        ++failures;
      }
    return 0;
  }
};

}  // namespace

TEST(Operator, MovesItsBarAndLeavesNothingWhenItIsStopped) {
  struct Bar : ZorQelProgressBar {
    // True for the first two calls, false from the third on, which asks the run to stop.
    bool OnProgress(double) override { return ++Moves < 3; }
    int Moves = 0;
  };
  const auto bar = ZorHandle<Bar>::Adopt(new Bar);
  const TestFactory factory = MakeFactory();
  const ZorBody* const before = MakeVertexBody(factory.get(), 1);
  // All 100 bodies of the run must go, also those that a later SetResult replaced, while the
  // earlier body stays.
  const int count = factory->GetNumberOfObjects();
  Endless endless(factory.get());
  endless.SetFreezeMode(0);
  endless.GetTopExtensible()->SetParentProgressBar(bar.operator->(), 0, 100);
  try {
    endless.Run();
    FAIL() << "not interrupted";
  } catch (ZorXHContext& caught) {
    EXPECT_STREQ(caught.Get()->GetMsgId(), "TopOpInterrupted");
  }
  EXPECT_GE(bar->Moves, 3);
  EXPECT_EQ(endless.GetResult(), nullptr);
  EXPECT_EQ(factory->GetNumberOfObjects(), count);
  EXPECT_TRUE(factory->Contains(before));
}

TEST(Operator, PassesCodeResultAndErrorsOn) {
  const TestFactory factory = MakeFactory();
  ZorBody* result = nullptr;
  {
    Scripted scripted(factory.get());
    EXPECT_EQ(scripted.Run(), 7);
    result = scripted.GetResult();
    ASSERT_TRUE(result);
    scripted.Held = new ZorTopOpInError(5, "TopOpInInvalidOperator", "ZorTopologicalOperators");
    // Run must let the very same error object through, not a copy or a wrapper, so the pointers
    // are compared.
    ZorError* const held = scripted.Held;
    try {
      scripted.Run();
      FAIL() << "the error did not pass";
    } catch (ZorXHContext& caught) {
      EXPECT_EQ(caught.Get(), held);
    }
  }
  EXPECT_EQ(factory->FindObject(result->GetPersistentTag()), result);  // outlives the operator
}

TEST(Operator, FreezesItsResultUnlessAskedNotTo) {
  const TestFactory factory = MakeFactory();
  for (const ZorBodyFreezeMode mode : {0, 1}) {
    Scripted scripted(factory.get());
    scripted.SetFreezeMode(mode);
    scripted.Run();
    EXPECT_EQ(scripted.GetResult()->IsFrozen(), mode);
  }
}

// Also when another body has taken its place in memory.
TEST(Operator, HasNoResultOnceThatIsRemoved) {
  const TestFactory factory = MakeFactory();
  Scripted operation(factory.get());
  operation.Run();
  const ZorBody* const result = operation.GetResult();
  ASSERT_TRUE(result);
  factory->Remove(operation.GetResult(), 1);
  EXPECT_EQ(operation.GetResult(), nullptr);
  bool isTaken = false;
  // Empty bodies are made until one lands at the old address; an operator that only compared
  // pointers would then take it for its result.
  for (int i = 0; i < 100 && !isTaken; i++) isTaken = factory->CreateBody() == result;
  EXPECT_EQ(operation.GetResult(), nullptr);
}

TEST(Operator, KeepsWarningsOfOneRunInTheirModeAlone) {
  const TestFactory factory = MakeFactory();
  Scripted scripted(factory.get());
  scripted.Warnings = {"First", "Second"};
  scripted.Run();
  EXPECT_FALSE(scripted.GetWarning());
  scripted.SetWarningMode(701);
  scripted.Run();
  // Two runs with two warnings each still leave two, not four: a run starts with an empty list.
  scripted.Run();
  ZorTopOpInError* const warning = scripted.GetWarning();
  ASSERT_TRUE(warning);
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  warning->GetDiagnosisList(diagnoses, 1);
  ASSERT_EQ(diagnoses.Size(), 2);
  EXPECT_STREQ(diagnoses[2]->GetMsgId(), "Second");
  warning->Flush();
}

TEST(Operator, AnEngineMovesFromOneInterfaceToAnother) {
  const TestFactory factory = MakeFactory();
  ZorTopData topData;
  auto* const first = new ZorTopOperator(factory.get(), &topData, 1, new Engine);
  ZorExtTopOperator* const engine = first->GetTopExtensible(1);
  // This extra reference keeps the engine alive when the first interface is deleted. The second
  // interface takes it over, and its end brings the count of engines to 0.
  engine->AddRef();
  delete first;
  EXPECT_EQ(Engine::alive, 1);
  // The engine lets go of the factory together with its interface; the next one brings its own.
  EXPECT_FALSE(engine->GetFactory());
  {
    ZorTopOperator second(factory.get(), &topData, 1, engine);
    EXPECT_EQ(second.Run(), 3);
    ZorBody* const result = second.GetResult();
    EXPECT_EQ(result->GetCells<ZorVertex>()[1]->GetMathPoint().X, 2);
    EXPECT_EQ(second.Run(), 3);  // this engine runs once
    EXPECT_EQ(second.GetResult(), result);
  }
  EXPECT_EQ(Engine::alive, 0);
}

TEST(Operator, ChecksWhetherItsResultIsSound) {
  const TestFactory factory = MakeFactory();
  Scripted scripted(factory.get());
  std::ostringstream text;
  ZorQelOutput report(&text);
  EXPECT_EQ(scripted.CheckOutput(report), 0);
  ZorBody* const box = ZorCreateBodyFromShape(factory.get(), MakeBox({0, 0, 0}, {1, 2, 3}));
  scripted.SetResult(box);
  EXPECT_EQ(scripted.CheckOutput(report), 0);
  EXPECT_EQ(text.str(), "");
  // Without its first edge the loop of this face no longer closes, which CheckOutput must find.
  ZorDomain* const loop = box->GetCells<ZorFace>()[1]->GetOwnDomains()[1];
  loop->RemoveCell(loop->GetCell(1));
  EXPECT_EQ(scripted.CheckOutput(report), 2);
  EXPECT_NE(text.str(), "");
}

TEST(Operator, ChecksTheDimensionOfABody) {
  const TestFactory factory = MakeFactory();
  ZorBody* const vertex = MakeVertexBody(factory.get(), 0);
  // Gives the key of the error thrown, or an empty string when the body passes.
  const auto keyOf = [](ZorBody* body, int low, int high) -> std::string {
    try {
      ZorTopCheckType::IsBodyOneDimensionValid(body, low, high, 1);
      return "";
    } catch (ZorXHContext& caught) {
      return caught.Get()->GetMsgId();
    }
  };
  EXPECT_EQ(keyOf(vertex, 0, 1), "");
  // A lone vertex has dimension 0, so it fits 0 to 1 but not 1 to 2.
  EXPECT_EQ(keyOf(vertex, 1, 2), "TopOpInInvalidDimension");
  EXPECT_EQ(keyOf(nullptr, 0, 3), "TopOpInNull");
}

TEST(MultiResult, IsWalkedAndGivesTheJournalOfEachSolution) {
  class Several : public ZorTopMultiResult {
   public:
    using ZorTopMultiResult::ZorTopMultiResult;
    int RunOperator() override { return 0; }
  };
  const TestFactory factory = MakeFactory();
  ZorBody* bodies[] = {MakeVertexBody(factory.get(), 1), MakeVertexBody(factory.get(), 2), MakeVertexBody(factory.get(), 3)};
  ZorQelJournalList* journals[3];
  for (const int index : {0, 1, 2}) {
    journals[index] = new ZorQelJournalList(nullptr);
    // Each journal names the first cell of its own body, so an entry shows which solution it came
    // from.
    journals[index]->ReportCreation({}, bodies[index]->GetCells()[1]);
  }
  Several several(factory.get());
  EXPECT_EQ(several.GetNumCur(), 0);
  several.AddResults(bodies, journals, 3);
  EXPECT_EQ(several.GetResult(), bodies[0]);

  int walked = 0;
  several.BeginningResult();
  // The count is tested first, so NextResult isn't called a third time and the last solution stays
  // untaken.
  while (walked < 2 && several.NextResult()) {
    const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
    EXPECT_EQ(several.GetResult(journal), bodies[walked]);
    EXPECT_EQ(several.GetNumCur(), ++walked);
    ASSERT_EQ(journal->GetNumberOfEntries(), 1);
    EXPECT_EQ(journal->Next(nullptr)->CastToReportItem()->GetConstructedObject(), bodies[walked - 1]->GetCells()[1]);
  }
  // Read now, since ReleaseResults removes the untaken solution and its body can't be asked
  // afterwards.
  const std::uint32_t untaken = bodies[2]->GetPersistentTag();
  several.ReleaseResults();
  EXPECT_EQ(several.GetNumberOfResults(), 0);
  EXPECT_TRUE(factory->FindObject(bodies[0]->GetPersistentTag()));
  EXPECT_FALSE(factory->FindObject(untaken));
}
