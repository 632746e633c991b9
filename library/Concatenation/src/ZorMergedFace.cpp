/*
 * Replaces a set of faces by one face on a joined surface, inside the body that holds them.
 * ZorPartRing comes first and settles which faces may go into one face, since faces that close
 * round the surface have to stay apart somewhere. ZorMergeFaces then takes one such set, keeps the
 * edges that only one face uses, chains them into loops and puts the new face in place of the old
 * ones. Both work on the edge uses from FindUses, all turned to the sense of the first face. The
 * curves on the joined surface must be added before the loops are made, because the loops are
 * measured on them.
 */
#include "ZorMergedFace.h"

#include <algorithm>
#include <numeric>

#include "curves/ZorSpaceImage.h"
#include "system/ZorError.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorInPlace.h"
#include "topology/ZorLoopCurves.h"
#include "topology/ZorTopBuilder.h"

namespace {

// An edge of the common border, in the sense in which the merged face has it on its left.
struct BorderEdge : ZorDirectedEdge {
  int Cell;
  const ZorFace* Face;
};

// The shell in which the face stands gives it its side of the matter.
short SenseInShell(const ZorFace* iFace) {
  // One holder that has the face reversed decides; a face without holders counts as 1.
  for (const ZorDomain* holder : iFace->GetHolders())
    if (const short sense = holder->GetOrientation(iFace); sense == -1) return -1;
  return 1;
}

std::vector<BorderEdge> FindUses(const std::vector<ZorGridFace>& iFaces) {
  std::vector<BorderEdge> uses;
  const short sense = SenseInShell(iFaces.front().Face);
  for (const auto& [cell, face] : iFaces) {
    // Two equal senses give 1 and leave the edges as they are; 1 against -1 gives -1 and reverses
    // them. So two neighbours run along their common edge in opposite directions, whatever their
    // own orientation.
    const int turn = SenseInShell(face) * sense;
    for (const ZorUse<ZorDomain>& loop : face->OwnDomains())
      for (const ZorDirectedEdge& edge : ZorGetDirectedEdges(loop))
        uses.push_back({turn == 1 ? edge : edge.Reversed(), cell, face});
  }
  return uses;
}

std::vector<BorderEdge> FindBorder(const std::vector<ZorGridFace>& iFaces, ZorListPtrZorGeometry& oInner) {
  const std::vector<BorderEdge> uses = FindUses(iFaces);
  std::vector<BorderEdge> border;
  std::vector<const ZorEdge*> sorted;
  for (const BorderEdge& use : uses) sorted.push_back(use.Edge);
  std::ranges::sort(sorted);
  // The flag stands at the first place of an edge in the sorted list, which is the same for each
  // of its uses. With sorted edges a, b, b, c both uses of b find place 1, so b is appended to the
  // inner edges once. The border itself follows the order of the uses, not that of the addresses.
  std::vector<bool> isListed(sorted.size());
  for (const BorderEdge& use : uses) {
    const auto same = std::ranges::equal_range(sorted, use.Edge);
    const auto place = static_cast<std::size_t>(same.begin() - sorted.begin());
    if (same.size() == 1)
      border.push_back(use);
    else if (!isListed[place])
      oInner.Append(use.Edge);
    isListed[place] = true;
  }
  return border;
}

// Where the edge runs on the joined surface, seen from that face.
class JoinedPlaces {
 public:
  JoinedPlaces(const BorderEdge& iEdge, const ZorJoinedSurface& iJoined)
      : _Cell(iEdge.Cell), _Joined(iJoined), _Curve(iEdge.Edge->GetEdgeCurve()), _Old(iEdge.Edge->GetPCurve(iEdge.Face)) {}
  ZorSurParam operator()(double iParam) const {
    // The parameter passes from the edge's curve to the old curve on the face's surface, from
    // there to a place on that surface, and by the cell's map to the joined surface.
    return _Joined.Map(_Cell, _Old->EvalSurParam(_Curve->Convert(_Curve->CreateParam(iParam), _Old)));
  }

