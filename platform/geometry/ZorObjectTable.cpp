/*
 * Keeps the objects of a factory in two sparse maps under one lock: pages of pointers found by
 * tag, and pages of bits found by address. Enter fills both and Leave clears both with the same
 * object and tag, while ChangeTag touches the tag pages alone. Put, Take, DropIfEmpty and
 * FindUnlocked take no lock themselves, so their callers must hold it; the mutex isn't recursive.
 */
#include "geometry/ZorObjectTable.h"

#include <algorithm>
#include <new>

namespace {

// Where an address stands among those that `new` can answer.
struct Place {
  std::uintptr_t Page;
  std::size_t Bit;
};
template <class Page>
Place PlaceOf(const ZorIQelObject* iAddress) {
  const std::uintptr_t number = reinterpret_cast<std::uintptr_t>(iAddress) / __STDCPP_DEFAULT_NEW_ALIGNMENT__;
  // With an alignment of 16, address 74560 has number 4660, which is bit 564 of page 1: one page
  // spans 65536 bytes.
  return {number / Page().size(), number % Page().size()};
}

}  // namespace

ZorIQelObject* ZorObjectTable::FindUnlocked(std::uint32_t iTag) const {
  const auto page = _TagPages.find(iTag / PageSize);
  return page == _TagPages.end() ? nullptr : page->second.Objects[iTag % PageSize];
}

void ZorObjectTable::Put(ZorIQelObject* iObject, std::uint32_t iTag) {
  TagPage& page = _TagPages[iTag / PageSize];
  page.Objects[iTag % PageSize] = iObject;
  ++page.Count;
}

// The tag must be in use, since the page's count goes down whatever stood in the slot.
void ZorObjectTable::Take(std::uint32_t iTag) {
  TagPage& page = _TagPages[iTag / PageSize];
  page.Objects[iTag % PageSize] = nullptr;
  // The newest page stays: a factory in which objects come and go one by one would make it again and again.
  if (--page.Count == 0 && iTag / PageSize != _LastTag / PageSize) _TagPages.erase(iTag / PageSize);
}

// Take leaves an empty page behind while it is the newest, so whoever moves _LastTag to another
// page calls this for the old one.
void ZorObjectTable::DropIfEmpty(std::uint32_t iPage) {
  const auto page = _TagPages.find(iPage);
  if (page != _TagPages.end() && page->second.Count == 0) _TagPages.erase(page);
}

std::uint32_t ZorObjectTable::Enter(ZorIQelObject* iObject) {
  const std::lock_guard guard(_Lock);
  const std::uint32_t newestPage = _LastTag / PageSize;
  // Tags start again after four thousand million objects, past those that are still in use.
  do ++_LastTag;
  while (_LastTag == 0 || FindUnlocked(_LastTag));
  // Going from tag 1023 to 1024 leaves page 0 for page 1; if nothing lives in page 0 any more, it
  // goes now.
  if (_LastTag / PageSize != newestPage) DropIfEmpty(newestPage);
  Put(iObject, _LastTag);
  const Place place = PlaceOf<AddressPage>(iObject);
  _AddressPages[place.Page].set(place.Bit);
  _Size.fetch_add(1, std::memory_order_relaxed);
  return _LastTag;
}

void ZorObjectTable::Leave(const ZorIQelObject* iObject, std::uint32_t iTag) {
  const std::lock_guard guard(_Lock);
  Take(iTag);
  const Place place = PlaceOf<AddressPage>(iObject);
  _AddressPages[place.Page].reset(place.Bit);
  _Size.fetch_sub(1, std::memory_order_relaxed);
}

bool ZorObjectTable::Contains(const ZorIQelObject* iAddress) const {
  // PlaceOf rounds down, so an address inside an object would otherwise hit the bit of a place
  // before it.
  if (reinterpret_cast<std::uintptr_t>(iAddress) % __STDCPP_DEFAULT_NEW_ALIGNMENT__ != 0) return false;
  const std::lock_guard guard(_Lock);
  const Place place = PlaceOf<AddressPage>(iAddress);
  const auto page = _AddressPages.find(place.Page);
  return page != _AddressPages.end() && page->second.test(place.Bit);
}

ZorIQelObject* ZorObjectTable::Find(std::uint32_t iTag) const {
  const std::lock_guard guard(_Lock);
  return FindUnlocked(iTag);
}

std::vector<std::uint32_t> ZorObjectTable::GetTags() const {
  const std::lock_guard guard(_Lock);
  std::vector<std::uint32_t> tags;
  tags.reserve(static_cast<std::size_t>(GetSize()));
  for (const auto& [number, page] : _TagPages)
    for (std::uint32_t i = 0; i < PageSize; i++)
      if (page.Objects[i]) tags.push_back(number * PageSize + i);
  // Tags rise within a page, but the hash map yields its pages in no set order.
  std::sort(tags.begin(), tags.end());
  return tags;
}

void ZorObjectTable::ReserveTags(std::uint32_t iHighest) {
  const std::lock_guard guard(_Lock);
  const std::uint32_t newestPage = _LastTag / PageSize;
  // The last tag is never lowered here, so a smaller iHighest changes nothing.
  _LastTag = std::max(_LastTag, iHighest);
  if (_LastTag / PageSize != newestPage) DropIfEmpty(newestPage);
}

// The object and its address stay the same, so neither the address bit nor the size changes. iTo
// must be free, because Put overwrites the slot and counts it again.
void ZorObjectTable::ChangeTag(ZorIQelObject* iObject, std::uint32_t iFrom, std::uint32_t iTo) {
  const std::lock_guard guard(_Lock);
  Take(iFrom);
  Put(iObject, iTo);
}
