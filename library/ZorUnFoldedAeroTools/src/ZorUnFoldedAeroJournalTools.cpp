/*
 * Rewrites operation journals so that they relate cells of the input body to cells of the result.
 * The Format methods trace result cells back to their origins or turn creations into
 * modifications, and the remaining ones filter items, strip information from them or dump the
 * journal. Most loops go through GetItems, which tidies the journal and takes a list of its items,
 * so that they can be changed while the loop runs. Some methods edit the caller's journal in
 * place; those that take a reference to the pointer release it and put a new one there.
 */
#include "ZorUnFoldedAeroJournalTools.h"

#include <algorithm>

#include "stream/ZorQelOutput.h"
#include "system/ZorError.h"

namespace {

using Type = ZorQelJournal::Type;
using Objects = ZorQelJournal::Objects;

std::vector<ZorQelJournalItem*> GetItems(ZorQelJournalList* ioJournal) {
  ioJournal->Tass();
  std::vector<ZorQelJournalItem*> items;
  // The pointers are collected before a caller changes anything, so deactivating or retyping items
  // does not disturb the walk. Entries that are not report items are left out.
  for (ZorQelJournal* entry = ioJournal->Next(nullptr); entry; entry = ioJournal->Next(entry))
    if (ZorQelJournalItem* const item = entry->CastToReportItem()) items.push_back(item);
  return items;
}

Objects FindOrigins(const ZorBody* iInput, ZorCell* iCell, const ZorQelJournalList* iJournal) {
  Objects firsts, origins;
  iJournal->FindFirsts(iCell, firsts, 1);
  // The journal may trace a cell back to objects outside the input, such as cells of a support.
  // Only cells the input contains are kept, so callers may cast what they get to ZorCell.
  for (ZorGeometry* const object : firsts)
    if (const auto* const cell = dynamic_cast<const ZorCell*>(object); cell && iInput->Contains(cell)) origins.Append(object);
  return origins;
}

void ReplaceJournal(ZorQelJournalList*& ioJournal, ZorQelJournalList* iNew) {
  iNew->Tass();
  // The old journal is released here, so other copies of the caller's pointer must not be used
  // afterwards. The origins have to be read from it before this call.
  ioJournal->Release();
  ioJournal = iNew;
}

// The ends of two open wires, when both are.
struct Ends {
  ZorVertex *Start = nullptr, *End = nullptr;
  // True only with both vertices, so a wire without extremities is not reported.
  explicit operator bool() const { return Start && End; }
};
Ends GetEnds(const ZorWire* iWire) {
  Ends ends;
  iWire->GetExtremities(ends.Start, ends.End);
  return ends;
}
const ZorWire* GetWire(const ZorBody* iBody, int iDomain) {
  // Domains are numbered from 1. A number past the end, or a domain that is not a wire, gives
  // null.
  return iDomain <= iBody->GetNumberOfDomains() ? dynamic_cast<const ZorWire*>(iBody->GetDomain(iDomain)) : nullptr;
}
void ReportEnds(const ZorWire* iFrom, const ZorWire* iTo, ZorQelJournalList* ioJournal) {
  const Ends from = GetEnds(iFrom), to = GetEnds(iTo);
  if (!from || !to) return;
  // Start is paired with start and end with end, as GetExtremities returns them; both wires are
  // expected to run the same way.
  ioJournal->Report(ZorQelJournal::Modification, from.Start, to.Start);
  ioJournal->Report(ZorQelJournal::Modification, from.End, to.End);
}

}  // namespace

long ZorUnFoldedAeroJournalTools::FormatJournal(const ZorBody_var& iInput, const ZorBody_var& iResult,
                                                ZorQelJournalList* ioJournal, ZorSoftwareConfiguration* iConfiguration,
                                                int iType) {
  if (!iInput || !iResult || !ioJournal || !iConfiguration) return E_FAIL;
  auto* const made = new ZorQelJournalList(iConfiguration);
  for (ZorCell* const cell : iResult->GetCells())
    if (const Objects origins = FindOrigins(iInput, cell, ioJournal); origins.Size() > 0)
      made->Report(static_cast<Type>(iType), origins, cell);
  made->Tass();
  // The old items are switched off after the origins were read from them and before the new
  // journal goes in; the other way round the new items would be switched off as well. The caller
  // keeps the same journal object.
  for (ZorQelJournalItem* const item : GetItems(ioJournal)) item->SetActiveMode(0);
  ioJournal->Tass();
  ioJournal->InsertJournal(made);
  return S_OK;
}

