#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// One body of all wires. Ends within the tolerance are one vertex, the earliest. One domain for each connected part, in travel
// order and in the sense of its first edge; a part that branches keeps the order and sense that its edges had.
ZorBody* ZorJoinWires(const ZorListPtr<ZorBody>& iBodies, double iTolerance, const ZorTopData& iTopData);
