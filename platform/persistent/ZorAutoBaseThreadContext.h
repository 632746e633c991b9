#pragma once

#include "geometry/ZorGeoFactory.h"

// Where one thread of a run makes its geometry and bodies.
class ZorPlatformAPI ZorAutoBaseThreadContext {
 public:
  explicit ZorAutoBaseThreadContext(ZorGeoFactory* iFactory, int = 0) : _Factory(iFactory) {}
  ZorGeoFactory* GetFactory() const { return _Factory; }
  ZorGeoFactory* Factory() const { return _Factory; }

 private:
  ZorHandle<ZorGeoFactory> _Factory;
};