long ZorUnFoldedAeroJournalTools::FormatJournal(const ZorBody_var& iInput, const ZorListPtrZorBody& iResults,
                                                ZorQelJournalList*& ioJournal, ZorSoftwareConfiguration* iConfiguration) {
  if (!iInput || !ioJournal || !iConfiguration) return E_FAIL;
  auto* const made = new ZorQelJournalList(iConfiguration);
  for (const ZorBody* const result : iResults)
    for (ZorCell* const cell : result->GetCells())
      made->Report(ZorQelJournal::Modification, FindOrigins(iInput, cell, ioJournal), cell);
  ReplaceJournal(ioJournal, made);
  return S_OK;
}

long ZorUnFoldedAeroJournalTools::FormatJournalByHomogenization(const ZorBody_var& iInput, const ZorBody_var& iResult,
                                                                ZorQelJournalList*& ioJournal,
                                                                ZorSoftwareConfiguration* iConfiguration, int iType) {
  if (!iInput || !iResult || !ioJournal || !iConfiguration) return E_FAIL;
  auto* const made = new ZorQelJournalList(iConfiguration);
  for (ZorCell* const cell : iResult->GetCells()) {
    const Objects origins = FindOrigins(iInput, cell, ioJournal);
    // A cell is left out when its first origin has a higher dimension: an edge that comes from a
    // vertex (1 >= 0) is recorded, a vertex that comes from an edge (0 < 1) is not. Only the first
    // origin is compared.
    if (origins.Size() > 0 && cell->GetDimension() >= static_cast<const ZorCell*>(origins[1])->GetDimension())
      made->Report(static_cast<Type>(iType), origins, cell);
  }
  ReplaceJournal(ioJournal, made);
  return S_OK;
}

long ZorUnFoldedAeroJournalTools::FormatProjectJournal(const ZorBody_var& iInput, const ZorBody_var& iResult,
                                                       const ZorBody_var& iSupport, ZorQelJournalList* ioJournal) {
  if (!iInput || !iResult || !ioJournal) return E_FAIL;
  // A projected cell stands for something in the input, so its creation is turned into a
  // modification. Items without a constructed object keep their type.
  for (ZorQelJournalItem* const item : GetItems(ioJournal))
    if (item->GetType() == ZorQelJournal::Creation && item->GetConstructedObject()) item->ChangeType(ZorQelJournal::Modification);
  if (iSupport) {
    ioJournal->ForgetObjects(iSupport->GetCells());
    ioJournal->Tass();
  }
  // An input of points has no wires whose ends could be paired.
  if (iInput->GetDimension() == 0) return S_OK;
  for (int domain = 1; domain <= iInput->GetNumberOfDomains(); domain++) {
    const ZorWire *const from = GetWire(iInput, domain), *const to = GetWire(iResult, domain);
    // Wires are matched by domain number. A missing partner fails the call, but the changes made
    // so far, including the ends of earlier domains, stay in the journal.
    if (!from || !to) return E_FAIL;
    ReportEnds(from, to, ioJournal);
  }
  return S_OK;
}

