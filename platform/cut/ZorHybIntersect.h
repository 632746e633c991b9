#pragma once

#include "topology/ZorTopOperator.h"

// What two bodies have in common. Skins and solids meet in ordered wires: on the first one the side that the second one's normal
// points to lies on their left. Wires meet others in vertices, one domain each, and where they run together in wires. All cells
// are new and know those of both bodies that they lie on. Null result when the bodies miss each other.
class ZorPlatformAPI ZorHybIntersect : public ZorTopOperator {
 public:
  ZorHybIntersect(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond)
      : ZorTopOperator(iFactory, iTopData), _Bodies{iFirst, iSecond} {}
  void SetOption(int iOption) { _Option = iOption; }  // kept; makes no difference
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Bodies[2];
  int _Option = 0;
};
ZorPlatformAPI ZorHybIntersect* ZorCreateTopIntersect(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst,
                                                      ZorBody* iSecond);
