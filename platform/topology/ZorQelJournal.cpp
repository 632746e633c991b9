#include "topology/ZorQelJournal.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <unordered_map>
#include <unordered_set>

#include "stream/ZorQelOutput.h"
#include "stream/ZorQelStream.h"
#include "topology/ZorBody.h"

ZorImplementClass(ZorQelJournalInfo, 1, ZorBaseUnknown, "ZorNull");
ZorImplementClass(ZorQelJournal, 1, ZorBaseUnknown, "ZorNull");
ZorImplementClass(ZorQelJournalItem, 1, ZorQelJournal, "ZorNull");
ZorImplementClass(ZorQelJournalList, 1, ZorQelJournal, "ZorNull");

using Objects = ZorQelJournal::Objects;
using Item = ZorQelJournalItem;

// Rises with every change of any journal. A list can't see what happens in the lists nested in it.
static std::atomic<std::uint64_t> lastChange{0};
static void NoteChange() { lastChange.fetch_add(1, std::memory_order_relaxed); }

void ZorQelJournalInfo::Stream(ZorQelStream& ioStream) const { ioStream.WriteLong("Number", _Number); }
void ZorQelJournalInfo::UnStream(ZorQelStream& ioStream) {
  std::int32_t number = _Number;
  ioStream.ReadLong("Number", number);
  _Number = number;
}

void ZorQelJournal::SetActiveMode(int iMode) {
  _IsActive = iMode != 0;
  NoteChange();
}

ZorQelJournalItem::ZorQelJournalItem(Type iType, const Objects& iFirsts, const Objects& iLasts, ZorQelJournalInfo* iInfo)
    : _Type(iType), _Info(iInfo) {
  for (ZorGeometry* object : iFirsts) _Firsts.emplace_back(object);
  for (ZorGeometry* object : iLasts) _Lasts.emplace_back(object);
}
ZorQelJournalItem::~ZorQelJournalItem() = default;

void ZorQelJournalItem::ChangeType(Type iType) {
  _Type = iType;
  NoteChange();
}

static Objects ToList(const std::vector<ZorHandle<ZorGeometry>>& iObjects) {
  Objects list;
  for (ZorGeometry* object : iObjects) list.Append(object);
  return list;
}
Objects ZorQelJournalItem::GetFirstObjs() const { return ToList(_Firsts); }
Objects ZorQelJournalItem::GetLastObjs() const { return ToList(_Lasts); }
Objects ZorQelJournalItem::GetOldObjects() const { return _Type == Creation ? Objects() : GetFirstObjs(); }
Objects ZorQelJournalItem::GetDeletedObjects() const {
  Objects gone;
  if (_Type == Deletion || _Type == Merge)
    for (ZorGeometry* object : _Firsts)
      if (std::ranges::none_of(_Lasts, [&](ZorGeometry* last) { return last == object; })) gone.Append(object);
  return gone;
}
ZorGeometry* ZorQelJournalItem::GetConstructedObject() const {
  return _Lasts.size() == 1 ? static_cast<ZorGeometry*>(_Lasts[0]) : nullptr;
}

void ZorQelJournalItem::ForgetObjects(const Objects& iObjects) {
  const auto isForgotten = [&](ZorGeometry* object) { return iObjects.Locate(object) > 0; };
  std::erase_if(_Firsts, isForgotten);
  std::erase_if(_Lasts, isForgotten);
  NoteChange();
}

// The active items of a list and all that is nested in it, in order, and where each object stands in them.
struct ZorQelJournalList::Index {
  std::uint64_t Change;
  std::vector<Item*> Items;
  std::unordered_map<const ZorGeometry*, std::vector<std::size_t>> AsFirst, AsLast;

