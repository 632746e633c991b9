#include "geometry/ZorObjectTable.h"

#include <algorithm>

static std::uint64_t KeyOf(const ZorIQelObject* iAddress) { return reinterpret_cast<std::uintptr_t>(iAddress); }

std::uint32_t ZorObjectTable::Enter(ZorIQelObject* iObject) {
  const std::lock_guard guard(_Lock);
  // Tags start again after four thousand million objects, past those that are still in use.
  do ++_LastTag;
  while (_LastTag == 0 || _ByTag.Find(_LastTag));
  _ByAddress.Insert(KeyOf(iObject), iObject);
  _ByTag.Insert(_LastTag, iObject);
  _Size.fetch_add(1, std::memory_order_relaxed);
  return _LastTag;
}

void ZorObjectTable::Leave(const ZorIQelObject* iObject, std::uint32_t iTag) {
  const std::lock_guard guard(_Lock);
  _ByAddress.Erase(KeyOf(iObject));
  _ByTag.Erase(iTag);
  _Size.fetch_sub(1, std::memory_order_relaxed);
}

bool ZorObjectTable::Contains(const ZorIQelObject* iAddress) const {
  const std::lock_guard guard(_Lock);
  return iAddress && _ByAddress.Find(KeyOf(iAddress)) != nullptr;
}

ZorIQelObject* ZorObjectTable::Find(std::uint32_t iTag) const {
  const std::lock_guard guard(_Lock);
  return iTag == 0 ? nullptr : _ByTag.Find(iTag);
}

std::vector<std::uint32_t> ZorObjectTable::GetTags() const {
  const std::lock_guard guard(_Lock);
  const std::vector<std::uint64_t> keys = _ByTag.GetKeys();
  std::vector<std::uint32_t> tags(keys.begin(), keys.end());
  std::sort(tags.begin(), tags.end());
  return tags;
}

void ZorObjectTable::ReserveTags(std::uint32_t iHighest) {
  const std::lock_guard guard(_Lock);
  _LastTag = std::max(_LastTag, iHighest);
}

void ZorObjectTable::ChangeTag(ZorIQelObject* iObject, std::uint32_t iFrom, std::uint32_t iTo) {
  const std::lock_guard guard(_Lock);
  _ByTag.Erase(iFrom);
  _ByTag.Insert(iTo, iObject);
}
