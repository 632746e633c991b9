#pragma once

#include <Geom_BSplineSurface.hxx>
#include <gp_XY.hxx>
#include <vector>

#include "fill/RingOutline.h"

// A surface that starts as another one and moves until it holds the points, as evenly as can be. Its parameters are lengths on
// the other one.
class DeformedSurface {
 public:
  DeformedSurface(const Handle(Geom_Surface) & iStart, const std::vector<RingPoint>& iPoints);
  // Null where a tangent plane stands on edge. The margin around the points is given in parts of their extent.
  Handle(Geom_BSplineSurface) Fit(int iCells, double iMargin) const;
  const std::vector<gp_XY>& GetPlaces() const { return _Places; }  // of the points

 private:
  Handle(Geom_Surface) _Start;
  std::vector<RingPoint> _Points;
  std::vector<gp_XY> _Places;
  double _LengthOfU = 1, _LengthOfV = 1;
};
