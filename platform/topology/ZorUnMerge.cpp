/*
 * Tears a shared edge or vertex of a body apart, so that its uses get separate cells in the same
 * place. The edge stays at its first place in a loop and each further place gets a new edge; the
 * vertex stays with one group of connected edges and each further group gets a new vertex. Both
 * functions find the uses through the body's table before they change the model, and return 0
 * after a split and 1 when there was nothing to split.
 */
#include "topology/ZorUnMerge.h"

#include <algorithm>
#include <numeric>

#include "topology/ZorBodyTable.h"
#include "topology/ZorCellWalk.h"
#include "topology/ZorTopBuilder.h"

namespace {

// One place of an edge in a loop.
struct Use {
  ZorFace* Face;
  ZorDomain* Loop;
  // Counted from 1, as GetCell and ReplaceCell take it.
  int Place;
  short Sense;
};

std::vector<Use> FindUses(const ZorBody* iBody, const ZorEdge* iEdge) {
  std::vector<Use> uses;
  const ZorBodyTable& table = iBody->GetTable();
  const int index = table.IndexOf(iEdge);
  if (index < 0) return uses;
  // An edge on both sides of a face makes the table name that face twice. Its loops are walked
  // once all the same, since one walk already finds both places; a second would list each use
  // again.
  std::vector<std::int32_t> seen;
  for (const ZorBodyTable::FaceUse& use : table.FacesOf(index)) {
    if (std::ranges::find(seen, use.Face) != seen.end()) continue;
    seen.push_back(use.Face);
    ZorFace* const face = table.Faces()[static_cast<std::size_t>(use.Face)];
    for (const ZorUse<ZorDomain>& loop : face->OwnDomains())
      for (int place = 1; place <= loop->GetNumberOfCells(); place++) {
        short sense = 1;
        if (loop->GetCell(place, &sense) == iEdge) uses.push_back({face, loop.Get(), place, sense});
      }
  }
  return uses;
}

// The edge's curve without those on other faces.
ZorEdgeCurve* CreateOwnCurve(const ZorEdge* iEdge, const Use& iUse) {
  const ZorEdgeCurve* const old = iEdge->GetEdgeCurve();
  const ZorPCurve* const own = iEdge->GetPCurve(iUse.Face, iUse.Sense);
  ZorListVal<ZorEdgeCurveMember> members;
  for (const ZorEdgeCurveMember& member : old->GetMembers())
    if (members.Size() == 0 || member.Curve == own || !member.Curve->IsATypeOf(ZorType::PCurve)) members.Append(member);
  return iEdge->GetFactory()->CreateEdgeCurve(members, old->GetTolerance());
}

}  // namespace

// Entries of oFaces and oEdges belong together by position, one pair for each use. Both are
// emptied first, while ioDomains is only added to, so a caller can gather the shells of several
// calls.
int UnMergeEdge(ZorSoftwareConfiguration*, ZorBody* ioBody, ZorEdge* iEdge, ZorListPtr<ZorDomain>& ioDomains,
                ZorListPtr<ZorCell>* oFaces, ZorListPtr<ZorCell>* oEdges) {
  for (ZorListPtr<ZorCell>* const list : {oFaces, oEdges})
    if (list) list->Empty();
  const std::vector<Use> uses = ioBody && iEdge ? FindUses(ioBody, iEdge) : std::vector<Use>();
  if (uses.size() < 2) return 1;
  short onCurve = 1;
  iEdge->GetEdgeCurve(&onCurve);
  std::vector<ZorEdgeCurve*> curves;
  // All curves are made while the edge still has its full one, from which each picks its members.
  for (const Use& use : uses) curves.push_back(CreateOwnCurve(iEdge, use));
  // Kept as plain numbers, because each new curve has to make its own parameters from them.
  const double start = iEdge->GetStartParam().GetValue(), end = iEdge->GetEndParam().GetValue();
  for (std::size_t i = 0; i < uses.size(); i++) {
    const Use& use = uses[i];
    ZorEdge* edge = iEdge;
    if (i > 0) {
      // The new edge ends in the same two vertices, so the faces still hang together there until
      // the vertices are split as well.
      edge = ZorTopBuilder(ioBody->GetFactory())
                 .CreateEdge(curves[i], onCurve, iEdge->GetStartVertex(), curves[i]->CreateParam(start), iEdge->GetEndVertex(),
                             curves[i]->CreateParam(end));
      const ZorCellUse torn[] = {{edge, use.Sense}};
      // One cell replaces one cell, so the places found earlier in the same loop stay right for
      // the uses still to come.
      use.Loop->ReplaceCell(use.Place, torn);
    }
    if (oFaces) oFaces->Append(use.Face);
    if (oEdges) oEdges->Append(edge);
    for (ZorDomain* const shell : use.Face->GetDomains(ioBody))
      if (ioDomains.Locate(shell) == 0) ioDomains.Append(shell);
  }
  // The edge now stands only at its first place and gives up the curves that went to the other
  // uses.
  iEdge->SetEdgeCurve(curves[0], onCurve);
  return 0;
}

