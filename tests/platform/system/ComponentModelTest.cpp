/*
 * Checks the component model: asking an object for an interface, extensions kept by a container,
 * and creation by name. A Container owns a ZorExtensions, and an Inhabitant answers with that of
 * its container, so both lead to the same CounterExtension. Callers see it through CounterTie,
 * which passes the calls on. The classes are entered in the dictionary by filled, before any test
 * runs. Counters of living objects show whether the references between container and extension are
 * undone, which takes a call of Close.
 */
#include <gtest/gtest.h>

#include <thread>

#include "system/ZorExtensions.h"
#include "system/ZorMetaClass.h"

namespace {

class Container;

// What a caller asks a container for.
class Counter : public ZorBaseUnknown {
  ZorDeclareClass;
  virtual int Next() = 0;
  virtual Container* GetContainer() = 0;
};
ZorImplementClass(Counter, 1, ZorBaseUnknown, "ZorNull")

    class Container : public ZorBaseUnknown {
  ZorDeclareClass;
  ~Container() override { --alive; }
  void Close() {
    // Comes before Release, because the extension may hold a counted pointer back to this
    // container. Releasing alone would leave that count, and neither object would ever be
    // destroyed.
    _Extensions.Close();
    Release();
  }
  ZorExtensions* GetExtensions() const override { return &_Extensions; }
  static inline int alive = 0;
  Container() { ++alive; }

 private:
  // Mutable because the const GetExtensions hands out a pointer through which it can be changed.
  mutable ZorExtensions _Extensions{this};
};
ZorImplementClass(Container, 1, ZorBaseUnknown, "TestContainer")

    class Inhabitant : public ZorBaseUnknown {
  ZorDeclareClass;
  // Keeps the container without counting it, so the container has to outlive its inhabitants.
  explicit Inhabitant(const Container* iContainer) : _Container(iContainer) {}
  ZorExtensions* GetExtensions() const override { return _Container->GetExtensions(); }

 private:
  const Container* _Container;
};
ZorImplementClass(Inhabitant, 1, ZorBaseUnknown, "ZorNull")

    // The implementation keeps a counted pointer to its container, the case that could keep both alive for ever.
    class CounterExtension : public ZorBaseUnknown {
  ZorDeclareClass;
  CounterExtension() { ++alive; }
  ~CounterExtension() override { --alive; }
  static ZorBaseUnknown* CreateItself() { return new CounterExtension; }
  int Next() { return ++_Value; }
  Container* GetContainer() {
    // Looked up at the first call and then kept. This stored handle closes the circle that
    // Container::Close has to break; an empty answer is not kept as final but asked for again.
    if (!_Container) _Container = ZorHandle<Container>(static_cast<ZorBaseUnknown*>(this));
    return _Container;
  }
  static inline int alive = 0;

 private:
  ZorHandle<Container> _Container;
  int _Value = 0;
};
ZorImplementClass(CounterExtension, 2, ZorBaseUnknown, "TestContainer")

    class CounterTie : public Counter {
 public:
  // Adopts the reference that comes with the implementation instead of adding one, which would
  // never be given back.
  explicit CounterTie(ZorBaseUnknown* iImplementation)
      : _Implementation(ZorHandle<CounterExtension>::Adopt(static_cast<CounterExtension*>(iImplementation))) {}
  int Next() override { return _Implementation->Next(); }
  Container* GetContainer() override { return _Implementation->GetContainer(); }

 private:
  ZorHandle<CounterExtension> _Implementation;
};
// Makes the tie around an implementation that Tie_Construct supplies; CreateItself is the way to
// make a new one.
ZorBaseUnknown* CreateCounterTie(ZorBaseUnknown* iGiven) {
  return new CounterTie(
      Tie_Construct(CounterExtension::MetaObject(), Counter::ClassId(), &CounterExtension::CreateItself, iGiven));
}

// Objects made by name.
class Maker : public ZorBaseUnknown {
  ZorDeclareClass;
};
// Creation goes by the name TestProduct, while the object made answers Maker to IsA.
ZorImplementClass(Maker, 3, ZorBaseUnknown, "TestProduct")

