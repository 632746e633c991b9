#pragma once

#include <functional>

#include "topology/ZorBody.h"

// The faces of a solid that can't go their way, which leads out of the matter above 0: a ball as large as that way doesn't fit
// where it touches them, since a wall or gap is thinner than twice the way, or the face itself bends tighter. Those with the
// least room for their way come first. Seen closely small places are found, too, and both sides of a wall; that takes twice as
// long.
ZorListPtr<ZorFace> FindHinderedFaces(const ZorBody& iSolid, const std::function<double(const ZorFace*)>& iWay, bool iIsClose);
