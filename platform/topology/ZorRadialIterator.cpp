/*
 * Works out the whole round of cells at a vertex in the constructor and then hands it out one by
 * one. FindCorners notes each place where a face's border passes the vertex, with the edge on
 * either side. The constructor walks from edge to edge over corners not yet passed and records
 * edges and faces as steps, which Next only reads.
 */
#include "topology/ZorRadialIterator.h"

#include "topology/ZorBodyTable.h"
#include "topology/ZorCellWalk.h"
#include "topology/ZorTopTools.h"

namespace {

// Where a face's border passes the vertex: from one edge to another.
struct Corner {
  ZorFace* Face;
  ZorEdge* Edges[2];
  bool IsPassed = false;
  ZorEdge* GetOther(const ZorEdge* iEdge) const { return Edges[0] == iEdge ? Edges[1] : Edges[0]; }
  bool Holds(const ZorEdge* iEdge) const { return Edges[0] == iEdge || Edges[1] == iEdge; }
};

std::vector<Corner> FindCorners(const ZorBody* iBody, const ZorVertex* iVertex) {
  std::vector<Corner> corners;
  for (ZorFace* face : ZorTopTools::GetBorderedFaces(iVertex, iBody))
    for (const ZorUse<ZorDomain>& loop : face->OwnDomains()) {
      const std::span<const ZorDomain::Entry> edges = loop->GetEntries();
      // The edge that ends at the vertex makes a corner with the one after it. The remainder
      // closes the loop: of 4 edges, number 3 is followed by (3 + 1) % 4 = 0.
      for (std::size_t i = 0; i < edges.size(); i++)
        if (ZorLastVertexOf(edges[i]) == iVertex)
          corners.push_back({face, {ZorDirectedEdgeOf(edges[i]).Edge, ZorDirectedEdgeOf(edges[(i + 1) % edges.size()]).Edge}});
    }
  return corners;
}

}  // namespace

ZorRadialIterator::ZorRadialIterator(const ZorBody* iBody, const ZorVertex* iVertex, const ZorEdge* iEdge, const ZorFace* iFace) {
  const ZorBodyTable& table = iBody->GetTable();
  const int place = table.IndexOf(iVertex);
  // A vertex that isn't in the body leaves no steps, and the first Next gives null.
  if (place < 0) return;
  std::vector<ZorEdge*> edges;
  for (const std::int32_t edge : table.EdgesOf(place)) edges.push_back(table.Edges()[static_cast<std::size_t>(edge)]);
  std::vector<Corner> corners = FindCorners(iBody, iVertex);
  ZorCellIndex told;
  const auto tellEdge = [&](ZorEdge* edge) {
    told.Add(edge);
    _Steps.push_back({edge, ZorTopTools::GetShell(iBody, edge), edge->GetStartVertex() == iVertex ? short{1} : short{-1}});
  };
  // From the edge on, over the given face first, as far as faces lead.
  const auto turn = [&](ZorEdge* edge, const ZorFace* face) {
    const ZorEdge* const first = edge;
    tellEdge(edge);
    for (;;) {
      const auto leadsOn = [&](const Corner& corner) {
        return !corner.IsPassed && corner.Holds(edge) && (!face || corner.Face == face);
      };
      const auto corner = std::ranges::find_if(corners, leadsOn);
      if (corner == corners.end()) return;
      corner->IsPassed = true;
      short sense = 1;
      ZorShell* const shell = ZorTopTools::GetShell(iBody, corner->Face, &sense);
      _Steps.push_back({corner->Face, shell, sense});
      edge = corner->GetOther(edge);
      // The given face binds the first step only.
      face = nullptr;
      // Round a closed fan the first edge isn't told twice.
      if (edge == first) return;
      // An edge that was told before ends this fan as its last edge, and the walk doesn't go on
      // over its other faces.
      const bool isOfOtherFan = told.Find(edge) != ZorCellIndex::Absent;
      tellEdge(edge);
      if (isOfOtherFan) return;
    }
  };

  if (const auto start = std::ranges::find(edges, iEdge); start != edges.end()) turn(*start, iFace);
  // Then the other fans, each from an edge where it begins.
  const auto isOpen = [&](const ZorEdge* edge) {
    return std::ranges::count_if(corners, [&](const Corner& corner) { return !corner.IsPassed && corner.Holds(edge); });
  };
  // Open fans come first, from an edge with one corner left, so that they are walked from end to
  // end. The second pass takes what remains, such as closed fans, where each edge has two, and
  // edges without faces.
  for (const bool takesFans : {true, false})
    for (ZorEdge* edge : edges)
      if (told.Find(edge) == ZorCellIndex::Absent && (!takesFans || isOpen(edge) == 1)) turn(edge, nullptr);
}

ZorCell* ZorRadialIterator::Next(ZorShell** oShell, short* oOrientation) {
  if (_Position == _Steps.size()) return nullptr;
  const Step& step = _Steps[_Position++];
  if (oShell) *oShell = step.Shell;
  if (oOrientation) *oOrientation = step.Orientation;
  return step.Cell;
}

ZorRadialIterator* CreateRadialIterator(const ZorBody* iBody, const ZorVertex* iVertex, const ZorEdge* iEdge,
                                        const ZorFace* iFace) {
  return iBody && iVertex ? new ZorRadialIterator(iBody, iVertex, iEdge, iFace) : nullptr;
}
