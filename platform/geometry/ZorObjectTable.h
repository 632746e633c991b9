#pragma once

#include <array>
#include <atomic>
#include <bitset>
#include <cstdint>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "system/ZorExport.h"

class ZorIQelObject;

// Who lives in a factory, by address and by tag. Every cell and curve of a model enters it and leaves it again: objects made one
// after the other have tags and mostly addresses in a row, so both are kept in pages, and one page serves many objects.
//
// Locked, because readers of a model may make objects on demand, such as the end points of an edge.
class ZorPlatformAPI ZorObjectTable {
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
  static constexpr std::uint32_t PageSize = 1024;
  struct TagPage {
    std::array<ZorIQelObject*, PageSize> Objects{};
    std::uint32_t Count = 0;
  };
  using AddressPage = std::bitset<4096>;  // one bit for each place where the allocator can put an object

  ZorIQelObject* FindUnlocked(std::uint32_t iTag) const;
  void Put(ZorIQelObject* iObject, std::uint32_t iTag);
  void Take(std::uint32_t iTag);
  void DropIfEmpty(std::uint32_t iPage);

  mutable std::mutex _Lock;
  std::unordered_map<std::uint32_t, TagPage> _TagPages;
  std::unordered_map<std::uintptr_t, AddressPage> _AddressPages;
  std::atomic<int> _Size{0};
  std::uint32_t _LastTag = 0;
};
