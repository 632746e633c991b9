#pragma once

#include "system/ZorExport.h"

// The engine's shape that stands for a cell, domain or body, or nothing. Made on demand; several readers may ask at once.
// Only the bridge (engine/ZorEngineAccess.h) looks inside.
class ZorPlatformAPI ZorEngineShape {
 public:
  ZorEngineShape() = default;
  ZorEngineShape(const ZorEngineShape&) = delete;
  ZorEngineShape& operator=(const ZorEngineShape&) = delete;
  ~ZorEngineShape() { Forget(); }
  void Forget();
  void* Get() const { return __atomic_load_n(&_Shape, __ATOMIC_ACQUIRE); }
  // Keeps the shape unless another reader was faster; answers the one that stands.
  void* Put(void* iShape);

 private:
  void* _Shape = nullptr;  // on the heap, owned
};
