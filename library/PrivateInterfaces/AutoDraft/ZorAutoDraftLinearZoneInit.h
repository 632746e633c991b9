#pragma once

#include "AutoBase/ZorAutoBaseLinearZoneInitConstructor.h"

class ZorAutoBasePolyPoint;

// An end of a strip: a thin plane across it, as far from the corner as the neighbour's strip may reach.
class ZorBrindleTested ZorAutoDraftLinearZoneInit : public ZorAutoBaseLinearZoneInit {
 public:
  using ZorAutoBaseLinearZoneInit::ZorAutoBaseLinearZoneInit;
  void ComputeEndLimitingBody(ZorBody*& oBody) override;
  void CreateConstructor() override;
  ZorAutoDraftLinearZoneInit* AsDraftLinearZoneInit() override;

  void SetLimitingPolyPoint(ZorAutoBasePolyPoint* iPoint) { _LimitingPolyPoint = iPoint; }
  ZorAutoBasePolyPoint* GetLimitingPolyPoint() const { return _LimitingPolyPoint; }  // where it stands; null until it is built

 private:
  ZorAutoBasePolyPoint* _LimitingPolyPoint = nullptr;
};

class ZorBrindleTested ZorAutoDraftLinearZoneInitConstructor : public ZorAutoBaseLinearZoneInitConstructor {
 public:
  using ZorAutoBaseLinearZoneInitConstructor::ZorAutoBaseLinearZoneInitConstructor;
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioJournal) override;
  void SetExpectations() override;

  void SetBuildableObject(ZorAutoDraftLinearZoneInit* iInit);

 private:
  class Walk;
  bool BuildInit();

  ZorAutoDraftLinearZoneInit* _DraftInit = nullptr;
};
