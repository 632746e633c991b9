#pragma once

#include <utility>

#include "system/ZorExport.h"

// A counted reference to an object of the geometry engine. No header of ours names the engine's types: the bridge
// (engine/ZorEngineAccess.h) turns it back into what it is.
class ZorPlatformAPI ZorEngineRef {
 public:
  ZorEngineRef() = default;
  explicit ZorEngineRef(void* iTransient);  // adds a reference
  ZorEngineRef(const ZorEngineRef& iOther) : ZorEngineRef(iOther._Transient) {}
  ZorEngineRef(ZorEngineRef&& ioOther) noexcept : _Transient(std::exchange(ioOther._Transient, nullptr)) {}
  ZorEngineRef& operator=(ZorEngineRef iOther) noexcept {
    std::swap(_Transient, iOther._Transient);
    return *this;
  }
  ~ZorEngineRef();
  void* Get() const { return _Transient; }
  explicit operator bool() const { return _Transient != nullptr; }

 private:
  void* _Transient = nullptr;
};
