/*
 * Finds the edge of a body that a fillet couple runs along, and the chain of edges that goes on
 * from it. The search starts with the edges shared by the two faces where the couple ends, and
 * falls back on points in the middle of the couple when there are none. The chain is computed from
 * that edge and kept for the last body asked for, together with its orientation against the
 * couple. Queries about the ends read this kept chain.
 */
#include "AutoFillet/ZorAutoFilletSuperEdge.h"

#include <algorithm>

#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "search/ZorAutoFilletMacroEdgeUtilities.h"
#include "search/ZorTopPropagationEdge.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorTopTools.h"

using SuperEdge = ZorAutoFilletSuperEdge;

SuperEdge::ZorAutoFilletSuperEdge(ZorAutoBasePolyLineExtractCouple* iCouple)
    : ZorOracleObject(iCouple->Oracle()), _Couple(iCouple) {}
SuperEdge::~ZorAutoFilletSuperEdge() = default;
std::unique_ptr<SuperEdge> SuperEdge::Create(ZorAutoBasePolyLineExtractCouple* iCouple) {
  // The constructor reads the couple's Oracle at once, so null has to be caught here.
  if (iCouple) return std::unique_ptr<SuperEdge>(new SuperEdge(iCouple));
  ZorQelnull();
  return nullptr;
}

// The one whose middle stays nearest to all ends of the couple. Null when one of these is missing.
static ZorEdge* FindNearestEdge(const ZorListPtrZorEdge& iEdges, const ZorAutoBasePolyLineExtractCouple& iCouple) {
  std::vector<ZorMathPoint> ends;
  for (const int side : {1, -1})
    for (const int end : {1, -1}) {
      const ZorAutoBasePolyPoint* const point = iCouple.GetExtremityPoint(side, end);
      if (!point) {
        ZorQelnull();
        return nullptr;
      }
      point->GetPoint(ends.emplace_back());
    }
  // An edge is rated by its farthest end, not by the sum: squared distances 1, 1, 1, 9 rate 9 and
  // lose against 4, 4, 4, 5, which rate 5. Squares give the same order as distances.
  const auto distanceOf = [&](const ZorEdge* edge) {
    ZorCrvParam middle;
    middle.SetParam(0.5, edge->GetLimits());
    const ZorMathPoint place = edge->GetEdgeCurve()->EvalPoint(middle.GetValue());
    double largest = 0;
    for (const ZorMathPoint& end : ends) largest = std::max(largest, (end - place).SquareNorm());
    return largest;
  };
  // The result is dereferenced at once, so the list mustn't be empty; FindEdge calls this with two
  // edges or more.
  return *std::ranges::min_element(iEdges, {}, distanceOf);
}

// The faces where the couple ends have none in common when the surfaces along it are divided at different places.
ZorEdge* SuperEdge::FindMacroEdge(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                  ZorFace*& oFace) const {
  const ZorAutoBasePolyLineExtract *const plus = _Couple->GetExtract(1), *const minus = _Couple->GetExtract(-1);
  if (!plus || !minus || _Couple->GetOrientation() == 0) return nullptr;
  // Positions count from 1 and the lower middle is taken: 5 points give the third, 4 points the
  // second.
  const ZorAutoBasePolyPoint* points[2] = {plus->GetPolyPointAt((plus->GetNbPolyPoints() - 1) / 2 + 1), nullptr};
  if (!points[0] || !points[0]->IsActive()) return nullptr;
  ZorMathPoint middle;
  points[0]->GetPoint(middle);
  double smallest = ZorMathInfinite;
  // Takes the active point of the other side that is nearest to the middle, the first one when
  // several are equally near. If none is active, points[1] stays null and the loop over both sides
  // returns null.
  for (int i = 1; i <= minus->GetNbPolyPoints(); ++i) {
    const ZorAutoBasePolyPoint* const point = minus->GetPolyPointAt(i);
    ZorMathPoint place;
    if (!point || !point->IsActive()) continue;
    point->GetPoint(place);
    if (place.DistanceTo(middle) >= smallest) continue;
    smallest = place.DistanceTo(middle);
    points[1] = point;
  }
  ZorSurParam places[2];
  ZorFace* faces[2] = {};
  for (const int i : {0, 1}) {
    const ZorAutoBaseUVWContextSet* const contexts = points[i] ? points[i]->GetUVWContextSet() : nullptr;
    if (!contexts || contexts->GetUVContexts().empty()) return nullptr;
    const ZorAutoBaseUVContext& context = contexts->GetUVContexts()[0];
    // The face in the context needn't belong to iBody, so its persistent face leads to the
    // representation there. Without one there is nothing to match.
    const ZorPersistentFace* const face =
        ZorPersistentFace::GetUniquePersistentFaceFromZorFace(Oracle()->GetPersistentCellFactory(), context.GetFace());
    faces[i] = face ? face->GetFaceRepresentation(iContext, iBody) : nullptr;
    places[i] = context.GetParam();
    if (!faces[i]) return nullptr;
  }
  const ZorAutoFilletMacroEdgeUtilities utilities(Oracle()->GetSoftwareConfiguration(), iContext->GetFactory(),
                                                  iBody->GetBody(iContext));
  return utilities.GetMatchingEdge(places, faces, _Couple->GetOrientation(), oFace);
}

