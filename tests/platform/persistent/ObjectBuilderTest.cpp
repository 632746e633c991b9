/*
 * Runs an object builder over small parts named by letters and checks in which order they are
 * built and what becomes of them. A part holds the current constructor, a Maker, which says what
 * it waits for, builds, and reports success, failure or nothing. Makers and parts append their
 * letters to strings of the fixture, so that a whole run can be compared as one word. Hooks on the
 * makers let a test raise errors, offer replacements or give out new constructors in the middle of
 * a run.
 */
#include <gtest/gtest.h>

#include <functional>
#include <map>

#include "persistent/ZorAutoBaseObjectBuilder.h"
#include "support/Solids.h"
#include "system/ZorNamedErrors.h"

namespace {

class ObjectBuilder : public testing::Test {
 protected:
  using Objects = ZorListPtrZorAutoBaseBuildableObject;
  // Maker's bodies may use members of Part, which is defined after it, since they are compiled
  // once the outermost class is complete.
  class Part;
  enum class End { Built, Failed, Silent };

  // Writes its object's name when it builds it.
  class Maker : public ZorAutoBaseConstructor {
   public:
    Maker(ObjectBuilder& iTest, Part* iPart, std::string iWaitsFor, End iEnd = End::Built)
        : ZorAutoBaseConstructor(&iTest.Oracle), _Test(iTest), _WaitsFor(std::move(iWaitsFor)), _End(iEnd) {
      SetBuildableObject(iPart);
    }
    void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal*) override {
      // Written before the hook runs, so an attempt that raises an error still shows in the order.
      _Test.Order += static_cast<Part*>(GetBuildableObject())->Name;
      if (OnBuild) OnBuild(*iContext);
      if (_End == End::Built) SetBuilt();
      if (_End == End::Failed) SetFailure();
    }
    void SetExpectations() override {
      _Test.Asked += static_cast<Part*>(GetBuildableObject())->Name;
      // At makes parts on demand, so a maker may wait for a name that no test line has added.
      for (const char name : _WaitsFor) SetExpecting(_Test.At(name));
      if (OnExpectations) OnExpectations();
    }
    // Called for another try after a failure. The return value is for this object; constructors
    // for other objects go into the list, and null means that there is no other way to build it.
    ZorAutoBaseConstructor* CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor& oForOthers) override {
      return Replacement ? Replacement(oForOthers) : nullptr;
    }
    // Unless DropsCycles is set, nothing is dropped and the answer is no, which leaves a circle to
    // the builder.
    bool IsGeneratingAnExpectingCycle(const Objects& iExpected, Objects& oToDrop) override {
      for (ZorAutoBaseBuildableObject* object : iExpected)
        if (DropsCycles && WouldExpectingLinkCreationCreateACycle(object, 20)) oToDrop.Append(object);
      return oToDrop.Size() > 0;
    }
    std::function<void(ZorAutoBaseConstructionContext&)> OnBuild;
    std::function<void()> OnExpectations;
    std::function<ZorAutoBaseConstructor*(ZorListPtrZorAutoBaseConstructor&)> Replacement;
    bool DropsCycles = false;

