#pragma once

#include <Geom2d_Curve.hxx>
#include <Geom_Curve.hxx>
#include <ShapeAnalysis_Surface.hxx>

#include "system/ZorExport.h"

// Whether a whole line of the surface's parameters is one point there, so that a foot doesn't tell which of them is meant.
bool IsAtPole(const Handle(Geom_Surface) & iSurface, const gp_Pnt2d& iPlace);

// The curve in a surface's parameters below a curve in space, at the same parameters: a cubic through feet, refined until it
// keeps to them. Much quicker on splines than the engine's approximations. Null where the surface has no tangent plane.
ZorPlatformAPI Handle(Geom2d_Curve)
    TraceOnSurface(const Handle(ShapeAnalysis_Surface) & iSurface, const Handle(Geom_Curve) & iCurve, double iFrom, double iTo);

// The largest distance between both, at samples.
ZorPlatformAPI double GapBetween(const Handle(Geom_Surface) & iSurface, const Handle(Geom2d_Curve) & iTrace,
                                 const Handle(Geom_Curve) & iCurve, double iFrom, double iTo);
