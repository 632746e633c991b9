#pragma once

#include "Distance/ZorDistancePointOnCell.h"
#include "Registration/ZorBrindleTested.h"
#include "stream/ZorSoftwareConfiguration.h"

// Where two curves or surfaces, or one of each, come nearest within their limits: places from which the distance grows on all
// sides. The operator finds them by itself, from places all over both.
class ZorBrindleTested ZorGeometricDistance {
 public:
  // The places tell the curves or surfaces and their limits.
  ZorGeometricDistance(const ZorDistancePointOnCell& iFirst, const ZorDistancePointOnCell& iSecond) : _Sites{iFirst, iSecond} {}
  virtual ~ZorGeometricDistance() = default;
  void SetPlacement(const ZorDistancePlacement& iPlacement) { _Placement = iPlacement; }  // of the second
  void SetDistanceMax(double iDistance) { _DistanceMax = iDistance; }                     // what is as far doesn't count
  int Run();                                                                              // 0
  // The nearest is number 1.
  int GetNumberOfSolutions() const { return static_cast<int>(_Solutions.size()); }
  double GetDistance(int iSolution = 1) const;  // ZorMathInfinite when there is no such solution
  const ZorDistancePointOnCell& GetPlace(int iSide, int iSolution = 1) const {
    return _Solutions[static_cast<std::size_t>(iSolution) - 1].Sites[iSide];
  }
  void Remove() { delete this; }

 protected:
  void SetLimits(int iSide, const ZorCrvLimits& iLimits);
  void SetLimits(int iSide, const ZorSurLimits& iLimits);

 private:
  ZorDistancePointOnCell _Sites[2];
  ZorDistancePlacement _Placement;
  double _DistanceMax = ZorMathInfinite;
  std::vector<ZorDistanceBodyBodyResult> _Solutions;
};

class ZorBrindleTested ZorDistanceCrvSur final : public ZorGeometricDistance {
 public:
  ZorDistanceCrvSur(const ZorCurve* iCurve, const ZorSurface* iSurface);
  void SetLimits(const ZorCrvLimits& iLimits) { ZorGeometricDistance::SetLimits(0, iLimits); }
  void SetLimits(const ZorSurLimits& iLimits) { ZorGeometricDistance::SetLimits(1, iLimits); }
};

class ZorBrindleTested ZorDistanceSurSur final : public ZorGeometricDistance {
 public:
  ZorDistanceSurSur(const ZorSurface* iFirst, const ZorSurface* iSecond);
  void SetLimits(const ZorSurLimits& iFirst, const ZorSurLimits& iSecond) {
    ZorGeometricDistance::SetLimits(0, iFirst);
    ZorGeometricDistance::SetLimits(1, iSecond);
  }
};

class ZorBrindleTested ZorDistanceMinCrvCrvVq2 final : public ZorGeometricDistance {
 public:
  ZorDistanceMinCrvCrvVq2(const ZorCurve* iFirst, const ZorCurve* iSecond);
  void SetLimits(const ZorCrvLimits& iFirst, const ZorCrvLimits& iSecond) {
    ZorGeometricDistance::SetLimits(0, iFirst);
    ZorGeometricDistance::SetLimits(1, iSecond);
  }
  ZorCrvParam GetCurve1Param() const { return GetPlace(0).Curve->CreateParam(GetPlace(0).Param[0]); }
  ZorCrvParam GetCurve2Param() const { return GetPlace(1).Curve->CreateParam(GetPlace(1).Param[0]); }
};

// Type 2 asks for the smallest distances; others are not there. With skill 0 it has run. Null without curve or surface.
ZorBrindleTested ZorDistanceCrvSur* ZorCreateDistance(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                      const ZorCurve* iCurve, const ZorSurface* iSurface, int iType, int iSkill);
ZorBrindleTested ZorDistanceSurSur* ZorCreateDistance(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                      const ZorSurface* iFirst, const ZorSurface* iSecond, int iType, int iSkill);
