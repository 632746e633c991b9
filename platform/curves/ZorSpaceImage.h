#pragma once

#include <functional>

#include "geometry/ZorFormulaCurve.h"
#include "topology/ZorCell.h"

// An edge curve over the curve: itself when it is one already, else a new one. A p-curve gets its image in space as the reference
// curve: a line or circle where it is one, else an approximation far closer than the resolution. Parameters of the edge curve are
// those of its reference: convert.
ZorPlatformAPI ZorEdgeCurve* ZorMakeEdgeCurve(ZorGeoFactory* iFactory, ZorCurve* iCurve, const ZorCrvLimits& iLimits);

// The curve on the surface that runs with the edge curve at the same parameters. Null when the curve does not lie on the surface
// within the tolerance.
ZorPlatformAPI ZorTemporary<ZorPCurve> ZorMakePCurve(ZorEdgeCurve* iEdgeCurve, const ZorCrvLimits& iLimits, const ZorFace* iFace,
                                                     double iTolerance);
// The one that the edge curve has there, if it reaches over the limits: another face of the surface may have left a part.
ZorPlatformAPI ZorPCurve* ZorFindPCurve(const ZorEdgeCurve* iEdgeCurve, const ZorCrvLimits& iLimits, const ZorSurface* iSurface);
// An edge curve that has none there yet gets it as a further member. Null also when it has one that doesn't reach so far.
ZorPlatformAPI ZorPCurve* ZorFindOrAddPCurve(ZorEdgeCurve* ioEdgeCurve, const ZorCrvLimits& iLimits, const ZorFace* iFace,
                                             double iTolerance);

// A curve of the surface through the places that the function gives for its parameters, very close to all between them.
ZorPlatformAPI ZorPCurve* ZorFitPCurve(ZorSurface* iSurface, const ZorMathInterval& iLimits,
                                       const std::function<ZorSurParam(double iParam)>& iEvaluate);

// The spline as a curve of the surface: its points are places in the engine's parameters (x is u, y is v).
ZorPlatformAPI ZorPCurve* ZorMakeSplineOnSurface(ZorSurface* iSurface, const ZorFormulaSpline& iSpline);
