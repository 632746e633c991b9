#pragma once

#include <algorithm>
#include <cstdlib>
#include <source_location>
#include <type_traits>
#include <vector>

#include "system/ZorExport.h"

// A broken assertion. Raises std::logic_error, which the blocks that catch the ZorError family let pass.
[[noreturn]] ZorPlatformAPI void ZorFatalError(const char* iText,
                                               const std::source_location& iPlace = std::source_location::current());

// A list whose positions run from 1 to its size.
template <class T>
class ZorListVal {
 public:
  ZorListVal() = default;
  template <class U>
  requires(std::is_convertible_v<U, T> && !std::is_same_v<U, T>) ZorListVal(const ZorListVal<U>& iOther)
      : _Entries(iOther.begin(), iOther.end()) {}

  int Size() const { return static_cast<int>(_Entries.size()); }
  T& operator[](int iPos) { return _Entries[Index(iPos)]; }
  const T& operator[](int iPos) const { return _Entries[Index(iPos)]; }

  void Append(const T& iEntry) { _Entries.push_back(iEntry); }
  void Append(const ZorListVal& iOther) {
    const std::vector<T> added = iOther._Entries;  // a list may be appended to itself
    _Entries.insert(_Entries.end(), added.begin(), added.end());
  }
  // The entry stands at iPos afterwards; iPos may be Size() + 1.
  void Insert(int iPos, const T& iEntry) {
    if (iPos == Size() + 1)
      _Entries.push_back(iEntry);
    else
      _Entries.insert(_Entries.begin() + static_cast<std::ptrdiff_t>(Index(iPos)), T(iEntry));
  }
  void RemoveAt(int iPos) { _Entries.erase(_Entries.begin() + static_cast<std::ptrdiff_t>(Index(iPos))); }
  void Remove(const T& iEntry) { std::erase(_Entries, T(iEntry)); }
  void Remove(const ZorListVal& iOthers) {
    const std::vector<T> gone = iOthers._Entries;
    std::erase_if(_Entries, [&](const T& entry) { return std::find(gone.begin(), gone.end(), entry) != gone.end(); });
  }
  void Intersect(const ZorListVal& iOthers) {
    const std::vector<T> kept = iOthers._Entries;
    std::erase_if(_Entries, [&](const T& entry) { return std::find(kept.begin(), kept.end(), entry) == kept.end(); });
  }
  void Empty() { _Entries.clear(); }
  void Reserve(int iCount) { _Entries.reserve(static_cast<std::size_t>(iCount)); }

  // First position of the entry, 0 when absent.
  int Locate(const T& iEntry) const {
    const auto found = std::find(_Entries.begin(), _Entries.end(), iEntry);
    return found == _Entries.end() ? 0 : static_cast<int>(found - _Entries.begin()) + 1;
  }
  // The first occurrence stays.
  void RemoveDuplicates() {
    std::vector<T> kept;
    for (const T& entry : _Entries)
      if (std::find(kept.begin(), kept.end(), entry) == kept.end()) kept.push_back(entry);
    _Entries = std::move(kept);
  }
  // Stable.
  void Sort(bool (*iBefore)(const T&, const T&)) { std::stable_sort(_Entries.begin(), _Entries.end(), iBefore); }

  auto begin() { return _Entries.begin(); }
  auto end() { return _Entries.end(); }
  auto begin() const { return _Entries.begin(); }
  auto end() const { return _Entries.end(); }

 protected:
  std::size_t Index(int iPos) const {
    if (iPos < 1 || iPos > Size()) ZorFatalError("list position out of range");
    return static_cast<std::size_t>(iPos) - 1;
  }
  std::vector<T> _Entries;
};

// A list of pointers. It never owns what it lists and may hold null entries.
template <class T>
class ZorListPtr : public ZorListVal<T*> {
 public:
  // One object where a list is wanted; null gives an empty list.
  ZorListPtr(T* iOnly = nullptr) {
    if (iOnly) this->Append(iOnly);
  }
  // Faces where cells or geometry are wanted.
  template <class U>
  requires(std::is_convertible_v<U*, T*> && !std::is_same_v<U, T>) ZorListPtr(const ZorListPtr<U>& iOther) {
    this->_Entries.assign(iOther.begin(), iOther.end());
  }
  // Null beyond the ends, for loaders that read lists of unknown length.
  T* GetOrNull(int iPos) const {
    return iPos < 1 || iPos > this->Size() ? nullptr : this->_Entries[static_cast<std::size_t>(iPos) - 1];
  }
  void RemoveNulls() { std::erase(this->_Entries, nullptr); }
};

// A growable array that callers may sort with a C comparison.
template <class T>
class ZorRawColl : public ZorListVal<T> {
 public:
  ZorRawColl() = default;
  ZorRawColl(const ZorRawColl&) = default;
  ZorRawColl& operator=(const ZorRawColl&) = default;
  virtual ~ZorRawColl() = default;
  void QuickSort() { std::sort(this->_Entries.begin(), this->_Entries.end()); }
  // The comparison receives pointers to the entries.
  void QuickSort(int (*iCompare)(const void*, const void*)) {
    std::stable_sort(this->_Entries.begin(), this->_Entries.end(),
                     [iCompare](const T& first, const T& second) { return iCompare(&first, &second) < 0; });
  }
};
using ZorRawCollint = ZorRawColl<int>;
using ZorRawColldouble = ZorRawColl<double>;
using ZorRawCollPV = ZorRawColl<void*>;