 private:
  int _Cell;
  const ZorJoinedSurface& _Joined;
  const ZorEdgeCurve* _Curve;
  const ZorPCurve* _Old;
};

double MiddleOf(const ZorEdge* iEdge) {
  return std::midpoint(iEdge->GetLimits().GetLow().GetValue(), iEdge->GetLimits().GetHigh().GetValue());
}

// Two places that are one in space, on either side of the line where the surface meets itself.
bool AreAcrossSeam(const ZorSurface* iSurface, const ZorSurParam& iFirst, const ZorSurParam& iSecond) {
  double lowU, highU, lowV, highV;
  iSurface->GetLimits().GetExtremities(lowU, highU, lowV, highV);
  // More than half the width apart counts as across. With U from 0 to 10, places at 0.1 and 9.9
  // give 19.6 > 10, while 4 and 6 give only 4.
  return 2 * std::abs(iFirst.U - iSecond.U) > highU - lowU || 2 * std::abs(iFirst.V - iSecond.V) > highV - lowV;
}

// The edge gets the curve on the new surface that its old one becomes there, and a second one beside a neighbour's across a seam.
void AddCurve(const BorderEdge& iEdge, const ZorJoinedSurface& iJoined, short iOrientation) {
  short onCurve = 1;
  ZorEdgeCurve* const curve = iEdge.Edge->GetEdgeCurve(&onCurve);
  ZorSurface* const surface = iJoined.Surface;
  const JoinedPlaces places(iEdge, iJoined);
  ZorPCurve* const present = curve->GetPCurve(surface);
  // A curve that is already on the surface is enough, unless another face there uses the edge and
  // its curve runs on the other side of the seam. The middle of the edge decides, as its ends may
  // lie at a corner.
  if (present) {
    const bool hasNeighbour = std::ranges::any_of(iEdge.Edge->GetHolders(), [&](const ZorDomain* loop) {
      const auto* const face = dynamic_cast<const ZorFace*>(loop->GetOwner());
      return face && face->GetSurface() == surface;
    });
    const double middle = MiddleOf(iEdge.Edge);
    const ZorSurParam there = present->EvalSurParam(curve->Convert(curve->CreateParam(middle), present));
    if (!hasNeighbour || !AreAcrossSeam(surface, there, places(middle))) return;
  }
  const ZorCrvLimits limits = curve->GetLimits();
  ZorPCurve* const made = ZorFitPCurve(surface, {limits.GetLow().GetValue(), limits.GetHigh().GetValue()}, places);
  // The three senses multiply, so two reversals cancel: -1 * -1 * 1 is 1, and the flag stays
  // false.
  ZorAddSideCurve(curve, {made, made->GetLimits(), 1}, present, iEdge.Orientation * onCurve * iOrientation == -1);
}

// Closed ways round the border, the outer one first.
ZorListPtr<ZorDomain> MakeLoops(std::vector<BorderEdge> iBorder, const ZorSurface* iSurface) {
  struct Loop {
    std::vector<ZorCellUse> Edges;
    ZorSurLimits Extent;
    double GetSize() const {
      double lowU, highU, lowV, highV;
      Extent.GetExtremities(lowU, highU, lowV, highV);
      return (highU - lowU) * (highV - lowV);
    }
  };
  std::vector<Loop> loops;
  // Each round takes an edge out of the border, so the search ends. An open border finds no edge
  // to go on with and raises an error.
  while (!iBorder.empty()) {
    Loop loop;
    const ZorVertex* const start = iBorder.front().GetFirstVertex();
    const ZorVertex* here = start;
    do {
      const auto next = std::ranges::find(iBorder, here, &BorderEdge::GetFirstVertex);
      if (next == iBorder.end()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntBadTopology);
      loop.Edges.push_back(*next);
      const ZorPCurve* const along = next->Edge->GetEdgeCurve()->GetPCurve(iSurface);
      // Both ends and the middle stand for the whole edge in the extent, which serves only to
      // compare loops by size.
      for (const double ratio : {0.0, 0.5, 1.0}) {
        ZorCrvParam param;
        param.SetParam(ratio, next->Edge->GetLimits());
        loop.Extent.AddInside(along->EvalSurParam(next->Edge->GetEdgeCurve()->Convert(param, along)));
      }
      // The last vertex has to be read before erase, which makes the iterator invalid.
      here = next->GetLastVertex();
      iBorder.erase(next);
    } while (here != start);
    loops.push_back(std::move(loop));
  }
  // The box of the outer loop encloses those of the holes, so the largest goes first. Loops of
  // equal size keep their order.
  std::ranges::stable_sort(loops, std::greater<>(), &Loop::GetSize);
  ZorListPtr<ZorDomain> domains;
  for (const Loop& loop : loops) domains.Append(ZorTopBuilder(iSurface->GetFactory()).CreateWire(loop.Edges));
  return domains;
}

}  // namespace

