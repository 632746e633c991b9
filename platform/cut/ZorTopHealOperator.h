#pragma once

#include "topology/ZorTopOperator.h"

// Closes small gaps between the curves of an edge and between edges and their vertices: edges get the curve in space that lies
// between those of their faces, and vertices the middle of their edges' ends. The faces of the body stay. The result is the body
// itself when there was nothing to close.
class ZorPlatformAPI ZorTopHealOperator : public ZorTopOperator {
 public:
  ZorTopHealOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorShell* iShell);
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Body;
  ZorHandle<ZorShell> _Shell;
};
ZorPlatformAPI ZorTopHealOperator* ZorCreateTopHealOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                            ZorShell* iShell);
