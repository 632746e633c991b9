#pragma once

#include "round/FaceNet.h"

// Two neighbours in one plane as one face. Null where they aren't in one plane, or their common border is no single line.
TopoDS_Face JoinPlanarFaces(const FaceNet& iNet, int iFirst, int iSecond);
