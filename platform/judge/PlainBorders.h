#pragma once

#include <TopoDS_Face.hxx>
#include <gp_Pnt.hxx>
#include <gp_XY.hxx>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "judge/FaceMark.h"
#include "system/ZorExport.h"

// An edge as a line through places on the face, which is laid flat by its parameters.
struct FlatLine {
  std::vector<gp_XY> Places;
  gp_Pnt Ends[2];          // in space
  std::size_t Ending = 1;  // pieces at each end that are short, as parts of one
  double Bend = 0;         // how far the edge may lie beside the line, without its tolerance
  double Width = 0;        // with that
  double MostTurn = 0;     // from one piece to the next
  gp_XY Low, High;
};

// Edges that lie on their faces, and corners in which borders only meet: most come again with the next face there.
struct KnownBorders {
  std::unordered_map<FaceMark, FlatLine, FaceMark::Hash> Lines;
  std::unordered_set<FaceMark, FaceMark::Hash> Corners;
};

// Whether a face is sound for certain: its borders stay well apart, but for corners, and enclose it. False where that takes the
// engine's closer look, which is many times slower. What it finds out about borders may be known.
ZorPlatformAPI bool HasPlainBorders(const TopoDS_Face& iFace, KnownBorders* ioKnown = nullptr);

// The faces that the engine calls invalid.
ZorPlatformAPI std::vector<TopoDS_Shape> FindInvalidFaces(const std::vector<TopoDS_Shape>& iFaces,
                                                          KnownBorders* ioKnown = nullptr);
