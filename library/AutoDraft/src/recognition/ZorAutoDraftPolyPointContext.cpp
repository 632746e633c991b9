/*
 * Holds what a polyline point knows about the draft limit it lies on, and derives from it the
 * tangent, new points in between and the places where the line crosses a sharp edge. A context is
 * filled either from a frontier node or from a set of contexts on the body, and the other methods
 * then combine its limit type and position with those of the neighbours on the line.
 * CreateIntermediatePoint uses the second way to build a context for the point it returns.
 */
#include "AutoDraft/ZorAutoDraftPolyPointContext.h"

#include <algorithm>

#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoDraft/ZorAutoDraftAttributes.h"
#include "AutoDraft/ZorAutoDraftFrontiersExtractor.h"
#include "DraftEdges.h"
#include "Registration/ZorBrindleLoad.h"

using Context = ZorAutoDraftPolyPointContext;
using Contexts = ZorAutoBaseUVWContextSet;
using Point = ZorAutoBasePolyPoint;

void Context::InitFromFrontierNode(ZorAutoBaseFrontierNode* ioNode, ZorAutoBasePolyLine* iPolyLine) {
  ZorAutoBaseDraftPointContext::InitFromFrontierNode(ioNode, iPolyLine);
  ZorAutoDraftFrontierNode* const node = ioNode ? ioNode->AsDraftFrontierNode() : nullptr;
  if (!node) return ZorQelnull();
  // The limit is moved out of the node, so the node can't supply it a second time.
  _Limit = std::move(node->Limit);
  _IsOnExistingDraft = node->IsOnExistingDraft;
}

static ZorListPtrZorEdge GetEdges(const Point* iPoint) {
  ZorListPtrZorEdge edges;
  if (iPoint && iPoint->GetUVWContextSet()) iPoint->GetUVWContextSet()->GetEdges(edges);
  return edges;
}

// Along the only edge that both points lie on, in the sense of the way.
static const ZorEdge* FindTangentOnCommonEdge(const Point& iPoint, const Point& iNeighbour, const ZorMathVector& iWay,
                                              ZorMathVector& oTangent) {
  ZorListPtrZorEdge common = GetEdges(&iPoint);
  common.Intersect(GetEdges(&iNeighbour));
  // With two common edges it would be open which one the line follows, so the caller falls back on
  // the chord or gives up the tangent.
  if (common.Size() != 1) return nullptr;
  for (const ZorAutoBaseWContext& place : iPoint.GetUVWContextSet()->GetWContexts()) {
    ZorCrvParam param;
    if (place.GetEdge() != common[1] || place.GetCurveParam(param) != S_OK) continue;
    oTangent = common[1]->GetTangent(param);
    // An edge may run against the line: for a way of (1, 0, 0), a tangent of (-1, 0, 0) is turned
    // round.
    if (oTangent * iWay < 0) oTangent = -oTangent;
    return common[1];
  }
  return nullptr;
}

// Mode -1 uses only the previous point, 1 only the next, and other values use both. With the flag
// set, a neighbour of another draft type makes the call fail.
bool Context::ComputeTangentDirection(Point* iPoint, ZorMathVector& oDirection, int iMode, bool iFlag) {
  if (!iPoint) {
    ZorQelnull();
    return false;
  }
  const Point *const next = iMode == -1 ? nullptr : GetNeighbour(1), *const previous = iMode == 1 ? nullptr : GetNeighbour(-1);
  if (!next && !previous) return false;
  const auto isOther = [this](const Point* neighbour) { return neighbour && neighbour->GetDraftType() != _Limit.Type; };
  if (iFlag && (isOther(next) || isOther(previous))) return false;

  // A missing neighbour leaves its end at the point itself, so the chord below becomes one-sided
  // instead of undefined.
  ZorMathPoint from = _Position, to = _Position;
  if (previous) previous->GetPoint(from);
  if (next) next->GetPoint(to);
  ZorMathVector arriving, leaving;
  const ZorEdge* const before = previous ? FindTangentOnCommonEdge(*iPoint, *previous, _Position - from, arriving) : nullptr;
  const ZorEdge* const after = next ? FindTangentOnCommonEdge(*iPoint, *next, to - _Position, leaving) : nullptr;
  if (before && after) {
    // Two different edges that meet at more than the angular tolerance form a corner, which has no
    // single tangent. Along one edge no angle is tested.
    if (before != after && arriving.GetAngleTo(leaving) > iPoint->GetPolyLine()->Oracle()->Tolerance().Angle()) return false;
    oDirection = 0.5 * (arriving + leaving);
    return true;
  }
  // One edge tangent is enough only when that side alone was asked for. In the two-sided modes the
  // chord is used instead.
  if ((before && iMode == -1) || (after && iMode == 1)) {
    oDirection = before ? arriving : leaving;
    return true;
  }
  // The chord runs from the previous point to the next: from (0, 0, 0) to (3, 4, 0) it gives (0.6,
  // 0.8, 0).
  oDirection = to - from;
  oDirection.Normalize();
  return true;
}

int Context::GetSegmentationKey() {
  switch (_Limit.Type) {
    case DraftLimitOnSharpEdge:
      return 1;
    case DraftLimitByAngle:
      return 2;
    case DraftLimitByCollision:
      return 3;
    default:
      return 4;
  }
}

