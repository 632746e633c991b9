#pragma once

#include "Registration/ZorBrindleTested.h"
#include "geometry/ZorGeoFactory.h"
#include "math/ZorMathSetOfPointsND.h"
#include "stream/ZorSoftwareConfiguration.h"

class ZorQuinticInterpolation;

// Adds points to a sampling of a curve until a quintic interpolation through them keeps to it within the resolution.
class ZorBrindleTested ZorUnFoldedAeroQuinticSampler {
 public:
  ZorUnFoldedAeroQuinticSampler(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration, ZorCurve* iCurve,
                                const ZorCrvLimits& iLimits, double iResolution);
  // Changed in place; they have as many entries. Not owned.
  void SetPointSets(ZorMathSetOfPointsND* ioPoints, ZorMathSetOfPointsND* ioParameters);
  // Then leaves out the points that the interpolation doesn't need.
  void SetExtraRefinement(unsigned char iMode) { _Refines = iMode; }
  int Run();  // 0

 private:
  bool Refine(const ZorQuinticInterpolation& iInterpolation);
  void Thin(const ZorQuinticInterpolation& iInterpolation);
  ZorMathPoint EvalBetween(int iFrom, int iTo, double iRatio) const;

  ZorSoftwareConfiguration* _Configuration;
  ZorGeoFactory* _Factory;
  ZorCurve* _Curve;
  ZorMathSetOfPointsND* _Points = nullptr;
  ZorMathSetOfPointsND* _Parameters = nullptr;
  unsigned char _Refines = 0;
};
