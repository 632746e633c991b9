#pragma once

#include <atomic>
#include <mutex>

#include "geometry/ZorObjectIndex.h"

// Who lives in a factory, by address and by tag. Locked, because readers of a model may make objects on demand, such as the end
// points of an edge.
class ZorObjectTable {
 public:
  std::uint32_t Enter(ZorIQelObject* iObject);  // answers its tag: one more than the last
  void Leave(const ZorIQelObject* iObject, std::uint32_t iTag);

  bool Contains(const ZorIQelObject* iAddress) const;  // the object may be gone: the address alone is looked at
  ZorIQelObject* Find(std::uint32_t iTag) const;       // or null
  int GetSize() const { return _Size.load(std::memory_order_relaxed); }
  std::vector<std::uint32_t> GetTags() const;  // rising

  void ReserveTags(std::uint32_t iHighest);  // new objects get higher ones
  void ChangeTag(ZorIQelObject* iObject, std::uint32_t iFrom, std::uint32_t iTo);

 private:
  mutable std::mutex _Lock;
  ZorObjectIndex _ByAddress, _ByTag;
  std::atomic<int> _Size{0};
  std::uint32_t _LastTag = 0;
};
