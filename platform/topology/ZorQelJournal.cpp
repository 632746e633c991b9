/*
 * Keeps a journal of which geometry became which, as items and nested lists, and answers questions
 * about origins and results from an index that is made on demand. Entries know the lists that hold
 * them, so that a change climbs to each holder and drops its index. Append and LetGo set and clear
 * these back links, so an entry has to come in and go out through them. CollectItems flattens the
 * active entries for the index, and ReplaceOperandes uses both to rewrite origins in terms of the
 * input bodies.
 */
#include "topology/ZorQelJournal.h"

#include <algorithm>

#include "stream/ZorQelOutput.h"
#include "stream/ZorQelStream.h"
#include "system/ZorError.h"
#include "topology/JournalIndex.h"
#include "topology/ZorBody.h"

ZorImplementClass(ZorQelJournalInfo, 1, ZorBaseUnknown, "ZorNull");
ZorImplementClass(ZorQelJournal, 1, ZorBaseUnknown, "ZorNull");
ZorImplementClass(ZorQelJournalItem, 1, ZorQelJournal, "ZorNull");
ZorImplementClass(ZorQelJournalList, 1, ZorQelJournal, "ZorNull");

using Objects = ZorQelJournal::Objects;
using Item = ZorQelJournalItem;

static constexpr auto PointerOf = [](ZorQelJournal* iEntry) -> const ZorQelJournal* { return iEntry; };

void ZorQelJournalInfo::Stream(ZorQelStream& ioStream) const { ioStream.WriteLong("Number", _Number); }
void ZorQelJournalInfo::UnStream(ZorQelStream& ioStream) {
  std::int32_t number = _Number;
  ioStream.ReadLong("Number", number);
  _Number = number;
}

void ZorQelJournal::SetActiveMode(int iMode) {
  // Inactive entries are left out of the index, so a switch either way makes the present one
  // wrong.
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
  // A merge of a and b into a gives only b, since a is still among the last objects. A deletion
  // without last objects gives all its first ones.
  if (_Type == Deletion || _Type == Merge)
    for (ZorGeometry* object : _Firsts)
      if (std::ranges::none_of(_Lasts, [&](ZorGeometry* last) { return last == object; })) gone.Append(object);
  return gone;
}
ZorGeometry* ZorQelJournalItem::GetConstructedObject() const {
  return _Lasts.size() == 1 ? static_cast<ZorGeometry*>(_Lasts[0]) : nullptr;
}

void ZorQelJournalItem::NoteChange() {
  if (_List) _List->NoteChange();
}
void ZorQelJournalItem::ForgetObjects(const Objects& iObjects) {
  ZorCellIndex forgotten;
  for (const ZorGeometry* object : iObjects) forgotten.Add(object);
  Forget(forgotten);
}
void ZorQelJournalItem::Forget(const ZorCellIndex& iObjects) {
  const auto isForgotten = [&](ZorGeometry* object) { return object && iObjects.Find(object) != ZorCellIndex::Absent; };
  // Added rather than joined with ||, which would skip the last objects as soon as a first one had
  // gone.
  if (std::erase_if(_Firsts, isForgotten) + std::erase_if(_Lasts, isForgotten) > 0) NoteChange();
}

ZorQelJournalList::ZorQelJournalList(ZorSoftwareConfiguration* iConfiguration, ZorQelJournalList* iParent)
    : _Configuration(iConfiguration) {
  if (!iParent) return;
  AddRef();  // the parent's
  iParent->InsertJournal(this);
}
ZorQelJournalList::~ZorQelJournalList() {
  // A nested list can outlive this one through another holder and would keep a link to a dead
  // list.
  for (ZorQelJournal* entry : _Entries) LetGo(entry);
}

void ZorQelJournalList::NoteChange() {
  _Index.Forget();
  // The climb ends because InsertJournal lets no list hold itself at any depth.
  for (ZorQelJournalList* list : _Lists.Get()) list->NoteChange();
}

void ZorQelJournalList::Append(ZorHandle<ZorQelJournal> iEntry) {
  if (Item* const item = iEntry->CastToReportItem()) item->_List = this;
  if (ZorQelJournalList* const list = iEntry->CastToJournalList()) list->_Lists.Add(this);
  _Entries.push_back(std::move(iEntry));
  NoteChange();
}
void ZorQelJournalList::LetGo(ZorQelJournal* iEntry) {
  if (Item* const item = iEntry->CastToReportItem()) item->_List = nullptr;
  if (ZorQelJournalList* const list = iEntry->CastToJournalList()) list->_Lists.Remove(this);
}

