#pragma once

#include "topology/ZorCell.h"

// In place: the face lies on the surface, which has taken another shape or the place of the present one, with the same borders in
// its parameter plane. Edges and vertices follow; none of them may belong to another face.
ZorPlatformAPI void ZorPutOnSurface(ZorFace* ioFace, ZorSurface* iSurface);
// Whether that face alone uses its edges.
ZorPlatformAPI bool ZorHasOwnBorder(const ZorFace* iFace);
