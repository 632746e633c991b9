#pragma once

#include <span>

#include "geometry/ZorLimitedCurve.h"
#include "topology/ZorTopOperator.h"

// One wire of the given curves, edges in that order, cut at the limits; ends within the resolution are one vertex. Curves in
// space, p-curves and edge curves mix. The journal tells edge j from curve j.
class ZorPlatformAPI ZorTopWire : public ZorTopOperator {
 public:
  ZorTopWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, std::span<const ZorLimitedCurve> iCurves);
  // The last end must meet the first start, within the tolerance; else it closes only where they meet within the resolution.
  void SetClosed(int iClosed) { _IsClosed = iClosed != 0; }
  void SetTolerance(double iTolerance) { _Tolerance = iTolerance; }  // of ends that are one vertex; the resolution by default
  int RunOperator() override;

 private:
  std::vector<ZorLimitedCurve> _Curves;
  std::vector<ZorHandle<ZorCurve>> _Kept;  // as long as the operator
  bool _IsClosed = false;
  double _Tolerance;
};
// Null when the factory or a curve is missing.
ZorPlatformAPI ZorTopWire* ZorCreateTopWire(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                            std::span<const ZorLimitedCurve> iCurves);
// A null limits or orientation array stands for the curves' own limits and +1.
ZorPlatformAPI ZorTopWire* ZorCreateTopWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iCount, ZorCurve* const* iCurves,
                                            const ZorCrvLimits* iLimits, const short* iOrientations);
inline ZorTopWire* ZorCreateWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iCount, ZorCurve* const* iCurves,
                                 const ZorCrvLimits* iLimits, const short* iOrientations) {
  return ZorCreateTopWire(iFactory, iTopData, iCount, iCurves, iLimits, iOrientations);
}
