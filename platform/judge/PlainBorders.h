#pragma once

#include <TopoDS_Face.hxx>
#include <unordered_set>
#include <vector>

#include "judge/FaceMark.h"
#include "system/ZorExport.h"

// Edges that lie on their faces, and corners in which borders only meet: most come again with the next face there.
using KnownBorders = std::unordered_set<FaceMark, FaceMark::Hash>;

// Whether a face is sound for certain: its borders stay well apart, but for corners, and enclose it. False where that takes the
// engine's closer look, which is many times slower. What it finds out about borders may be known.
ZorPlatformAPI bool HasPlainBorders(const TopoDS_Face& iFace, KnownBorders* ioKnown = nullptr);

// The faces that the engine calls invalid.
ZorPlatformAPI std::vector<TopoDS_Shape> FindInvalidFaces(const std::vector<TopoDS_Shape>& iFaces,
                                                          KnownBorders* ioKnown = nullptr);
