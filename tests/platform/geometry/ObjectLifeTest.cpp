/*
 * Checks how long the objects of a factory live: through uses by other objects, through handles
 * from outside, and through explicit removal. A small node type counts its living instances, so a
 * leak or an early end shows in the count, and lookups by persistent tag show what the factory
 * still knows. One test plays random removals against a simple model of reachability, while others
 * take single cases such as closed factories, foreign objects, threads and temporaries. The
 * fixture closes its factory at the end and then expects no node to be left.
 */
#include <gtest/gtest.h>

#include <random>
#include <set>
#include <thread>

#include "geometry/ZorGeoFactory.h"
#include "geometry/ZorQelAttribute.h"
#include "topology/ZorQelJournal.h"

namespace {

// An object that is built on others.
class Node : public ZorGeometry {
 public:
  Node(ZorGeoFactory* iFactory, std::vector<Node*> iUsed = {}) : ZorGeometry(iFactory), Used(iUsed.begin(), iUsed.end()) {
    ++alive;
  }
  ~Node() override { --alive; }
  int GetTypeCode() const override { return ZorType::Body; }
  std::vector<ZorUse<Node>> Used;
  // Counted over all factories together, so a node that outlives its factory is still seen.
  static inline int alive = 0;

 private:
  ZorMathBox ComputeBoundingBox() const override { return {}; }
};

class ObjectLife : public testing::Test {
 protected:
  // Handles that are local to a test body are gone by now, because googletest destroys the fixture
  // after the body has returned. A node still alive after closing would be a leak.
  ~ObjectLife() override {
    ZorCloseQelContainer(Factory);
    EXPECT_EQ(Node::alive, 0);
  }
  ZorGeoFactory* Factory = ZorCreateQelContainer();
};

}  // namespace

// Whole bodies come and go while journals hold parts of them. Alive must be what a standing root or a journal reaches.
TEST_F(ObjectLife, RemovedBodiesTakeWhatNothingElseReaches) {
  std::mt19937 random(7);
  const auto upTo = [&](std::size_t iCount) { return random() % iCount; };
  for (int round = 0; round < 30; round++) {
    constexpr std::size_t count = 300;
    // Tags stand for the nodes because pointers would dangle after a removal.
    std::vector<std::uint32_t> tags;
    std::vector<std::vector<std::size_t>> uses(count);
    std::vector<bool> isUsed(count);
    for (std::size_t i = 0; i < count; i++) {
      std::vector<Node*> used;
      for (std::size_t left = i == 0 ? 0 : upTo(5); left > 0; left--) {
        // Uses go to lower indices, at most 40 back: node 100 picks among 60 to 99, node 3 among 0
        // to 2. So there are no cycles, but the same node may be picked twice.
        const std::size_t other = i - 1 - upTo(std::min<std::size_t>(i, 40));
        uses[i].push_back(other);
        isUsed[other] = true;
        used.push_back(static_cast<Node*>(Factory->FindObject(tags[other])));
      }
      tags.push_back((new Node(Factory, used))->GetPersistentTag());
    }
    std::set<std::size_t> roots;
    for (std::size_t i = 0; i < count; i++)
      if (!isUsed[i]) roots.insert(i);

    std::vector<std::pair<std::size_t, ZorHandle<ZorIQelObject>>> journal;
    while (!roots.empty() || !journal.empty()) {
      const auto find = [&](std::size_t node) { return Factory->FindObject(tags[node]); };
      switch (upTo(3)) {
        case 0:
          // Handles are taken only while roots remain, so that the journal can run empty and the
          // loop can end.
          if (const std::size_t node = upTo(count); !roots.empty() && find(node)) journal.emplace_back(node, find(node));
          break;
        case 1:
          if (!journal.empty()) journal.erase(journal.begin() + static_cast<std::ptrdiff_t>(upTo(journal.size())));
          break;
        default:
          if (roots.empty()) break;
          const auto root = std::next(roots.begin(), static_cast<std::ptrdiff_t>(upTo(roots.size())));
          // If the journal reaches this root too, the node has to stay until the last such handle
          // goes.
          Factory->Remove(find(*root), 1);
          roots.erase(root);
      }
      std::vector<bool> isReached(count);
      for (const std::size_t root : roots) isReached[root] = true;
      for (const auto& [node, handle] : journal) isReached[node] = true;
      // One pass from the top is enough because uses point downwards. If the journal holds 120,
      // which uses 100, which uses 70, then 100 is marked at 120 and 70 at 100.
      for (std::size_t i = count; i-- > 0;)
        if (isReached[i])
          for (const std::size_t other : uses[i]) isReached[other] = true;
      for (std::size_t i = 0; i < count; i++) ASSERT_EQ(find(i) != nullptr, isReached[i]) << "round " << round << " node " << i;
    }
    ASSERT_EQ(Factory->GetNumberOfObjects(), 0);
    ASSERT_EQ(Node::alive, 0);
  }
}

