/*
 * Declares an object, tied to an oracle, that makes the init for a given hard zone through a
 * virtual method, so a derived class can supply another.
 */
#pragma once

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoBaseHardZone;
class ZorAutoBaseHardZoneInit;

// Makes the inits that fit the operation.
class ZorBrindleTested ZorAutoBaseBuildableObjectsInstanciator : public ZorOracleObject {
 public:
  explicit ZorAutoBaseBuildableObjectsInstanciator(ZorTopOracle* iOracle) : ZorOracleObject(iOracle) {}
  const char* GetClassNameW() const override;
  virtual ZorAutoBaseHardZoneInit* CreateHardZoneInit(ZorAutoBaseHardZone* iHardZone);  // the caller's
};
