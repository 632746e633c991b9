#pragma once

#include "topology/ZorCell.h"

class ZorBody;
class ZorSoftwareConfiguration;

// Bounds a face on a plane, which has no border yet, by the rectangle between two of the plane's parameters.
ZorPlatformAPI void CreateBorder(ZorBody* iBody, ZorSoftwareConfiguration* iConfiguration, ZorFace* ioFace,
                                 const ZorSurParam& iFirst, const ZorSurParam& iSecond, void* = nullptr);
