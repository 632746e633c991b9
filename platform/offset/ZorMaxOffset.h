#pragma once

#include "geometry/ZorPCurve.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorQelVirtual.h"

// How far a surface can be offset before it folds: by its smallest radius of curvature on that side.
class ZorPlatformAPI ZorMaxOffset : public ZorQelVirtual {
 public:
  enum Type : int { Unknown = 0, Finite = 2, None = 3 };  // none: any offset will do
  struct Threshold {
    Type Kind = Unknown;
    double Offset = 0;  // along the normal, so negative on the other side
    ZorSurParam Place;  // that folds first
  };
  // Within the box; without one, within the surface's limits.
  ZorMaxOffset(ZorGeoFactory*, ZorSoftwareConfiguration*, ZorSurface* iSurface, const ZorSurLimits& iBox)
      : _Surface(iSurface), _Box(iBox) {}
  int Run();  // 0
  const Threshold& GetPositiveThreshold() const { return _Positive; }
  const Threshold& GetNegativeThreshold() const { return _Negative; }
  int CheckOffset(double iOffset) const;  // 1: it will do

  // Along a curve on the surface alone. Side 2 asks for the positive threshold, 1 for the negative one.
  void RunWithGuidePCurve(const ZorPCurve* iCurve, const ZorCrvLimits& iRange, int iSide, Type& oPositiveType,
                          Type& oNegativeType, double& oPositive, double& oNegative) const;

 private:
  ZorHandle<ZorSurface> _Surface;
  ZorSurLimits _Box;
  Threshold _Positive, _Negative;
};
