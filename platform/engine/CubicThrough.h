/*
 * Builds a C1 cubic spline through at least two samples with rising Param, taking the poles from
 * the slopes without solving equations.
 */
#pragma once

#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>

// Through points with their slopes; Shape is a spline of the engine.
template <class Shape, class Poles, class Samples, class Point, class Slope>
Handle(Shape) MakeCubic(const Samples& iSamples, const Point& iPoint, const Slope& iSlope) {
  const int count = static_cast<int>(iSamples.size());
  Poles poles(1, 2 * count);
  TColStd_Array1OfReal knots(1, count);
  TColStd_Array1OfInteger multiplicities(1, count);
  multiplicities.Init(2);
  // Three samples give 4 + 2 + 4 = 10 knots, which is their 6 poles plus 4.
  multiplicities(1) = multiplicities(count) = 4;
  int pole = 1;
  poles(pole++) = iPoint(iSamples.front());
  for (int i = 0; i < count; i++) {
    knots(i + 1) = iSamples[i].Param;
    // Negative towards the previous sample, so that pole falls before the point.
    const auto tangent = [&](int iOther) { return iSlope(iSamples[i]) * ((iSamples[iOther].Param - iSamples[i].Param) / 3); };
    if (i > 0) poles(pole++) = iPoint(iSamples[i]) + tangent(i - 1);
    if (i + 1 < count) poles(pole++) = iPoint(iSamples[i]) + tangent(i + 1);
  }
  poles(pole) = iPoint(iSamples.back());
  return new Shape(poles, knots, multiplicities, 3);
}
