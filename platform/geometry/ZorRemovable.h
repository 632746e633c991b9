#pragma once

#include "geometry/ZorGeoFactory.h"

// A pointer to an object that others may remove at any time, and that doesn't keep it. It is null once the object has gone, also
// when a new one has taken its address: tags don't come again.
template <class T>
class ZorRemovable {
 public:
  ZorRemovable(T* iObject = nullptr)
      : _Object(iObject), _Factory(iObject ? iObject->GetFactory() : nullptr), _Tag(iObject ? iObject->GetPersistentTag() : 0) {}

  operator T*() const { return _Factory && _Factory->FindObject(_Tag) == _Object ? _Object : nullptr; }
  T* operator->() const { return *this; }
  bool HasBeenThere() const { return _Object != nullptr; }  // whatever has become of it

 private:
  T* _Object;
  ZorHandle<ZorGeoFactory> _Factory;
  std::uint32_t _Tag;
};
