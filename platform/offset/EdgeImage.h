#pragma once

#include <Geom2d_Curve.hxx>
#include <Geom_Curve.hxx>

#include "offset/MovedSheet.h"

// A curve in the parameters of a surface, with the same parameter as the one in space.
struct EdgeImage {
  Handle(Geom2d_Curve) Curve;
  double Gap = 0;  // by which it misses that one
};

// The curve may lie beside the surface. On a periodic one the image lies next to the sheet's middle.
EdgeImage ImageOnSheet(const MovedSheet& iSheet, const Handle(Geom_Curve) & iCurve, double iFirst, double iLast);
