#pragma once

#include <functional>
#include <vector>

#include "geometry/ZorCurve.h"
#include "math/ZorMathAxis.h"

// An exact curve: place and both derivatives for any parameter.
using ZorCurveFormula = std::function<ZorCrvEvalLocal(double iParam)>;

// A new curve that stays within the tolerance (mm) of the formula at equal parameters. The formula must be smooth between the
// knots, which rise from the curve's start to its end. Where its tangent turns at an inner knot by less than the factory's
// angular resolution, the curve is smooth all the same; elsewhere it has a kink there.
ZorPlatformAPI ZorCurve* ZorCreateFormulaCurve(ZorGeoFactory* iFactory, const ZorCurveFormula& iFormula,
                                               const std::vector<double>& iKnots, double iTolerance);

// A point that turns from the first direction of the frame towards the second, by angle (radians), while its distance from the
// third one and its height along it grow evenly. The steps are for a whole turn; the directions are unit vectors.
ZorPlatformAPI ZorCurveFormula ZorMakeHelixFormula(const ZorMathAxis& iFrame, double iRadius, double iRadiusStep,
                                                   double iHeightStep);
