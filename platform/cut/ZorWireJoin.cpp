/*
 * Makes one body out of the wires of several. The edges are collected, vertices within the
 * tolerance get a common image, and edges whose ends change are built anew on the same curves.
 * Then edges that hang together are taken out group by group, put in order where they form a
 * simple chain, and made into a wire each. Grouping compares vertices by identity, so it has to
 * come after the edges have their final ends.
 */
#include "cut/ZorWireJoin.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <unordered_map>

#include "topology/ZorTopBuilder.h"

namespace {

// An edge with the direction in which it is passed: with orientation 1 from start to end, else
// from end to start. Reversing changes this direction alone, not the edge.
struct TravelledEdge {
  ZorEdge* Edge;
  short Orientation;
  ZorVertex* First() const { return Orientation == 1 ? Edge->GetStartVertex() : Edge->GetEndVertex(); }
  ZorVertex* Last() const { return Orientation == 1 ? Edge->GetEndVertex() : Edge->GetStartVertex(); }
  bool EndsAt(const ZorVertex* iVertex) const { return First() == iVertex || Last() == iVertex; }
  TravelledEdge Reversed() const { return {Edge, static_cast<short>(-Orientation)}; }
};
using Edges = std::vector<TravelledEdge>;

Edges CollectEdges(const ZorListPtr<ZorBody>& iBodies) {
  Edges edges;
  for (const ZorBody* body : iBodies)
    for (const ZorDomain* wire : body->GetDomains(1, 1))
      for (const ZorDomain::Entry& entry : wire->GetEntries()) {
        auto* const edge = static_cast<ZorEdge*>(entry.Cell.Get());
        // An edge that stands in several wires is taken once, with the orientation of its first
        // use.
        if (std::ranges::find(edges, edge, &TravelledEdge::Edge) == edges.end()) edges.push_back({edge, entry.Orientation});
      }
  return edges;
}

// What each vertex becomes: itself or an earlier one. The ends of an edge stay apart, however short it is.
using Images = std::unordered_map<const ZorVertex*, ZorVertex*>;
Images MergeVertices(const Edges& iEdges, double iTolerance) {
  Images images;
  std::vector<ZorVertex*> kept;
  for (const TravelledEdge& edge : iEdges)
    for (ZorVertex* vertex : {edge.First(), edge.Last()}) {
      // A vertex shared by edges is decided once, so later edges can't change an image that
      // earlier ones rely on.
      if (images.contains(vertex)) continue;
      const ZorVertex* const otherEnd = vertex == edge.First() ? edge.Last() : edge.First();
      // The image of the other end is barred. For an edge 0.001 long and a tolerance of 0.01, the
      // second end finds the first within reach, but has to pass it over and stays itself unless
      // another kept vertex is near.
      const auto taken = images.find(otherEnd);
      // The first kept vertex within reach is taken, not the nearest, and merging doesn't spread.
      // For separate edges with vertices at 0, 0.8 and 1.6 and tolerance 1, the second becomes the
      // first, but the third, 1.6 from the only kept one, stays.
      const auto found = std::ranges::find_if(kept, [&](const ZorVertex* iKept) {
        return (taken == images.end() || iKept != taken->second) &&
               iKept->GetMathPoint().DistanceTo(vertex->GetMathPoint()) <= iTolerance;
      });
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
  ZorEdgeCurve* const curve = iEdge->GetEdgeCurve(&onCurve);
  // Curve, orientation and parameters stay as they were. Only the vertices at the ends are
  // exchanged, so they may lie off the curve's ends by up to the tolerance.
  ZorEdge* const attached =
      ZorTopBuilder(iEdge->GetFactory()).CreateEdge(curve, onCurve, start, iEdge->GetStartParam(), end, iEdge->GetEndParam());
  attached->CopySupports(iEdge);
  return attached;
}

// Takes the first edge and all that hang on it out of the list.
Edges TakeConnected(Edges& ioEdges) {
  Edges taken = {ioEdges.front()};
  ioEdges.erase(ioEdges.begin());
  // The list grows while it is walked, until no edge hangs on any taken one. It is read by index
  // because appending may move its elements.
  for (std::size_t i = 0; i < taken.size(); i++) {
    const auto hangsOn = [&](const TravelledEdge& edge) { return edge.EndsAt(taken[i].First()) || edge.EndsAt(taken[i].Last()); };
    std::ranges::copy_if(ioEdges, std::back_inserter(taken), hangsOn);
    std::erase_if(ioEdges, hangsOn);
  }
  return taken;
}

std::deque<TravelledEdge> SortAlong(Edges iConnected) {
  std::unordered_map<const ZorVertex*, int> degrees;
  for (const TravelledEdge& edge : iConnected)
    for (const ZorVertex* vertex : {edge.First(), edge.Last()}) degrees[vertex]++;
  // Where more than two ends meet there is no single way along, so the edges stay in the order in
  // which they were found. A closed edge counts twice at its vertex.
  if (std::ranges::any_of(degrees, [](const auto& degree) { return degree.second > 2; }))
    return {iConnected.begin(), iConnected.end()};

  std::deque<TravelledEdge> chain = {iConnected.front()};
  iConnected.erase(iConnected.begin());
  const auto takeAt = [&](const ZorVertex* iVertex) {
    const auto found = std::ranges::find_if(iConnected, [&](const TravelledEdge& edge) { return edge.EndsAt(iVertex); });
    if (found == iConnected.end()) return std::optional<TravelledEdge>();
    // Copied before the erasing, which moves later edges into its place.
    const std::optional edge = *found;
    iConnected.erase(found);
    return edge;
  };
  // If the chain ends at B and the next edge runs from C to B, it is turned to run from B to C. A
  // ring is used up here, and nothing is left to put in front.
  while (const auto next = takeAt(chain.back().Last()))
    chain.push_back(next->First() == chain.back().Last() ? *next : next->Reversed());
  while (const auto before = takeAt(chain.front().First()))
    chain.push_front(before->Last() == chain.front().First() ? *before : before->Reversed());
  return chain;
}

}  // namespace

ZorBody* ZorJoinWires(const ZorListPtr<ZorBody>& iBodies, double iTolerance, const ZorTopData& iTopData) {
  // The list counts from 1 and must hold at least one body, whose factory makes the result.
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
  // The new edges replace the old ones in the list, keeping their orientation, before any group is
  // formed.
  for (TravelledEdge& edge : edges) {
    ZorEdge* const attached = Attach(edge.Edge, images);
    report(edge.Edge, attached);
    edge.Edge = attached;
  }

  ZorBody* const joined = factory->CreateBody();
  // Each round takes at least one edge out of the list, so it comes to an end.
  while (!edges.empty()) {
    std::vector<ZorCellUse> uses;
    for (const TravelledEdge& edge : SortAlong(TakeConnected(edges))) uses.push_back({edge.Edge, edge.Orientation, nullptr});
    joined->AddDomain(ZorTopBuilder(factory).CreateWire(uses));
  }
  return joined;
}
