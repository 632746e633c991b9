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
#include <unordered_map>
#include <vector>

// Smooth curves through points at equal steps of the parameter.

inline Handle(TColStd_HArray1OfReal) EqualSteps(int iCount, double iFrom, double iTo) {
  Handle(TColStd_HArray1OfReal) params = new TColStd_HArray1OfReal(1, iCount);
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
    params(k) = sum / degree;
    oPoles(k) = iPlaceAt(params(k));
  }
  int problem = 0;
  BSplCLib::Interpolate(degree, flat, params, orders, oPoles, problem);
  return problem == 0;
}

// A spline along the places that a function tells. Spans get shorter where they are too far from them.
struct FittedSpline {
  Handle(Geom_BSplineCurve) Curve;
  double Gap = 1e300;
};
template <class PlaceAt>
FittedSpline FitSpline(const PlaceAt& iPlaceAt, double iFirst, double iLast, int iMostSpans = 256) {
  constexpr int degree = 7, firstSpans = 4, samples = 16;  // a high degree needs few spans, which the engine is quick with
  constexpr double near = 2e-8, share = 0.1;               // a bad span spoils those beside it
  constexpr double lost = 1e300;                           // so far is a place that the function can't tell
  std::unordered_map<double, gp_Pnt> known;                // most spans stay from one turn to the next, and places may cost much
  const auto placeAt = [&](double iParam) {
    const auto place = known.find(iParam);
    return place != known.end() ? place->second : known.emplace(iParam, iPlaceAt(iParam)).first->second;
  };
  FittedSpline fitted;
  std::vector<double> ends;
  for (int k = 0; k <= firstSpans; ++k) ends.push_back(iFirst + k * (iLast - iFirst) / firstSpans);
  while (fitted.Gap > near && int(ends.size()) <= iMostSpans + 1) {
    const int spans = int(ends.size()) - 1;
    const TColStd_Array1OfReal knots(ends.front(), 1, spans + 1);
    TColStd_Array1OfInteger multiplicities(1, spans + 1);
    multiplicities.Init(1);
    multiplicities(1) = multiplicities(spans + 1) = degree + 1;
    TColgp_Array1OfPnt poles(1, spans + degree);
    const Handle(Geom_BSplineCurve) frame = new Geom_BSplineCurve(poles, knots, multiplicities, degree);
    if (!InterpolateSpline(*frame, placeAt, poles)) break;
    fitted.Curve = new Geom_BSplineCurve(poles, knots, multiplicities, degree);
    std::vector<double> gaps(spans);
    for (int span = 0; span < spans; ++span)
      for (int k = 0; k < samples; ++k) {
        const double param = ends[span] + (k + 0.5) / samples * (ends[span + 1] - ends[span]);
        const double gap = fitted.Curve->Value(param).Distance(placeAt(param));
        gaps[span] = gap < lost ? std::max(gaps[span], gap) : lost;
      }
    fitted.Gap = *std::ranges::max_element(gaps);
    if (fitted.Gap == lost) break;  // shorter spans don't bring such places back
    std::vector<double> finer{iFirst};
    for (int span = 0; span < spans; ++span) {
      if (gaps[span] > std::max(near, share * fitted.Gap)) finer.push_back((ends[span] + ends[span + 1]) / 2);
      finer.push_back(ends[span + 1]);
    }
    ends = finer;
  }
  return fitted;
}
