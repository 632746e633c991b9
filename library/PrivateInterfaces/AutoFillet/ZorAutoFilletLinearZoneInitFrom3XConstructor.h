#pragma once

#include "AutoFillet/ZorAutoFilletBitangentLinearZoneInit.h"

// Ends a fillet where the ball of a corner touches both of its supports.
class ZorBrindleTested ZorAutoFilletLinearZoneInitFrom3XConstructor : public ZorAutoFilletBitangentLinearZoneInitConstructor {
 public:
  ZorAutoFilletLinearZoneInitFrom3XConstructor(ZorTopOracle* iOracle, ZorAutoFilletTritangentZoneInit* iCornerInit, int iIndex)
      : ZorAutoFilletBitangentLinearZoneInitConstructor(iOracle), _CornerInit(iCornerInit), _Index(iIndex) {}
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioJournal) override;
  ZorAutoBaseConstructor* CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor& oForOthers) override;

 private:
  ZorAutoFilletTritangentZoneInit* _CornerInit;
  int _Index;  // of the fillet at the corner
};
