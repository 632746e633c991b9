/*
 * Closes or reshapes an offset skin at the corners of its border, where two faces meet beside a
 * hooking edge. MakePatch fills the gap with a new face, while GrowFace extends the first face and
 * cuts it back. Both rely on MakeBorder, which derives the new border from the one before the
 * offset. Intermediate bodies are held by temporaries, so they go away when a step raises.
 * Operators that make the border and its projection get a silent copy of _TopData, the others
 * _TopData itself.
 */
#include "ZorCornerTreatment.h"

#include "build/ZorBodyOfCells.h"
#include "curves/ZorTopSimilarCurve.h"
#include "cut/ZorHybSplit.h"
#include "fill/ZorTopologicalAutomaticFill.h"
#include "offset/ZorSkinExtrapol.h"
#include "project/ZorHybProject.h"
#include "search/ZorBodySearch.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorEdgeQueries.h"
#include "topology/ZorTopTools.h"

namespace {

constexpr double GrowthRatio = 2;  // of the length of the hooking edge

using Temporary = ZorTemporary<ZorBody>;

// Runs the operator that a creation function has made. No result is an error.
template <class Operator>
Temporary RunForBody(Operator* iOperator) {
  // Ownership is taken here, so the operator is deleted even when Run raises or gives no result.
  const std::unique_ptr<Operator> operation(ZorNeedBorderData(iOperator));
  operation->Run();
  return Temporary(ZorNeedBorderData(operation->GetResult()));
}

Temporary MakeWireFrom(ZorEdge* iEdge, const ZorVertex* iStart, ZorGeoFactory* iFactory) {
  Temporary wire(CreateBodyMonoWireMonoEdge(iEdge, iFactory));
  // The wire has to run from iStart, because the curve's first and second end are told apart by
  // that. For an edge that runs from B to A and a start at A the wire is inverted.
  if (iEdge->GetStartVertex() != iStart) {
    wire->GetDomain(1)->Invert();
    wire->Touch();
  }
  return wire;
}

// Unit, along the edge away from its end.
ZorMathVector DirectionFrom(const ZorEdge* iEdge, const ZorVertex* iVertex) {
  const ZorMathVector tangent = iEdge->GetTangent(iEdge->GetParam(iVertex));
  // At the start vertex the tangent already leads into the edge. At the other end it leads out of
  // it and is negated.
  return iEdge->GetStartVertex() == iVertex ? tangent : -tangent;
}

}  // namespace

ZorEdge* ZorCornerTreatment::FindSharedEdge(const ZorBorderCorner& iCorner) const {
  // The two faces may share several edges. The vertex in common with the hooking edge picks the
  // one at this corner, and the first match is taken.
  for (ZorEdge* edge : ZorTopTools::GetAllEdges(iCorner.FirstFace))
    if (edge->GetSide(iCorner.SecondFace) != 0 && ZorFindCommonVertex(edge, iCorner.HookingEdge)) return edge;
  return nullptr;
}

// Decides which of the two faces counts as the first one. Answers false, with the corner
// unchanged, when the faces share no edge that touches the hooking edge.
bool ZorCornerTreatment::Orient(ZorBorderCorner& ioCorner) const {
  const ZorEdge* const shared = FindSharedEdge(ioCorner);
  if (!shared) return false;
  const ZorVertex* const vertex = ZorNeedBorderData(ZorFindCommonVertex(shared, ioCorner.HookingEdge));
  // Both directions lead away from the vertex, so the minus makes this 1 when the hooking edge
  // goes straight on from the shared one. A bend of 30 degrees gives 0.87, above the limit of
  // 0.71, and the sides stay; one of 60 degrees gives 0.5 and they are swapped.
  const double cosine = -(DirectionFrom(shared, vertex) * DirectionFrom(ioCorner.HookingEdge, vertex));
  if (cosine <= std::cos(M_PI / 4)) ioCorner.SwapSides();
  return true;
}

// Similar to the border before the offset. Where that one goes on along the same face, the new one lies to its continuation as it
// did.
ZorTemporary<ZorBody> ZorCornerTreatment::MakeBorder(const ZorBorderBlock& iBlock) const {
  const ZorBorderCorner& corner = iBlock.front();
  ZorGeoFactory* const factory = _Base->GetFactory();
  ZorVertex* const baseStart = GetOtherVertex(corner.FirstBaseEdge, corner.BaseVertex);
  if (baseStart == corner.BaseVertex) ZorRaise(ZorErrors::TopOpInTooCloseLimits);  // a closed one has no ends to hold on to
  const bool isDouble = iBlock.size() > 1;
  // With two corners the border runs between the second vertices of both. With one, its far end
  // stays where the first edge ends.
  ZorVertex* const start = isDouble ? iBlock.back().SecondVertex : GetOtherVertex(corner.FirstEdge, corner.FirstVertex);
  const Temporary reference = MakeWireFrom(corner.FirstBaseEdge, baseStart, factory);
  const Temporary first(CreateBodyMonoVertex(start, factory)), second(CreateBodyMonoVertex(corner.SecondVertex, factory));
  Temporary companion, newCompanion;
  if (ZorFace* const baseFace = isDouble ? nullptr : _Finder.FindBase(corner.FirstFace)) {
    ZorEdge* const next = ZorFindNextBorder(_Base, baseFace, corner.FirstBaseEdge, baseStart);
    ZorEdge* const newNext = ZorFindNextBorder(_Offset, corner.FirstFace, corner.FirstEdge, start);
    // The continuations count as a pair: the old one shows how the border lay to it, the new one
    // is where that is to hold again. When either is missing both stay null, and the curve is held
    // by its vertices alone.
    if (next && newNext) {
      companion = MakeWireFrom(next, baseStart, factory);
      newCompanion = MakeWireFrom(newNext, start, factory);
    }
  }
  ZorTopData silent = _TopData.GetSilentCopy();
  ZorTopSimilarCurve* const curve = ZorCreateTopSimilarCurve(factory, &silent, reference.get(), companion.get());
  curve->SetFirstEnd(first.get(), newCompanion.get());
  curve->SetSecondEnd(second.get());
  // The bodies set on the curve are locals of this method, so they outlive the run, and RunForBody
  // deletes the operator.
  return RunForBody(curve);
}

