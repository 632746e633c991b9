#pragma once

#include "topology/ZorTopOperator.h"

class ZorLaw;

// How far a parallel runs from a wire, and on which side: 1 left of it, seen with the skin's oriented normal, -1 right. The
// distance is that in space.
struct ZorTopDistanceTool {
  int Side = 1;
  double Distance = 0;
};
// A law that is the same everywhere; others are not implemented.
ZorPlatformAPI ZorTopDistanceTool* ZorCreateTopEuclidianDistanceTool(int iSide, const ZorLaw* iLaw);
// Together with the skin that the parallel lies on. Mode 1: it runs on past the skin's border, along the plane that touches
// there.
struct ZorTopParallelTool {
  ZorTopDistanceTool Distance;
  ZorBody* Skin = nullptr;
  bool RunsOn = false;
};
ZorPlatformAPI ZorTopParallelTool* CreateExtrapolParallelTool(const ZorTopDistanceTool* iDistance, ZorBody* iSkin, int iMode);

// All points of a skin on one side of a wire that are so far from it: round outside its corners, with a corner where parts of the
// wire come near each other. No result when nothing is that far away.
class ZorPlatformAPI ZorTopParallel : public ZorTopOperator {
 public:
  ZorTopParallel(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire, const ZorTopParallelTool& iTool)
      : ZorTopOperator(iFactory, iTopData), _Wire(iWire), _Skin(iTool.Skin), _Tool(iTool) {}
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Wire, _Skin;
  ZorTopParallelTool _Tool;
};
ZorPlatformAPI ZorTopParallel* ZorCreateTopParallel(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire,
                                                    const ZorTopParallelTool* iTool);
