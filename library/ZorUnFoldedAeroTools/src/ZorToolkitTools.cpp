/*
 * Trims a body to the pieces that belong with a chosen one, and gets vertices out of bodies or
 * makes a body for a point. Pieces belong together when their cells share a geometry, directly or
 * through other kept pieces; the rest leaves the body, and several wires that stay are assembled
 * into one. The given body may be removed on the way, so callers go on with the returned one.
 */
#include "ZorToolkitTools.h"

#include <algorithm>
#include <utility>

#include "cut/ZorHybAssemble.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorTopBuilder.h"

ZorBody* ZorKeepNearestPieces(ZorBody* iResult, int iNearest, ZorTopData* iTopData) {
  const int count = iResult->GetNumberOfDomains();
  std::vector<ZorDomain*> kept{iResult->GetDomain(iNearest)}, others;
  for (int domain = 1; domain <= count; domain++)
    if (domain != iNearest) others.push_back(iResult->GetDomain(domain));
  const auto sharesGeometry = [](const ZorDomain* first, const ZorDomain* second) {
    for (const ZorDomain::Entry& entry : first->GetEntries())
      for (const ZorDomain::Entry& other : second->GetEntries())
        if (entry.Cell->GetGeometry() && entry.Cell->GetGeometry() == other.Cell->GetGeometry()) return true;
    return false;
  };
  // The list grows while it is walked, so pieces that hang on the nearest one through others are
  // found too. A taken one becomes null in the other list and can't be added twice.
  for (std::size_t i = 0; i < kept.size(); i++)
    for (ZorDomain*& other : others)
      if (other && sharesGeometry(kept[i], other)) kept.push_back(std::exchange(other, nullptr));
  for (ZorDomain* const other : others)
    if (other) iResult->RemoveDomain(other);

  const bool areWires = std::ranges::all_of(kept, [](const ZorDomain* domain) { return domain->GetDimension() == 1; });
  if (kept.size() < 2 || !areWires) return iResult;
  ZorBody* const joined = ZorRunFor(ZorCreateTopAssemble(iResult->GetFactory(), iTopData, iResult));
  if (joined != iResult) iResult->GetFactory()->Remove(iResult, 1);
  return joined;
}

// Needs a wire with at least one edge.
ZorVertex* ZorGetStartVertex(const ZorWire* iWire) { return ZorGetDirectedEdges(iWire).front().GetFirstVertex(); }

ZorVertex* ZorGetFirstVertex(const ZorBody* iBody) {
  const ZorListPtr<ZorVertex> vertices = iBody ? iBody->GetCells<ZorVertex>() : ZorListPtr<ZorVertex>();
  return vertices.GetOrNull(1);
}

ZorTemporary<ZorBody> ZorMakePointBody(ZorGeoFactory* iFactory, const ZorMathPoint& iPoint) {
  return ZorTemporary<ZorBody>(CreateBodyMonoVertex(ZorTopBuilder(iFactory).CreateVertex(iPoint), iFactory));
}
