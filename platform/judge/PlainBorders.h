#pragma once

#include <TopoDS_Face.hxx>
#include <vector>

#include "system/ZorExport.h"

// Whether a face is sound for certain: its borders stay well apart, but for corners, and enclose it. False where that takes the
// engine's closer look, which is many times slower.
ZorPlatformAPI bool HasPlainBorders(const TopoDS_Face& iFace);

// The faces that the engine calls invalid.
ZorPlatformAPI std::vector<TopoDS_Shape> FindInvalidFaces(const std::vector<TopoDS_Shape>& iFaces);
