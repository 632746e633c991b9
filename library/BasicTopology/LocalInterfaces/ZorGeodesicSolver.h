#pragma once

#include <optional>

#include "operators/ZorGeodesicPath.h"

// A place on a shell. A point on an edge or vertex has one on each face there.
struct ZorShellPlace {
  ZorFace* Face;
  ZorSurParam Param;
};

struct ZorGeodesicShot {
  ZorMathDirection Direction;
  double Length = 0;
  ZorShellPlace Start;
};

// The shortest straight way over the shell from a place to a point: directions all round are tried, those between which the point
// changes its side are narrowed down. None when no straight way leads there, or when it is far longer than the distance.
std::optional<ZorGeodesicShot> ZorFindGeodesicShot(const ZorGeodesicWalker& iWalker, const std::vector<ZorShellPlace>& iStarts,
                                                   const ZorMathPoint& iTarget, double iResolution);
// The same from a shot that passes near the point.
std::optional<ZorGeodesicShot> ZorRefineGeodesicShot(const ZorGeodesicWalker& iWalker, const ZorGeodesicShot& iNear,
                                                     const ZorMathPoint& iTarget, double iResolution);

// The way on beyond both ends of a shot, as one path. It is shorter than asked for where the shell ends.
ZorGeodesicPath ZorExtendGeodesic(const ZorGeodesicWalker& iWalker, const ZorGeodesicShot& iShot, double iBefore, double iAfter);
