#pragma once

#include "ZorCompensationAngle.h"
#include "topology/ZorBody.h"

// A point or wire that a transformation has carried, or with the flag taken back. The journal, if any, tells of its cells, and
// places that a mapping has left on a wire go with it. Null when it can't be.
ZorBody* ZorCreateTransfo2DImage(const ZorUnFoldedAeroTransfo2D& iTransfo, ZorBody* iBody, bool iGoesBack,
                                 const ZorTopData& iTopData);

// From now on points slide by the tangent of the angle, as if sections were turned by it. Beyond a right angle they have no
// image.
void ZorSlideByTangent(ZorCompensationAngle* ioAngle);
