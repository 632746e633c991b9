#pragma once

#include "AutoBase/ZorAutoBaseZoneCreatorSet.h"
#include "AutoDraft/ZorAutoDraftHardZone.h"
#include "AutoDraft/ZorAutoDraftLinearZone.h"

class ZorBrindleTested ZorAutoDraftZoneCreatorSet : public ZorAutoBaseZoneCreatorSet {
 public:
  ZorAutoDraftZoneCreatorSet(ZorTopOracle* iOracle, ZorAutoBaseBuildableObjectsInstanciator* iInstanciator);
  bool IsExcluded(ZorAutoBaseSkeletonElement* iElement) override;

  // Of a parting, +1 or -1: only what hangs from a support there is made. 2: everything.
  void SetSideFilter(int iSide) { _SideFilter = iSide; }

 private:
  ZorAutoDraftLinearZoneCreator _LinearZones;
  ZorAutoDraftHardZoneCreator _HardZones;
  int _SideFilter = 2;
};
