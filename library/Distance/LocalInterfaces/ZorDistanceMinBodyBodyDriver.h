#pragma once

#include "ZorDistanceMinExactContext.h"

// The nearest two points of both bodies; none when they are not nearer than the bound. 0 where they meet or one holds the other.
// Of equally near pairs the same one every time. The reference point picks the place between infinite cells. The pair of an
// earlier search in the same models, wherever they stood then, makes it quicker.
ZorDistanceBodyBodyResult ZorFindNearestPair(ZorDistanceComputationData& ioFirst, ZorDistanceComputationData& ioSecond,
                                             const ZorDistancePlacement& iPlacement, double iBound = ZorMathInfinite,
                                             const ZorMathPoint& iReference = {}, const ZorDistanceBodyBodyResult& iEarlier = {},
                                             const ZorDistanceMinRoad& iRoad = {});

// The largest distance of a point of the second skin from its foot on the first one. Points that are nearest to a border or sharp
// edge of the first skin have none and don't count, nor do those of faces that can't be meshed.
ZorDistanceBodyBodyResult ZorFindDeviation(const ZorBody* iFirst, const ZorBody* iSecond, const ZorDistancePlacement& iPlacement,
                                           std::vector<ZorFace*>& oMissingFaces);
