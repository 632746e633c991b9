#pragma once

#include <atomic>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "system/ZorExport.h"

using HRESULT = std::int32_t;
constexpr HRESULT S_OK = 0;
constexpr HRESULT S_FALSE = 1;
constexpr HRESULT E_NOTIMPL = static_cast<HRESULT>(0x80004001u);
constexpr HRESULT E_FAIL = static_cast<HRESULT>(0x80004005u);
constexpr HRESULT E_OUTOFMEMORY = static_cast<HRESULT>(0x8007000Eu);

// Interface id.
struct GUID {
  std::uint64_t High = 0;
  std::uint64_t Low = 0;
  friend bool operator==(const GUID&, const GUID&) = default;
};

class ZorExtensions;
class ZorMetaClass;

// Root of everything that is reference-counted. `new` gives one reference, the creator's; the last Release deletes.
class ZorPlatformAPI ZorBaseUnknown {
 public:
  ZorBaseUnknown() = default;
  ZorBaseUnknown(const ZorBaseUnknown&) {}  // a copy starts with its own single reference
  ZorBaseUnknown& operator=(const ZorBaseUnknown&) { return *this; }
  virtual ~ZorBaseUnknown();

  virtual unsigned AddRef();
  virtual unsigned Release();

  // Answers an interface of this object, or of the extensions that the dictionary knows for it, with one reference added.
  // A container keeps each of its extensions: every query answers the same one, and the extension answers the container.
  // E_FAIL and null when there is none. What is answered points to the ZorBaseUnknown part, so classes put that base first.
  virtual HRESULT QueryInterface(const GUID& iId, void** oInterface);

  static ZorMetaClass* MetaObject();
  static GUID ClassId();
  virtual ZorMetaClass* GetMetaObject() const;
  virtual const char* IsA() const;
  virtual int IsAKindOf(const char* iClass) const;

  // The data extensions of the container that this object is, lives in or extends; null outside any container.
  // Containers and the objects in them override it (see ZorExtensions.h).
  virtual ZorExtensions* GetExtensions() const;

  unsigned GetReferenceCount() const { return _References.load(std::memory_order_relaxed); }

 private:
  std::atomic<unsigned> _References{1};
};

// Stands in the public part of every class that the component model knows by name. The compiler would complain about those that a
// class of one file alone doesn't use.
#define ZorDeclareClass                                          \
 public:                                                         \
  [[maybe_unused]] static ZorMetaClass* MetaObject();            \
  [[maybe_unused]] static GUID ClassId();                        \
  [[maybe_unused]] ZorMetaClass* GetMetaObject() const override; \
  [[maybe_unused]] const char* IsA() const override;             \
  [[maybe_unused]] int IsAKindOf(const char* iClass) const override

// A counted pointer. It adds a reference of its own: to adopt the creator's one, release it after the assignment.
template <class T>
class ZorHandle {
 public:
  ZorHandle(T* iObject = nullptr) : _Object(iObject) {
    if (_Object) _Object->AddRef();
  }
  ZorHandle(const ZorHandle& iOther) : ZorHandle(iOther._Object) {}
  ZorHandle(ZorHandle&& ioOther) noexcept : _Object(std::exchange(ioOther._Object, nullptr)) {}
  template <class U>
  requires(std::is_convertible_v<U*, T*>) ZorHandle(const ZorHandle<U>& iOther)
      : ZorHandle(static_cast<T*>(static_cast<U*>(iOther))) {}
  // Asks a stranger for T's interface; stays empty when it has none.
  template <class U>
  requires(!std::is_convertible_v<U*, T*>) ZorHandle(U* iOther) : _Object(nullptr) {
    void* found = nullptr;
    if (iOther && iOther->QueryInterface(T::ClassId(), &found) == S_OK) _Object = static_cast<T*>(found);
  }
  ~ZorHandle() {
    if (_Object) _Object->Release();
  }
  ZorHandle& operator=(ZorHandle iOther) noexcept {
    std::swap(_Object, iOther._Object);
    return *this;
  }
  // Takes over the creator's reference.
  static ZorHandle Adopt(T* iObject) {
    ZorHandle handle;
    handle._Object = iObject;
    return handle;
  }

  operator T*() const { return _Object; }
  T* operator->() const { return _Object; }

 private:
  T* _Object;
};