void ZorQelJournalList::Report(Type iType, const Objects& iFirsts, const Objects& iLasts, ZorQelJournalInfo* iInfo) {
  Append(ZorHandle<ZorQelJournal>::Adopt(new Item(iType, iFirsts, iLasts, iInfo)));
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

// Climbs from iList through its holders instead of down through the entries: with A holding B and
// B holding C, A.Holds(C) looks at B, then finds A above it.
bool ZorQelJournalList::Holds(const ZorQelJournalList* iList) const {
  return std::ranges::any_of(iList->_Lists.Get(), [&](const ZorQelJournalList* list) { return list == this || Holds(list); });
}
void ZorQelJournalList::InsertJournal(ZorQelJournalList* iList) {
  if (!iList) return;
  // Refused before the reference is adopted, so the caller keeps it. A cycle would make NoteChange
  // and CollectItems run without end.
  if (iList == this || iList->Holds(this)) return ZorQelnull();
  // From here on the reference is ours: if this list has iList already, the handle gives it back
  // on return.
  auto inserted = ZorHandle<ZorQelJournal>::Adopt(iList);
  const std::span<ZorQelJournalList* const> holders = iList->_Lists.Get();
  if (std::ranges::find(holders, this) == holders.end()) Append(std::move(inserted));
}

// _LastWalked is only a hint that is checked before use, so walks that disturb each other cost a
// search and no wrong answer. With entries A, B, C: null stores 0 and gives A, A is found at 0 and
// gives B, C stores 3 and gives null. An entry that isn't here ends past the last place and gives
// null too.
ZorQelJournal* ZorQelJournalList::Next(const ZorQelJournal* iAfter) const {
  const auto isThere = [&](std::size_t place) { return place < _Entries.size() && _Entries[place] == iAfter; };
  std::size_t place = 0;
  if (iAfter) {
    place = _LastWalked.load(std::memory_order_relaxed);
    if (!isThere(place)) place = static_cast<std::size_t>(std::ranges::find(_Entries, iAfter, PointerOf) - _Entries.begin());
    place++;
  }
  _LastWalked.store(place, std::memory_order_relaxed);
  return place < _Entries.size() ? static_cast<ZorQelJournal*>(_Entries[place]) : nullptr;
}

void ZorQelJournalList::CollectItems(std::vector<Item*>& ioItems) const {
  for (ZorQelJournal* entry : _Entries) {
    // An inactive list hides all that is nested in it, whatever the mode of its items.
    if (!entry->IsActive()) continue;
    if (Item* const item = entry->CastToReportItem()) ioItems.push_back(item);
    if (const ZorQelJournalList* const list = entry->CastToJournalList()) list->CollectItems(ioItems);
  }
}
const ZorJournalIndex& ZorQelJournalList::GetIndex() const {
  return _Index.Get([&] {
    std::vector<Item*> items;
    CollectItems(items);
    return std::make_unique<ZorJournalIndex>(items);
  });
}
void ZorQelJournalList::FindLasts(ZorGeometry* iFrom, Objects& oLasts, int) const { oLasts = GetIndex().FindLasts(iFrom); }
void ZorQelJournalList::FindFirsts(ZorGeometry* iFrom, Objects& oFirsts, int) const { oFirsts = GetIndex().FindFirsts(iFrom); }

void ZorQelJournalList::Tass() {
  // Packed before the entries go, since the index may have to be built from them.
  const std::vector<Item*> packed = GetIndex().Pack();
  for (ZorQelJournal* entry : _Entries) LetGo(entry);
  _Entries.clear();
  for (Item* item : packed) Append(ZorHandle<ZorQelJournal>::Adopt(item));
  // Append has done this for each packed item; when nothing was left to pack, this call alone
  // drops the old index.
  NoteChange();
}

void ZorQelJournalList::Duplicate(ZorQelJournalList* ioTarget, int iMode) const {
  // With the list itself as target the entries would grow under the loop; a list nested in it
  // would receive a copy of its own content.
  if (!ioTarget || ioTarget == this || Holds(ioTarget)) return;
  for (ZorQelJournal* entry : _Entries) {
    if (const ZorQelJournalList* const list = entry->CastToJournalList()) {
      auto* const copy = new ZorQelJournalList(list->_Configuration);
      list->Duplicate(copy, iMode);
      copy->SetActiveMode(list->IsActive());
      // Hands over the reference that came with new, so the copy isn't released here.
      ioTarget->InsertJournal(copy);
    } else if (const Item* const item = entry->CastToReportItem()) {
      // Report puts the copy at the back, where the next line finds it to set its mode. The info
      // is shared with the original, not duplicated.
      ioTarget->Report(item->_Type, item->GetFirstObjs(), item->GetLastObjs(), item->_Info);
      ioTarget->_Entries.back()->SetActiveMode(item->IsActive());
    }
  }
}

void ZorQelJournalList::RemoveReport(ZorQelJournalItem* iItem, int iMode) {
  if (!iItem || !iItem->_List) return;
  if (iItem->_List != this) return iItem->_List->RemoveReport(iItem, iMode);  // in a nested list
  iItem->AddRef();                                                            // the caller's
  LetGo(iItem);
  _Entries.erase(std::ranges::find(_Entries, iItem, PointerOf));
  NoteChange();
}
void ZorQelJournalList::ClearFrom(const ZorQelJournal* iFrom) {
  // An entry that isn't directly in this list, such as one of a nested list, isn't found, and then
  // nothing is removed.
  const auto first = std::ranges::find(_Entries, iFrom, PointerOf);
  std::for_each(first, _Entries.end(), [&](ZorQelJournal* entry) { LetGo(entry); });
  _Entries.erase(first, _Entries.end());
  NoteChange();
}
void ZorQelJournalList::ForgetObjects(const Objects& iObjects) {
  ZorCellIndex forgotten;
  for (const ZorGeometry* object : iObjects) forgotten.Add(object);
  Forget(forgotten);
}
void ZorQelJournalList::Forget(const ZorCellIndex& iObjects) {
  for (ZorQelJournal* entry : _Entries) {
    if (Item* const item = entry->CastToReportItem()) item->Forget(iObjects);
    if (ZorQelJournalList* const list = entry->CastToJournalList()) list->Forget(iObjects);
  }
}

// None and Alone have no word of their own; Dump prints the number first, so they can be told
// apart.
static const char* NameOf(ZorQelJournal::Type iType) {
  switch (iType) {
    case ZorQelJournal::Creation:
      return "created";
    case ZorQelJournal::Modification:
      return "modified";
    case ZorQelJournal::Merge:
      return "merged";
    case ZorQelJournal::Deletion:
      return "deleted";
    case ZorQelJournal::CopyModified:
      return "copied, modified";
    case ZorQelJournal::Copy:
      return "copied";
    default:
      return "other";
  }
}
static void Write(std::span<const ZorHandle<ZorGeometry>> iObjects, ZorQelOutput& ioOutput) {
  if (iObjects.empty()) ioOutput << " nothing";
  const char* separator = " ";
  for (const ZorGeometry* object : iObjects) {
    ioOutput << separator;
    // std::size counts the closing zero, so 4 - 1 = 3 letters are skipped and ZorFace is written
    // as Face.
    if (object)
      ioOutput << object->IsA() + std::size("Zor") - 1 << " " << object->GetPersistentTag();
    else
      ioOutput << "null";
    separator = ", ";
  }
}
void ZorQelJournalList::Dump(ZorQelOutput& ioOutput, int iMode) const {
  for (ZorQelJournal* entry : _Entries) {
    if (const ZorQelJournalList* const list = entry->CastToJournalList()) {
      ioOutput << "(" << (list->IsActive() ? "" : " inactive") << "\n";
      list->Dump(ioOutput, iMode);
      ioOutput << ")\n";
    }
    const Item* const item = entry->CastToReportItem();
    if (!item) continue;
    ioOutput << static_cast<int>(item->_Type) << " " << NameOf(item->_Type) << ":";
    Write(item->_Firsts, ioOutput);
    ioOutput << " ->";
    Write(item->_Lasts, ioOutput);
    if (item->_Info) ioOutput << "; info " << item->_Info->GetNumber();
    if (!item->IsActive()) ioOutput << "; inactive";
    ioOutput << "\n";
  }
}

void ZorTopJournalTools::ReplaceOperandes() {
  if (!_Journal) return;
  std::vector<Item*> items;
  _Journal->CollectItems(items);
  const auto isOfInputs = [&](const ZorGeometry* object) {
    // What is no cell, null included, stays as it is, because it can't be looked up in a body.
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
      // The cast holds because isOfInputs turns down cells only. A cell with neither an origin nor
      // a support in the inputs drops out of the item.
      for (ZorBody* input : _Inputs)
        for (const ZorCellUse& support : static_cast<ZorCell*>(first)->GetSupports(input)) add(support.Cell);
    }
    // Set without NoteChange, so that questions for the items still to come don't rebuild the
    // index from half replaced origins.
    item->_Firsts = std::move(firsts);
  }
  for (Item* item : items) item->NoteChange();  // only now: the journal has been asked on the way
}
