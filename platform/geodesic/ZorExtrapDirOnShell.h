#pragma once

#include "topology/ZorTopOperator.h"

// The straightest way over a skin from a vertex that lies on it, in a direction, up to the skin's border. No result when it
// leaves at once. "TopOpInNotLyingOn" when the vertex is somewhere else.
class ZorPlatformAPI ZorExtrapDirOnShell : public ZorTopOperator {
 public:
  ZorExtrapDirOnShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, ZorVertex* iStart,
                      const ZorMathVector& iDirection)
      : ZorTopOperator(iFactory, iTopData), _Skin(iSkin), _Start(iStart), _Direction(iDirection) {}
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Skin;
  ZorHandle<ZorVertex> _Start;
  ZorMathVector _Direction;
};
ZorPlatformAPI ZorExtrapDirOnShell* ZorCreateExtrapDirOnShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin,
                                                              ZorVertex* iStart, const ZorMathVector& iDirection);
