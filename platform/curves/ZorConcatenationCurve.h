#pragma once

#include <vector>

#include "geometry/ZorGeoFactory.h"
#include "geometry/ZorLimitedCurve.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorQelVirtual.h"

struct ZorFormulaSpline;

// Makes as few curves as possible of a chain of curves: those that go on smoothly into one another become one, a line or circle
// where they are one, else a spline within the tolerance.
class ZorPlatformAPI ZorConcatenationCurve : public ZorQelVirtual {
 public:
  ZorConcatenationCurve(ZorGeoFactory* iFactory, std::vector<ZorLimitedCurve> iCurves);
  void SetTolerance(double iTolerance);      // mm; the resolution by default
  void MakeOneCurve() { _MakesOne = true; }  // also round corners, which stay
  // The curves lie on the surface, and so do the results.
  void SetSurface(ZorSurface* iSurface) { _Surface = iSurface; }

  int Run();  // 0; 1 when one curve is asked for and there is none within the tolerance
  // One for each stretch of the chain, in order. New curves are the caller's; one that nothing was joined to is itself.
  struct Result : ZorLimitedCurve {
    std::vector<int> Sources;  // from 0
  };
  const std::vector<Result>& GetResults() const { return _Results; }
  double GetLargestGap() const { return _LargestGap; }      // mm, between curves that were joined
  double GetLargestAngle() const { return _LargestAngle; }  // radians

 private:
  struct Piece;
  struct Joint {
    double Gap, Angle;
  };
  Joint MeasureJoint(std::size_t iBefore) const;
  bool AppendStretch(const std::vector<Joint>& iJoints, std::size_t iFrom, std::size_t iTo);
  Result Join(std::size_t iFrom, std::size_t iTo) const;
  ZorMathVector FindTurns(const ZorMathVector& iJump) const;
  bool RunsAlong(const ZorCurve& iCurve, const std::vector<double>& iKnots, const ZorCurve& iSimple,
                 const ZorCrvLimits& iLimits) const;
  ZorCurve* Create(const ZorFormulaSpline& iSpline) const;

  ZorGeoFactory* _Factory;
  std::vector<ZorLimitedCurve> _Curves;
  double _Tolerance;
  bool _MakesOne = false;
  ZorSurface* _Surface = nullptr;
  std::vector<Result> _Results;
  double _LargestGap = 0, _LargestAngle = 0;
};
// Null when a curve is missing or there is none.
ZorPlatformAPI ZorConcatenationCurve* ZorCreateConcatenationCurve(ZorGeoFactory* iFactory, std::vector<ZorLimitedCurve> iCurves);
