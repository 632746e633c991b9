#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "geometry/ZorGeoFactory.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorQelVirtual.h"

class ZorCurveFeet;
class ZorSurfaceFeet;

// Where a point meets a curve or surface. Solutions run in parameter order from 1, distances are not squared, limits are optional
// and their ends count. With skill 0 the creation function has run the operator; limits set later ask for another run.
//
// A foot is a place from which the distance grows on all sides, so that a circle has one for a point beside its axis. With a
// direction the line through the point must meet the curve or surface. With a start parameter only the foot next to it is found.

enum class ZorPointSearch {
  Feet,      // every local foot
  Nearest,   // the nearest point within the limits, always exactly one
  Inclusion  // the feet within the tolerance; the seam of a closed curve counts once
};

class ZorPlatformAPI ZorPointOnCurveSearch : public ZorQelVirtual {
 public:
  ZorPointOnCurveSearch(ZorGeoFactory* iFactory, const ZorMathPoint& iPoint, ZorCurve* iCurve, ZorPointSearch iSearch,
                        double iTolerance = 0, const ZorMathVector* iDirection = nullptr);
  void SetPoint(const ZorMathPoint& iPoint) { _Point = iPoint; }  // the operator is reusable
  void SetLimits(const ZorCrvLimits& iLimits);
  void SetStart(const ZorCrvParam& iStart) { _Start = iStart; }
  int Run();  // 0
  int GetNumberOfPoints() const { return static_cast<int>(_Feet.size()); }
  ZorCrvParam GetParam(int iSolution = 1) const;
  double GetDistance(int iSolution = 1) const;  // ZorMathInfinite when there is no such solution
  // Stretches of the curve that are all feet: its centre against a circle.
  int GetNumberOfIntervals() const { return static_cast<int>(_Intervals.size()); }
  ZorCrvLimits GetInterval(int iInterval) const;
  ZorPoint* CreatePoint(int iSolution = 1) const;  // the caller's
  void Remove() { delete this; }

 private:
  struct Foot {
    ZorCrvParam Param;
    double Distance;
  };
  ZorGeoFactory* _Factory;
  ZorMathPoint _Point;
  ZorCurve* _Curve;
  ZorPointSearch _Search;
  double _Tolerance;
  std::optional<ZorMathVector> _Direction;
  ZorCrvLimits _Limits;
  std::optional<ZorCrvParam> _Start;
  std::vector<Foot> _Feet;
  std::vector<ZorCrvLimits> _Intervals;
  std::shared_ptr<ZorCurveFeet> _Finder;  // ready for the next point until the limits change
};
using ZorProjectionPtCrv = ZorPointOnCurveSearch;
using ZorDistanceMinPtCrv = ZorPointOnCurveSearch;
using ZorInclusionPtCrv = ZorPointOnCurveSearch;

class ZorPlatformAPI ZorPointOnSurfaceSearch : public ZorQelVirtual {
 public:
  ZorPointOnSurfaceSearch(ZorGeoFactory* iFactory, const ZorMathPoint& iPoint, ZorSurface* iSurface, ZorPointSearch iSearch,
                          double iTolerance = 0, const ZorMathVector* iDirection = nullptr);
  void SetPoint(const ZorMathPoint& iPoint) { _Point = iPoint; }  // the operator is reusable
  void SetLimits(const ZorSurLimits& iLimits);
  void SetStart(const ZorSurParam& iStart) { _Start = iStart; }
  void SetDistanceMax(double iDistance) { _DistanceMax = iDistance; }
  int Run();  // 0; of a nearest search 1 for success, 0 for none
  int GetNumberOfPoints() const { return static_cast<int>(_Feet.size()); }
  ZorSurParam GetParam(int iSolution = 1) const;
  double GetDistance(int iSolution = 1) const;     // ZorMathInfinite when there is no such solution
  ZorPoint* CreatePoint(int iSolution = 1) const;  // the caller's
  void Remove() { delete this; }

 private:
  struct Foot {
    ZorSurParam Param;
    double Distance;
  };
  ZorGeoFactory* _Factory;
  ZorMathPoint _Point;
  ZorSurface* _Surface;
  ZorPointSearch _Search;
  double _Tolerance;
  std::optional<ZorMathVector> _Direction;
  ZorSurLimits _Limits;
  std::optional<ZorSurParam> _Start;
  double _DistanceMax = ZorMathInfinite;
  std::vector<Foot> _Feet;
  std::shared_ptr<ZorSurfaceFeet> _Finder;  // ready for the next point until the limits change
};
using ZorProjectionPtSur = ZorPointOnSurfaceSearch;
using ZorDistanceMinPtSur = ZorPointOnSurfaceSearch;
using ZorInclusionPtSur = ZorPointOnSurfaceSearch;

// Null when the factory, point or curve is missing.
ZorPlatformAPI ZorProjectionPtCrv* ZorCreateProjection(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                       const ZorPoint* iPoint, ZorCurve* iCurve, const ZorMathVector* iDirection,
                                                       int iSkill);
ZorPlatformAPI ZorProjectionPtSur* ZorCreateProjection(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                       const ZorPoint* iPoint, ZorSurface* iSurface,
                                                       const ZorMathVector* iDirection, int iSkill);
ZorPlatformAPI ZorDistanceMinPtCrv* ZorCreateDistanceMin(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                         const ZorPoint* iPoint, ZorCurve* iCurve, int iSkill);
ZorPlatformAPI ZorDistanceMinPtSur* ZorCreateDistanceMin(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                         const ZorPoint* iPoint, ZorSurface* iSurface, int iKind, int iSkill);
ZorPlatformAPI ZorInclusionPtCrv* ZorCreateInclusion(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                     const ZorMathPoint& iPoint, ZorEdgeCurve* iEdgeCurve, ZorCurve* iCurve,
                                                     double iTolerance, int iSkill);
ZorPlatformAPI ZorInclusionPtSur* ZorCreateInclusion(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                                     const ZorMathPoint& iPoint, ZorSurface* iSurface, double iTolerance,
                                                     int iKind, int iSkill);
inline ZorInclusionPtCrv* CreateInclusion(ZorGeoFactory* iFactory, const ZorMathPoint& iPoint, ZorEdgeCurve* iEdgeCurve,
                                          ZorCurve* iCurve, double iTolerance, int iSkill) {
  return ZorCreateInclusion(iFactory, nullptr, iPoint, iEdgeCurve, iCurve, iTolerance, iSkill);
}
inline ZorInclusionPtSur* CreateInclusion(ZorGeoFactory* iFactory, const ZorMathPoint& iPoint, ZorSurface* iSurface,
                                          double iTolerance, int iKind, int iSkill) {
  return ZorCreateInclusion(iFactory, nullptr, iPoint, iSurface, iTolerance, iKind, iSkill);
}