int UnMergeVertex2(ZorSoftwareConfiguration*, ZorBody* ioBody, ZorVertex* iVertex, ZorListPtr<ZorCell>* oVertices) {
  if (oVertices) oVertices->Empty();
  const ZorBodyTable* const table = ioBody ? &ioBody->GetTable() : nullptr;
  const int index = table && iVertex ? table->IndexOf(iVertex) : -1;
  if (index < 0) return 1;
  std::vector<ZorEdge*> edges;
  std::vector<std::int32_t> faces;
  for (const std::int32_t edge : table->EdgesOf(index)) {
    edges.push_back(table->Edges()[static_cast<std::size_t>(edge)]);
    for (const ZorBodyTable::FaceUse& use : table->FacesOf(edge)) faces.push_back(use.Face);
  }
  // Neighbouring edges bring in the same face, so duplicates go before the loops are walked.
  std::ranges::sort(faces);
  faces.erase(std::ranges::unique(faces).begin(), faces.end());

  // Two edges that follow each other through the vertex in a loop hang together.
  std::vector<std::size_t> fans(edges.size());
  // Each edge starts as a fan of its own. Afterwards equal numbers mean connected edges, and the
  // number is the smallest position among them.
  std::iota(fans.begin(), fans.end(), std::size_t{0});
  const auto findPlace = [&](const ZorCell* edge) {
    return static_cast<std::size_t>(std::ranges::find(edges, edge) - edges.begin());
  };
  for (const std::int32_t face : faces)
    for (const ZorUse<ZorDomain>& loop : table->Faces()[static_cast<std::size_t>(face)]->OwnDomains()) {
      const std::span<const ZorDomain::Entry> entries = loop->GetEntries();
      for (std::size_t i = 0; i < entries.size(); i++) {
        // The entry that arrives at the vertex is joined with the one after it. The remainder
        // closes the loop: of four entries, the last one, 3, is followed by 0.
        if (ZorLastVertexOf(entries[i]) != iVertex) continue;
        const std::size_t kept = fans[findPlace(entries[i].Cell.Get())];
        const std::size_t gone = fans[findPlace(entries[(i + 1) % entries.size()].Cell.Get())];
        // From 0 1 2 3, joining edges 1 and 3 gives 0 1 2 1, and then joining 0 and 3 gives 0 0 2
        // 0. The two numbers are copies, since replace overwrites the elements they were read
        // from.
        std::ranges::replace(fans, std::max(kept, gone), std::min(kept, gone));
      }
    }

  std::vector<ZorVertex*> vertices(edges.size(), nullptr);
  ZorListPtr<ZorCell> all;
  for (std::size_t i = 0; i < edges.size(); i++) {
    // Looked up by fan, so that the edges of one fan share a vertex. Edge 0 is in fan 0, which
    // therefore keeps the old vertex; with 0 0 2 0, only edge 2 gets a new one.
    ZorVertex*& vertex = vertices[fans[i]];
    if (!vertex) {
      vertex = all.Size() == 0 ? iVertex : ZorTopBuilder(ioBody->GetFactory()).CreateVertex(iVertex->GetMathPoint());
      all.Append(vertex);
    }
    if (vertex == iVertex) continue;
    // Applied to both ends, so an edge closed at the vertex moves with both, while an end
    // elsewhere stays.
    const auto successor = [&](ZorVertex* end) { return end == iVertex ? vertex : end; };
    edges[i]->SetEnds(successor(edges[i]->GetStartVertex()), edges[i]->GetStartParam(), successor(edges[i]->GetEndVertex()),
                      edges[i]->GetEndParam());
  }
  // With a single fan every edge kept the old vertex, so nothing has changed and oVertices stays
  // empty.
  if (all.Size() < 2) return 1;
  if (oVertices) *oVertices = all;
  return 0;
}
