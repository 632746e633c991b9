#pragma once

#include <span>

#include "geometry/ZorLimitedCurve.h"
#include "geometry/ZorPCurve.h"
#include "topology/ZorTopOperator.h"

// One face of a surface inside a closed chain of its curves, which runs with the face on its left. At a pole the chain may jump
// in the parameters. The journal tells edge j from curve j.
class ZorPlatformAPI ZorTopBorderedSkin : public ZorTopOperator {
 public:
  ZorTopBorderedSkin(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorSurface* iSurface,
                     std::span<const ZorLimitedCurve> iBorder);
  int RunOperator() override;

 private:
  ZorHandle<ZorSurface> _Surface;
  std::vector<ZorLimitedCurve> _Border;
};
// Null when the factory or a curve is missing. Without a surface it is that of the curves; a null limits or orientation array
// stands for the curves' own limits and +1.
ZorPlatformAPI ZorTopBorderedSkin* ZorCreateTopSkin(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorSurface* iSurface,
                                                    int iCount, ZorPCurve* const* iCurves, const ZorCrvLimits* iLimits,
                                                    const short* iOrientations);
