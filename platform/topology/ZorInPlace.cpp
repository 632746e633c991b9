/*
 * Splits edges, merges vertices and exchanges cells by changing the living cells and the domains
 * that hold them; no body is copied. SplitEdge and MergeVertices first settle the ends of the
 * edges, then pass the pieces or the kept vertex to ReplaceCell, which rewrites the entries in the
 * holding domains. Faces list inner vertices apart from their borders, so both functions bring
 * those lists up to date too.
 */
#include "topology/ZorInPlace.h"

#include <algorithm>

#include "topology/ZorTopBuilder.h"

void ReplaceCell(ZorCell* iOld, std::span<const ZorCellUse> iNew) {
  const ZorUse<ZorCell> old(iOld);  // its last place may go
  std::vector<ZorDomain*> holders;  // each once; the list itself changes on the way
  for (ZorDomain* holder : iOld->GetHolders())
    if (std::ranges::find(holders, holder) == holders.end()) holders.push_back(holder);
  // Places are walked from the last one down, so that two cells put where one stood don't shift
  // the places still to come.
  for (ZorDomain* holder : holders)
    for (int place = holder->GetNumberOfCells(); place >= 1; place--) {
      short sense = 1;
      if (holder->GetCell(place, &sense) != iOld) continue;
      std::vector<ZorCellUse> uses(iNew.begin(), iNew.end());
      // Where the old cell ran backwards, pieces a, b with orientation 1 stand as b, a with -1
      // each.
      for (ZorCellUse& use : uses) use.Orientation = static_cast<short>(use.Orientation * sense);
      if (sense == -1) std::ranges::reverse(uses);
      holder->ReplaceCell(place, uses);
    }
}

// Where the vertex lies on the edge, between its ends; empty curve when it doesn't.
static ZorCrvParam FindPlace(const ZorEdge* iEdge, const ZorVertex* iVertex, const ZorCrvParam* iParam) {
  const ZorEdgeCurve* const curve = iEdge->GetEdgeCurve();
  const double tolerance = std::max(curve->GetTolerance(), iEdge->GetFactory()->GetResolution());
  const ZorCrvLimits limits = iEdge->GetLimits();
  const ZorMathInterval part{limits.GetLow().GetValue(), limits.GetHigh().GetValue()};
  const ZorMathPoint& point = iVertex->GetMathPoint();
  ZorCrvParam place;
  if (iParam) {
    place = curve->Convert(*iParam, curve);
  } else {
    // Without a given parameter the search starts at the edge's own value for the vertex, clamped
    // into the edge.
    const double guess = std::clamp(iEdge->GetParam(iVertex).GetValue(), part.Low, part.High);
    place = curve->CreateParam(curve->FindFootNear(point, guess, part));
  }
  // A place exactly at an end is refused, as one piece would have no length.
  const bool isInside = place.GetValue() > part.Low && place.GetValue() < part.High;
  return isInside && curve->Eval(place).Point.DistanceTo(point) <= tolerance ? place : ZorCrvParam();
}

ZorSplitPieces SplitEdge(ZorEdge* ioEdge, ZorVertex* iVertex, const ZorCrvParam* iParam) {
  if (!ioEdge || !iVertex || iVertex == ioEdge->GetStartVertex() || iVertex == ioEdge->GetEndVertex()) return {};
  const ZorCrvParam place = FindPlace(ioEdge, iVertex, iParam);
  if (!place.GetCurve()) return {};

  short onCurve = 1;
  ZorEdgeCurve* const curve = ioEdge->GetEdgeCurve(&onCurve);
  ZorEdge* const rest = ZorTopBuilder(ioEdge->GetFactory())
                            .CreateEdge(curve, onCurve, iVertex, place, ioEdge->GetEndVertex(), ioEdge->GetEndParam());
  rest->CopySupports(ioEdge);
  // Only now, since the rest had to take over the old end vertex and its parameter first.
  ioEdge->SetEnds(ioEdge->GetStartVertex(), ioEdge->GetStartParam(), iVertex, place);
  const ZorCellUse pieces[] = {{ioEdge}, {rest}};
  // The edge is one of its own successors; as ReplaceCell goes downwards, it doesn't meet it
  // again.
  ReplaceCell(ioEdge, pieces);
  // It has come to the border of these faces.
  for (const ZorDomain* holder : ioEdge->GetHolders())
    if (auto* const face = dynamic_cast<ZorFace*>(holder->GetOwner())) face->RemoveInnerVertex(iVertex);
  return {ioEdge, rest};
}

int BindVertex(ZorFace* ioFace, ZorVertex* iVertex) {
  if (!ioFace || !iVertex || ioFace->GetBoundary(0).Locate(iVertex) > 0) return 0;
  ioFace->AddInnerVertex(iVertex);
  return 1;
}

ZorMergedVertices MergeVertices(ZorVertex* iKept, ZorVertex* iGone) {
  ZorMergedVertices merged;
  if (!iKept || !iGone || iKept == iGone) return merged;
  const ZorUse<ZorVertex> gone(iGone);
  for (ZorEdge* edge : iGone->GetEdges())
    if (merged.Moved.Locate(edge) == 0) merged.Moved.Append(edge);
  const auto successor = [&](ZorVertex* vertex) { return vertex == iGone ? iKept : vertex; };
  for (ZorEdge* edge : merged.Moved) {
    ZorVertex *const start = edge->GetStartVertex(), *const end = edge->GetEndVertex();
    // An edge that was closed at the vanishing vertex before is not counted here: its start and
    // end were equal already.
    if (start != end && successor(start) == successor(end)) merged.Closed.Append(edge);
    edge->SetEnds(successor(start), edge->GetStartParam(), successor(end), edge->GetEndParam());
  }
  // A copy, because the loop takes the vertex out of these faces.
  const std::vector<ZorFace*> faces(iGone->GetFaces().begin(), iGone->GetFaces().end());
  for (ZorFace* face : faces) {
    face->RemoveInnerVertex(iGone);
    BindVertex(face, iKept);
  }
  const ZorCellUse kept[] = {{iKept}};
  ReplaceCell(iGone, kept);
  return merged;
}

void TouchCells(const ZorDomain* iDomain) {
  if (!iDomain) return;
  for (ZorCell* vertex : iDomain->GetCells(0)) vertex->Touch();
  for (ZorCell* edge : iDomain->GetCells(1)) edge->Touch();
  for (const ZorDomain::Entry& entry : iDomain->GetEntries()) entry.Cell->Touch();
}
