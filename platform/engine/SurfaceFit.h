#pragma once

#include <GeomAdaptor_Surface.hxx>
#include <Geom_BSplineSurface.hxx>
#include <functional>
#include <vector>

#include "curves/ZorSurFittingToNurbsSur.h"

// A surface in its two parameters, smooth but for the breaks.
struct SurfaceFormula {
  struct Side {
    std::vector<double> Breaks;  // rising, both ends included
    std::vector<int> Shared;     // derivatives that go on through each of them
    bool IsStraight = false;
  };
  std::function<gp_Pnt(double iU, double iV)> Value;
  Side U, V;
};
SurfaceFormula::Side SideOf(const GeomAdaptor_Surface& iSurface, bool iIsU);

struct SurfaceFit {
  Handle(Geom_BSplineSurface) Spline;  // null when none stays within tolerance and bounds
  double Deviation = 0;                // at equal parameters
};
SurfaceFit FitSurface(const SurfaceFormula& iSurface, const ZorSurFittingToNurbsSur::Bounds& iU,
                      const ZorSurFittingToNurbsSur::Bounds& iV, double iTolerance);