std::vector<std::vector<ZorGridFace>> ZorPartRing(const ZorFaceGroup& iGroup, const ZorJoinedSurface& iJoined) {
  std::vector<ZorGridFace> faces;
  for (std::size_t cell = 0; cell < iGroup.Faces.size(); cell++)
    for (ZorFace* face : iGroup.Faces[cell]) faces.push_back({static_cast<int>(cell), face});
  std::vector<BorderEdge> uses = FindUses(faces);
  // Brings the uses of one edge next to each other, in an order that does not depend on addresses.
  // The pairs below point into this vector, so it must not change afterwards.
  std::ranges::stable_sort(uses, {}, [](const BorderEdge& use) { return use.Edge->GetPersistentTag(); });
  std::vector<std::pair<const BorderEdge*, const BorderEdge*>> kept, gone;  // both uses of each inner edge
  for (std::size_t i = 1; i < uses.size(); i++)
    if (uses[i - 1].Edge == uses[i].Edge) (uses[i - 1].Cell == uses[i].Cell ? kept : gone).emplace_back(&uses[i - 1], &uses[i]);
  const bool isClosed = std::ranges::any_of(kept, [&](const auto& pair) {
    const double middle = MiddleOf(pair.first->Edge);
    return AreAcrossSeam(iJoined.Surface, JoinedPlaces(*pair.first, iJoined)(middle),
                         JoinedPlaces(*pair.second, iJoined)(middle));
  });
  if (!isClosed) return {faces};

  std::vector<std::vector<ZorGridFace>> parts;
  for (const ZorGridFace& face : faces) parts.push_back({face});
  const auto partOf = [&](const BorderEdge* use) {
    return std::ranges::find_if(parts,
                                [&](const auto& part) { return std::ranges::count(part, use->Face, &ZorGridFace::Face) > 0; });
  };
  // Each face starts as its own part, and parts that meet at an edge between two cells are united.
  // With faces A1, A2 in one cell and B1, B2 in the next, the edges A1-B1 and A2-B2 give the parts
  // {A1, B1} and {A2, B2}.
  for (const auto& [first, second] : gone) {
    const auto into = partOf(first), from = partOf(second);
    if (into == from) continue;
    into->insert(into->end(), from->begin(), from->end());
    parts.erase(from);
  }
  // An edge that is to stay must have different parts on its two sides. If not, the ring cannot be
  // parted, and the empty answer tells the caller so.
  if (std::ranges::any_of(kept, [&](const auto& pair) { return partOf(pair.first) == partOf(pair.second); })) return {};
  return parts;
}

void ZorMergeFaces(const std::vector<ZorGridFace>& iFaces, const ZorJoinedSurface& iJoined, ZorQelJournalList* ioJournal) {
  ZorSurface* const surface = iJoined.Surface;
  // The new face looks where the first one looked.
  const auto [cell, first] = iFaces.front();
  const ZorSurParam inside = first->GetInsideParam();
  ZorMathDirection before, after;
  first->GetNormal(inside, before);
  surface->GetNormal(iJoined.Map(cell, inside), after);
  // Both normals are taken at the same place, before and after the mapping. If they point against
  // each other, the new face is reversed on its surface.
  const short orientation = before * after < 0 ? -1 : 1;

  ZorListPtrZorGeometry inner, merged;
  const std::vector<BorderEdge> border = FindBorder(iFaces, inner);
  // Without a grid the faces lie on this surface already, and so do the curves of their edges.
  if (iJoined.Grid)
    for (const BorderEdge& edge : border) AddCurve(edge, iJoined, orientation);
  ZorFace* const face = ZorTopBuilder(surface->GetFactory()).CreateFace(surface, orientation, MakeLoops(border, surface));

  for (const ZorGridFace& old : iFaces) merged.Append(old.Face);
  if (ioJournal) {
    ioJournal->Report(ZorQelJournal::Merge, merged, ZorListPtrZorGeometry(face));
    ioJournal->ReportDeletion(inner);
  }
  const ZorCellUse uses[] = {{face, 1, nullptr}};
  // The new face takes the place of the first one. The old faces are then taken out of their
  // holders and removed, so the caller's pointers to them are dead after this call.
  ReplaceCell(first, uses);
  for (const ZorGridFace& old : iFaces) {
    ReplaceCell(old.Face, {});
    surface->GetFactory()->Remove(old.Face, 1);
  }
}
