#pragma once

#include "AutoBase/ZorAutoBaseHardZone.h"

// For a corner that has no surface: the linear zones round it meet along two pairs of edges, and get to know each other's faces
// there. Waits for the given objects.
class ZorBrindleTested ZorAutoBaseDegeneratedHardZoneConstructor : public ZorAutoBaseConstructor {
 public:
  ZorAutoBaseDegeneratedHardZoneConstructor(ZorTopOracle* iOracle, const ZorListPtrZorAutoBaseBuildableObject& iAwaited)
      : ZorAutoBaseConstructor(iOracle), _Awaited(iAwaited) {}
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  void SetExpectations() override;
  ZorAutoBaseConstructor* CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor& oForOthers) override;  // a fill

  void SetHardZone(ZorAutoBaseHardZone* iZone);

 private:
  ZorListPtrZorAutoBaseBuildableObject _Awaited;
  ZorAutoBaseHardZone* _HardZone = nullptr;
};
