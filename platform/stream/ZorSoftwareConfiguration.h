#pragma once

#include "stream/ZorQelVersionLevel.h"
#include "system/ZorBaseUnknown.h"

// The version configuration of a caller: operators compare its level with the named constants to choose a behaviour.
class ZorPlatformAPI ZorSoftwareConfiguration : public ZorBaseUnknown {
  ZorDeclareClass;
  explicit ZorSoftwareConfiguration(int iLevel = ZorQelVersionLevel_Newest) : _Level(iLevel) {}
  int GetLevel() const { return _Level; }
  int IsFlagSet(const char* iName) const;

 private:
  int _Level;
};

// The level of a configuration, 0 without one. The feature only labels who asks and never changes the answer.
ZorPlatformAPI int GetQelLevel(const ZorSoftwareConfiguration* iConfiguration, const char* iFeature = "");
// 1 when the configuration has reached the level.
ZorPlatformAPI int ZorTopCheckRibVersion(int iLevel, const ZorSoftwareConfiguration* iConfiguration, const char* iFeature);
