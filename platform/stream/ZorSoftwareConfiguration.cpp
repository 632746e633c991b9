#include "stream/ZorSoftwareConfiguration.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "stream/ZorQelVersionLevel.h"
#include "system/ZorMetaClass.h"

ZorImplementClass(ZorSoftwareConfiguration, 1, ZorBaseUnknown, "ZorNull")

    // Flags are named after the release that brought them: "VANTOR_HFR16SP9" is release 16, service pack 9. They are set from the
    // level of that release on. A name without release is no flag.
    int ZorSoftwareConfiguration::IsFlagSet(const char* iName) const {
  if (!iName) return 0;
  for (const char* place = std::strchr(iName, 'R'); place; place = std::strchr(place + 1, 'R')) {
    int release = 0, servicePack = 0, length = 0;
    if (std::sscanf(place, "R%2dSP%2d%n", &release, &servicePack, &length) == 2 && place[length] == '\0')
      return _Level >= 100 * release + servicePack;
  }
  return 0;
}

ZorSoftwareConfiguration::ZorSoftwareConfiguration() : _Level(ZorQelVersionLevel_Newest) {}

std::vector<std::string> ZorSoftwareConfiguration::GetFeatures() const {
  const std::scoped_lock lock(_FeaturesLock);
  return _Features;
}

void ZorQelUpdateConfiguration(ZorSoftwareConfiguration* ioConfiguration, const char* iFeature) {
  if (!ioConfiguration) return;
  const std::scoped_lock lock(ioConfiguration->_FeaturesLock);
  if (std::ranges::find(ioConfiguration->_Features, iFeature) == ioConfiguration->_Features.end())
    ioConfiguration->_Features.emplace_back(iFeature);
}

int GetQelLevel(const ZorSoftwareConfiguration* iConfiguration, const char*) {
  return iConfiguration ? iConfiguration->GetLevel() : 0;
}

int ZorTopCheckRibVersion(int iLevel, const ZorSoftwareConfiguration* iConfiguration, const char* iFeature) {
  return GetQelLevel(iConfiguration, iFeature) >= iLevel;
}
