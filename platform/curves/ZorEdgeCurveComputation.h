#pragma once

#include "geometry/ZorGeoFactory.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorQelVirtual.h"

// One edge curve over two curves that run together, such as those of an edge on its two faces. The first one is its reference;
// the second may run the other way and at another pace.
class ZorPlatformAPI ZorEdgeCurveComputation : public ZorQelVirtual {
 public:
  ZorEdgeCurveComputation(ZorGeoFactory* iFactory, ZorCurve* iFirst, ZorCurve* iSecond);
  void SetTolerance(double iTolerance) { _Tolerance = iTolerance; }  // the resolution by default
  void SetLimits(const ZorCrvLimits& iFirst, const ZorCrvLimits& iSecond);
  int Run();                                              // 0, or 1 when they lie farther apart than the tolerance
  ZorEdgeCurve* GetEdgeCurve() const { return _Result; }  // the caller's; null after a failure
  double GetMaxGap() const { return _Gap; }               // also after a failure

 private:
  ZorGeoFactory* _Factory;
  ZorHandle<ZorCurve> _Curves[2];
  ZorCrvLimits _Limits[2];
  double _Tolerance;
  double _Gap = 0;
  ZorEdgeCurve* _Result = nullptr;
};
// Null when something is missing.
ZorPlatformAPI ZorEdgeCurveComputation* ZorCreateEdgeCurveComputation(ZorGeoFactory* iFactory,
                                                                      ZorSoftwareConfiguration* iConfiguration, ZorCurve* iFirst,
                                                                      ZorCurve* iSecond);