  // What the object leads to, or comes from, through all chains: the ends of these, in the order of the journal.
  Objects FindEnds(const ZorGeometry* iObject, bool iForward) const {
    const auto& leaving = iForward ? AsFirst : AsLast;
    const auto targetsOf = [&](std::size_t item) -> const auto& { return iForward ? Items[item]->_Lasts : Items[item]->_Firsts; };
    if (!leaving.contains(iObject)) return {};
    std::unordered_set<const ZorGeometry*> reached{iObject};
    std::vector<const ZorGeometry*> open{iObject};
    std::vector<std::pair<std::size_t, ZorGeometry*>> ends;
    while (!open.empty()) {
      const ZorGeometry* const here = open.back();
      open.pop_back();
      for (const std::size_t item : leaving.at(here))
        for (ZorGeometry* target : targetsOf(item)) {
          if (!target || !reached.insert(target).second) continue;
          if (LeadsOn(target, leaving, iForward))
            open.push_back(target);
          else
            ends.emplace_back(item, target);
        }
    }
    std::ranges::stable_sort(ends, {}, &std::pair<std::size_t, ZorGeometry*>::first);
    Objects found;
    for (const auto& [item, object] : ends) found.Append(object);
    // An object that was only changed in place is its own end.
    if (found.Size() == 0 && reached.size() == 1 && !EndsInDeletion(iObject)) found.Append(const_cast<ZorGeometry*>(iObject));
    return found;
  }

 private:
  // An item from an object to itself tells of a change in place: the chain doesn't go on by it.
  bool LeadsOn(const ZorGeometry* iObject, const std::unordered_map<const ZorGeometry*, std::vector<std::size_t>>& iLeaving,
               bool iForward) const {
    const auto found = iLeaving.find(iObject);
    if (found == iLeaving.end()) return false;
    return std::ranges::any_of(found->second, [&](std::size_t item) {
      const auto& targets = iForward ? Items[item]->_Lasts : Items[item]->_Firsts;
      if (iForward && Items[item]->_Type == Deletion) return true;
      return std::ranges::any_of(targets, [&](ZorGeometry* target) { return target && target != iObject; });
    });
  }
  bool EndsInDeletion(const ZorGeometry* iObject) const {
    const auto found = AsFirst.find(iObject);
    return found == AsFirst.end() ||
           std::ranges::any_of(found->second, [&](std::size_t item) { return Items[item]->_Lasts.empty(); });
  }
};

ZorQelJournalList::ZorQelJournalList(ZorSoftwareConfiguration* iConfiguration, ZorQelJournalList* iParent)
    : _Configuration(iConfiguration) {
  if (!iParent) return;
  AddRef();  // the parent's
  iParent->InsertJournal(this);
}
ZorQelJournalList::~ZorQelJournalList() = default;

void ZorQelJournalList::Report(Type iType, const Objects& iFirsts, const Objects& iLasts, ZorQelJournalInfo* iInfo) {
  _Entries.push_back(ZorHandle<ZorQelJournal>::Adopt(new Item(iType, iFirsts, iLasts, iInfo)));
  NoteChange();
}
void ZorQelJournalList::ReportCreation(const Objects& iFirsts, ZorGeometry* iCreated, ZorQelJournalInfo* iInfo) {
  Report(Creation, iFirsts, Objects(iCreated), iInfo);
}
void ZorQelJournalList::ReportDeletion(const Objects& iDeleted, ZorQelJournalInfo* iInfo) {
  Report(Deletion, iDeleted, {}, iInfo);
}
void ZorQelJournalList::ReportCopy(Type iType, ZorGeometry* iFrom, ZorGeometry* iTo) {
  Report(iType, Objects(iFrom), Objects(iTo));
}

void ZorQelJournalList::InsertJournal(ZorQelJournalList* iList) {
  if (!iList || iList == this) return;
  _Entries.push_back(ZorHandle<ZorQelJournal>::Adopt(iList));
  NoteChange();
}

ZorQelJournal* ZorQelJournalList::Next(const ZorQelJournal* iAfter) const {
  if (_Entries.empty()) return nullptr;
  if (!iAfter) return _Entries.front();
  auto found = std::ranges::find_if(_Entries, [&](ZorQelJournal* entry) { return entry == iAfter; });
  return found == _Entries.end() || ++found == _Entries.end() ? nullptr : static_cast<ZorQelJournal*>(*found);
}

void ZorQelJournalList::CollectItems(std::vector<Item*>& ioItems) const {
  for (ZorQelJournal* entry : _Entries) {
    if (!entry->IsActive()) continue;
    if (Item* const item = entry->CastToReportItem()) ioItems.push_back(item);
    if (const ZorQelJournalList* const list = entry->CastToJournalList()) list->CollectItems(ioItems);
  }
}

