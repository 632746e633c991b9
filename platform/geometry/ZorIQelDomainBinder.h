#pragma once

#include "system/ZorBaseUnknown.h"

// Tells, for a late type, the domain under which its attributes are saved.
class ZorPlatformAPI ZorIQelDomainBinder : public ZorBaseUnknown {
  ZorDeclareClass;
  virtual const char* GetDomainName() = 0;
};