   private:
    ObjectBuilder& _Test;
    std::string _WaitsFor;
    End _End;
  };

  class Part : public ZorAutoBaseBuildableObject {
   public:
    Part(ObjectBuilder& iTest, char iName) : ZorAutoBaseBuildableObject(&iTest.Oracle), Name(iName), _Test(iTest) {}
    void FreeUselessDataAfterConstruction() override { _Test.Freed += Name; }
    void OnFailure() override { _Test.Failed += Name; }
    // The negative cost of b must count as 0: a, b, c and d then make 30 + 0 + 10 + 10 = 50.
    double GetBuildCostEstimation() override { return Name == 'a' ? 30 : Name == 'b' ? -5 : 10; }
    const char Name;

   private:
    ObjectBuilder& _Test;
  };

  Part* At(char iName) {
    // A reference into the map, so that the part made below is kept there and later calls for the
    // same name return the same one.
    std::unique_ptr<Part>& part = Parts[iName];
    if (!part) part = std::make_unique<Part>(*this, iName);
    return part.get();
  }
  // Adding a name again gives the same part another constructor, which tests also do during a run.
  Maker* Add(char iName, const std::string& iWaitsFor, End iEnd = End::Built) {
    auto* const maker = new Maker(*this, At(iName), iWaitsFor, iEnd);
    At(iName)->SetConstructor(maker);
    return maker;
  }
  std::string Run(const std::string& iNames) {
    Objects objects;
    for (const char name : iNames) objects.Append(At(name));
    ZorRawCollint sizes;
    // The objects go in as a single group, so there is one size, that of the whole list.
    sizes.Append(objects.Size());
    Builder.AppendObjects(objects, sizes);
    Builder.Run();
    return Order;
  }

  // The order of these members matters: the ones further down are built from pointers to those
  // above, and the parts are destroyed before the oracle that they point to.
  TestFactory Factory = MakeFactory();
  ZorAutoBaseThreadContext Thread{Factory.get()};
  ZorPersistentCellFactory Cells{nullptr};
  ZorTopOracle Oracle{nullptr, ZorGetTolerance(Factory.get()), &Thread, &Cells};
  ZorAutoBaseConstructionContext Context{&Oracle, &Thread};
  ZorAutoBaseObjectBuilder Builder{&Oracle, &Context, 1};
  std::map<char, std::unique_ptr<Part>> Parts;
  std::string Order, Asked, Failed, Freed;
};

// Going through a, the builder meets c, which needs d: hence d, c, a. Then come b and f, as e
// can't be built and holds nobody up. Five makers are asked once each. Data is freed for the
// requested objects first and then for d and e, which came in by being waited for.
TEST_F(ObjectBuilder, BuildsWhatIsWaitedForFirst) {
  Add('a', "cd");
  Add('b', "");
  Add('c', "d");
  Add('d', "");
  At('e');  // without constructor: nobody waits for ever
  Add('f', "e");
  EXPECT_EQ(Run("abcf"), "dcabf");
  EXPECT_EQ(Asked.size(), 5u);
  EXPECT_EQ(At('a')->GetStatus(), ZorAutoFilletBuilt);
  EXPECT_EQ(At('e')->GetStatus(), ZorAutoFilletNotBuilt);
  EXPECT_EQ(Freed, "abcfde");
  EXPECT_EQ(Failed, "");
}

TEST_F(ObjectBuilder, LeavesItsDataToAnotherOneOnDemand) {
  Add('a', "b");
  Add('b', "");
  Builder.KeepConstructionData();
  EXPECT_EQ(Run("a"), "ba");
  EXPECT_EQ(Freed, "");
}

// Nobody drops a link in the first circle, so it is cut where it closes: c would wait for a again
// and is built first, then b and a. In the second, e gives up waiting for d by itself and goes
// before it.
TEST_F(ObjectBuilder, CutsCircles) {
  Add('a', "b");
  Add('b', "c");
  Add('c', "a");
  Add('d', "e");
  Add('e', "d")->DropsCycles = true;
  EXPECT_EQ(Run("abcd"), "cbaed");
}

// The first try of b fails. Its replacement waits for c, whose new constructor takes the place of
// the one that would fail, so c, b and a follow. The failure of b is not reported, as the second
// try succeeds. The failure of d is final, yet e, which waited for it, is still built.
TEST_F(ObjectBuilder, TriesTheNextConstructorAfterAFailure) {
  Add('a', "b");
  // No verdict is a failure. Its replacement waits for an object that gets another constructor with it.
  Maker* const first = Add('b', "", End::Silent);
  first->Replacement = [&](ZorListPtrZorAutoBaseConstructor& others) {
    others.Append(new Maker(*this, At('c'), ""));
    return new Maker(*this, At('b'), "c");
  };
  Add('c', "b", End::Failed);
  Add('d', "", End::Failed);
  Add('e', "d");
  EXPECT_EQ(Run("abcde"), "bcbade");
  EXPECT_EQ(Failed, "d");
  EXPECT_EQ(At('b')->GetStatus(), ZorAutoFilletBuilt);
  EXPECT_EQ(At('d')->GetStatus(), ZorAutoFilletFailed);
}

