/*
 * Checks how attributes are registered, put on geometry and released again. The two kinds of Note
 * have an id and a count of live objects each, so the tests can see when the last reference goes.
 * Both ids are registered while the statics are set up, before a test runs. Plain attached data
 * goes by integer keys instead and takes no part in this counting.
 */
#include <gtest/gtest.h>

#include "geometry/ZorGeoFactory.h"
#include "geometry/ZorQelAttribute.h"

namespace {

ZorQelAttributeDef definition;

// Kind makes a class of its own for each number, with separate statics, so replacing one kind can
// be told from touching the other.
template <int Kind>
class Note : public ZorQelAttribute {
 public:
  explicit Note(int iValue = 0) : Value(iValue) { ++alive; }
  ~Note() override { --alive; }
  const ZorQelAttrId& GetQelAttrId() const override { return id; }
  ZorQelAttributeDef& GetAttributeDef() const override { return definition; }
  void PutObject(ZorIQelObject* iObject) override { Owner = iObject; }
  // Gives the value 2 for Note<2> and hands the new reference to the caller.
  static ZorQelAttribute* Create() { return new Note(Kind); }
  int Value;
  ZorIQelObject* Owner = nullptr;
  static inline ZorQelAttrId id;
  static inline int alive = 0;
};

// The first has no creator, so its id cannot make an attribute; the second can and is streamed.
const short registered[] = {
    Note<1>::id.SecureInit("TestNote", "Tests", ZorQelAttribute::_UAID, 0, nullptr, 0, definition),
    Note<2>::id.SecureInit("TestMark", "Tests", ZorQelStreamAttribute::_UAID, 1, &Note<2>::Create, 0, definition)};

}  // namespace

TEST(Attributes, OneForEachId) {
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  ZorPoint* const point = factory->CreatePoint(ZorMathPoint());
  auto* const first = new Note<1>(1);
  auto* const second = new Note<1>(2);
  auto* const mark = new Note<2>(3);
  point->PutAttribute(first);
  point->PutAttribute(mark);
  point->PutAttribute(second);
  // Putting an attribute over itself must not drop its last reference on the way, nor keep one too
  // many.
  point->PutAttribute(second);  // takes its own place
  // Gives back the references that came with new; from here on the point alone keeps the notes
  // alive.
  first->Release();
  second->Release();
  mark->Release();
  // The first note was replaced by the second, as they share an id, and died with its release.
  EXPECT_EQ(Note<1>::alive, 1);
  EXPECT_EQ(point->GetAttribute(Note<1>::id), second);
  EXPECT_EQ(point->GetAttribute(Note<2>::id), mark);
  EXPECT_EQ(second->Owner, point);

  point->RemoveAttribute(Note<1>::id);
  // Removing an id that is no longer there does nothing.
  point->RemoveAttribute(Note<1>::id);
  EXPECT_EQ(point->GetAttribute(Note<1>::id), nullptr);
  EXPECT_EQ(Note<1>::alive, 0);
  // Removing the point also releases the mark it still holds.
  factory->Remove(point, 0);
  EXPECT_EQ(Note<2>::alive, 0);
  ZorCloseQelContainer(factory);
}

TEST(Attributes, FirstRegistrationHolds) {
  ZorQelAttrId again;
  // The name alone decides: the other domain, base and missing creator are ignored, and the id
  // comes out as that of Note<2>.
  again.SecureInit("TestMark", "Others", ZorQelAttribute::_UAID, 0, nullptr, 0, definition);
  EXPECT_EQ(again, Note<2>::id);
  EXPECT_EQ(ZorQelAttrId::Find("TestMark"), again);
  EXPECT_TRUE(again.IsStreamed());
  EXPECT_STREQ(again.GetName(), "TestMark");
  ZorQelAttribute* const made = again.CreateAttribute();
  EXPECT_EQ(made->GetQelAttrId(), again);
  made->Release();

  EXPECT_NE(Note<1>::id, again);
  EXPECT_EQ(Note<1>::id.CreateAttribute(), nullptr);
  EXPECT_EQ(ZorQelAttrId::Find("Unknown").GetNumber(), 0);
  EXPECT_STREQ(ZorQelAttrId().GetName(), "");
}

TEST(Attributes, AttachedDataIsNotOwned) {
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  ZorPoint* const point = factory->CreatePoint(ZorMathPoint());
  const int first = ZorGiveUniqueAttributeKey(), second = ZorGiveUniqueAttributeKey();
  int data = 0;
  EXPECT_NE(first, second);
  // A null for a key without data is accepted, and leaves the other key alone.
  point->SetAttachedData(second, nullptr);
  point->SetAttachedData(first, &data);
  EXPECT_EQ(point->GetAttachedData(first), &data);
  EXPECT_EQ(point->GetAttachedData(second), nullptr);
  point->SetAttachedData(first, nullptr);
  EXPECT_EQ(point->GetAttachedData(first), nullptr);
  ZorCloseQelContainer(factory);
}
