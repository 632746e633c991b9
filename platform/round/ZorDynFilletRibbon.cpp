/*
 * Answers which radius holds on an edge, and whether a ribbon's radius varies.
 */
#include "round/ZorDynFilletRibbon.h"

ZorDynFilletRibbon::~ZorDynFilletRibbon() = default;

// One radius at a vertex, a cell of dimension 0, is enough.
bool ZorDynEdgeFilletRibbon::IsVariable() const {
  return std::ranges::any_of(_Radii, [](const ZorDynFilletRadius* iRadius) {
    return iRadius && iRadius->GetLocation() && iRadius->GetLocation()->GetDimension() == 0;
  });
}

// An edge's own radius wins wherever it stands in the list: with 2 for no place and 5 on this
// edge, the answer is 5. Of several without place the last counts.
double ZorDynEdgeFilletRibbon::GetRadiusOf(const ZorEdge* iEdge) const {
  double common = 0;
  for (const ZorDynFilletRadius* radius : _Radii) {
    if (!radius) continue;
    if (radius->GetLocation() == iEdge) return radius->GetRadius();
    if (!radius->GetLocation()) common = radius->GetRadius();
  }
  return common;
}
