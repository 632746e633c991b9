#include "ZorMergedFace.h"

#include <algorithm>

#include "operators/ZorSpaceImage.h"
#include "system/ZorError.h"
#include "topology/ZorCellWalk.h"
#include "topology/ZorInPlace.h"
#include "topology/ZorTopBuilder.h"

namespace {

// An edge of the common border, in the sense in which the merged face has it on its left.
struct BorderEdge {
  ZorEdge* Edge;
  short Orientation;
  int Cell;
  const ZorFace* Face;
  ZorVertex* First() const { return ZorFirstVertexOf({Edge, Orientation}); }
  ZorVertex* Last() const { return ZorLastVertexOf({Edge, Orientation}); }
};

// The shell in which the face stands gives it its side of the matter.
short SenseInShell(const ZorFace* iFace) {
  for (const ZorDomain* holder : iFace->GetHolders())
    if (const short sense = holder->GetOrientation(iFace); sense == -1) return -1;
  return 1;
}

std::vector<BorderEdge> FindBorder(const std::vector<std::vector<ZorFace*>>& iFaces, ZorListPtrZorGeometry& oInner) {
  std::vector<BorderEdge> uses;
  const short sense = SenseInShell(iFaces.front().front());
  for (std::size_t cell = 0; cell < iFaces.size(); cell++)
    for (const ZorFace* face : iFaces[cell]) {
      const int turn = SenseInShell(face) * sense;
      for (const ZorUse<ZorDomain>& loop : face->OwnDomains())
        for (const ZorDomain::Entry& entry : loop->GetEntries())
          uses.push_back({static_cast<ZorEdge*>(entry.Cell.Get()), static_cast<short>(entry.Orientation * turn),
                          static_cast<int>(cell), face});
    }
  std::vector<BorderEdge> border;
  std::vector<const ZorEdge*> sorted;
  for (const BorderEdge& use : uses) sorted.push_back(use.Edge);
  std::ranges::sort(sorted);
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

// The edge gets the curve on the new surface that its old one becomes there.
void AddCurve(const BorderEdge& iEdge, const ZorSurfacesGridConcatenate& iJoined) {
  ZorEdgeCurve* const curve = iEdge.Edge->GetEdgeCurve();
  ZorSurface* const surface = iJoined.GetResult();
  if (curve->GetPCurve(surface)) return;
  const ZorPCurve* const old = iEdge.Edge->GetPCurve(iEdge.Face);
  const ZorCrvLimits limits = curve->GetLimits();
  const ZorMathInterval part{limits.GetLow().GetValue(), limits.GetHigh().GetValue()};
  ZorPCurve* const made = ZorFitPCurve(surface, part, [&](double param) {
    return iJoined.Map(iEdge.Cell, old->EvalSurParam(curve->Convert(curve->CreateParam(param), old)));
  });
  curve->AddMember({made, made->GetLimits(), 1});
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
  while (!iBorder.empty()) {
    Loop loop;
    const ZorVertex* const start = iBorder.front().First();
    const ZorVertex* here = start;
    do {
      const auto next = std::ranges::find(iBorder, here, &BorderEdge::First);
      if (next == iBorder.end())
        ZorRaise<ZorTopOpIntError>(__FILE__, __LINE__, 15, "TopOpIntBadTopology", "ZorTopologicalOperators");
      loop.Edges.push_back({next->Edge, next->Orientation});
      const ZorPCurve* const along = next->Edge->GetEdgeCurve()->GetPCurve(iSurface);
      for (const double ratio : {0.0, 0.5, 1.0}) {
        ZorCrvParam param;
        param.SetParam(ratio, next->Edge->GetLimits());
        loop.Extent.AddInside(along->EvalSurParam(next->Edge->GetEdgeCurve()->Convert(param, along)));
      }
      here = next->Last();
      iBorder.erase(next);
    } while (here != start);
    loops.push_back(std::move(loop));
  }
  std::ranges::stable_sort(loops, std::greater<>(), &Loop::GetSize);
  ZorListPtr<ZorDomain> domains;
  for (const Loop& loop : loops) domains.Append(ZorTopBuilder(iSurface->GetFactory()).CreateWire(loop.Edges));
  return domains;
}

}  // namespace

ZorFace* ZorMergeFaces(const std::vector<std::vector<ZorFace*>>& iFaces, const ZorSurfacesGridConcatenate& iJoined,
                       ZorQelJournalList* ioJournal) {
  ZorSurface* const surface = iJoined.GetResult();
  ZorListPtrZorGeometry inner, merged;
  const std::vector<BorderEdge> border = FindBorder(iFaces, inner);
  for (const BorderEdge& edge : border) AddCurve(edge, iJoined);

  // The new face looks where the first one looked.
  ZorFace* const first = iFaces.front().front();
  const ZorSurParam inside = first->GetInsideParam();
  ZorMathDirection before, after;
  first->GetNormal(inside, before);
  surface->GetNormal(iJoined.Map(0, inside), after);
  const short orientation = before * after < 0 ? -1 : 1;
  ZorFace* const face = ZorTopBuilder(surface->GetFactory()).CreateFace(surface, orientation, MakeLoops(border, surface));

  for (const std::vector<ZorFace*>& cell : iFaces)
    for (ZorFace* old : cell) merged.Append(old);
  if (ioJournal) {
    ioJournal->Report(ZorQelJournal::Merge, merged, ZorListPtrZorGeometry(face));
    ioJournal->ReportDeletion(inner);
  }
  const ZorCellUse uses[] = {{face, 1, nullptr}};
  ReplaceCell(first, uses);
  for (const std::vector<ZorFace*>& cell : iFaces)
    for (ZorFace* old : cell) {
      ReplaceCell(old, {});
      surface->GetFactory()->Remove(old, 1);
    }
  return face;
}
