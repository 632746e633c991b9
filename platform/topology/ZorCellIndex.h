#pragma once

#include <bit>
#include <cstdint>
#include <utility>
#include <vector>

// Numbers of cells and domains, found by their address. Addresses decide where an entry stands, and no order that anybody sees.
class ZorCellIndex {
 public:
  static constexpr std::int32_t Absent = -1;

  explicit ZorCellIndex(std::size_t iExpected = 0) { Reserve(iExpected); }
  // Room for so many keys in all.
  void Reserve(std::size_t iExpected) {
    if (2 * iExpected > _Slots.size()) Resize(std::bit_ceil(2 * iExpected));
  }
  std::size_t GetSize() const { return _Size; }

  std::int32_t Find(const void* iKey) const { return _Slots.empty() || !iKey ? Absent : _Slots[Locate(iKey)].Number; }

  // The key's number, Absent when it is new: then it waits for one. Valid until the next key comes in. Null has none.
  std::int32_t& operator[](const void* iKey) {
    if (!iKey) return _OfNull = Absent;
    if (2 * (_Size + 1) > _Slots.size()) Resize(_Slots.empty() ? 16 : 2 * _Slots.size());
    Slot& slot = _Slots[Locate(iKey)];
    if (!slot.Key) {
      slot.Key = iKey;
      _Size++;
    }
    return slot.Number;
  }
  // Whether the key is new; null never is.
  bool Add(const void* iKey) { return iKey && std::exchange((*this)[iKey], 0) == Absent; }

 private:
  struct Slot {
    const void* Key = nullptr;
    std::int32_t Number = Absent;
  };

  // The slot that holds the key, or the free one where it belongs. Half of all slots stay free, so there is one nearby.
  std::size_t Locate(const void* iKey) const {
    const std::size_t last = _Slots.size() - 1;
    std::size_t place = (reinterpret_cast<std::uintptr_t>(iKey) * 0x9E3779B97F4A7C15ull) >> _Shift;
    while (_Slots[place].Key && _Slots[place].Key != iKey) place = (place + 1) & last;
    return place;
  }
  void Resize(std::size_t iSlots) {
    std::vector<Slot> old(iSlots);
    old.swap(_Slots);
    _Shift = 64 - std::countr_zero(iSlots);
    for (const Slot& slot : old)
      if (slot.Key) _Slots[Locate(slot.Key)] = slot;
  }

  std::vector<Slot> _Slots;  // a power of two
  std::size_t _Size = 0;
  int _Shift = 0;
  std::int32_t _OfNull = Absent;
};