std::shared_ptr<const ZorQelJournalList::Index> ZorQelJournalList::GetIndex() const {
  static std::mutex lock;
  const std::lock_guard guard(lock);
  const std::uint64_t change = lastChange.load(std::memory_order_relaxed);
  if (_Index && _Index->Change == change) return _Index;
  auto index = std::make_shared<Index>();
  index->Change = change;
  CollectItems(index->Items);
  for (std::size_t item = 0; item < index->Items.size(); item++) {
    for (ZorGeometry* object : index->Items[item]->_Firsts) index->AsFirst[object].push_back(item);
    for (ZorGeometry* object : index->Items[item]->_Lasts) index->AsLast[object].push_back(item);
  }
  return _Index = std::move(index);
}

void ZorQelJournalList::FindLasts(ZorGeometry* iFrom, Objects& oLasts, int) const { oLasts = GetIndex()->FindEnds(iFrom, true); }
void ZorQelJournalList::FindFirsts(ZorGeometry* iFrom, Objects& oFirsts, int) const {
  oFirsts = GetIndex()->FindEnds(iFrom, false);
}

// Each object that stands at the end keeps the item that made it; what it came from is followed back to what was there before the
// journal began. Objects from before that lead to nothing any more are deleted ones.
void ZorQelJournalList::Tass() {
  const std::shared_ptr<const Index> index = GetIndex();
  const auto isConsumed = [&](const ZorGeometry* object) {
    const auto found = index->AsFirst.find(object);
    return found != index->AsFirst.end() && std::ranges::any_of(found->second, [&](std::size_t place) {
             const Item& item = *index->Items[place];
             const bool replaces = item._Type == Modification || item._Type == Merge || item._Type == Deletion;
             return replaces && std::ranges::none_of(item._Lasts, [&](ZorGeometry* last) { return last == object; });
           });
  };
  const auto isMadeHere = [&](const ZorGeometry* object) {
    const auto found = index->AsLast.find(object);
    return found != index->AsLast.end() && std::ranges::any_of(found->second, [&](std::size_t place) {
             return std::ranges::none_of(index->Items[place]->_Firsts, [&](ZorGeometry* first) { return first == object; });
           });
  };

  std::vector<ZorHandle<ZorQelJournal>> entries;
  std::unordered_set<const ZorGeometry*> told;  // objects from before whose end is known
  for (Item* item : index->Items) {
    Objects lasts;
    for (ZorGeometry* last : item->_Lasts)
      if (!last || !isConsumed(last)) lasts.Append(last);
    if (lasts.Size() == 0 && (item->_Type != Deletion || !item->_Lasts.empty())) continue;
    Type type = item->_Type;
    Objects firsts;
    std::unordered_set<const ZorGeometry*> seen;
    ZorQelJournalInfo* info = item->_Info;
    // Depth first, so that origins keep their order.
    const auto follow = [&](const auto& self, ZorGeometry* object) -> void {
      if (object && !seen.insert(object).second) return;
      if (!object || !isMadeHere(object) || !isConsumed(object)) {
        firsts.Append(object);
        return;
      }
      for (const std::size_t place : index->AsLast.at(object)) {
        const Item& before = *index->Items[place];
        if (before._Type == Creation && type != Deletion) type = Creation;
        if ((before._Type == Copy || before._Type == CopyModified) && type == Modification) type = CopyModified;
        if (!info) info = before._Info;
        for (ZorGeometry* first : before._Firsts) self(self, first);
      }
    };
    for (ZorGeometry* first : item->_Firsts) follow(follow, first);
    if (type == Deletion) {
      // What came and went leaves no trace; what else came from the object speaks for it.
      Objects gone;
      for (ZorGeometry* first : firsts)
        if (first && !isMadeHere(first) && index->FindEnds(first, true).Size() == 0 && told.insert(first).second)
          gone.Append(first);
      if (gone.Size() == 0) continue;
      firsts = gone;
    }
    entries.push_back(ZorHandle<ZorQelJournal>::Adopt(new Item(type, firsts, lasts, info)));
  }
  _Entries = std::move(entries);
  NoteChange();
}

