#pragma once

#include "system/ZorQelVirtual.h"

class ZorGeoFactory;
class ZorSoftwareConfiguration;

// Would carry radii along the spines of fillets that vary. A fillet of one radius asks nothing of it.
class ZorAdvTopoVariableFilletSpineTools : public ZorQelVirtual {
 public:
  static ZorAdvTopoVariableFilletSpineTools* ZorCreateAdvTopoVariableFilletSpineTools(ZorGeoFactory*, ZorSoftwareConfiguration*) {
    return new ZorAdvTopoVariableFilletSpineTools;
  }
};
