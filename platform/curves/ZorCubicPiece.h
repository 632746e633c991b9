#pragma once

#include "geometry/ZorGeoFactory.h"

// The cubic curve between two points that leaves the first and reaches the second with the given derivatives, over the parameters
// 0 to 1. In space, or in the parameter plane of a surface.
ZorPlatformAPI ZorCurve* ZorCreateCubicPiece(ZorGeoFactory* iFactory, const ZorMathPoint& iStart,
                                             const ZorMathVector& iStartVector, const ZorMathPoint& iEnd,
                                             const ZorMathVector& iEndVector);
ZorPlatformAPI ZorPCurve* ZorCreateCubicPiece(ZorGeoFactory* iFactory, ZorSurface* iSurface, const ZorSurParam& iStart,
                                              const ZorMathVector2D& iStartVector, const ZorSurParam& iEnd,
                                              const ZorMathVector2D& iEndVector);
