/*
 * Tests the journal that records which objects came from which, and the tool that traces its
 * origins back to input bodies. Tables write objects as single letters; the fixture turns them
 * into real objects, reports the items and turns the answers back into letters. Lookups are
 * checked forwards and backwards, before and after packing, which replaces chains of items by
 * direct ones. Random journals are then compared with a small model that works out the same
 * answers by brute force.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <set>
#include <sstream>

#include "stream/ZorQelOutput.h"
#include "support/Bodies.h"
#include "support/Solids.h"
#include "topology/ZorQelJournal.h"

namespace {

using Objects = ZorQelJournal::Objects;
using Type = ZorQelJournal::Type;

// Objects have one letter: small ones are vertices, large ones edges, digits points. A blank is a null entry.
struct Item {
  int Kind;
  // One letter for each object, in the order in which they are reported.
  std::string Firsts, Lasts;
  // Zero means that the item is reported without an info object.
  int Info = 0;
  bool IsActive = true;
};

// Keeps one object for each letter, so that the same letter in two items means the same object and
// chains can form. Get makes the object on first use and notes its letter, and NamesOf relies on
// that note to translate back.
class Journals : public testing::Test {
 protected:
  ZorGeometry* Get(char iName) {
    if (iName == ' ') return nullptr;
    // A reference into the map, so the assignments below also store the new object. A letter seen
    // for the first time gives a null slot.
    ZorGeometry*& object = _Objects[iName];
    if (!object) {
      ZorTopBuilder builder(Factory.get());
      if (std::islower(iName))
        object = builder.CreateVertex(ZorMathPoint());
      else if (std::isupper(iName))
        object = MakeEdge(Factory.get(), builder.CreateVertex(ZorMathPoint()), builder.CreateVertex(ZorMathPoint(1, 0, 0)));
      else
        object = Factory->CreatePoint(ZorMathPoint());
      _Names[object] = iName;
    }
    return object;
  }
  Objects List(const std::string& iNames) {
    Objects list;
    for (const char name : iNames) list.Append(Get(name));
    return list;
  }
  std::string NamesOf(const Objects& iObjects) const {
    std::string names;
    // Works only for objects made by Get: at() throws for others. Null entries come back as
    // blanks, as they were written.
    for (const ZorGeometry* object : iObjects) names += object ? _Names.at(object) : ' ';
    return names;
  }

  void Fill(ZorQelJournalList* ioJournal, const std::vector<Item>& iItems) {
    for (const Item& item : iItems) {
      const auto info = ZorHandle<ZorQelJournalInfo>::Adopt(item.Info ? new ZorQelJournalInfo(item.Info) : nullptr);
      ioJournal->Report(static_cast<Type>(item.Kind), List(item.Firsts), List(item.Lasts), info);
      // The entry just reported is the last one, so the list is walked to its end to reach it and
      // set its mode.
      ZorQelJournal* last = nullptr;
      while (ZorQelJournal* next = ioJournal->Next(last)) last = next;
      last->SetActiveMode(item.IsActive);
    }
  }
  static ZorHandle<ZorQelJournalList> MakeJournal() {
    return ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
  }
  std::string LastsOf(const ZorQelJournalList* iJournal, char iFrom) {
    Objects found;
    iJournal->FindLasts(Get(iFrom), found);
    return NamesOf(found);
  }
  std::string FirstsOf(const ZorQelJournalList* iJournal, char iFrom) {
    Objects found;
    iJournal->FindFirsts(Get(iFrom), found);
    return NamesOf(found);
  }
  // "23 a>bc; 26 d>".
  std::string Tell(const ZorQelJournalList* iJournal) const {
    // Nothing has been written before the first item, so tellp() is 0 and the separator is left
    // out. An item with info 2 ends in " #2".
    std::ostringstream text;
    for (ZorQelJournal* entry = iJournal->Next(nullptr); entry; entry = iJournal->Next(entry)) {
      const ZorQelJournalItem* item = entry->CastToReportItem();
      text << (text.tellp() > 0 ? "; " : "") << item->GetType() << " " << NamesOf(item->GetFirstObjs()) << ">"
           << NamesOf(item->GetLastObjs());
      if (item->GetAssociatedInfo()) text << " #" << item->GetAssociatedInfo()->GetNumber();
    }
    return text.str();
  }

  const TestFactory Factory = MakeFactory();

 private:
  // Plain pointers: the factory keeps the objects, and these maps only translate between them and
  // their letters.
  std::map<char, ZorGeometry*> _Objects;
  std::map<const ZorGeometry*, char> _Names;
};

TEST_F(Journals, ChainsAreFollowedBothWays) {
  // Items are kind, firsts, lasts, then optionally info and active mode. From is followed forwards
  // to Lasts, Back is followed backwards to Firsts. In "split in place", a becomes a and b, then b
  // becomes b and c, so a leads to "abc", while c leads back to a alone because b itself came from
  // a.
  const struct {
    const char* What;
    std::vector<Item> Items;
    char From;
    std::string Lasts;
    char Back;
    std::string Firsts;
  } cases[] = {
      {"inserted the wrong way round", {{23, "b", "c"}, {23, "a", "b"}}, 'a', "c", 'c', "a"},
      {"silent about others", {{23, "a", "b"}}, 'x', "", 'a', ""},
      {"one piece is gone", {{23, "a", "bc"}, {26, "b", ""}}, 'a', "c", 'c', "a"},
      {"all is gone", {{23, "a", "b"}, {26, "b", ""}}, 'a', "", 'b', "a"},
      {"split in place", {{23, "a", "ab"}, {23, "b", "bc"}}, 'a', "abc", 'c', "a"},
      {"merged into one of them", {{25, "ab", "a"}}, 'b', "a", 'a', "ab"},
      {"merged from pieces", {{23, "a", "bc"}, {25, "cd", "e"}}, 'a', "be", 'e', "ad"},
      {"a cell stays when others come from it", {{23, "A", "B"}, {21, "B", "v"}}, 'A', "Bv", 'v', "A"},
      {"a copy takes its place", {{21, "A", "B"}, {21, "B", "C"}}, 'A', "C", 'C', "A"},
      {"geometry does not stay", {{40, "1", "2"}, {21, "2", "A"}}, '1', "A", 'A', "1"},
      {"from nothing", {{21, "", "a"}, {23, "a", "b"}}, 'a', "b", 'b', ""},
      {"null entries tell nothing", {{23, " a", "b "}, {21, "c", " "}}, 'a', "b", 'b', "a"},
      {"switched off", {{23, "a", "b"}, {23, "b", "c", 0, false}}, 'a', "b", 'c', ""},
      {"each object once", {{23, "a", "bc"}, {23, "b", "d"}, {23, "c", "d"}}, 'a', "d", 'd', "a"},
  };
  for (const auto& test : cases) {
    const auto journal = MakeJournal();
    Fill(journal, test.Items);
    // Compared as strings, so the order of the found objects counts here, and an object found
    // twice would fail.
    EXPECT_EQ(LastsOf(journal, test.From), test.Lasts) << test.What;
    EXPECT_EQ(FirstsOf(journal, test.Back), test.Firsts) << test.What;
  }
}

TEST_F(Journals, PackingComposesItems) {
  // Packing puts origins in place of intermediate objects: a>b and bc>d give ac>d. If nothing is
  // left of a first, a deletion remains, as in "26 a>". An object that was both made and deleted
  // on the way leaves no trace. Where both items carry info, the later one's is kept, as in "21
  // 1>b #2".
  const struct {
    std::vector<Item> Items;
    std::string Packed;
  } cases[] = {
      {{{23, "a", "b"}, {23, "b", "c"}}, "23 a>c"},
      {{{23, "b", "c"}, {23, "a", "b"}}, "23 a>c"},
      {{{41, "a", "b"}, {23, "b", "c"}}, "40 a>c"},
      {{{21, "1", "A"}, {23, "A", "B"}}, "21 1>B"},
      {{{23, "a", "b"}, {25, "bc", "d"}}, "25 ac>d"},
      {{{23, "a", "bc"}, {23, "b", "d"}}, "23 a>c; 23 a>d"},
      {{{21, "1", "a"}, {23, "ab", "c"}}, "21 1>c; 23 b>c"},
      {{{21, "", "a", 1}, {23, "a", "b"}}, "21 >b #1"},
      {{{21, "1", "a", 1}, {23, "a", "b", 2}}, "21 1>b #2"},
      {{{21, "", "a"}, {26, "a", ""}}, ""},
      {{{23, "a", "b"}, {26, "b", ""}}, "26 a>"},
      {{{23, "a", "bc"}, {26, "b", ""}}, "23 a>c"},
      {{{26, "ab", ""}, {23, "c", "d"}}, "26 ab>; 23 c>d"},
      {{{21, "A", "v"}, {26, "A", ""}}, "21 A>v; 26 A>"},
      {{{23, "A", "B"}, {21, "BC", "D"}}, "23 A>B; 21 AC>D"},
      {{{23, "a", "ab"}, {23, "b", "bc"}}, "23 a>ab; 23 a>ac"},
      {{{23, "a", "b"}, {23, "b", "c", 0, false}}, "23 a>b"},
      {{{23, "a", " "}, {21, " ", "b"}}, "26 a>; 21 >b"},
  };
  for (const auto& test : cases) {
    const auto journal = MakeJournal();
    Fill(journal, test.Items);
    // Told now because Tass changes the journal itself, and a failure should still show what it
    // started from.
    const std::string before = Tell(journal);
    journal->Tass();
    EXPECT_EQ(Tell(journal), test.Packed) << "from " << before;
  }
}

TEST_F(Journals, NestedListsCountAndStayAlive) {
  const auto outer = MakeJournal(), inner = MakeJournal();
  Fill(outer, {{23, "b", "c"}});
  inner->AddRef();  // the outer one takes this over
  outer->InsertJournal(inner);
  // The inner list is still empty, so nothing leads on from a yet.
  EXPECT_EQ(LastsOf(outer, 'a'), "");
  Fill(inner, {{23, "a", "b"}});  // whoever keeps the inner list may go on writing
  EXPECT_EQ(LastsOf(outer, 'a'), "c");
  inner->Next(nullptr)->SetActiveMode(0);
  EXPECT_EQ(LastsOf(outer, 'a'), "");
  inner->Next(nullptr)->SetActiveMode(1);
  // The item now makes b from nothing. So b still counts as a result and not as an origin, and c
  // has none to report.
  inner->Next(nullptr)->CastToReportItem()->ForgetObjects(List("a"));
  EXPECT_EQ(FirstsOf(outer, 'c'), "");

  const auto copy = MakeJournal();
  outer->Duplicate(copy, 1);
  EXPECT_EQ(LastsOf(copy, 'b'), "c");
  // Neither call adds a reference first, unlike the insert above, and both must leave the counts
  // at 2 and 1. Otherwise the lists would contain each other and a walk could go round for ever.
  outer->InsertJournal(outer);  // no list holds itself
  inner->InsertJournal(outer);
  EXPECT_EQ(outer->GetNumberOfEntries(), 2);
  EXPECT_EQ(inner->GetNumberOfEntries(), 1);

  ZorQelJournalItem* item = inner->Next(nullptr)->CastToReportItem();
  // Removed through the outer list although it stands in the inner one. The item outlives its
  // removal, and the test gives it back with Release.
  outer->RemoveReport(item, 0);
  EXPECT_EQ(inner->GetNumberOfEntries(), 0);
  item->Release();
  outer->ClearFrom(outer->Next(nullptr));
  EXPECT_EQ(outer->GetNumberOfEntries(), 0);
}

TEST_F(Journals, ItemsKeepTheirObjects) {
  const int before = Factory->GetNumberOfObjects();
  auto journal = MakeJournal();
  ZorBody* body = MakeBox(Factory.get(), {0, 0, 0}, {1, 1, 1});
  ZorCell* const face = body->GetCells(2)[1];
  const auto tag = static_cast<long>(face->GetPersistentTag());
  journal->ReportDeletion(Objects(face));
  Factory->Remove(body, 1);
  // The body is gone, but the journal's item still holds the face, so its tag can still be found.
  EXPECT_EQ(Factory->FindObject(tag), face);
  std::ostringstream text;
  ZorQelOutput output(&text);
  journal->Dump(output);
  EXPECT_EQ(text.str(), "26 deleted: Face " + std::to_string(tag) + " -> nothing\n");
  // Dropping the journal lets go of the last hold on the face, which brings the count back to its
  // first value.
  journal = nullptr;
  EXPECT_EQ(Factory->GetNumberOfObjects(), before);
}

TEST_F(Journals, OriginsBecomeCellsOfTheInputs) {
  ZorTopBuilder builder(Factory.get());
  ZorBody *wire = builder.CreateBody(static_cast<ZorCell*>(Get('A'))),
          *support = builder.CreateBody(static_cast<ZorCell*>(Get('S')));
  ZorBody* result = builder.CreateBody(static_cast<ZorCell*>(Get('R')));
  const auto journal = MakeJournal();
  // M was made from the wire on the way; L lies on the support; X is unknown.
  Fill(journal, {{23, "A", "M"}, {21, "MLX1", "R"}});
  // The only link from L to an input body. The journal doesn't say where L came from.
  static_cast<ZorCell*>(Get('L'))->AddSupport(static_cast<ZorCell*>(Get('S')));
  ZorTopJournalTools tools(journal, result);
  tools.AddInputBody(wire);
  tools.AddInputBody(support);
  tools.ReplaceOperandes();
  // M is traced back to A through the first item, L is replaced by its support S, X is dropped
  // because it leads to no input, and the point 1 stays as it is.
  EXPECT_EQ(Tell(journal), "23 A>M; 21 AS1>R");
}

// The same answers from the meaning alone: everything that can be reached, tried until nothing new comes.
class Model {
 public:
  explicit Model(const std::vector<Item>& iItems) : _Items(iItems) {}
  static bool Has(const std::string& iNames, char iName) { return iNames.find(iName) != std::string::npos; }

  // True if no item uses the object up. An item uses up a first that isn't also among its lasts,
  // unless it is of kind 21 and spares its cells.
  bool Stands(char iName) const {
    return std::ranges::none_of(_Items, [&](const Item& item) {
      // One cell turned into one cell of the same sort. So 21 A>B uses up A, while 21 B>v leaves B
      // standing. Points are not spared by either.
      const bool isCopy = item.Firsts.size() == 1 && item.Lasts.size() == 1 && !std::isdigit(item.Firsts[0]) &&
                          !std::isdigit(item.Lasts[0]) && std::isupper(item.Firsts[0]) == std::isupper(item.Lasts[0]);
      const bool spares = item.Kind == 21 && !isCopy && !std::isdigit(iName);
      return Has(item.Firsts, iName) && !Has(item.Lasts, iName) && !spares;
    });
  }
  // True if no item made the object from something else. With a>ab, a is still old because it
  // stands on both sides, but b is not.
  bool IsOld(char iName) const {
    return std::ranges::none_of(_Items, [&](const Item& item) { return Has(item.Lasts, iName) && !Has(item.Firsts, iName); });
  }
  std::set<char> Find(char iFrom, bool iForward) const {
    // Grows until a whole pass adds nothing, so the order of the items doesn't matter. It must
    // end, since there are only finitely many letters.
    std::set<char> reached{iFrom};
    bool isChanged = false;
    for (std::size_t size = 0; size != reached.size();) {
      size = reached.size();
      for (const Item& item : _Items) {
        const std::string &from = iForward ? item.Firsts : item.Lasts, &to = iForward ? item.Lasts : item.Firsts;
        isChanged |= Has(from, iFrom) && Has(to, iFrom);
        if (std::ranges::any_of(from, [&](char name) { return reached.contains(name); })) reached.insert(to.begin(), to.end());
      }
    }
    // Intermediate objects are dropped, and so is the start unless some item had it on both sides.
    // For ab>a, going forwards from b reaches a and b, and only a is left.
    std::erase_if(reached, [&](char name) { return (name == iFrom && !isChanged) || !(iForward ? Stands(name) : IsOld(name)); });
    return reached;
  }

 private:
  std::vector<Item> _Items;
};

TEST_F(Journals, RandomJournalsFollowTheMeaning) {
  const std::string names = "a1Bc2DEf3gHi4JkLm5NoPq6RsTu7VwXy8Z";
  // A fixed seed makes every run the same. The remainder in pick is used instead of a standard
  // distribution, whose results may differ between libraries.
  std::mt19937 random(20);
  const auto pick = [&](std::size_t count) { return static_cast<std::size_t>(random() % count); };
  // The model gives no order, so answers are compared as sets.
  const auto toSet = [](const std::string& text) { return std::set<char>(text.begin(), text.end()); };
  for (int run = 0; run < 300; run++) {
    std::vector<Item> items;
    char changed = 0;  // the one object that may change in place
    // Between 3 and 18 items.
    for (std::size_t count = 3 + pick(16); items.size() < count;) {
      constexpr int kinds[] = {21, 21, 23, 23, 25, 26, 40, 41};
      Item item{kinds[pick(8)], "", ""};
      // Firsts are drawn below middle and lasts from middle on, so items can't form a circle.
      // Middle is at least 1 and below the length, so neither range is empty.
      const std::size_t middle = 1 + pick(names.size() - 1);  // what comes later in the names comes from what stands before
      const auto add = [&](std::string& list, std::size_t low, std::size_t high) {
        const char name = names[low + pick(high - low)];
        if (!Model::Has(list, name)) list += name;
      };
      for (std::size_t i = pick(4); i > 0; i--) add(item.Firsts, 0, middle);
      for (std::size_t i = item.Kind == 26 ? 0 : pick(4); i > 0; i--) add(item.Lasts, middle, names.size());
      // The exception to that order: in about a quarter of the possible cases the first object
      // also stays among the lasts. Once one object has been chosen, others are no longer allowed
      // to change this way.
      if (item.Kind != 26 && !item.Firsts.empty() && pick(4) == 0 && (!changed || changed == item.Firsts[0]))
        item.Lasts += changed = item.Firsts[0];
      items.push_back(item);
    }
    const Model model(items);
    const auto journal = MakeJournal();
    Fill(journal, items);
    for (const char name : names) {
      ASSERT_EQ(toSet(LastsOf(journal, name)), model.Find(name, true)) << Tell(journal) << " from " << name;
      ASSERT_EQ(toSet(FirstsOf(journal, name)), model.Find(name, false)) << Tell(journal) << " back from " << name;
    }
    const std::string before = Tell(journal);
    // The second round packs a journal that is already packed, and the answers must hold just the
    // same.
    for (const int packing : {1, 2}) {
      journal->Tass();
      const std::string packed = before + ", packed " + std::to_string(packing) + ": " + Tell(journal);
      for (const char name : names) {
        // Packing removes intermediate objects, so afterwards only origins can be followed
        // forwards and only standing objects backwards.
        if (model.IsOld(name)) {
          ASSERT_EQ(toSet(LastsOf(journal, name)), model.Find(name, true)) << packed << " from " << name;
        }
        if (model.Stands(name)) {
          ASSERT_EQ(toSet(FirstsOf(journal, name)), model.Find(name, false)) << packed << " back from " << name;
        }
      }
      for (ZorQelJournal* entry = journal->Next(nullptr); entry; entry = journal->Next(entry)) {
        // No intermediate object may be left in a packed item on either side.
        for (const char first : NamesOf(entry->CastToReportItem()->GetFirstObjs())) ASSERT_TRUE(model.IsOld(first)) << packed;
        for (const char last : NamesOf(entry->CastToReportItem()->GetLastObjs())) ASSERT_TRUE(model.Stands(last)) << packed;
      }
    }
  }
}

// Would take hours if each step walked the journal.
TEST_F(Journals, LongChainsStayQuick) {
  const auto journal = MakeJournal();
  constexpr int length = 200000;
  Objects chain;
  for (int i = 0; i <= length; i++) chain.Append(Factory->CreatePoint(ZorMathPoint()));
  // Reported from the end, so each item comes before the one it continues: the first is 200000 to
  // 200001, the last 1 to 2. Lists count from 1, which is why the chain needs length + 1 points.
  for (int i = length; i >= 1; i--) journal->Report(ZorQelJournal::Modification, Objects(chain[i]), Objects(chain[i + 1]));
  int walked = 0;
  for (ZorQelJournal* entry = journal->Next(nullptr); entry; entry = journal->Next(entry)) walked++;
  EXPECT_EQ(walked, length);
  Objects found;
  journal->FindLasts(chain[1], found);
  ASSERT_EQ(found.Size(), 1);
  EXPECT_EQ(found[1], chain[length + 1]);
  journal->Tass();
  // All 200000 items shrink to one that leads from the first point to the last.
  ASSERT_EQ(journal->GetNumberOfEntries(), 1);
  EXPECT_EQ(journal->Next(nullptr)->CastToReportItem()->GetFirstObjs()[1], chain[1]);
}

}  // namespace
