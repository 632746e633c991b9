#pragma once

#include <GProp_GProps.hxx>
#include <TopoDS_Shape.hxx>

// Volume, centre and inertia of what closed shells bound, also where faces are swept from splines: for these the engine's own are
// off by up to a fifth. Shells whose faces look inwards count as holes.
GProp_GProps FindVolumeProperties(const TopoDS_Shape& iShape, double iPrecision);

// The volume alone, which takes a fraction of the time where faces are swept from splines.
double FindVolume(const TopoDS_Shape& iShape, double iPrecision);
