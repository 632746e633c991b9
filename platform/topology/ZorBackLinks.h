#pragma once

#include <algorithm>
#include <span>
#include <vector>

// Who holds an object, in the order in which they began to. One entry for each time it is held.
template <class T>
class ZorBackLinks {
 public:
  void Add(T* iHolder) { _Holders.push_back(iHolder); }
  void Remove(T* iHolder) {
    const auto found = std::find(_Holders.rbegin(), _Holders.rend(), iHolder);
    if (found != _Holders.rend()) _Holders.erase(std::next(found).base());
  }
  std::span<T* const> Get() const { return _Holders; }

 private:
  std::vector<T*> _Holders;
};