    class MakerTie : public ZorICreateInstance {
 public:
  HRESULT CreateInstance(void** oObject) override {
    *oObject = new Maker;
    return S_OK;
  }
};
ZorBaseUnknown* CreateMakerTie(ZorBaseUnknown*) { return new MakerTie; }

// Runs during static initialisation. The sum of the two answers is what the first test requires to
// be 2, so a failed entry shows up there before anything relies on it.
const int filled = [] {
  CounterExtension::MetaObject()->SetExtensionOf(fct_FindMetaObject("QelGeom"));
  return ZorFillDictionary(CounterExtension::MetaObject(), Counter::MetaObject(), &CreateCounterTie, nullptr, 1) +
         ZorFillDictionary(Maker::MetaObject(), ZorICreateInstance::MetaObject(), &CreateMakerTie, nullptr, 1);
}();

}  // namespace

TEST(ComponentModel, ContainerKeepsItsExtension) {
  ASSERT_EQ(filled, 2);
  auto* container = new Container;
  auto* inhabitant = new Inhabitant(container);
  {
    // The handles live in a block of their own, so that they are gone when the counts of living
    // objects are checked.
    const ZorHandle<Counter> first(static_cast<ZorBaseUnknown*>(container));
    const ZorHandle<Counter> second(static_cast<ZorBaseUnknown*>(inhabitant));
    ASSERT_TRUE(first);
    EXPECT_EQ(first, second);
    // One counter behind both handles gives 1 and 2 in either order of evaluation; two separate
    // ones would give 1 + 1.
    EXPECT_EQ(first->Next() + second->Next(), 3);
    EXPECT_EQ(first->GetContainer(), container);

    auto* other = new Container;
    const ZorHandle<Counter> foreign(static_cast<ZorBaseUnknown*>(other));
    // Begins at 1 again, since another container has an extension of its own.
    EXPECT_EQ(foreign->Next(), 1);
    EXPECT_EQ(foreign->GetContainer(), other);
    other->Close();
  }
  inhabitant->Release();
  container->Close();
  EXPECT_EQ(CounterExtension::alive, 0);
  EXPECT_EQ(Container::alive, 0);
}

TEST(ComponentModel, ExtensionThatOutlivesItsContainerNoLongerFindsIt) {
  auto* container = new Container;
  const ZorHandle<Counter> counter(static_cast<ZorBaseUnknown*>(container));
  container->Close();
  EXPECT_EQ(Container::alive, 0);
  // The handle keeps the extension usable after the container is gone. It had not looked for the
  // container before Close, and now gets null.
  EXPECT_EQ(counter->Next(), 1);
  EXPECT_EQ(counter->GetContainer(), nullptr);
}

TEST(ComponentModel, StrangersDoNotAnswer) {
  auto* maker = new Maker;
  // Preset to something other than null, to show that a failed query clears it.
  void* found = maker;
  EXPECT_EQ(maker->QueryInterface(Counter::ClassId(), &found), E_FAIL);
  EXPECT_EQ(found, nullptr);
  // A count of 0 shows that the failed query left no reference behind.
  EXPECT_EQ(maker->Release(), 0u);
}

TEST(ComponentModel, CreatesByLateType) {
  const auto creator = ZorHandle<ZorICreateInstance>::Adopt(
      static_cast<ZorICreateInstance*>(ZorInstantiateInterface("TestProduct", ZorICreateInstance::ClassId())));
  ASSERT_TRUE(creator);
  void* made = nullptr;
  ASSERT_EQ(creator->CreateInstance(&made), S_OK);
  EXPECT_STREQ(static_cast<ZorBaseUnknown*>(made)->IsA(), "Maker");
  static_cast<ZorBaseUnknown*>(made)->Release();
  EXPECT_FALSE(ZorInstantiateInterface("NoProduct", ZorICreateInstance::ClassId()));
  EXPECT_FALSE(ZorInstantiateInterface("TestContainer", Counter::ClassId())) << "a data extension needs its container";
}

TEST(ComponentModel, ThreadsShareOneExtension) {
  auto* container = new Container;
  std::vector<Counter*> seen(8);
  {
    std::vector<std::jthread> threads;
    // The handle ends with the statement and only the bare pointer stays; the container keeps the
    // extension alive. The threads are joined at the end of the block, before the slots are
    // compared.
    for (Counter*& slot : seen)
      threads.emplace_back([&slot, container] { slot = ZorHandle<Counter>(static_cast<ZorBaseUnknown*>(container)); });
  }
  for (const Counter* counter : seen) EXPECT_EQ(counter, seen[0]);
  EXPECT_TRUE(seen[0]);
  container->Close();
}
