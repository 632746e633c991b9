/*
 * Moves a face with its border to a surface while the curves in the parameter plane stay. A new
 * edge curve is made for each border edge, then vertices, edges and at last the face are switched
 * over, and geometry they left is removed if nothing uses it. ZorPutOnSurface does not ask whether
 * other faces share the edges; ZorHasOwnBorder answers that beforehand.
 */
#include "build/ZorFaceOnSurface.h"

#include <algorithm>

#include "curves/ZorSpaceImage.h"
#include "topology/ZorDomain.h"

bool ZorHasOwnBorder(const ZorFace* iFace) {
  return std::ranges::all_of(iFace->GetBoundary(1), [&](const ZorCell* edge) {
    // A domain without an owner does not count as another user.
    return std::ranges::all_of(edge->GetHolders(), [&](const ZorDomain* holder) {
      const ZorCell* const owner = holder->GetOwner();
      return !owner || owner == iFace;
    });
  });
}

namespace {

// An edge on its new curve, to be put there when all are made.
struct MovedEdge {
  ZorEdge* Edge;
  ZorEdgeCurve* Curve;
  ZorCrvParam Start, End;
};

}  // namespace

static MovedEdge MoveEdge(ZorEdge* iEdge, const ZorFace* iFace, ZorSurface* iSurface) {
  ZorEdgeCurve* const old = iEdge->GetEdgeCurve();
  ZorPCurve* along = iEdge->GetPCurve(iFace);
  double start = old->Convert(iEdge->GetStartParam(), along).GetValue();
  double end = old->Convert(iEdge->GetEndParam(), along).GetValue();
  // The engine's plane curve and its limits are used again on the new surface, so start and end
  // stay valid.
  if (along->GetSurface() != iSurface) {
    const ZorCrvLimits limits = along->GetLimits();
    along = iSurface->GetFactory()->CreateEnginePCurve(along->GetEnginePCurve(), iSurface,
                                                       {limits.GetLow().GetValue(), limits.GetHigh().GetValue()});
  }
  const ZorCrvParam from = along->CreateParam(start), to = along->CreateParam(end);
  ZorEdgeCurve* const made = ZorMakeEdgeCurve(iSurface->GetFactory(), along, ZorCrvLimits(from, to));
  return {iEdge, made, made->Convert(from, made), made->Convert(to, made)};
}

// What a cell lay on goes with all that it was built on, unless something else uses it.
static void RemoveUnused(const ZorHandle<ZorGeometry>& iLeft) {
  if (iLeft && !iLeft->IsUsed()) iLeft->GetFactory()->Remove(iLeft, 1);
}

void ZorPutOnSurface(ZorFace* ioFace, ZorSurface* iSurface) {
  // This pass comes before the first change, because MoveEdge reads the edge's present curve, its
  // parameters and its curve on the old surface.
  std::vector<MovedEdge> moved;
  for (ZorCell* edge : ioFace->GetBoundary(1)) moved.push_back(MoveEdge(static_cast<ZorEdge*>(edge), ioFace, iSurface));
  for (const MovedEdge& edge : moved) {
    ZorVertex *const start = edge.Edge->GetStartVertex(), *const end = edge.Edge->GetEndVertex();
    for (const auto& [vertex, param] : {std::pair(start, edge.Start), std::pair(end, edge.End)}) {
      // Fetched before SetPoint, after which the vertex no longer leads to it. A vertex between
      // two edges comes by twice, and the point from its first visit is then the one left.
      const ZorHandle<ZorGeometry> left(vertex->GetPoint());
      vertex->SetPoint(iSurface->GetFactory()->CreatePoint(edge.Curve, param));
      RemoveUnused(left);
    }
    const ZorHandle<ZorGeometry> left(edge.Edge->GetEdgeCurve());
    // An edge that runs against its curve has its start at the higher parameter.
    edge.Edge->SetEdgeCurve(edge.Curve, edge.Start <= edge.End ? 1 : -1);
    edge.Edge->SetEnds(start, edge.Start, end, edge.End);
    RemoveUnused(left);
  }
  short orientation = 1;
  ioFace->GetSurface(&orientation);
  ioFace->SetSurface(iSurface, orientation);
  ioFace->Touch();
}
