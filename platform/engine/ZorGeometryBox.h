#pragma once

#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>

#include "math/ZorMathBox.h"
#include "math/ZorMathInterval.h"

// Boxes of parts of the engine's geometry, in its parameters. They hold the part for certain and are hardly wider; only around
// the offset of a curved surface they may be.
ZorMathBox FindBox(const Handle(Geom_Curve) & iCurve, const ZorMathInterval& iPart);
ZorMathBox FindBox(const Handle(Geom_Surface) & iSurface, const ZorMathInterval& iPartU, const ZorMathInterval& iPartV);
