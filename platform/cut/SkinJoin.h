#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

class TopoDS_Shape;

// Turns faces of the engine so that they look the same way as the first one that they hang on.
void OrientTogether(std::vector<TopoDS_Shape>& ioFaces);

// One body of all skins. Borders that run together within the tolerance, wholly or in part, become one edge; faces stay one to
// one. One domain for each connected part, in the sense of its first face.
ZorBody* ZorJoinSkins(const ZorListPtr<ZorBody>& iBodies, double iTolerance, const ZorTopData& iTopData);