ZorEdge* SuperEdge::FindEdge(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody, int& oOrientation) const {
  // Orientation 0 goes with a null result; an edge that is found has 1 or -1.
  oOrientation = 0;
  ZorFace *first = nullptr, *second = nullptr;
  if (!iBody || !_Couple->FindEndFaces(iContext, iBody, first, second, 0)) return nullptr;
  ZorListPtrZorEdge common = ZorTopTools::GetAllEdges(first);
  common.Intersect(ZorTopTools::GetAllEdges(second));
  ZorEdge* edge = nullptr;
  if (common.Size() == 0) {
    // The search replaces first by the face that goes with its edge. The orientation below is
    // measured on first, so it has to be a face of this edge and not the one where the couple
    // ends.
    edge = Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R19SP3) ? FindMacroEdge(iContext, iBody, first) : nullptr;
    if (!edge) return nullptr;
  } else if (common.Size() > 1 && Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_PointedShapeFillet)) {
    edge = FindNearestEdge(common, *_Couple);
  } else {
    edge = common[1];
  }
  // Receives how the face lies in its shell. A face and an edge that are both reversed cancel out:
  // -1 * -1 gives orientation 1.
  short inShell = 0;
  if (!edge || !ZorTopTools::GetShell(iBody->GetBody(iContext), first, &inShell)) {
    ZorQelnull();
    return nullptr;
  }
  // Poly-lines have the inside of the support on their left, seen with the shell's normals.
  oOrientation = edge->GetSide(first) * inShell == 1 ? 1 : -1;
  return edge;
}
bool SuperEdge::HasEdge(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody) const {
  int orientation = 0;
  return FindEdge(iContext, iBody, orientation) != nullptr;
}

std::unique_ptr<ZorTopPropagationEdge> SuperEdge::CreatePropagation(ZorAutoBaseThreadContext* iContext,
                                                                    const ZorPersistentBody* iBody, int& oOrientation) const {
  ZorEdge* const edge = FindEdge(iContext, iBody, oOrientation);
  if (!edge) return nullptr;
  const ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorTopData topData(Oracle()->GetSoftwareConfiguration());
  try {
    std::unique_ptr<ZorTopPropagationEdge> propagation(
        ZorCreatePropagationEdge(context->GetFactory(), &topData, iBody->GetBody(context), edge, 1));
    if (propagation) propagation->Run();
    return propagation;
  } catch (ZorXHContext&) {
    // A modelling error counts as having no chain, though oOrientation keeps the value of the edge
    // that was found.
    return nullptr;
  }
}
ZorTopPropagationEdge* SuperEdge::GetPropagation(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                                 int& oOrientation) {
  // The body's address is the only key; the context plays no part in it. A null chain is kept too,
  // so a failure isn't tried again for the same body. The returned pointer stays owned here and
  // ends when another body is asked for.
  if (iBody != _PropagationBody) {
    _Propagation = CreatePropagation(iContext, iBody, _Orientation);
    _PropagationBody = iBody;
  }
  oOrientation = _Orientation;
  return _Propagation.get();
}

void SuperEdge::GetEndEdgeAndFaces(int iEnd, ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody, ZorEdge*& oEdge,
                                   ZorVertex*& oVertex, ZorFace** oFirst, ZorFace** oSecond) {
  oEdge = nullptr;
  oVertex = nullptr;
  if (oFirst) *oFirst = nullptr;
  if (oSecond) *oSecond = nullptr;
  int orientation = 0;
  const ZorTopPropagationEdge* const chain = GetPropagation(iContext, iBody, orientation);
  const int count = chain ? chain->GetEdges().Size() : 0;
  if (count == 0) return;
  // The chain follows its edge, the couple may run against it. With orientation 1, end -1 is the
  // start of the chain; with orientation -1, end 1 is.
  const bool isStart = iEnd * orientation < 1;
  const int place = isStart ? 1 : count;
  oEdge = chain->GetEdges()[place];
  oVertex = isStart ? chain->GetStartVertex() : chain->GetEndVertex();
  // Faces are given only when both lists have one entry for each edge, as place would otherwise
  // point to the wrong one. The edge and the vertex are set even then.
  if (chain->GetFirstFaces().Size() != count || chain->GetSecondFaces().Size() != count) return;
  if (oFirst) *oFirst = chain->GetFirstFaces()[place];
  if (oSecond) *oSecond = chain->GetSecondFaces()[place];
}