bool Context::InitFromUVWContextSet(ZorAutoBasePolyLine* iPolyLine, std::unique_ptr<Contexts> iContexts, ZorAutoDraftType iType,
                                    bool iIsOnExistingDraft) {
  // The first context on a face supplies position and normal, so the set needs at least one. The
  // other members change only after these tests, but the set is consumed even on failure.
  if (!iPolyLine || !iContexts || iContexts->GetUVContexts().empty() ||
      iContexts->GetUVContexts()[0].EvalPoint(_Position) != S_OK || iContexts->GetUVContexts()[0].GetNormal(_Normal) != S_OK)
    return false;
  _UVWContextSet = std::move(iContexts);
  _PolyLine = iPolyLine;
  _Limit.Type = iType;
  _IsOnExistingDraft = iIsOnExistingDraft;
  return true;
}

std::unique_ptr<Point> Context::CreateIntermediatePoint(Point* iPrevious, ZorTopOracle* iOracle) {
  if (!iPrevious || !iPrevious->GetUVWContextSet() || !_UVWContextSet) {
    ZorQelnull();
    return nullptr;
  }
  // Only two sharp-edge points of one polyline with the same draft flag can have a point between
  // them; other pairs give null without an error.
  if (iPrevious->GetPolyLine() != _PolyLine || _Limit.Type != DraftLimitOnSharpEdge ||
      iPrevious->GetDraftType() != DraftLimitOnSharpEdge || iPrevious->GetDraftFlag() != _IsOnExistingDraft)
    return nullptr;
  auto middle = Contexts::NewEdgeBarycenter(*_UVWContextSet, 0.5, *iPrevious->GetUVWContextSet(), 0.5, iOracle, nullptr);
  // The middle must lie on exactly one edge, since that edge is what the faces across are looked
  // up from.
  if (!middle || middle->GetWContexts().size() != 1) return nullptr;
  const ZorAutoBaseWContext onEdge = middle->GetWContexts()[0];

  auto context = std::make_unique<Context>();
  if (!context->InitFromUVWContextSet(_PolyLine, std::move(middle), DraftLimitOnSharpEdge, _IsOnExistingDraft)) return nullptr;
  // The faces across the edge are those that both points have there.
  if (const Contexts* const own = _Limit.BorderContexts.get(), * const ofPrevious = iPrevious->GetDraftOwnedData();
      own && ofPrevious) {
    std::vector<ZorAutoBaseUVContext> across;
    for (const ZorAutoBaseUVContext& place : own->GetUVContexts()) {
      const auto same = std::ranges::find(ofPrevious->GetUVContexts(), place.GetFace(), &ZorAutoBaseUVContext::GetFace);
      // A face counts only if the previous point has it too and the edge bounds it.
      if (same == ofPrevious->GetUVContexts().end() || onEdge.GetEdge()->GetSide(place.GetFace()) == 0) continue;
      if (const auto there = FindPlaceOnFace(onEdge, place.GetFace(), place.GetOrientation())) across.push_back(*there);
    }
    context->_Limit.BorderContexts = Contexts::NewFromUVContexts(std::move(across));
  }
  auto point = std::make_unique<Point>();
  point->SetContext(std::move(context));
  return point;
}

bool Context::IsEdgeTransition(ZorTopOracle* iOracle, Point* iPoint) {
  if (_Limit.Type == DraftLimitByCollision) return false;
  if (!iPoint || !_UVWContextSet) {
    ZorQelnull();
    return false;
  }
  const ZorVertex* const vertex = _UVWContextSet->GetVertex();
  // A marked vertex settles the answer alone, and the edges aren't looked at.
  if (const ZorQelAttribute* const mark = vertex ? vertex->GetAttribute(ZorAttributeId.ZorAutoDraftVertexAttribute) : nullptr)
    return static_cast<const ZorAutoDraftVertexAttribute*>(mark)->GetKind() == ZorAutoDraftVertexAttribute::Corner;

  // A sharp edge that the line comes across, and doesn't follow.
  ZorListPtrZorEdge edges = GetEdges(iPoint);
  // Taking away the neighbours' edges leaves those the line doesn't follow: a point on edges A and
  // B with both neighbours on A keeps B.
  for (const int direction : {-1, 1})
    if (const Point* const neighbour = GetNeighbour(direction)) edges.Remove(GetEdges(neighbour));
  if (edges.Size() == 0) return false;
  const ZorAutoBasePolyLineSupport* const support = _PolyLine->GetSupport();
  const ZorBody* const body = support ? support->GetPersistentBody()->GetBody(iOracle->RetrieveThreadContext()) : nullptr;
  if (!body) return false;
  return std::ranges::any_of(_UVWContextSet->GetWContexts(), [&](const ZorAutoBaseWContext& place) {
    ZorCrvParam param;
    if (!edges.Locate(place.GetEdge()) || place.GetCurveParam(param) != S_OK) return false;
    // Sharpness is asked at the parameter of this point, because it may vary along an edge.
    const auto sharpness = FindEdgeSharpness(iOracle, place.GetEdge(), support->GetShell(), body, &param);
    return sharpness && sharpness->IsSharp;
  });
}
