#pragma once

#include <Geom2dAPI_Interpolate.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TColgp_HArray1OfPnt2d.hxx>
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
