/*
 * Turns a journal into a graph of objects and items, and walks it forwards to what became of a
 * cell or backwards to what it came from. The constructor flattens nested lists; AddItem numbers
 * the objects named and links each to the items that it leaves by or arrives by. FindImages and
 * FindParents then only read these tables, so later entries in the journal aren't seen.
 */
#include "persistent/JournalTrail.h"

#include <algorithm>

#include "topology/ZorCell.h"

static ZorCell* AsCell(ZorGeometry* iGeometry) {
  return iGeometry && iGeometry->IsATypeOf(ZorType::Cell) ? static_cast<ZorCell*>(iGeometry) : nullptr;
}

JournalTrail::JournalTrail(const ZorQelJournalList* iJournal) {
  if (iJournal) _Numbers.Reserve(2 * static_cast<std::size_t>(iJournal->GetNumberOfEntries()));
  Collect(iJournal);
}

// Each object's links form a chain through Before, latest first. If items 0 and 3 name an object
// and make links 0 and 1, the chain starts at 1, which gives item 3, then goes to 0, which gives
// item 0.
void JournalTrail::AddLink(Number& ioLatest, Number iItem) {
  _Links.push_back({iItem, ioLatest});
  ioLatest = static_cast<Number>(_Links.size()) - 1;
}

void JournalTrail::Collect(const ZorQelJournalList* iJournal) {
  if (!iJournal) return;
  for (ZorQelJournal* entry = iJournal->Next(nullptr); entry; entry = iJournal->Next(entry)) {
    // An inactive list is skipped with everything inside it.
    if (!entry->IsActive()) continue;
    if (const ZorQelJournalItem* const item = entry->CastToReportItem())
      AddItem(item);
    else
      Collect(entry->CastToJournalList());
  }
}

void JournalTrail::AddItem(const ZorQelJournalItem* iItem) {
  const auto firsts = iItem->Firsts(), lasts = iItem->Lasts();
  const ZorCell* const from = firsts.size() == 1 ? AsCell(firsts[0]) : nullptr;
  const ZorCell* const to = lasts.size() == 1 ? AsCell(lasts[0]) : nullptr;
  // One cell made from one of the same dimension counts as a replacement, even when it was
  // reported as a creation.
  const bool isCopy = from && to && from->GetDimension() == to->GetDimension();
  const bool isCreation = iItem->GetType() == ZorQelJournal::Creation && !isCopy;
  const auto item = static_cast<Number>(_Items.size());
  _Items.push_back({iItem, isCopy, isCreation});
  for (ZorGeometry* const last : lasts)
    if (last) AddLink(_Objects[static_cast<std::size_t>(NumberOf(last))].Arriving, item);
  for (ZorGeometry* const first : firsts) {
    if (!first) continue;
    // The reference is taken after NumberOf, which can enlarge _Objects; AddLink enlarges only
    // _Links, so it stays valid.
    Object& object = _Objects[static_cast<std::size_t>(NumberOf(first))];
    AddLink(object.Leaving, item);
    const bool changesInPlace = std::ranges::any_of(lasts, [&](const ZorGeometry* last) { return last == first; });
    // Vertices from which an edge is created still stand; an edge modified into two pieces does
    // not. Once cleared, the flag is never set again.
    if (!changesInPlace && !(isCreation && AsCell(first))) object.Stands = false;
  }
}

JournalTrail::Number JournalTrail::NumberOf(ZorGeometry* iGeometry) {
  Number& number = _Numbers[iGeometry];
  if (number == ZorCellIndex::Absent) {
    // Numbers follow the first mention, lasts before firsts within an item: an item that turns A
    // into B and C gives B 0, C 1 and A 2. Sorting by number therefore gives a stable order.
    number = static_cast<Number>(_Objects.size());
    _Objects.push_back({iGeometry});
  }
  return number;
}

std::vector<ZorCell*> JournalTrail::FindImages(const ZorCell* iFrom, const Walk& iWalk) const {
  const Number from = _Numbers.Find(iFrom);
  if (from == ZorCellIndex::Absent)
    return iWalk.Infos.empty() ? std::vector{const_cast<ZorCell*>(iFrom)} : std::vector<ZorCell*>();
  // An object counts twice: as reached by any way, and by one that has an info to look for.
  struct Place {
    Number Object;
    bool HasInfo;
  };
  std::vector<char> reached(2 * _Objects.size());
  std::vector<Place> open;
  const auto reach = [&](const Place& place) {
    // Marked before it is put on the stack, so loops in the journal end. Object 3 uses slot 6
    // without an info and slot 7 with one, and may be visited once in each state.
    if (!std::exchange(reached[2 * static_cast<std::size_t>(place.Object) + place.HasInfo], char{1})) open.push_back(place);
  };
  reach({from, iWalk.Infos.empty()});
  std::vector<Number> ends;
  while (!open.empty()) {
    const Place here = open.back();
    open.pop_back();
    // The walk goes on from a standing object too, because creations leave their sources in place.
    if (here.HasInfo && At(here.Object).Stands) ends.push_back(here.Object);
    VisitItems(At(here.Object).Leaving, [&](const Item& item) {
      if (item.IsCreation && !iWalk.WithCreations) return;
      // Goes by the reported type, so it also leaves out one-to-one copies reported as creations,
      // which WithCreations set to false lets through.
      if (iWalk.OnlyModifications && item.Report->GetType() == ZorQelJournal::Creation) return;
      const ZorQelJournalInfo* const info = item.Report->GetAssociatedInfo();
      const bool hasInfo = here.HasInfo || (info && std::ranges::find(iWalk.Infos, info->GetNumber()) != iWalk.Infos.end());
      for (ZorGeometry* const last : item.Report->Lasts())
        if (last) reach({_Numbers.Find(last), hasInfo});
    });
  }
  std::ranges::sort(ends);
  std::vector<ZorCell*> images;
  for (const Number end : ends)
    if (ZorCell* const cell = AsCell(At(end).Geometry)) images.push_back(cell);
  return images;
}

std::vector<ZorCell*> JournalTrail::FindParents(const ZorCell* iFrom) const {
  const Number from = _Numbers.Find(iFrom);
  if (from == ZorCellIndex::Absent) return {};
  std::vector<char> reached(_Objects.size());
  std::vector<Number> open{from}, ends;
  reached[static_cast<std::size_t>(from)] = 1;
  while (!open.empty()) {
    const Number here = open.back();
    open.pop_back();
    bool isMade = false;
    VisitItems(At(here).Arriving, [&](const Item& item) {
      // An item without firsts makes its results from nothing, so they count as made within the
      // journal and are no parents.
      const auto firsts = item.Report->Firsts();
      // What changes in place was there before.
      isMade |= std::ranges::none_of(firsts, [&](const ZorGeometry* first) { return first == At(here).Geometry; });
      // The other firsts are followed even for a change in place: after a merge of K and G into K,
      // the walk back from K reaches G.
      for (ZorGeometry* const first : firsts) {
        if (!first) continue;
        const Number parent = _Numbers.Find(first);
        if (!std::exchange(reached[static_cast<std::size_t>(parent)], char{1})) open.push_back(parent);
      }
    });
    // The cell asked about is never its own parent.
    if (!isMade && here != from) ends.push_back(here);
  }
  std::ranges::sort(ends);
  std::vector<ZorCell*> parents;
  for (const Number end : ends)
    if (ZorCell* const cell = AsCell(At(end).Geometry)) parents.push_back(cell);
  return parents;
}
