#pragma once

#include "round/FaceNet.h"

// A strip leaves its supports on its way from one to the other. Walls that end at a support below it then have to go on up to it:
// those of a hole at the foot of a wall that is filled, or of what stands beside an edge that is cut back. They can on flat
// supports where they are flat, cylinders or extruded, and steep. The sign is that of the ball: 1 outside of the matter.

struct LongerWall {
  TopoDS_Face Face;  // from the rim on to beyond the strip, its normal as that of the wall
  int Top, Of;       // the place of its far border among its edges, and the wall
};

bool CanGoOn(const FaceNet& iNet, int iRim, double iSign);

std::vector<int> FindSharpBorders(const FaceNet& iNet, int iFace, const Bnd_Box& iPlace);
// Those that hang together.
std::vector<std::vector<int>> PartRims(const FaceNet& iNet, std::vector<int> iRims);
bool IsClosedLoop(const FaceNet& iNet, const std::vector<int>& iRims);
// Whether what these rims surround is more than a pocket, or a stud: it leads on to other faces.
bool LeadsOn(const FaceNet& iNet, const std::vector<int>& iRims);

// Of those walls that lead the same way; none where they have no way to the ball's side.
std::vector<LongerWall> MakeLongerWalls(const FaceNet& iNet, std::vector<int> iRims, double iSign, double iRadius);
