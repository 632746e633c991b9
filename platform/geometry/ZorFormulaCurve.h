#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "geometry/ZorCurve.h"
#include "math/ZorMathAxis.h"

// An exact curve: place and both derivatives for any parameter.
using ZorCurveFormula = std::function<ZorCrvEvalLocal(double iParam)>;

// How a spline may follow a formula.
struct ZorFormulaFit {
  double Tolerance = 0;  // at equal parameters
  int Degree = 5;        // 5 keeps two derivatives at the knots, 3 keeps one
  int MostArcs = 0;      // 0: as many as it takes
  // From a place of the formula to the spline's (null: their distance). For formulas in the parameter plane of a surface.
  std::function<double(const ZorMathPoint& iExact, const ZorMathPoint& iFitted)> Distance;
};
struct ZorFormulaSpline {
  ZorKnotVector Knots;
  std::vector<ZorMathPoint> Points;
};

// The spline runs through the formula's places at all knots given, which rise from its start to its end; between them the formula
// must be smooth. Where the tangent turns at an inner knot by less than the factory's angular resolution, the spline is smooth
// all the same; elsewhere it has a kink there. None when so many arcs don't reach the tolerance.
ZorPlatformAPI std::optional<ZorFormulaSpline> ZorFitFormula(const ZorGeoFactory* iFactory, const ZorCurveFormula& iFormula,
                                                             const std::vector<double>& iKnots, const ZorFormulaFit& iFit);

// A new curve that stays within the tolerance (mm) of the formula at equal parameters, fitted like that.
ZorPlatformAPI ZorCurve* ZorCreateFormulaCurve(ZorGeoFactory* iFactory, const ZorCurveFormula& iFormula,
                                               const std::vector<double>& iKnots, double iTolerance);

// A point that turns from the first direction of the frame towards the second, by angle (radians), while its distance from the
// third one and its height along it grow evenly. The steps are for a whole turn; the directions are unit vectors.
ZorPlatformAPI ZorCurveFormula ZorMakeHelixFormula(const ZorMathAxis& iFrame, double iRadius, double iRadiusStep,
                                                   double iHeightStep);
