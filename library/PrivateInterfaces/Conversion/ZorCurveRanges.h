#pragma once

#include <vector>

#include "Registration/ZorBrindleTested.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "topology/ZorBody.h"

// A fitting covers the part of a curve that a body uses, not the whole curve. The marks that tell it stay on the curves: two
// conversions must not mark the curves of one body at the same time.

struct ZorUsedCurveRange {
  ZorCrvLimits Limits;
  std::vector<double> Ends;  // of the edges: a fitted curve must meet the old one there
};

// Every curve under the body's edges gets the union of the ranges over which they use it.
ZorBrindleTested void TagUsedCurveRanges(ZorBody* iBody);
ZorBrindleTested void UntagUsedCurveRanges(ZorBody* iBody);
ZorBrindleTested const ZorUsedCurveRange* GetUsedCurveRange(const ZorCurve* iCurve);  // null without mark

// The marks, as long as it lives.
class ZorTaggedCurves {
 public:
  explicit ZorTaggedCurves(ZorBody* iBody) : _Body(iBody) { TagUsedCurveRanges(iBody); }
  ZorTaggedCurves(const ZorTaggedCurves&) = delete;
  ZorTaggedCurves& operator=(const ZorTaggedCurves&) = delete;
  ~ZorTaggedCurves() { UntagUsedCurveRanges(_Body); }

 private:
  ZorBody* _Body;
};

// Fits a curve, in space or, without the flag, the one that an edge curve has on the surface, to a spline. The limits are those
// of the given curve; none, or empty ones, stand for what is marked, or else for all of it. The result has the same parameters
// and covers just the limits. It is the caller's, unless the curve is such a spline already and comes back itself. 1 without
// result pointer or curve; raises when there is nothing to fit or the tolerance can't be kept.
ZorBrindleTested int FitCurveToNurbs(ZorGeoFactory* iWorkFactory, ZorSoftwareConfiguration* iConfiguration, ZorCurve* iCurve,
                                     const ZorCrvLimits* iLimits, double iTolerance, int iMaxDegree, int iMaxArcs,
                                     unsigned char iIs3D, ZorSurface* iSurface, int iRational, ZorCurve** oResult);

// The curve whose parameters the edge curve has.
ZorCurve* GetFittedCurve(const ZorEdgeCurve* iEdgeCurve);

// "No curve": what both conversions raise when they can't fit.
[[noreturn]] void RaiseNoFittedGeometry(const std::source_location& iPlace = std::source_location::current());
