/*
 * Builds B-spline curves through given places. The CurveThrough overloads interpolate a ready list
 * of points at evenly spread parameters. FitSpline asks a function for places instead: it lays out
 * uniform knots, has InterpolateSpline solve for the poles, measures how far the curve strays in
 * between, and doubles the spans until that is little enough.
 */
#pragma once

#include <BSplCLib.hxx>
#include <Geom2dAPI_Interpolate.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TColgp_HArray1OfPnt2d.hxx>
#include <algorithm>
#include <vector>

// Smooth curves through points at equal steps of the parameter.

inline Handle(TColStd_HArray1OfReal) EqualSteps(int iCount, double iFrom, double iTo) {
  Handle(TColStd_HArray1OfReal) params = new TColStd_HArray1OfReal(1, iCount);
  // Needs two points at least, as it divides by iCount - 1. Five from 0 to 2 get 0, 0.5, 1, 1.5
  // and 2.
  for (int i = 0; i < iCount; ++i) params->SetValue(i + 1, iFrom + (iTo - iFrom) * i / (iCount - 1));
  return params;
}
inline Handle(Geom2d_Curve) CurveThrough(const std::vector<gp_Pnt2d>& iPoints, double iFrom, double iTo) {
  const int count = int(iPoints.size());
  Handle(TColgp_HArray1OfPnt2d) points = new TColgp_HArray1OfPnt2d(1, count);
  for (int i = 0; i < count; ++i) points->SetValue(i + 1, iPoints[i]);
  Geom2dAPI_Interpolate fit(points, EqualSteps(count, iFrom, iTo), false, 1e-12);
  fit.Perform();
  return {fit.Curve()};
}
inline Handle(Geom_Curve) CurveThrough(const std::vector<gp_Pnt>& iPoints, double iFrom, double iTo) {
  const int count = int(iPoints.size());
  Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, count);
  for (int i = 0; i < count; ++i) points->SetValue(i + 1, iPoints[i]);
  GeomAPI_Interpolate fit(points, EqualSteps(count, iFrom, iTo), false, 1e-12);
  fit.Perform();
  return {fit.Curve()};
}

// The poles with which a spline with these knots has the wanted places, as many as it has poles.
template <class PlaceAt>
bool InterpolateSpline(const Geom_BSplineCurve& iSpline, const PlaceAt& iPlaceAt, TColgp_Array1OfPnt& oPoles) {
  const int count = iSpline.NbPoles(), degree = iSpline.Degree();
  TColStd_Array1OfReal flat(1, count + degree + 1), params(1, count);
  iSpline.KnotSequence(flat);
  TColStd_Array1OfInteger orders(1, count);
  orders.Init(0);
  for (int k = 1; k <= count; ++k) {
    double sum = 0;
    for (int j = 1; j <= degree; ++j) sum += flat(k + j);
    // The mean of the inner knots of a pole lies where its own basis function counts, which keeps
    // the system solvable. With degree 7 and 4 spans over 0 to 1, pole 2 gets 0.25 / 7, about
    // 0.036.
    params(k) = sum / degree;
    oPoles(k) = iPlaceAt(params(k));
  }
  int problem = 0;
  // Solves in place: oPoles brings the wanted places and leaves with the poles. Orders of 0 ask
  // for points, not derivatives.
  BSplCLib::Interpolate(degree, flat, params, orders, oPoles, problem);
  return problem == 0;
}

// A spline along the places that a function tells, as near to them as the spans allow.
struct FittedSpline {
  Handle(Geom_BSplineCurve) Curve;
  double Gap = 1e300;
};
// Callers have to look at Gap: it may still exceed 2e-8 when the spans run out or a finer system
// can't be solved. Without any solution Curve is null.
template <class PlaceAt>
FittedSpline FitSpline(const PlaceAt& iPlaceAt, double iFirst, double iLast, int iMostSpans = 256) {
  constexpr int degree = 7;  // a high one needs few spans, which the engine is quick with
  FittedSpline fitted;
  for (int spans = 4; spans <= iMostSpans && fitted.Gap > 2e-8; spans *= 2) {
    TColStd_Array1OfReal knots(1, spans + 1);
    TColStd_Array1OfInteger multiplicities(1, spans + 1);
    multiplicities.Init(1);
    // Clamps the ends to the outer poles. The multiplicities add up to spans + 15, hence spans + 7
    // poles: 11 for 4 spans.
    multiplicities(1) = multiplicities(spans + 1) = degree + 1;
    for (int k = 0; k <= spans; ++k) knots(k + 1) = iFirst + k * (iLast - iFirst) / spans;
    TColgp_Array1OfPnt poles(1, spans + degree);
    const Handle(Geom_BSplineCurve) frame = new Geom_BSplineCurve(poles, knots, multiplicities, degree);
    if (!InterpolateSpline(*frame, iPlaceAt, poles)) break;
    fitted.Curve = new Geom_BSplineCurve(poles, knots, multiplicities, degree);
    fitted.Gap = 0;
    for (int k = 0; k < 16 * spans; ++k) {
      const double param = iFirst + (k + 0.5) / (16 * spans) * (iLast - iFirst);
      fitted.Gap = std::max(fitted.Gap, fitted.Curve->Value(param).Distance(iPlaceAt(param)));
    }
  }
  return fitted;
}
