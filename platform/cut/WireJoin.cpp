/*
 * Joins the wires of several bodies into one body by merging near vertices, moving the edges onto
 * the vertices that remain, and then cutting the pool of edges into connected chains. The order
 * matters: chains are found by comparing vertices, not points, so edges must hang on their merged
 * vertices before any chain is sought. The pool shrinks as chains are taken from it, and each
 * chain becomes one wire domain. Changed vertices and edges go to the journal if there is one.
 */
#include "cut/WireJoin.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <unordered_map>

#include "topology/ZorDirectedEdge.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

namespace {

using Edges = std::vector<ZorDirectedEdge>;

// An edge that turns up again is dropped, whatever its sense, so the first use decides the sense.
Edges CollectEdges(const ZorListPtr<ZorBody>& iBodies) {
  Edges edges;
  for (const ZorBody* body : iBodies)
    for (const ZorDomain* wire : body->GetDomains(1, 1))
      for (const ZorDirectedEdge& edge : ZorGetDirectedEdges(wire))
        if (std::ranges::find(edges, edge.Edge, &ZorDirectedEdge::Edge) == edges.end()) edges.push_back(edge);
  return edges;
}

// What each vertex becomes: itself or an earlier one. The ends of an edge stay apart, however short it is.
using Images = std::unordered_map<const ZorVertex*, ZorVertex*>;
Images MergeVertices(const Edges& iEdges, double iTolerance) {
  Images images;
  std::vector<ZorVertex*> kept;
  for (const ZorDirectedEdge& edge : iEdges)
    for (ZorVertex* vertex : {edge.GetFirstVertex(), edge.GetLastVertex()}) {
      // A vertex shared by several edges is settled at its first use.
      if (images.contains(vertex)) continue;
      const ZorVertex* const otherEnd = vertex == edge.GetFirstVertex() ? edge.GetLastVertex() : edge.GetFirstVertex();
      const auto taken = images.find(otherEnd);
      // Takes the first kept vertex in reach, not the nearest. With a tolerance of 0.1 and an edge
      // 0.05 long, the second end would find the first, but that is the image of its other end and
      // is passed over.
      const auto found = std::ranges::find_if(kept, [&](const ZorVertex* iKept) {
        return (taken == images.end() || iKept != taken->second) &&
               iKept->GetMathPoint().DistanceTo(vertex->GetMathPoint()) <= iTolerance;
      });
      // Only vertices that stand for themselves are kept, so images do not drift along a row. At
      // 0, 0.08 and 0.16 with a tolerance of 0.1, the second becomes the first, while the third is
      // measured against 0 and stays.
      images[vertex] = found == kept.end() ? vertex : *found;
      if (images[vertex] == vertex) kept.push_back(vertex);
    }
  return images;
}

// The edge itself when its ends stay.
ZorEdge* Attach(ZorEdge* iEdge, const Images& iImages) {
  ZorVertex *const start = iImages.at(iEdge->GetStartVertex()), *const end = iImages.at(iEdge->GetEndVertex());
  if (start == iEdge->GetStartVertex() && end == iEdge->GetEndVertex()) return iEdge;
  short onCurve = 1;
  // Curve and parameters are taken over unchanged, so a replaced end may lie off its vertex by up
  // to the tolerance.
  ZorEdgeCurve* const curve = iEdge->GetEdgeCurve(&onCurve);
  ZorEdge* const attached =
      ZorTopBuilder(iEdge->GetFactory()).CreateEdge(curve, onCurve, start, iEdge->GetStartParam(), end, iEdge->GetEndParam());
  attached->CopySupports(iEdge);
  return attached;
}

// Takes the first edge and all that hang on it out of the list.
Edges TakeConnected(Edges& ioEdges) {
  // The list must not be empty. The loop runs over a vector that grows meanwhile, so neighbours of
  // neighbours are reached too; matches are copied before they are erased.
  Edges taken = {ioEdges.front()};
  ioEdges.erase(ioEdges.begin());
  for (std::size_t i = 0; i < taken.size(); i++) {
    const auto hangsOn = [&](const ZorDirectedEdge& edge) {
      return edge.EndsAt(taken[i].GetFirstVertex()) || edge.EndsAt(taken[i].GetLastVertex());
    };
    std::ranges::copy_if(ioEdges, std::back_inserter(taken), hangsOn);
    std::erase_if(ioEdges, hangsOn);
  }
  return taken;
}

// Chains the edges in travel order from the first one, whose sense counts. A vertex with more than
// two edge ends has no single way on, so such a part is returned as it came.
std::deque<ZorDirectedEdge> SortAlong(Edges iConnected) {
  std::unordered_map<const ZorVertex*, int> degrees;
  for (const ZorDirectedEdge& edge : iConnected)
    for (const ZorVertex* vertex : {edge.GetFirstVertex(), edge.GetLastVertex()}) degrees[vertex]++;
  if (std::ranges::any_of(degrees, [](const auto& degree) { return degree.second > 2; }))
    return {iConnected.begin(), iConnected.end()};

  std::deque<ZorDirectedEdge> chain = {iConnected.front()};
  iConnected.erase(iConnected.begin());
  const auto takeAt = [&](const ZorVertex* iVertex) {
    const auto found = std::ranges::find_if(iConnected, [&](const ZorDirectedEdge& edge) { return edge.EndsAt(iVertex); });
    if (found == iConnected.end()) return std::optional<ZorDirectedEdge>();
    const std::optional edge = *found;
    iConnected.erase(found);
    return edge;
  };
  while (const auto next = takeAt(chain.back().GetLastVertex()))
    chain.push_back(next->GetFirstVertex() == chain.back().GetLastVertex() ? *next : next->Reversed());
  // After a closed chain the walk forward has used up all edges, and nothing is found here.
  while (const auto before = takeAt(chain.front().GetFirstVertex()))
    chain.push_front(before->GetLastVertex() == chain.front().GetFirstVertex() ? *before : before->Reversed());
  return chain;
}

}  // namespace

// Needs at least one body, as the first one provides the factory. Each vertex of the bodies must
// be an end of a collected edge, or at() throws.
ZorBody* ZorJoinWires(const ZorListPtr<ZorBody>& iBodies, double iTolerance, const ZorTopData& iTopData) {
  ZorGeoFactory* const factory = iBodies[1]->GetFactory();
  ZorQelJournalList* const journal = iTopData.GetJournal();
  Edges edges = CollectEdges(iBodies);
  const Images images = MergeVertices(edges, iTolerance);
  const auto report = [&](ZorCell* iOld, ZorCell* iNew) {
    if (journal && iOld != iNew)
      journal->Report(ZorQelJournal::Modification, ZorListPtr<ZorGeometry>(iOld), ZorListPtr<ZorGeometry>(iNew));
  };
  for (const ZorBody* body : iBodies)
    for (ZorVertex* vertex : body->GetCells<ZorVertex>()) report(vertex, images.at(vertex));
  for (ZorDirectedEdge& edge : edges) {
    ZorEdge* const attached = Attach(edge.Edge, images);
    report(edge.Edge, attached);
    edge.Edge = attached;
  }

  ZorBody* const joined = factory->CreateBody();
  while (!edges.empty()) {
    const std::deque<ZorDirectedEdge> chain = SortAlong(TakeConnected(edges));
    joined->AddDomain(ZorTopBuilder(factory).CreateWire(std::vector<ZorCellUse>(chain.begin(), chain.end())));
  }
  return joined;
}
