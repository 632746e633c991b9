#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// The body with those of its faces divided that the skin cuts; all others stay whole, and nothing goes. Null when it cuts none.
ZorPlatformAPI ZorBody* ZorDivideFaces(ZorBody* iBody, const ZorListPtr<ZorFace>& iFaces, ZorBody* iCutter,
                                       const ZorTopData& iTopData);
