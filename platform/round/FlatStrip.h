#pragma once

#include <gp_Ax3.hxx>

#include "round/BallStrip.h"

// The circle that the centre runs along; without radius where it doesn't. Its x axis leads to the patch's start.
struct CentreCircle {
  gp_Ax3 Axes;
  double Radius = 0;
};
CentreCircle FindCentreCircle(const BallPatch& iPatch, double iSlack);

// The plane or cone through straight sections that don't change along a line or circle; else free, and without surface.
StripSurface MakeFlatSurface(const BallPatch& iPatch);

// Places at equal steps along a line.
bool IsStraight(const std::vector<gp_Pnt2d>& iPlaces);
