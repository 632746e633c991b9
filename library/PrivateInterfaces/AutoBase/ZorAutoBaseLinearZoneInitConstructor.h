#pragma once

#include "AutoBase/ZorAutoBaseLinearZoneInit.h"

// Has an end of a linear zone wait for its corner, and for what it owns.
class ZorBrindleTested ZorAutoBaseLinearZoneInitConstructor : public ZorAutoBaseConstructor {
 public:
  using ZorAutoBaseConstructor::ZorAutoBaseConstructor;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioJournal) override;
  void SetExpectations() override;

  void SetBuildableObject(ZorAutoBaseLinearZoneInit* iInit);
  ZorAutoBaseLinearZoneInit* GetInit() const { return _Init; }

 private:
  ZorAutoBaseLinearZoneInit* _Init = nullptr;
};
