#pragma once

#include <cstddef>

#include "system/ZorExport.h"

// Root of classes that are deleted through a base pointer but not counted.
class ZorPlatformAPI ZorQelVirtual {
 public:
  ZorQelVirtual() = default;
  ZorQelVirtual(const ZorQelVirtual&) = default;
  ZorQelVirtual& operator=(const ZorQelVirtual&) = default;
  virtual ~ZorQelVirtual();
  virtual std::size_t GetDynamicMemoryBytes() const;
  virtual std::size_t GetStaticMemoryBytes() const;
};
