#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <vector>

class ZorIQelObject;

// Finds objects by a number that is never 0. Every cell and curve of a model enters two of these and leaves them again, so the
// entries lie in one array: an open table that is probed in line and never more than two thirds full.
class ZorObjectIndex {
 public:
  ZorIQelObject* Find(std::uint64_t iKey) const {
    if (_Entries.empty()) return nullptr;
    for (std::size_t place = HomeOf(iKey); _Entries[place].Key != 0; place = Next(place))
      if (_Entries[place].Key == iKey) return _Entries[place].Object;
    return nullptr;
  }

  void Insert(std::uint64_t iKey, ZorIQelObject* iObject) {
    if (3 * (_Size + 1) > 2 * _Entries.size()) Grow();
    Put({iKey, iObject});
    ++_Size;
  }

  void Erase(std::uint64_t iKey) {
    if (_Entries.empty()) return;
    std::size_t hole = HomeOf(iKey);
    while (_Entries[hole].Key != iKey) {
      if (_Entries[hole].Key == 0) return;
      hole = Next(hole);
    }
    // What was pushed past the hole moves back into it, so that no search stops short.
    for (std::size_t place = Next(hole); _Entries[place].Key != 0; place = Next(place)) {
      const std::size_t home = HomeOf(_Entries[place].Key);
      if (((place - home) & Mask()) < ((place - hole) & Mask())) continue;
      _Entries[hole] = _Entries[place];
      hole = place;
    }
    _Entries[hole] = {};
    --_Size;
  }

  std::size_t GetSize() const { return _Size; }

  std::vector<std::uint64_t> GetKeys() const {
    std::vector<std::uint64_t> keys;
    keys.reserve(_Size);
    for (const Entry& entry : _Entries)
      if (entry.Key != 0) keys.push_back(entry.Key);
    return keys;
  }

 private:
  struct Entry {
    std::uint64_t Key = 0;
    ZorIQelObject* Object = nullptr;
  };

  std::size_t Mask() const { return _Entries.size() - 1; }
  std::size_t Next(std::size_t iPlace) const { return (iPlace + 1) & Mask(); }
  // The golden ratio spreads keys that follow one another, as tags and addresses do.
  std::size_t HomeOf(std::uint64_t iKey) const { return (iKey * 0x9e3779b97f4a7c15u) >> _Shift; }

  void Put(const Entry& iEntry) {
    std::size_t place = HomeOf(iEntry.Key);
    while (_Entries[place].Key != 0) place = Next(place);
    _Entries[place] = iEntry;
  }

  void Grow() {
    const std::vector<Entry> before = std::move(_Entries);
    _Entries = std::vector<Entry>(before.empty() ? 64 : 2 * before.size());
    _Shift = 64 - std::countr_zero(_Entries.size());
    for (const Entry& entry : before)
      if (entry.Key != 0) Put(entry);
  }

  std::vector<Entry> _Entries;  // a power of two, or none
  std::size_t _Size = 0;
  int _Shift = 0;
};
