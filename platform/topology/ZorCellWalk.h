#pragma once

#include <algorithm>

#include "topology/ZorDirectedEdge.h"
#include "topology/ZorDomain.h"

// Walks down the cell graph without a list on the way.

// Every cell of that dimension at or under the given one, in the order of its domains, as often as it is met.
template <class Visit>
void ZorVisitCells(ZorCell* iCell, int iDimension, const Visit& iVisit) {
  const int own = iCell->GetDimension();
  if (own <= iDimension) {
    if (own == iDimension) iVisit(iCell);
    return;
  }
  if (own == 1) {
    const auto* const edge = static_cast<const ZorEdge*>(iCell);
    for (ZorVertex* vertex : {edge->GetStartVertex(), edge->GetEndVertex()})
      if (vertex) iVisit(vertex);
    return;
  }
  for (const ZorUse<ZorDomain>& domain : iCell->OwnDomains())
    for (const ZorDomain::Entry& entry : domain->GetEntries()) ZorVisitCells(entry.Cell.Get(), iDimension, iVisit);
  if (own == 2 && iDimension == 0)
    for (const ZorUse<ZorVertex>& vertex : static_cast<const ZorFace*>(iCell)->GetInnerVertices()) iVisit(vertex.Get());
}

// Of a wire or loop.
inline ZorDirectedEdge ZorDirectedEdgeOf(const ZorDomain::Entry& iEntry) {
  return {static_cast<ZorEdge*>(iEntry.Cell.Get()), iEntry.Orientation};
}
inline ZorVertex* ZorFirstVertexOf(const ZorDomain::Entry& iEntry) { return ZorDirectedEdgeOf(iEntry).GetFirstVertex(); }
inline ZorVertex* ZorLastVertexOf(const ZorDomain::Entry& iEntry) { return ZorDirectedEdgeOf(iEntry).GetLastVertex(); }

// The first domain that holds both, or null.
inline const ZorDomain* ZorFindCommonHolder(const ZorCell* iFirst, const ZorCell* iSecond) {
  for (const ZorDomain* holder : iFirst->GetHolders())
    if (std::ranges::find(iSecond->GetHolders(), holder) != iSecond->GetHolders().end()) return holder;
  return nullptr;
}
