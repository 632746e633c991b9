#pragma once

#include "geometry/ZorGeoFactory.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorQelVirtual.h"

// Where a curve meets a surface or another curve, in the order of its parameters. With skill 0 the creation function has run it;
// limits set later ask for another run.
class ZorPlatformAPI ZorCurveIntersection : public ZorQelVirtual {
 public:
  ZorCurveIntersection(ZorGeoFactory* iFactory, ZorCurve* iCurve, ZorSurface* iSurface);
  ZorCurveIntersection(ZorGeoFactory* iFactory, ZorCurve* iCurve, ZorCurve* iOther);
  void SetLimits(const ZorCrvLimits& iLimits) { _Limits = iLimits; }            // of the first curve
  void SetOtherLimits(const ZorCrvLimits& iLimits) { _OtherLimits = iLimits; }  // of the second one
  void SetSurfaceLimits(const ZorSurLimits& iLimits) { _SurfaceLimits = iLimits; }
  int Run();  // 0

  int GetNumberOfPoints() const { return static_cast<int>(_Points.size()); }
  // Walks them: `BeginningPoint(); while (NextPoint()) ...`.
  void BeginningPoint() { _Walked = 0; }
  int NextPoint();                // 0 at the end
  ZorPoint* CreatePoint() const;  // the current one, on the first curve; the caller's
  // On the first curve; 2 or -1 on the second one.
  ZorCrvParam GetCurveParam(int iCurve = 1) const;
  // Stretches of the first curve that lie on the other one or on the surface.
  int GetNumberOfCurves() const { return static_cast<int>(_Stretches.size()); }
  ZorCrvLimits GetCurveLimits(int iStretch) const;  // from 1

 private:
  struct Place {
    double Param, OtherParam;
  };
  void Collect(std::vector<Place>& ioPoints, std::vector<ZorMathInterval>& ioStretches) const;
  ZorHandle<ZorGeoFactory> _Factory;
  ZorHandle<ZorCurve> _Curve, _Other;
  ZorHandle<ZorSurface> _Surface;
  ZorCrvLimits _Limits, _OtherLimits;
  ZorSurLimits _SurfaceLimits;
  std::vector<Place> _Points;
  std::vector<ZorMathInterval> _Stretches;
  std::size_t _Walked = 0;
};
using ZorIntersectionCrvSur = ZorCurveIntersection;
using ZorIntersectionCrvCrv = ZorCurveIntersection;

// Null when the factory, curve or surface is missing.
ZorPlatformAPI ZorIntersectionCrvSur* ZorCreateIntersection(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                            ZorCurve* iCurve, ZorSurface* iSurface, int iSkill);
ZorPlatformAPI ZorIntersectionCrvCrv* ZorCreateIntersection(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                            ZorCurve* iCurve, ZorCurve* iOther, int iSkill);
