#pragma once

#include "persistent/ZorTopOracle.h"

// Whether and how far from corners linear zones are cut.
struct ZorHardZoneSubdivisionSpec : ZorOracleObject {
  using ZorOracleObject::ZorOracleObject;
  bool _Flag = false;
  double _Length = 0;
};
