#pragma once

#include "system/ZorQelVirtual.h"
#include "topology/ZorBody.h"

// Says on which edges of a parting the border of a fillet that crosses it goes on from a vertex: exactly two, or none.
class ZorFilletCrossPartingLinker : public ZorQelVirtual {
 public:
  virtual void GetLinkedEdges(ZorVertex* iVertex, ZorListPtr<ZorEdge>& oEdges) = 0;
};
