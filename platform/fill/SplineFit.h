#pragma once

#include <Geom_BSplineSurface.hxx>
#include <gp_XYZ.hxx>
#include <vector>

// What a surface shall hold at one place of its parameters.
struct FitPlace {
  double U, V;
  gp_XYZ Point;
  double Tolerance = 0;  // mm; the point may be missed by that
  bool HasSlopes = false;
  gp_XYZ AlongU{0, 0, 0}, AlongV{0, 0, 0};
};
constexpr double UsualMargin = 0.02;
constexpr double UsualSlopeWeight = 0.2;  // of a slope against a height in parts of the size
// All places are met as well as the cells allow, and where there are none the surface is as even as can be: it goes on like a
// quadric. The margin is given in parts of the places' extent. One linear system; null when it has no
// solution or is too large. A narrow surface should be longer in u.
Handle(Geom_BSplineSurface) FitSpline(const std::vector<FitPlace>& iPlaces, int iCells, double iMargin = UsualMargin,
                                      double iSlopeWeight = UsualSlopeWeight);
