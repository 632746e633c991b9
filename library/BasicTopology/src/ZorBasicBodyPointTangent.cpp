/*
 * Finds the points of a wire at which its tangent has a given direction and returns them as a body
 * of vertices. CreateBasicBody takes the direction from FindTangent and collects candidates edge
 * by edge. MergePoints then drops near duplicates, and ZorCreateVerticesOnWire makes the vertices.
 * Each candidate carries the edge it was found on, so that the journal can name that edge as the
 * origin of the vertex.
 */
#include "ZorBasicBodyPointTangent.h"

#include <algorithm>

#include "curves/ZorCurveAffineSupport.h"
#include "search/ZorSameTangentPoints.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

[[noreturn]] static void RaiseNoPoint() { ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo, " "); }

ZorBody* ZorCreateVerticesOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, std::span<const ZorPointOfWire> iPoints) {
  if (iPoints.empty()) return nullptr;
  ZorTopBuilder builder(iFactory);
  ZorBody* body = iFactory->CreateBody();
  for (const ZorPointOfWire& found : iPoints) {
    ZorVertex* vertex = builder.CreateVertex(found.Point);
    // Each vertex gets a domain of its own, so the body has as many domains as there are points.
    ZorDomain* domain = body->CreateDomain(0);
    domain->AddCell(vertex, 1);
    body->AddDomain(domain);
    if (ZorQelJournalList* journal = iTopData ? iTopData->GetJournal() : nullptr)
      journal->Report(ZorQelJournal::Creation, found.Edge, vertex);
  }
  return body;
}

// Of points closer than the resolution, directly or over others, the one nearest to the reference stays. The rest keep the order
// in which the wire meets them.
static std::vector<ZorPointOfWire> MergePoints(const std::vector<ZorPointOfWire>& iPoints, const ZorMathPoint& iReference,
                                               double iResolution) {
  std::vector<std::size_t> order(iPoints.size()), group(iPoints.size());
  for (std::size_t point = 0; point < order.size(); point++) order[point] = group[point] = point;
  const auto distance = [&](std::size_t point) { return iPoints[point].Point.DistanceTo(iReference); };
  std::stable_sort(order.begin(), order.end(),
                   [&](std::size_t first, std::size_t second) { return distance(first) < distance(second); });
  const auto leaderOf = [&](std::size_t point) {
    while (group[point] != point) point = group[point];
    return point;
  };
  // Two points closer than the resolution can't differ by more than that in their distance to the
  // reference. With the order sorted by this distance, the inner loop may therefore stop at the
  // first larger difference.
  for (std::size_t first = 0; first < order.size(); first++)
    for (std::size_t second = first + 1; second < order.size() && distance(order[second]) - distance(order[first]) <= iResolution;
         second++)
      if (iPoints[order[first]].Point.DistanceTo(iPoints[order[second]].Point) < iResolution) {
        const std::size_t kept = leaderOf(order[first]), gone = leaderOf(order[second]);
        if (kept == gone) continue;
        // The leader nearer to the reference takes over the other group. Points in line at 0, 0.6
        // and 1.2 resolutions from the reference all end in the first one, though the outer two
        // are 1.2 apart.
        distance(kept) <= distance(gone) ? group[gone] = kept : group[kept] = gone;
      }
  std::vector<ZorPointOfWire> merged;
  for (std::size_t point = 0; point < iPoints.size(); point++)
    if (group[point] == point) merged.push_back(iPoints[point]);
  return merged;
}

ZorBody* ZorBasicBodyPointTangent::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) {
  if (!_Inputs.Edges[0] || !_Inputs.Edges[0]->Cells.GetOrNull(1)) {
    SetResultType(oResultType, ZorIBasicBodyFactory::ResultNone);
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"an Edge", "The Plane based on an Edge"});
  }
  const ZorOrientedCells<ZorEdge>& edges = *_Inputs.Edges[0];
  const ZorVertex* reference = _Inputs.Vertices[0] ? FirstVertex(0) : edges.Cells[1]->GetStartVertex();
  // The direction comes from the second edge input when there is one, else from the wire itself. A
  // single straight edge gives it without the reference vertex.
  const ZorMathDirection direction =
      FindTangent(_Inputs.Edges[1] ? *_Inputs.Edges[1] : edges, iTopData, reference, nullptr, true).Tangent;

  std::vector<ZorPointOfWire> found;
  bool bendsBack = false;  // an edge refused the search though it isn't straight
  for (ZorEdge* edge : edges.Cells) {
    if (!edge) {
      ZorQelnull();
      continue;
    }
    ZorCurve* const curve = edge->GetEdgeCurve();
    try {
      for (const ZorCrvParam& param : ZorFindSameTangentPoints(curve, edge->GetLimits(), direction))
        found.push_back({curve->Eval(param).Point, edge});
    } catch (ZorXHContext& caught) {
      // An edge that runs along the direction has no single point to give.
      if (!dynamic_cast<ZorGeoOpeInputError*>(caught.Get())) throw;
      const ZorLimitedCurve piece{curve, edge->GetLimits(), 1};
      // A straight edge that refuses is passed over. One bent edge that refuses makes the whole
      // call fail below, even when other edges gave points.
      bendsBack |= ZorFindAffineSupport({&piece, 1}, _Factory->GetResolution()).Kind != 1;
    }
  }
  if (found.empty() || bendsBack) RaiseNoPoint();
  // The edge is paired with its orientation in the wire, so that merging keeps the points nearest
  // to where the wire begins.
  const ZorDirectedEdge first{edges.Cells[1], edges.Orientations[0]};
  const ZorMathPoint start = first.GetFirstVertex()->GetMathPoint();
  return ZorCreateVerticesOnWire(_Factory, iTopData, MergePoints(found, start, _Factory->GetResolution()));
}
