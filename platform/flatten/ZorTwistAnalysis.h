#pragma once

#include "geometry/ZorSurface.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorQelVirtual.h"

// Places where a surface turns over: its normal, u direction x v direction, flips against most of the others, or against one that
// is given.
class ZorPlatformAPI ZorTwistAnalysis : public ZorQelVirtual {
 public:
  ZorTwistAnalysis(ZorSurface* iSurface, const ZorSurLimits& iLimits) : _Surface(iSurface), _Limits(iLimits) {}
  void SetNormal(const ZorMathVector& iNormal) { _Normal = iNormal; }
  void SetSearchAllTwist(bool iIsActive) { _FindsAll = iIsActive; }  // else the first one
  int Run();                                                         // 0
  bool IsTwisted() const { return _Places.Size() > 0; }
  void GetTwistUV(double& oU, double& oV) const;
  void GetTwistUVs(bool& oFound, ZorRawColldouble& oUV) const;  // pairs

 private:
  ZorHandle<ZorSurface> _Surface;
  ZorSurLimits _Limits;
  ZorMathVector _Normal;  // zero when none is given
  bool _FindsAll = false;
  ZorRawColldouble _Places;
};
ZorPlatformAPI ZorTwistAnalysis* ZorCreateTwistAnalysis(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                        ZorSurface* iSurface, const ZorSurLimits& iLimits);
