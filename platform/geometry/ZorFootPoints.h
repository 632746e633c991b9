#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "geometry/ZorSurface.h"

// Where a point is nearest on one curve or surface. The searches are made ready once and then asked for any number of points, by
// one thread at a time. A minimum is a place from which the distance grows on all sides within the limits; it is a foot unless a
// limit alone stopped the way down. Those that are feet of the geometry beyond a limit by less than the resolution count as feet.

struct ZorCurveMinimum {
  double Param = 0;
  double Distance = ZorMathInfinite;
  bool IsFoot = false;
};

class ZorPlatformAPI ZorCurveFeet {
 public:
  // Of edge curves, p-curves and curves in space, in the curve's own parameters. Distances are measured across the direction when
  // there is one: 0 where the line through the point meets the curve.
  ZorCurveFeet(const ZorCurve* iCurve, const ZorMathInterval& iLimits, double iResolution,
               const ZorMathVector* iDirection = nullptr);
  ~ZorCurveFeet();
  // In parameter order; the seam of a closed curve once, at its low end. Stretches that are at one distance all along, such as a
  // circle seen from its axis, hold no minimum and come apart.
  void FindMinima(const ZorMathPoint& iPoint, std::vector<ZorCurveMinimum>& oMinima, std::vector<ZorMathInterval>& oStretches);
  ZorCurveMinimum FindNearest(const ZorMathPoint& iPoint);  // always one
  ZorMathPoint EvalPoint(double iParam) const;
  std::size_t GetSize() const;  // bytes

 private:
  struct Data;
  std::unique_ptr<Data> _Data;
};

struct ZorSurfaceMinimum {
  ZorSurParam Param;
  double Distance = ZorMathInfinite;
  bool IsFoot = false;
};

class ZorPlatformAPI ZorSurfaceFeet {
 public:
  ZorSurfaceFeet(const ZorSurface* iSurface, const ZorSurLimits& iLimits, double iResolution);
  ~ZorSurfaceFeet();
  // In parameter order, u first.
  void FindMinima(const ZorMathPoint& iPoint, std::vector<ZorSurfaceMinimum>& oMinima);
  ZorSurfaceMinimum FindNearest(const ZorMathPoint& iPoint);  // always one
  // The minimum below the start.
  ZorSurfaceMinimum FindFrom(const ZorMathPoint& iPoint, const ZorSurParam& iStart);
  // Where the line through the point meets the surface within the limits; distances along the line.
  void FindHits(const ZorMathPoint& iPoint, const ZorMathVector& iDirection, std::vector<ZorSurfaceMinimum>& oHits);
  // The one next to the start; no foot when the way there ends at a limit or the line passes by.
  ZorSurfaceMinimum FindHitFrom(const ZorMathPoint& iPoint, const ZorMathVector& iDirection, const ZorSurParam& iStart);
  std::size_t GetSize() const;  // bytes

 private:
  struct Data;
  std::unique_ptr<Data> _Data;
};
