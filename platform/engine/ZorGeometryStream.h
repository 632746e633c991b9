#pragma once

#include <Geom2d_Curve.hxx>
#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>

#include "stream/ZorNumberRecord.h"

// The engine's curves and surfaces as numbers of a record, exact to the last bit. Writing a kind that is not known here raises
// "not implemented". Reading checks everything that the engine takes for granted and refuses the record otherwise.
void WriteGeometry(const Handle(Geom_Curve) & iCurve, ZorNumberWriter& ioNumbers);
void WriteGeometry(const Handle(Geom2d_Curve) & iCurve, ZorNumberWriter& ioNumbers);
void WriteGeometry(const Handle(Geom_Surface) & iSurface, ZorNumberWriter& ioNumbers);

Handle(Geom_Curve) ReadCurve(ZorNumberReader& ioNumbers);
Handle(Geom2d_Curve) ReadPCurve(ZorNumberReader& ioNumbers);
Handle(Geom_Surface) ReadSurface(ZorNumberReader& ioNumbers);
