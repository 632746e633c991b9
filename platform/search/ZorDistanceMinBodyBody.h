#pragma once

#include "topology/ZorCellPlace.h"
#include "topology/ZorTopOperator.h"

// The minimum distance of two bodies, to the boundary also from inside a solid.
class ZorPlatformAPI ZorDistanceMinBodyBody : public ZorTopOperator {
 public:
  ZorDistanceMinBodyBody(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond);
  void SetDistanceMax(double iDistance) { _DistanceMax = iDistance; }
  void SetPointComputationMode(int iMode) { _ComputesPoints = iMode != 0; }
  void ReplaceBody(ZorBody* iOld, ZorBody* iNew);
  double GetDistance() const { return _Distance; }  // ZorMathInfinite beyond the maximum
  // New points that the caller removes, on the edge curve or surface of the cells that carry them.
  void GetPoints(ZorPoint*& oFirst, ZorPoint*& oSecond) const;
  void GetSupportCells(ZorCell*& oFirst, ZorCell*& oSecond) const;
  int RunOperator() override;
  int GivesBodyAsResult() override { return 0; }

 private:
  ZorPoint* CreatePoint(const ZorPlaceOnCell& iSide) const;
  ZorHandle<ZorBody> _Bodies[2];
  ZorPlaceOnCell _Sides[2];
  double _DistanceMax = ZorMathInfinite;
  double _Distance = ZorMathInfinite;
  bool _ComputesPoints = false;
};
ZorPlatformAPI ZorDistanceMinBodyBody* ZorCreateDistanceMinTopo(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst,
                                                                ZorBody* iSecond, int iSkill);
