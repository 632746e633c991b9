#pragma once

#include <Geom_Surface.hxx>
#include <gp_XY.hxx>

struct ParamBox {
  double LowU, HighU, LowV, HighV;
  gp_XY At(double iU, double iV) const { return {LowU + iU * (HighU - LowU), LowV + iV * (HighV - LowV)}; }  // ratios
};

// The plane, cylinder, cone, sphere or torus that a spline stands for within the box; null when none is that near.
constexpr double ExactDeviation = 1e-5;  // mm
Handle(Geom_Surface)
    RecogniseSurface(const Handle(Geom_Surface) & iSurface, const ParamBox& iBox, double iDeviation = ExactDeviation);
// By how much the spline misses such a surface.
double FindDeviation(const Geom_Surface& iSurface, const ParamBox& iBox, const Handle(Geom_Surface) & iKnown);
