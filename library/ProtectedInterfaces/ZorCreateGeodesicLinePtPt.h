#pragma once

#include "ZorBrindleExport.h"
#include "geodesic/ZorTopGeodesicPtPt.h"

// The shortest geodesic of a shell between two vertex bodies that lie on it.
ZorBrindleAPI ZorTopGeodesicPtPt* CreateGeodesicLinePtPt(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iStart,
                                                         ZorBody* iEnd, ZorBody* iSupport);
ZorBrindleAPI ZorTopGeodesicPtPt* ZorCreateGeodesicLinePtPt(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iStart,
                                                            ZorBody* iEnd, ZorBody* iSupport);
extern "C" ZorBrindleAPI ZorTopGeodesicPtPt* ZorLoadTopGeodesicPtPt(ZorQelStream& ioStream);
