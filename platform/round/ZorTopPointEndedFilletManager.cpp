/*
 * Builds a fillet that narrows to a vertex between a convex and a concave chain of edges.
 * RunOperator sorts out which chain is which and on which side of each the wall lies, FollowRim
 * lists a chain's edges from the vertex outwards with their faces, and MakePointedFillet makes the
 * shell, which is then imported as cells. Where one of these steps finds nothing, no result is set
 * and the run answers 1.
 */
#include "round/ZorTopPointEndedFilletManager.h"

#include <TopExp_Explorer.hxx>
#include <algorithm>

#include "engine/ZorEngineAccess.h"
#include "round/NewCells.h"
#include "round/StepFillet.h"
#include "search/ZorTopPropagationEdge.h"
#include "system/ZorNamedErrors.h"

// From the vertex on. Empty when the chain doesn't end there, or has an edge without two faces.
static std::vector<StepEdge> FollowRim(const FaceNet& iNet, const ZorTopPropagationEdge& iChain, const ZorVertex* iFrom,
                                       const ZorListPtr<ZorFace>& iWalls, const ZorListPtr<ZorFace>& iFloors) {
  std::vector<StepEdge> rim;
  for (int i = 1; i <= iChain.GetEdges().Size(); ++i) {
    if (!iWalls[i] || !iFloors[i]) return {};
    rim.push_back(
        {TopoDS::Edge(ShapeOf(iChain.GetEdges()[i])), iNet.FindFace(ShapeOf(iWalls[i])), iNet.FindFace(ShapeOf(iFloors[i]))});
  }
  // A chain that ends at the vertex is turned round, so edges 1, 2, 3 come as 3, 2, 1; one with
  // the vertex at neither end is refused.
  if (iChain.GetEndVertex() == iFrom)
    std::ranges::reverse(rim);
  else if (iChain.GetStartVertex() != iFrom)
    return {};
  return rim;
}

int ZorTopPointEndedFilletManager::RunOperator() {
  if (!_Vertex || !_Body || _Chains.Size() != 2 || _Chains.Locate(nullptr)) ZorRaise(ZorErrors::TopOpInNull);
  if (!(_Radii[0] > 0) || !(_Radii[1] > 0)) ZorRaise(ZorErrors::TopOpInTooSmallLength);
  const ZorTopPropagationEdge *convex = _Chains[1], *concave = _Chains[2];
  // The chains may come in either order, the radii not: the first radius goes with the convex
  // chain, as does the first rim.
  if (convex->GetConvexity() < 0) std::swap(convex, concave);
  if (convex->GetConvexity() != 1 || concave->GetConvexity() != -1) return 1;
  CallEngine("point-ended fillet", [&] {
    const FaceNet net(ShapeOf(_Body), 1e-3 * std::min(_Radii[0], _Radii[1]));
    const gp_Pnt tip = ToEngine(_Vertex->GetMathPoint());
    LowStep step{{}, {tip, tip}, {_Radii[0], _Radii[1]}};
    // The wall is the face that both chains have beside them where they meet.
    const auto sideOfWall = [&](const ZorTopPropagationEdge& iChain, const ZorTopPropagationEdge& iOther) {
      const auto endOf = [&](const ZorTopPropagationEdge& iEach) {
        return iEach.GetStartVertex() == _Vertex ? 1 : iEach.GetEdges().Size();
      };
      // Only the faces beside the chain's edge at the vertex are compared; the side found there is
      // taken for the whole chain.
      const ZorFace* const first = iChain.GetFirstFaces()[endOf(iChain)];
      return first == iOther.GetFirstFaces()[endOf(iOther)] || first == iOther.GetSecondFaces()[endOf(iOther)];
    };
    int rim = 0;
    for (const auto& [chain, other] : {std::pair(convex, concave), std::pair(concave, convex)}) {
      const bool isFirst = sideOfWall(*chain, *other);
      step.Rims[rim++] = FollowRim(net, *chain, _Vertex, isFirst ? chain->GetFirstFaces() : chain->GetSecondFaces(),
                                   isFirst ? chain->GetSecondFaces() : chain->GetFirstFaces());
    }
    if (step.Rims[0].empty() || step.Rims[1].empty()) return;
    const TopoDS_Shell fillet = MakePointedFillet(net, step);
    if (fillet.IsNull()) return;
    std::vector<CellOrigin> origins;
    // Each face of the fillet is traced to the first edge of both chains, whichever edges it runs
    // along.
    for (TopExp_Explorer faces(fillet, TopAbs_FACE); faces.More(); faces.Next())
      origins.push_back({faces.Current(), {convex->GetEdges()[1], concave->GetEdges()[1]}});
    SetResult(ImportNewCells(GetFactory(), fillet, origins, GetJournal()));
  });
  return GetResult() ? 0 : 1;
}