// a raises an error, is built by its replacement and thus appears twice. b has no replacement and
// fails, and c is built all the same.
TEST_F(ObjectBuilder, AnErrorCostsItsObjectAlone) {
  const auto raise = [](ZorAutoBaseConstructionContext&) { ZorRaise(ZorErrors::TopOpInInvalidOperator); };
  Maker* const first = Add('a', "");
  first->OnBuild = raise;
  first->Replacement = [&](ZorListPtrZorAutoBaseConstructor&) { return new Maker(*this, At('a'), ""); };
  Add('b', "")->OnBuild = raise;
  Add('c', "b");
  EXPECT_EQ(Run("abc"), "aabc");
  EXPECT_EQ(Failed, "b");
}

// While b is built, a gets a new constructor, so it is built a second time before e, which waits
// for it, and d.
TEST_F(ObjectBuilder, AConstructorThatComesLaterBuildsAnew) {
  Add('a', "");
  Add('b', "")->OnBuild = [&](ZorAutoBaseConstructionContext&) { Add('a', "c"); };
  // Given while the others say what they wait for.
  Add('d', "e")->OnExpectations = [&] { Add('e', "a"); };
  // Set before the run, so the constructor from the hook of d comes later and replaces it; were
  // this one used, e would be among the failed.
  Add('e', "", End::Failed);
  EXPECT_EQ(Run("abd"), "abaed");
  EXPECT_EQ(Failed, "");
}

TEST_F(ObjectBuilder, WaitingObjectsShareTheFateOfTheOthers) {
  Add('a', "");
  Add('b', "", End::Failed);
  At('c')->UseWaitConstructor(At('a'));
  At('d')->UseWaitConstructor(At('b'));
  At('e')->UseWaitConstructor({});
  At('f')->UseFailureConstructor();
  Run("fedc");
  // Wait and failure constructors are no makers and write no letter, so just b, needed by d, and
  // a, needed by c, show up.
  EXPECT_EQ(Order, "ba");
  EXPECT_EQ(At('c')->GetStatus(), ZorAutoFilletBuilt);
  EXPECT_EQ(At('d')->GetStatus(), ZorAutoFilletFailed);
  EXPECT_EQ(At('e')->GetStatus(), ZorAutoFilletBuilt);
  EXPECT_EQ(Failed, "fbd");
}

TEST_F(ObjectBuilder, BuildsWhatConstructorsMakeOnTheirWay) {
  Add('a', "")->OnBuild = [&](ZorAutoBaseConstructionContext& context) {
    Add('b', "");
    // Handing b to the context gets it built in the same run and listed among the created objects.
    context.AddCreatedObject(At('b'));
  };
  EXPECT_EQ(Run("a"), "ab");
  Objects created;
  Builder.GetAllCreatedObjects(created);
  ASSERT_EQ(created.Size(), 1);
  EXPECT_EQ(created[1], At('b'));
}

TEST_F(ObjectBuilder, ShowsItsProgressByTheCostsAndStops) {
  const auto bar = ZorHandle<ZorQelProgressBar>::Adopt(new ZorQelProgressBar);
  Oracle.SetQelProgressBar(bar);
  // Two steps of equal weight: the builder is given the one numbered -4, so its whole work moves
  // the bar by half.
  Oracle.ReadProgressBar()->AddStep(-4, 1);
  Oracle.ReadProgressBar()->AddStep(-3, 1);
  std::vector<double> seen;
  const auto look = [&](ZorAutoBaseConstructionContext&) { seen.push_back(bar->GetProgress()); };
  for (const char name : {'a', 'b', 'c'}) Add(name, "")->OnBuild = look;
  // The stop is asked for while d is being built, so d still shows in the order; the run then ends
  // with an exception before e.
  Add('d', "")->OnBuild = [&](ZorAutoBaseConstructionContext&) { bar->RequestStop(); };
  Add('e', "");
  Objects all;
  for (const char name : {'a', 'b', 'c', 'd'}) all.Append(At(name));
  Builder.SetObjectsForBuildCostComputation(all);
  Builder.SetProgressBar(Oracle.ReadProgressBar(), -4);
  EXPECT_THROW(Run("abcde"), ZorXHContext);
  EXPECT_EQ(Order, "abcd");
  EXPECT_EQ(seen, (std::vector{0.0, 30.0, 30.0}));  // half of 30 out of 50
}

}  // namespace
