/*
 * Builds bodies from loose cells and puts edges in order. The building itself is left to the
 * topology operations, for which the lists are prepared here. The two edge methods compare
 * vertices by identity, so edges that merely touch at the same point don't count as connected.
 */
#include "persistent/ZorPersistentUtilities.h"

#include <algorithm>

#include "build/ZorRemoveFacesInShell.h"
#include "build/ZorTopDomains.h"
#include "topology/ZorCellWalk.h"

ZorBody* ZorPersistentUtilities::CreateBodyFromCellPack(const ZorListPtr<ZorCell>& iCells, const ZorRawCollint* iOrientations) {
  ZorListPtr<ZorCell> cells;
  std::vector<short> orientations;
  for (int i = 1; i <= iCells.Size(); i++) {
    if (!iCells[i]) continue;
    cells.Append(iCells[i]);
    // Stays in step with the cells when nulls drop out: cells a, null, b with 1, -1, -1 become a,
    // b with 1, -1.
    orientations.push_back(static_cast<short>(iOrientations && i <= iOrientations->Size() ? (*iOrientations)[i] : 1));
  }
  if (cells.Size() == 0) return nullptr;
  // The first cell decides on the factory, so the cells are expected to come from the same one.
  ZorBody* const body = cells[1]->GetFactory()->CreateBody();
  ZorCreateTopCreateDomains(body, cells, orientations.data(), nullptr, nullptr);
  return body;
}

ZorBody* ZorPersistentUtilities::RemoveFaces(const ZorBody* iBody, const ZorListPtr<ZorFace>& iFaces, int) {
  return iBody ? ZorCreateBodyWithoutFaces(iBody, iFaces) : nullptr;
}

int ZorPersistentUtilities::OrientListOfEdges(const ZorListPtr<ZorEdge>& iEdges, ZorListPtr<ZorEdge>& oEdges,
                                              ZorRawCollint& oOrientations, ZorVertex*& oStart, ZorVertex*& oEnd) {
  // A copy, because edges leave it as the chain takes them. What remains at the end wasn't
  // reached.
  ZorListPtr<ZorEdge> open = iEdges;
  open.RemoveNulls();
  open.RemoveDuplicates();
  oEdges.Empty();
  oOrientations.Empty();
  oStart = oEnd = nullptr;
  if (open.Size() == 0) return 0;
  // Takes the next edge at one end of the chain, and moves that end on.
  const auto take = [&](ZorVertex*& ioEnd, bool isFront) {
    // The first edge that fits is taken and never given back, so where the chain branches the
    // order of the list decides.
    const auto next = std::ranges::find_if(
        open, [&](const ZorEdge* edge) { return edge->GetStartVertex() == ioEnd || edge->GetEndVertex() == ioEnd; });
    if (next == open.end()) return false;
    ZorEdge* const edge = *next;
    const bool leaves = edge->GetStartVertex() == ioEnd;
    const int place = isFront ? 1 : oEdges.Size() + 1;
    oEdges.Insert(place, edge);
    // At the back an edge that starts at the end runs forward; at the front it is the other way
    // round. Before a chain that begins at B, an edge from A to B gets 1 and one from B to A gets
    // -1; either way the chain then begins at A.
    oOrientations.Insert(place, leaves == isFront ? -1 : 1);
    ioEnd = leaves ? edge->GetEndVertex() : edge->GetStartVertex();
    open.Remove(edge);
    return true;
  };
  oEdges.Append(open[1]);
  oOrientations.Append(1);
  oStart = open[1]->GetStartVertex();
  oEnd = open[1]->GetEndVertex();
  open.RemoveAt(1);
  // The back grows as far as it can, then the front. Both stop as soon as the chain closes, even
  // if edges are left.
  while (oStart != oEnd && take(oEnd, false)) {
  }
  while (oStart != oEnd && take(oStart, true)) {
  }
  if (open.Size() > 0) return 0;
  if (oStart == oEnd) oStart = oEnd = nullptr;
  return 1;
}

bool ZorPersistentUtilities::FindPseudoWireExtremities(const ZorListPtr<ZorEdge>& iEdges, const ZorRawCollint& iOrientations,
                                                       ZorVertex*& oStart, ZorVertex*& oEnd, ZorEdge** oStartEdge,
                                                       ZorEdge** oEndEdge) {
  oStart = oEnd = nullptr;
  struct End {
    ZorVertex* Vertex;
    ZorEdge* Edge;
  };
  std::vector<End> begins, ends;
  for (int i = 1; i <= iEdges.Size(); i++) {
    if (!iEdges[i]) return false;
    // A missing orientation counts as +1.
    const bool isTurned = i <= iOrientations.Size() && iOrientations[i] == -1;
    ZorVertex *const start = iEdges[i]->GetStartVertex(), *const end = iEdges[i]->GetEndVertex();
    begins.push_back({isTurned ? end : start, iEdges[i]});
    ends.push_back({isTurned ? start : end, iEdges[i]});
  }
  // Where one edge ends and another begins, the chain goes on.
  const std::vector<End> all = begins;
  const auto isIn = [](const std::vector<End>& list) {
    return [&list](const End& end) { return std::ranges::find(list, end.Vertex, &End::Vertex) != list.end(); };
  };
  // For A to B and B to C, the begins A, B lose B and the ends B, C lose B, which leaves A and C.
  // The ends need the full copy: against the shortened begins, B would stay.
  std::erase_if(begins, isIn(ends));
  std::erase_if(ends, isIn(all));
  // A closed chain leaves no ends, and two separate open ones leave two of each.
  if (begins.size() != 1 || ends.size() != 1) return false;
  oStart = begins[0].Vertex;
  oEnd = ends[0].Vertex;
  if (oStartEdge) *oStartEdge = begins[0].Edge;
  if (oEndEdge) *oEndEdge = ends[0].Edge;
  return true;
}