TEST_F(ObjectLife, RemovedAloneLeavesWhatItUsed) {
  auto* const leaf = new Node(Factory);
  auto* const middle = new Node(Factory, {leaf});
  auto* const root = new Node(Factory, {middle});
  Factory->Remove(middle, 0);  // still used
  EXPECT_EQ(Factory->FindObject(middle->GetPersistentTag()), middle);
  Factory->Remove(root, 0);  // middle goes with its last use, its own leaf stays
  EXPECT_EQ(Node::alive, 1);
  EXPECT_FALSE(leaf->IsUsed());
  Factory->Remove(leaf, 0);
  EXPECT_EQ(Factory->GetNumberOfObjects(), 0);
}

TEST_F(ObjectLife, RemovingWhatIsNotThereDoesNoHarm) {
  ZorGeoFactory* const other = ZorCreateQelContainer();
  ZorIQelObject* const stranger = other->CreatePoint(ZorMathPoint());
  auto* const gone = new Node(Factory);
  // Made before gone is removed, so that it cannot get the address of gone and be mistaken for it.
  const ZorHandle<Node> held(new Node(Factory));
  Factory->Remove(gone, 1);
  for (int mode : {0, 1, 1, 0}) {
    Factory->Remove(nullptr, mode);
    // The pointer dangles here, so the factory has to recognise it without reading through it.
    Factory->Remove(gone, mode);
    Factory->Remove(stranger, mode);
    Factory->Remove(held, mode);
  }
  EXPECT_EQ(other->GetNumberOfObjects(), 1);
  EXPECT_EQ(held->GetReferenceCount(), 1u);
  ZorCloseQelContainer(other);
}

TEST_F(ObjectLife, ObjectsOutliveTheirClosedFactory) {
  ZorGeoFactory* const shortLived = ZorCreateQelContainer();
  auto* const leaf = new Node(shortLived);
  ZorHandle<Node> journal = new Node(shortLived, {leaf, new Node(shortLived, {leaf})});
  new Node(shortLived, {leaf, journal});
  ZorCloseQelContainer(shortLived);
  // Four nodes were made. The last had no handle and went with the factory, while the journal
  // keeps its node, the one below it and the leaf.
  EXPECT_EQ(Node::alive, 3);
  EXPECT_EQ(journal->GetFactory(), nullptr);
  journal = nullptr;
  EXPECT_EQ(Node::alive, 0);
}

TEST_F(ObjectLife, TagsRiseAndFindObjectsOfTheirKind) {
  std::uint32_t last = 0;
  for (int i = 0; i < 1000; i++) {
    ZorPoint* const point = Factory->CreatePoint(ZorMathPoint(i, 0, 0));
    EXPECT_GT(point->GetPersistentTag(), last);
    last = point->GetPersistentTag();
    EXPECT_EQ(Factory->FindObject(last), point);
    if (i % 3) Factory->Remove(point, 1);
  }
  // Points with i divisible by 3 stay, 0 to 999 in steps of 3, which makes 334. The last one is
  // among them, so its tag can still be found.
  EXPECT_EQ(Factory->GetNumberOfObjects(), 334);
  EXPECT_TRUE(Factory->FindObject(last, ZorType::Point));
  EXPECT_FALSE(Factory->FindObject(last, ZorType::PointOnCurve));
  // Cut to 32 bits, the last two values would become 0 and the tag of a living object, so the
  // lookup has to compare the full number.
  for (long unknown : {0L, -1L, static_cast<long>(last) + 1, 1L << 32, (1L << 32) + last})
    EXPECT_EQ(Factory->FindObject(unknown), nullptr) << unknown;
}

