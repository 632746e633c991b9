#pragma once

#include "geometry/ZorGeoFactory.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorQelVirtual.h"

// Recognises a line or circle behind a curve, within the tolerance (the resolution by default).
class ZorPlatformAPI ZorCurveToCanonic : public ZorQelVirtual {
 public:
  ZorCurveToCanonic(ZorGeoFactory* iFactory, ZorCurve* iCurve, const ZorCrvLimits& iLimits, ZorSurface* iSurface);
  void SetTolerance(double iTolerance) { _Tolerance = iTolerance; }
  int Run();
  // A new ZorLine or ZorCircle that is the caller's, running the way the curve runs; the given curve itself when it is one
  // already; null when it is none. With a surface: a line of its parameter plane.
  void GetResult(ZorCurve*& oCurve, ZorCrvLimits& oLimits) const;

 private:
  void RecogniseOnSurface();
  ZorGeoFactory* _Factory;
  ZorCurve* _Curve;
  ZorCrvLimits _Limits;
  ZorSurface* _Surface;
  double _Tolerance;
  ZorCurve* _Result = nullptr;
  ZorCrvLimits _ResultLimits;
};
ZorPlatformAPI ZorCurveToCanonic* ZorCreateCurveToCanonic(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                          ZorCurve* iCurve, const ZorCrvLimits& iLimits, ZorSurface* iSurface,
                                                          int iSkill);