ZorTemporary<ZorBody> ZorCornerTreatment::MakePatch(const ZorBorderBlock& iBlock) const {
  ZorGeoFactory* const factory = _Base->GetFactory();
  const Temporary border = MakeBorder(iBlock);
  // The patch is bounded by the old edge on one side and by the new border together with the
  // hooking edges on the other.
  ZorListPtrZorEdge rest = border->GetCells<ZorEdge>();
  for (const ZorBorderCorner& corner : iBlock) rest.Append(corner.HookingEdge);
  const Temporary old(CreateBodyMonoWireMonoEdge(iBlock.front().FirstEdge, factory)), fresh(CreateBodyFromEdges(rest, factory)),
      support(CreateBodyMonoShellMonoFace(iBlock.front().FirstFace, factory));
  ZorListPtr<ZorBody> boundaries(old.get()), supports(support.get());
  boundaries.Append(fresh.get());
  // Boundaries and supports go by position. The old edge leans on the first face; the rest has no
  // face, but its null keeps the lists equally long.
  supports.Append(static_cast<ZorBody*>(nullptr));
  return RunForBody(ZorCreateTopologicalAutomaticFill(factory, &_TopData, boundaries, supports, 3));
}

// Of the two parts the one that the point lies on.
ZorTemporary<ZorBody> ZorCornerTreatment::KeepPart(ZorBody* iSkin, ZorBody* iCutter, const ZorMathPoint& iInside) const {
  const double resolution = _Base->GetFactory()->GetResolution();
  // Splits the skin anew for each side until the point lies on the part within the resolution. A
  // split without a result raises at once, and so does a point found on neither part.
  for (const ZorHybSelectionMode side : {1, 4}) {
    Temporary part = RunForBody(ZorCreateTopSplitShell(_Base->GetFactory(), &_TopData, iSkin, iCutter, side, 1));
    if (ZorFindNearestOnBody(part.get(), iInside, resolution).Cell) return part;
  }
  ZorRaiseInvalidBorderData();
}

ZorTemporary<ZorBody> ZorCornerTreatment::GrowFace(const ZorBorderBlock& iCorners) const {
  ZorGeoFactory* const factory = _Base->GetFactory();
  ZorFace* const face = iCorners.front().FirstFace;
  // Taken from the face before it grows, to tell after each cut which part to keep. The block must
  // not be empty.
  const ZorMathPoint inside = face->GetSurface()->EvalPoint(face->GetInsideParam());
  const Temporary alone(CreateBodyMonoShellMonoFace(face, factory));
  std::vector<std::pair<ZorEdge*, double>> growths;
  for (const ZorBorderCorner& corner : iCorners)
    for (ZorEdge* edge : {corner.FirstEdge, ZorNeedBorderData(FindSharedEdge(corner))}) {
      const double length = GrowthRatio * corner.HookingEdge->GetLength();
      // Two corners can name the same edge, which is to be appended once, with the larger length.
      // Hooking edges of 3 and 5 ask for 6 and 10, so it grows by 10.
      const auto known = std::ranges::find(growths, edge, &std::pair<ZorEdge*, double>::first);
      if (known == growths.end())
        growths.emplace_back(edge, length);
      else
        known->second = std::max(known->second, length);
    }
  ZorSkinExtrapol* const growth = ZorCreateSkinExtrapol(factory, &_TopData, alone.get());
  growth->SetPropagationMode(0);
  for (const auto& [edge, length] : growths) growth->Append(edge, length);
  Temporary grown = RunForBody(growth);
  ZorTopData silent = _TopData.GetSilentCopy();
  for (const ZorBorderCorner& corner : iCorners) {
    // Passed on its own even when there are two, so that each border ends at the far end of the
    // first edge.
    const Temporary border = MakeBorder({corner});
    // The border is projected onto the grown face so that it can cut it. The second cut, with the
    // neighbouring face, then starts from what the first one left.
    const Temporary cut = RunForBody(ZorCreateTopProject(factory, &silent, border.get(), grown.get(), nullptr));
    grown = KeepPart(grown.get(), cut.get(), inside);
    const Temporary neighbour(CreateBodyMonoShellMonoFace(corner.SecondFace, factory));
    grown = KeepPart(grown.get(), neighbour.get(), inside);
  }
  return grown;
}
