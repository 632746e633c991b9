#pragma once

#include <TopoDS_Face.hxx>

#include "system/ZorExport.h"

// Whether a face on a plane or a cylinder is sound for certain: its borders stay well apart, and enclose it. False where that
// takes the engine's closer look, which is a hundred times slower.
ZorPlatformAPI bool HasPlainBorders(const TopoDS_Face& iFace);
