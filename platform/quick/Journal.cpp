/*
 * Records which objects an operation started from and which it left behind, as a flat sequence of
 * entries in reporting order. The Report methods all end in Report, which wraps one item in a
 * counted handle and appends it; a whole list can also stand as a single entry of another list.
 * Readers walk the entries with Next and ask an item for its first, last or deleted objects.
 */
#include <set>
#include "stream/ZorQelOutput.h"
#include "system/ZorError.h"
#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"
ZorImplementClass(ZorQelJournalInfo, 1, ZorBaseUnknown, "ZorNull")
ZorImplementClass(ZorQelJournal, 1, ZorBaseUnknown, "ZorNull")
ZorImplementClass(ZorQelJournalItem, 1, ZorQelJournal, "ZorNull")
ZorImplementClass(ZorQelJournalList, 1, ZorQelJournal, "ZorNull")
ZorQelJournalItem::ZorQelJournalItem(Type t, const Objects& f, const Objects& l, ZorQelJournalInfo* i) : _Type(t), _Info(i) { for (ZorGeometry* g : f) _Firsts.emplace_back(g); for (ZorGeometry* g : l) _Lasts.emplace_back(g); }
ZorQelJournalItem::~ZorQelJournalItem() = default;
ZorQelJournal::Objects ZorQelJournalItem::GetFirstObjs() const { Objects o; for (ZorGeometry* g : _Firsts) o.Append(g); return o; }
ZorQelJournal::Objects ZorQelJournalItem::GetLastObjs() const { Objects o; for (ZorGeometry* g : _Lasts) o.Append(g); return o; }
ZorQelJournal::Objects ZorQelJournalItem::GetOldObjects() const { return GetFirstObjs(); }
// The first objects count as deleted only in a Deletion entry; for other types the result is empty
// even though first objects were recorded.
ZorQelJournal::Objects ZorQelJournalItem::GetDeletedObjects() const { return _Type == Deletion ? GetFirstObjs() : Objects(); }
// An answer needs exactly one last object: a deletion, reported with none, gives null, and so does
// an entry with two.
ZorGeometry* ZorQelJournalItem::GetConstructedObject() const { return _Lasts.size() == 1 ? static_cast<ZorGeometry*>(_Lasts[0]) : nullptr; }
void ZorQelJournalItem::ForgetObjects(const Objects&) {}
// The parent's handle adopts a reference without adding one, so AddRef comes first; otherwise
// parent and creator would share a single count.
ZorQelJournalList::ZorQelJournalList(ZorSoftwareConfiguration* c, ZorQelJournalList* p) : _Configuration(c) { if (p) { AddRef(); p->InsertJournal(this); } }
ZorQelJournalList::~ZorQelJournalList() = default;
void ZorQelJournalList::Report(Type t, const Objects& f, const Objects& l, ZorQelJournalInfo* i) { _Entries.push_back(ZorHandle<ZorQelJournal>::Adopt(new ZorQelJournalItem(t, f, l, i))); }
void ZorQelJournalList::ReportCreation(const Objects& f, ZorGeometry* g, ZorQelJournalInfo* i) { Report(Creation, f, g, i); }
void ZorQelJournalList::ReportDeletion(const Objects& d, ZorQelJournalInfo* i) { Report(Deletion, d, {}, i); }
void ZorQelJournalList::ReportCopy(Type t, ZorGeometry* f, ZorGeometry* l) { Report(t, f, l); }
void ZorQelJournalList::Tass() {}
// Null asks for the first entry. The last entry, an unknown one and an empty list give null. A
// nested list is returned as one entry, not entered.
ZorQelJournal* ZorQelJournalList::Next(const ZorQelJournal* a) const { for (std::size_t i = 0; i < _Entries.size(); i++) if (!a || _Entries[i] == a) { const std::size_t n = a ? i + 1 : 0; return n < _Entries.size() ? static_cast<ZorQelJournal*>(_Entries[n]) : nullptr; } return nullptr; }
void ZorQelJournalList::FindLasts(ZorGeometry*, Objects&, int) const {}
void ZorQelJournalList::FindFirsts(ZorGeometry*, Objects&, int) const {}
void ZorQelJournalList::InsertJournal(ZorQelJournalList* l) { _Entries.push_back(ZorHandle<ZorQelJournal>::Adopt(l)); }
// Copies handles, not items, so both lists share the same entries afterwards.
void ZorQelJournalList::Duplicate(ZorQelJournalList* t, int) const { for (const auto& e : _Entries) t->_Entries.push_back(e); }
void ZorQelJournalList::RemoveReport(ZorQelJournalItem*, int) {}
void ZorQelJournalList::ClearFrom(const ZorQelJournal*) {}
void ZorQelJournalList::ForgetObjects(const Objects&) {}
void ZorQelJournalList::Dump(ZorQelOutput&, int) const {}
void ZorTopJournalTools::ReplaceOperandes() {}
