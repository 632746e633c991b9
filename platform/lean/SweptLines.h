#pragma once

#include <TopoDS_Shape.hxx>

#include "system/ZorExport.h"

// Puts faces that a prism has swept from curves on planes where these curves are straight, or run in a plane along the sweep:
// with other swept surfaces the engine takes very long to intersect anything.
ZorPlatformAPI void FlattenSweptLines(const TopoDS_Shape& iPrism);
