#pragma once

#include "geometry/ZorGeoFactory.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorQelVirtual.h"

// Fits a spline surface to a part of a surface, within the tolerance (mm) at equal parameters of the engine: what lies on the
// surface lies on the spline with the same curves. On planes and round surfaces, whose own parameters are lengths, the spline's
// are those divided by the scales (GetScaleU, GetScaleV). What is such a spline already is answered itself.
class ZorPlatformAPI ZorSurFittingToNurbsSur : public ZorQelVirtual {
 public:
  // Empty limits stand for the surface's own.
  ZorSurFittingToNurbsSur(ZorGeoFactory* iFactory, ZorSurface* iSurface, const ZorSurLimits& iLimits, double iTolerance,
                          bool iIsRationalAllowed);
  // Derivatives that neighbouring arcs share at least, where the surface has them: 1 or 2.
  void SetSideContinuity(int iContinuityU, int iContinuityV) { _U.Continuity = iContinuityU, _V.Continuity = iContinuityV; }
  void SetMaxDegreeU(int iDegree) { _U.MaxDegree = iDegree; }
  void SetMaxDegreeV(int iDegree) { _V.MaxDegree = iDegree; }
  void SetMaxArcsU(int iArcs) { _U.MaxArcs = iArcs; }
  void SetMaxArcsV(int iArcs) { _V.MaxArcs = iArcs; }

  int Run();                                 // the status
  int GetStatus() const { return _Status; }  // 0 fitted; 1 not within these bounds, or not run: there is no result
  int GetCheckInformation(int) const { return _Status; }
  ZorNurbsSurface* GetResult() const { return _Result; }  // the caller's, unless it is the given surface

  struct Bounds {  // in one direction
    int Continuity = 1, MaxDegree = 25, MaxArcs = 0;
  };

 private:
  bool IsFitAlready() const;

  ZorGeoFactory* _Factory;
  ZorSurface* _Surface;
  ZorSurLimits _Limits;
  double _Tolerance;
  bool _IsRationalAllowed;
  Bounds _U, _V;
  int _Status = 1;
  ZorNurbsSurface* _Result = nullptr;
};

// Null without surface or tolerance. With skill 0 it has run.
ZorPlatformAPI ZorSurFittingToNurbsSur* ZorCreateSurFittingToNurbsSur(ZorGeoFactory* iFactory,
                                                                      ZorSoftwareConfiguration* iConfiguration,
                                                                      ZorSurface* iSurface, const ZorSurLimits& iLimits,
                                                                      double iTolerance, int iRational, int iSkill);