void ZorUnFoldedAeroJournalTools::FormatProjectJournalVq2(const ZorBody* iInput, const ZorBody* iSupport, const ZorBody* iResult,
                                                          ZorQelJournalList* ioJournal) {
  if (!iInput || !iSupport || !iResult || !ioJournal) return;
  ioJournal->ForgetObjects(iSupport->GetCells());
  Objects deleted;
  for (ZorQelJournalItem* const item : GetItems(ioJournal)) {
    // Items that carry associated information are switched off, and their deleted objects are not
    // collected.
    if (item->GetAssociatedInfo()) {
      item->SetActiveMode(0);
      continue;
    }
    if (item->GetType() == ZorQelJournal::Creation) item->ChangeType(ZorQelJournal::Modification);
    deleted.Append(item->GetDeletedObjects());
  }
  // Forgotten in one call after the loop, so the listed items are not altered by it while they are
  // still being visited.
  if (deleted.Size() > 0) ioJournal->ForgetObjects(deleted);
  ioJournal->Tass();
  if (iInput->GetDimension() != 0)
    for (int domain = 1; domain <= iInput->GetNumberOfDomains(); domain++) {
      const ZorWire *const from = GetWire(iInput, domain), *const to = GetWire(iResult, domain);
      // A domain without a partner is passed over here, where FormatProjectJournal would fail.
      if (from && to) ReportEnds(from, to, ioJournal);
    }
  ioJournal->Tass();
}

long ZorUnFoldedAeroJournalTools::RemoveInfoJournalAfterCleanCurve(ZorQelJournalList* ioJournal, int iMode) {
  if (!ioJournal) return E_FAIL;
  for (ZorQelJournalItem* const item : GetItems(ioJournal)) {
    const ZorGeometry* const made = item->GetConstructedObject();
    // Mode -1 clears the information for all constructed objects, 1 for vertices and 0 for the
    // rest. FormatProjectJournalVq2 switches off items that still carry information, so the order
    // of the two calls matters.
    if (made && (iMode == -1 || made->IsATypeOf(ZorType::Vertex) == iMode)) item->SetAssociatedInfo(nullptr);
  }
  return S_OK;
}

long ZorUnFoldedAeroJournalTools::RemoveNoPertinentItems(const ZorBody_var& iInput, const ZorBody_var& iResult,
                                                         ZorQelJournalList* ioJournal) {
  if (!iInput || !iResult || !ioJournal) return E_FAIL;
  const auto isOfInput = [&](const ZorGeometry* object) {
    const auto* const cell = dynamic_cast<const ZorCell*>(object);
    return cell && iInput->Contains(cell);
  };
  for (ZorQelJournalItem* const item : GetItems(ioJournal)) {
    Objects old = item->GetOldObjects();
    // Deleted objects stand in when an item names no old ones.
    if (old.Size() == 0) old = item->GetDeletedObjects();
    // One foreign object is enough: an item with one old cell from the input and one from an
    // intermediate body is switched off. An empty list needs its own test, because all_of is true
    // for it.
    if (old.Size() == 0 || !std::ranges::all_of(old, isOfInput)) item->SetActiveMode(0);
  }
  ioJournal->Tass();
  return S_OK;
}

void ZorUnFoldedAeroJournalTools::SuppresGeometricTypeFromJournalItem(ZorQelJournalList* ioJournal, unsigned int iType) {
  if (!ioJournal) return ZorQelnull();
  for (ZorQelJournalItem* const item : GetItems(ioJournal)) {
    Objects found;
    for (const Objects& objects : {item->GetFirstObjs(), item->GetLastObjs()})
      for (ZorGeometry* const object : objects)
        if (object && object->IsATypeOf(static_cast<int>(iType))) found.Append(object);
    // Matches are gathered from both sides and then forgotten together. The item itself stays in
    // the journal with its other objects.
    if (found.Size() > 0) item->ForgetObjects(found);
  }
  ioJournal->Tass();
}

void ZorUnFoldedAeroJournalTools::SuppresItemTypeFromJournal(ZorQelJournalList* ioJournal, ZorQelJournal::Type iType) {
  if (!ioJournal) return ZorQelnull();
  for (ZorQelJournalItem* const item : GetItems(ioJournal))
    if (item->GetType() == iType) item->SetActiveMode(0);
  ioJournal->Tass();
}

void ZorUnFoldedAeroJournalTools::DumpQelJournal(const ZorUnicodeString&, ZorQelJournalList* iJournal) {
  if (iJournal) iJournal->Dump(ZorQelOutput::GetOut());
}