TEST_F(ObjectLife, ReadersMakeObjectsOnDemand) {
  ZorLine* const line = Factory->CreateLine(ZorMathLine());
  constexpr int threads = 4, count = 2000;
  std::vector<std::thread> readers;
  for (int reader = 0; reader < threads; reader++)
    readers.emplace_back([&] {
      for (int i = 0; i < count; i++) Factory->CreatePoint(line, line->CreateParam(i));
    });
  for (std::thread& reader : readers) reader.join();
  EXPECT_EQ(Factory->GetNumberOfObjects(), threads * count + 1);
  // One reference for each of the 8000 points and one more. A lost update between the threads
  // would leave it lower.
  EXPECT_EQ(line->GetReferenceCount(), threads * count + 1u);
}

TEST(TypeCodes, TellAncestors) {
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  struct Case {
    ZorIQelObject* Object;
    std::vector<int> Kinds, Others;
  };
  ZorLine* const line = factory->CreateLine(ZorMathLine());
  ZorPlane* const plane = factory->CreatePlane(ZorMathPlane());
  ZorPCurve* const pline = factory->CreatePLine(plane, {0, 0}, {1, 1});
  ZorEdgeCurve* const sim = ZorGeoFactoryProtected::GetFactoryProtectedInterface(factory)->CreateSimCurve(line);
  const std::vector<Case> cases = {
      {line, {ZorType::Curve, ZorType::Line}, {ZorType::Circle, ZorType::EdgeCurve, ZorType::PCurve, ZorType::Surface, 0}},
      {plane, {ZorType::Surface, ZorType::Plane}, {ZorType::Curve, ZorType::Cone, ZorType::OffsetSurface}},
      {pline, {ZorType::Curve, ZorType::PCurve, ZorType::PLine}, {ZorType::PCircle, ZorType::Line}},
      {sim, {ZorType::Curve, ZorType::EdgeCurve, ZorType::SimCurve}, {ZorType::PCurve}},
      {factory->CreatePoint(sim, sim->CreateParam(0)),
       {ZorType::Point, ZorType::PointOnCurve, ZorType::PointOnEdgeCurve},
       {ZorType::PointOnSurface, ZorType::MacroPoint}},
  };
  for (const Case& expected : cases) {
    for (int kind : expected.Kinds) EXPECT_TRUE(expected.Object->IsATypeOf(kind)) << expected.Object->IsA() << std::hex << kind;
    for (int kind : expected.Others) EXPECT_FALSE(expected.Object->IsATypeOf(kind)) << expected.Object->IsA() << std::hex << kind;
  }
  ZorCloseQelContainer(factory);
}

// What an operator makes on its way may be removed by somebody else first, or lose its factory.
TEST_F(ObjectLife, TemporaryObjectsGoOnce) {
  {
    Node* const part = new Node(Factory);
    ZorTemporary<Node> whole(new Node(Factory, {part}));
    Factory->Remove(whole.get(), 1);
    Node* const other = new Node(Factory);  // may take the address of what has gone
    // The object of the temporary went with Remove, so reset must leave other alone even if it
    // lies at the same address.
    whole.reset();
    EXPECT_EQ(Node::alive, 1);
    EXPECT_TRUE(Factory->Contains(other));
  }
  ZorGeoFactory* const another = ZorCreateQelContainer();
  const ZorTemporary<Node> left(new Node(another));
  ZorCloseQelContainer(another);
  EXPECT_EQ(left->GetFactory(), nullptr);
}
