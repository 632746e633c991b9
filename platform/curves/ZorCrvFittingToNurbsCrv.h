#pragma once

#include <vector>

#include "geometry/ZorGeoFactory.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorQelVirtual.h"

// Fits a spline to a part of a curve. It stays within the tolerance (mm) at equal parameters, so that whatever knows a place on
// the curve by its parameter finds it on the spline, and meets the curve at both ends. A curve on a surface gives one on the same
// surface, or one in space on request. What is such a spline already is answered itself.
class ZorPlatformAPI ZorCrvFittingToNurbsCrv : public ZorQelVirtual {
 public:
  // Of an edge curve the reference curve is fitted. Empty limits stand for the curve's own.
  ZorCrvFittingToNurbsCrv(ZorGeoFactory* iFactory, ZorCurve* iCurve, const ZorCrvLimits& iLimits, double iTolerance,
                          bool iIsRationalAllowed);
  void Request3DResult() { _Is3D = true; }
  // Derivatives that the spline shares with the curve at its ends and keeps at its knots: 1 or 2.
  void SetSideContinuity(int iContinuity) { _Continuity = iContinuity; }
  void SetLimits(const ZorCrvLimits& iLimits);
  void SetMaxDegree(int iDegree) { _MaxDegree = iDegree; }  // below 3 straight lines alone can be fitted
  void SetMaxArcs(int iArcs) { _MaxArcs = iArcs; }
  void AddPassage(double iParam) { _Passages.push_back(iParam); }  // the spline meets the curve there too

  int Run();                                 // the status
  int GetStatus() const { return _Status; }  // 0 fitted; 1 not within these bounds, or not run: there is no result
  // The caller's, unless it is the given curve. Null when there is none.
  ZorCurve* GetResult() const { return _Result; }
  ZorCurve* Get3DResult() const { return dynamic_cast<ZorPCurve*>(_Result) ? nullptr : _Result; }

 private:
  bool IsFitAlready() const;
  ZorCurve* FitInSpace() const;
  ZorCurve* FitOnSurface(const ZorPCurve* iPCurve) const;

  ZorGeoFactory* _Factory;
  ZorCurve* _Curve;
  ZorMathInterval _Limits;
  std::vector<double> _Passages;
  double _Tolerance;
  bool _IsRationalAllowed;
  bool _Is3D = false;
  int _Continuity = 1, _MaxDegree = 25, _MaxArcs = 0;
  int _Status = 1;
  ZorCurve* _Result = nullptr;
};

// Null without curve or tolerance. With skill 0 it has run.
ZorPlatformAPI ZorCrvFittingToNurbsCrv* ZorCreateCrvFittingToNurbsCrv(ZorGeoFactory* iFactory,
                                                                      ZorSoftwareConfiguration* iConfiguration, ZorCurve* iCurve,
                                                                      const ZorCrvLimits& iLimits, double iTolerance,
                                                                      int iRational, int iSkill);
