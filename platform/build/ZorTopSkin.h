#pragma once

#include "topology/ZorTopOperator.h"

// One face on a surface, cut at the limits (none: the surface's own). Four edges: v low, u high, v high, u low; fewer where a
// side shrinks to a point. A surface closed within the limits is cut in two. The journal tells the edges' and face's origin.
class ZorPlatformAPI ZorTopSkin : public ZorTopOperator {
 public:
  ZorTopSkin(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorSurface* iSurface, const ZorSurLimits* iLimits);
  int RunOperator() override;

 private:
  ZorHandle<ZorSurface> _Surface;
  ZorSurLimits _Limits;
};
// Null when the factory or the surface is missing.
ZorPlatformAPI ZorTopSkin* ZorCreateTopSkin(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorSurface* iSurface,
                                            const ZorSurLimits* iLimits);
inline ZorTopSkin* ZorCreateSkin(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorSurface* iSurface,
                                 const ZorSurLimits* iLimits) {
  return ZorCreateTopSkin(iFactory, iTopData, iSurface, iLimits);
}
