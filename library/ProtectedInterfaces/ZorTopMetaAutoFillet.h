#pragma once

#include "ZorTopVLXAutoFillet.h"

// The automatic fillet in several passes, each over what the one before has left.
class ZorBrindleAPI ZorTopMetaAutoFillet : public ZorTopVLXAutoFillet {
 public:
  using ZorTopVLXAutoFillet::ZorTopVLXAutoFillet;
  ~ZorTopMetaAutoFillet() override;
};

// With the options of another one, when it is given, but for the radii.
ZorBrindleAPI ZorTopMetaAutoFillet* ZorCreateTopMetaAutoFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                               double iConvexRadius, double iConcaveRadius,
                                                               ZorTopAutoFilletImpl* iOptions = nullptr);

extern "C" ZorBrindleAPI ZorTopAutoFillet* ZorLoadTopMetaAutoFillet(ZorQelStream& ioStream);
