#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "system/ZorBaseUnknown.h"
#ifndef ZorBrindleSources  // programs get the names of the levels with it; our own sources say that they need them
#include "stream/ZorQelVersionLevel.h"
#endif

// The version configuration of a caller: operators compare its level with the named constants to choose a behaviour.
class ZorPlatformAPI ZorSoftwareConfiguration : public ZorBaseUnknown {
  ZorDeclareClass;
  ZorSoftwareConfiguration();  // the newest level
  explicit ZorSoftwareConfiguration(int iLevel) : _Level(iLevel) {}
  int GetLevel() const { return _Level; }
  int IsFlagSet(const char* iName) const;
  // The features that have worked under it, each once, the first one first.
  std::vector<std::string> GetFeatures() const;

 private:
  friend ZorPlatformAPI void ZorQelUpdateConfiguration(ZorSoftwareConfiguration* ioConfiguration, const char* iFeature);
  int _Level;
  mutable std::mutex _FeaturesLock;  // operators in several threads may share a configuration
  std::vector<std::string> _Features;
};

// The level of a configuration, 0 without one. The feature only labels who asks and never changes the answer.
ZorPlatformAPI int GetQelLevel(const ZorSoftwareConfiguration* iConfiguration, const char* iFeature = "");
// Records that a feature works under the configuration; without one it does nothing.
ZorPlatformAPI void ZorQelUpdateConfiguration(ZorSoftwareConfiguration* ioConfiguration, const char* iFeature);
// 1 when the configuration has reached the level.
ZorPlatformAPI int ZorTopCheckRibVersion(int iLevel, const ZorSoftwareConfiguration* iConfiguration, const char* iFeature);
