#pragma once

#include <optional>

#include "geodesic/ZorGeodesicPath.h"
#include "topology/ZorCellPlace.h"

struct ZorGeodesicShot {
  ZorMathDirection Direction;
  double Length = 0;
  ZorPlaceOnFace Start;
};

// The shortest way over the faces of the body from a place to a point, as straight legs: one, or several where it turns at
// vertices like a taut string. Empty when none is found.
std::vector<ZorGeodesicShot> ZorFindGeodesic(const ZorGeodesicWalker& iWalker, const ZorBody* iBody,
                                             const std::vector<ZorPlaceOnFace>& iStarts, const ZorMathPoint& iTarget,
                                             double iResolution);
// A straight way from a shot that passes near the point.
std::optional<ZorGeodesicShot> ZorRefineGeodesicShot(const ZorGeodesicWalker& iWalker, const ZorGeodesicShot& iNear,
                                                     const ZorMathPoint& iTarget, double iResolution);

// The same way from its end to its start.
void ZorReversePieces(std::vector<ZorGeodesicPiece>& ioPieces);

// All legs and the way on beyond both ends, as one path. It is shorter than asked for where the shell ends.
ZorGeodesicPath ZorExtendGeodesic(const ZorGeodesicWalker& iWalker, const std::vector<ZorGeodesicShot>& iLegs, double iBefore,
                                  double iAfter);
