#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

// A wire along the geodesic of a shell from a point in a direction, between two signed lengths.
class ZorBrindleAPI ZorTopGeodesicLineOperator : public ZorTopOperator {
 public:
  ZorTopGeodesicLineOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}
};

// Raises an input error for a point that is no vertex and for a direction shorter than the resolution.
ZorBrindleAPI ZorTopGeodesicLineOperator* ZorCreateTopGeodesicLineOperatorFromDirection(ZorGeoFactory* iFactory,
                                                                                        ZorTopData* iTopData, ZorBody* iSupport,
                                                                                        ZorBody* iPoint,
                                                                                        const ZorMathVector& iDirection,
                                                                                        double iLength1, double iLength2);
extern "C" ZorBrindleAPI ZorTopGeodesicLineOperator* ZorLoadTopGeodesicLineOperator(ZorQelStream& ioStream);
