#pragma once

#include "stream/ZorSoftwareConfiguration.h"

// Makes the cells that keep their identity above bodies; one for all passes of a run.
class ZorPlatformAPI ZorPersistentCellFactory {
 public:
  explicit ZorPersistentCellFactory(ZorSoftwareConfiguration* iConfiguration) : _Configuration(iConfiguration) {}
  ZorPersistentCellFactory(const ZorPersistentCellFactory&) = delete;
  ZorPersistentCellFactory& operator=(const ZorPersistentCellFactory&) = delete;
  ZorSoftwareConfiguration* GetSoftwareConfiguration() const { return _Configuration; }

 private:
  ZorHandle<ZorSoftwareConfiguration> _Configuration;
};