void ZorQelJournalList::Duplicate(ZorQelJournalList* ioTarget, int iMode) const {
  if (!ioTarget || ioTarget == this) return;
  for (ZorQelJournal* entry : _Entries) {
    if (const ZorQelJournalList* const list = entry->CastToJournalList()) {
      auto* const copy = new ZorQelJournalList(list->_Configuration);
      list->Duplicate(copy, iMode);
      copy->SetActiveMode(list->IsActive());
      ioTarget->InsertJournal(copy);
    } else if (const Item* const item = entry->CastToReportItem()) {
      ioTarget->Report(item->_Type, item->GetFirstObjs(), item->GetLastObjs(), item->_Info);
      ioTarget->_Entries.back()->SetActiveMode(item->IsActive());
    }
  }
}

void ZorQelJournalList::RemoveReport(ZorQelJournalItem* iItem, int iMode) {
  for (auto entry = _Entries.begin(); entry != _Entries.end(); ++entry) {
    if (*entry == iItem) {
      iItem->AddRef();  // the caller's
      _Entries.erase(entry);
      NoteChange();
      return;
    }
    if (ZorQelJournalList* const list = (*entry)->CastToJournalList()) list->RemoveReport(iItem, iMode);
  }
}
void ZorQelJournalList::ClearFrom(const ZorQelJournal* iFrom) {
  _Entries.erase(std::ranges::find_if(_Entries, [&](ZorQelJournal* entry) { return entry == iFrom; }), _Entries.end());
  NoteChange();
}
void ZorQelJournalList::ForgetObjects(const Objects& iObjects) {
  for (ZorQelJournal* entry : _Entries) {
    if (Item* const item = entry->CastToReportItem()) item->ForgetObjects(iObjects);
    if (ZorQelJournalList* const list = entry->CastToJournalList()) list->ForgetObjects(iObjects);
  }
}

void ZorQelJournalList::Dump(ZorQelOutput& ioOutput, int iMode) const {
  const auto write = [&](const auto& objects) {
    ioOutput << "{";
    for (ZorGeometry* object : objects) ioOutput << " " << (object ? object->GetPersistentTag() : 0);
    ioOutput << " }";
  };
  for (ZorQelJournal* entry : _Entries) {
    if (const ZorQelJournalList* const list = entry->CastToJournalList()) {
      ioOutput << "(\n";
      list->Dump(ioOutput, iMode);
      ioOutput << ")\n";
    }
    const Item* const item = entry->CastToReportItem();
    if (!item) continue;
    ioOutput << static_cast<int>(item->_Type) << " ";
    write(item->_Firsts);
    ioOutput << " -> ";
    write(item->_Lasts);
    if (item->_Info) ioOutput << " info " << item->_Info->GetNumber();
    if (!item->IsActive()) ioOutput << " inactive";
    ioOutput << "\n";
  }
}

void ZorTopJournalTools::ReplaceOperandes() {
  if (!_Journal) return;
  std::vector<Item*> items;
  _Journal->CollectItems(items);
  const auto isOfInputs = [&](const ZorGeometry* object) {
    const auto* const cell = dynamic_cast<const ZorCell*>(object);
    return !cell || std::ranges::any_of(_Inputs, [&](ZorBody* input) { return input->Contains(cell) != 0; });
  };
  for (Item* item : items) {
    std::vector<ZorHandle<ZorGeometry>> firsts;
    const auto add = [&](ZorGeometry* object) {
      if (std::ranges::none_of(firsts, [&](ZorGeometry* known) { return known == object; })) firsts.emplace_back(object);
    };
    for (ZorGeometry* first : item->_Firsts) {
      if (isOfInputs(first)) {
        add(first);
        continue;
      }
      // A cell of the way: what it came from, else what it lies on.
      Objects origins;
      _Journal->FindFirsts(first, origins);
      bool isFound = false;
      for (ZorGeometry* origin : origins)
        if (origin != first && isOfInputs(origin)) {
          add(origin);
          isFound = true;
        }
      if (isFound) continue;
      for (ZorBody* input : _Inputs)
        for (const ZorCellUse& support : static_cast<ZorCell*>(first)->GetSupports(input)) add(support.Cell);
    }
    item->_Firsts = std::move(firsts);
  }
  NoteChange();
}
