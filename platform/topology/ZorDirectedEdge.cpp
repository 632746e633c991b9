/*
 * Reads an edge in the sense in which a way passes it: start and end change places when the
 * orientation is not 1, and tangents are multiplied by it. The edge must be set.
 */
#include "topology/ZorDirectedEdge.h"

#include "geometry/ZorLimitedCurve.h"
#include "topology/ZorCellWalk.h"

ZorVertex* ZorDirectedEdge::GetFirstVertex() const { return Orientation == 1 ? Edge->GetStartVertex() : Edge->GetEndVertex(); }
ZorVertex* ZorDirectedEdge::GetLastVertex() const { return Orientation == 1 ? Edge->GetEndVertex() : Edge->GetStartVertex(); }
bool ZorDirectedEdge::EndsAt(const ZorVertex* iVertex) const {
  return Edge->GetStartVertex() == iVertex || Edge->GetEndVertex() == iVertex;
}
ZorCrvParam ZorDirectedEdge::GetFirstParam() const { return Orientation == 1 ? Edge->GetStartParam() : Edge->GetEndParam(); }
ZorCrvParam ZorDirectedEdge::GetLastParam() const { return Orientation == 1 ? Edge->GetEndParam() : Edge->GetStartParam(); }
ZorMathVector ZorDirectedEdge::GetTangent(const ZorCrvParam& iParam) const {
  return Edge->GetTangent(iParam) * static_cast<double>(Orientation);
}
ZorLimitedCurve ZorDirectedEdge::GetCurve() const {
  short onCurve = 1;
  ZorEdgeCurve* const curve = Edge->GetEdgeCurve(&onCurve);
  // The two senses multiply: an edge that runs against its curve (-1), passed backwards (-1),
  // follows the curve (1). The limits don't depend on the way.
  return {curve, Edge->GetLimits(), static_cast<short>(onCurve * Orientation)};
}
ZorDirectedEdge::operator ZorCellUse() const { return {Edge, Orientation, nullptr}; }

// For domains of dimension 1 only, as each cell is taken for an edge without a check.
std::vector<ZorDirectedEdge> ZorGetDirectedEdges(const ZorDomain* iWire) {
  std::vector<ZorDirectedEdge> edges;
  edges.reserve(iWire->GetEntries().size());
  for (const ZorDomain::Entry& entry : iWire->GetEntries()) edges.push_back(ZorDirectedEdgeOf(entry));
  return edges;
}
