/*
 * Finds where the strips of neighbouring sections in a corner end, which way they run there and
 * how they join. ComputeReflectEndData and ComputeNeutralEndData set the vertices and directions
 * of the ends; a neutral strip takes its vertices from its neighbours, so the reflect strips and
 * the section before it must be done first. ComputeSectionBoundary then compares the two ends at a
 * point, chooses the kind of junction and makes the bodies that cut the strips. All results stay
 * in the ends of the sectors. Where the switches for newer versions are off, it first computes the
 * ends itself.
 */
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoDraft/ZorAutoDraftHardZoneConstructor.h"
#include "AutoDraft/ZorAutoDraftPolyhedron.h"
#include "AutoDraft/ZorAutoDraftRibbon.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "AutoDraft/ZorAutoDraftUtilities.h"
#include "DraftZoneTools.h"
#include "build/ZorBodyOfCells.h"
#include "geometry/ZorEquationNormalToSurface.h"
#include "project/ZorLayDownOperator.h"
#include "stream/ZorQelVersionLevel.h"

// Where the strips of a corner end, and how they meet there.

using HardZoneConstructor = ZorAutoDraftHardZoneConstructor;
using SubSubSector = ZorAutoDraftHardZoneSubSubSector;
using Kind = ZorAutoDraftJunctionKind;

// Gives the normal and the ruling of the draft along a line through the point. Angle, pull and
// mode come from the tool, so critical points and boundaries are judged by the same lean. False
// when there is no such draft.
bool HardZoneConstructor::LeanAt(const ZorMathPoint& iPoint, const ZorMathVector& iDirection, ZorMathVector& oNormal,
                                 ZorMathVector& oRuling) const {
  const double angle = _Tool->GetDraftAngle() * ZorDegreeToRadian;
  return ZorAutoDraftUtilities(Oracle()).ComputeDraftDirections(iPoint, iDirection, _Tool->GetPullingDirection(), std::sin(angle),
                                                                std::cos(angle), oNormal, oRuling, _Tool->GetMode());
}

static bool IsReflect(const SubSubSector& iSector) { return iSector.GetRibbon() && iSector.GetRibbon()->AsReflectRibbon(); }

// Takes the vertex and the tangent from the reflect strip, near the point of the line. iEnd is -1
// for the start of the section and 1 for its end.
HRESULT HardZoneConstructor::ComputeReflectEnd(ZorAutoBaseThreadContext* iContext, const Points& iPoints, int iIndex,
                                               SubSubSector& ioSector, int iEnd) const {
  ZorListPtrZorFace faces;
  iPoints[iIndex]->GetUVWContextSet()->GetFaces(faces);
  ZorMathVector tangent, way;
  ZorVertex* vertex = nullptr;
  ZorAutoBasePolyPoint* point = nullptr;
  if (ioSector.GetRibbon()->AsReflectRibbon()->GetTangentAtNearestVertex(iContext, iPoints, iIndex, faces, tangent, vertex,
                                                                         point) != S_OK)
    return E_FAIL;
  // Finding no point is reported but is no failure: the end then stays as it was.
  if (!AreThere(point)) return S_OK;
  // The side -iEnd is the section's own, so the direction does not depend on what follows the
  // boundary.
  if (!point->ComputeTangentDirection(way, -iEnd, false)) return E_FAIL;
  SubSubSector::End& at = ioSector.GetEndAt(iEnd);
  at.Vertex = vertex;
  // The strip's tangent may have either sense, so it is turned to go with the line: (1, 0, 0)
  // against a way of (-1, 1, 0) becomes (-1, 0, 0).
  at.Direction = ZorMathDirection(tangent * way <= 0 ? -tangent : tangent);
  return S_OK;
}

HRESULT HardZoneConstructor::ComputeReflectEndData(ZorAutoBaseThreadContext* iContext, const Points& iPoints, int iStart,
                                                   int iEnd, SubSubSector* ioSector) const {
  if (!ioSector || !IsReflect(*ioSector) || !AreThere(iPoints.GetOrNull(iStart), iPoints.GetOrNull(iEnd))) return E_FAIL;
  // A missing point fails, but points without contexts leave both ends untouched and still give
  // S_OK.
  if (!AreThere(iPoints[iStart]->GetUVWContextSet(), iPoints[iEnd]->GetUVWContextSet())) return S_OK;
  for (const int end : {-1, 1})
    if (ComputeReflectEnd(iContext, iPoints, end < 0 ? iStart : iEnd, *ioSector, end) != S_OK) return E_FAIL;
  return S_OK;
}

HRESULT HardZoneConstructor::ComputeNeutralEndData(const Points& iPoints, int iStart, int iEnd, SubSubSector* iPrevious,
                                                   SubSubSector* ioSector, SubSubSector* iNext) const {
  if (!ioSector || !AreThere(iPoints.GetOrNull(iStart), iPoints.GetOrNull(iEnd))) return E_FAIL;
  const auto isNeutral = [](const SubSubSector* sector) { return sector->GetRibbon() && sector->GetRibbon()->AsNeutralRibbon(); };
  // The start is where the strip before ends, so that one must have been computed already.
  ZorVertex *start = iPrevious ? iPrevious->GetEnd().Vertex : nullptr, *last = nullptr;
  if (iNext) {
    if (!iNext->GetRibbon() || (!isNeutral(iNext) && !iNext->GetRibbon()->AsReflectRibbon())) return E_FAIL;
    last = iNext->GetStart().Vertex;
    // A neutral strip behind takes its own start from the end set here, so it cannot be asked for
    // it. The vertex comes from the point of the line instead, and may be null.
    if (isNeutral(iNext)) last = iPoints[iEnd]->GetUVWContextSet() ? iPoints[iEnd]->GetUVWContextSet()->GetVertex() : nullptr;
  }
  for (const int end : {-1, 1}) {
    const int index = end < 0 ? iStart : iEnd;
    SubSubSector::End& at = ioSector->GetEndAt(end);
    at.Vertex = end < 0 ? start : last;
    // An end without a vertex is left without a direction too. Where there is a vertex there is
    // also a neighbour on that side, which isNeutral below relies on.
    if (!at.Vertex) continue;
    ZorAutoBasePolyPoint* const point = iPoints[index];
    // The next point inside the section: from 3 to 6 it is 4 at the start and 5 at the end.
    const ZorAutoBasePolyPoint* const inner = iPoints.GetOrNull(index - end);
    if (!AreThere(point->GetUVWContextSet())) return S_OK;
    if (!inner) return E_FAIL;
    ZorMathVector direction;
    // On a sharp edge, or beside a reflect strip, the line itself gives the direction. Between two
    // neutral strips it is taken from the edge that the strip follows.
    if (inner->GetDraftType() == DraftLimitOnSharpEdge || !isNeutral(end < 0 ? iPrevious : iNext)) {
      point->ComputeTangentDirection(direction, -end, false);
    } else {
      ZorListPtrZorEdge edges, propagated;
      point->GetUVWContextSet()->GetEdges(edges);
      ioSector->GetRibbon()->GetPropagatedEdges(propagated);
      edges.Intersect(propagated);
      // One common edge is clear. With several, newer versions take the first unless the point is
      // a corner; with none there is no tangent to take, and the section fails.
      const bool isClear = edges.Size() == 1 || (edges.Size() > 0 && !point->IsDraftEdgeTransition(Oracle()) &&
                                                 Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP3));
      if (!isClear || !GetOrientedEdgeTangent(point, direction, -end, edges[1])) return E_FAIL;
    }
    at.Direction = direction;
  }
  return S_OK;
}

bool HardZoneConstructor::GetOrientedEdgeTangent(const ZorAutoBasePolyPoint* iPoint, ZorMathVector& oDirection, int iEnd,
                                                 ZorEdge* iEdge) const {
  const ZorAutoBasePolyPoint* const neighbour = iPoint->GetNeighbour(iEnd);
  if (!neighbour) return false;
  const auto places = iPoint->GetUVWContextSet()->GetWContexts();
  // The tangent is needed at the point, so the edge must be among its contexts and have a
  // parameter there.
  const auto place = std::ranges::find(places, iEdge, &ZorAutoBaseWContext::GetEdge);
  ZorCrvParam param;
  if (place == places.end() || place->GetCurveParam(param) != S_OK) return false;
  ZorMathPoint from, to;
  iPoint->GetPoint(from);
  neighbour->GetPoint(to);
  oDirection = iEdge->GetTangent(param);
  // Turns the tangent along the line, whichever neighbour was used. With iEnd -1, a neighbour at
  // (-1, 0, 0) from the point and a tangent of (-1, 0, 0), the product is 1 * -1, so it becomes
  // (1, 0, 0).
  if (oDirection * (to - from) * iEnd < 0) oDirection = -oDirection;
  return true;
}

// Where the edge carries a strip from end to end. Else those of the reflect lines meet in a step.
bool HardZoneConstructor::IsNeutralBetweenReflectsNeeded(ZorAutoBaseThreadContext* iContext, ZorVertex* iFirst,
                                                         ZorVertex* iSecond, const ZorListPtrZorEdge& iEdges) const {
  ZorGeoFactory* const factory = iContext->GetFactory();
  if (!AreThere(iFirst, iSecond) || iEdges.Size() == 0) return false;
  const ZorTemporary<ZorBody> line(ZorAutoBaseUtilities(Oracle(), iContext).CreateBodyFromCellPack(iEdges));
  ZorTopData data(Oracle()->GetSoftwareConfiguration());
  // The tolerance is added, so an edge that leans just by the stopping angle counts as too steep.
  const double stopping = _Tool->GetStoppingAngle() * ZorDegreeToRadian + Oracle()->Tolerance().Angle();
  for (ZorVertex* const vertex : {iFirst, iSecond}) {
    ZorTemporary<ZorBody> point(CreateBodyMonoVertex(vertex, factory));
    ZorBody* const laid =
        RunOperator("ZorLayDownOperator", [&] { return ZorCreateTopLayDown(factory, &data, point.get(), line.get()); });
    // The operator may return the point's body itself. It is released then, as otherwise both
    // temporaries would own the same body.
    if (laid == point.get()) point.release();
    const ZorTemporary<ZorBody> owned(laid);
    if (!laid || laid->GetCells(0).Size() != 1) {
      ZorQelnull();
      return false;
    }
    const ZorMathPoint place = laid->GetCells<ZorVertex>()[1]->GetMathPoint();
    // The first edge whose curve runs through the place decides. If there is none, this vertex
    // raises no objection.
    for (const ZorEdge* const edge : iEdges) {
      ZorCrvParam param;
      if (!edge->GetEdgeCurve()->GetParam(place, param)) continue;
      ZorMathVector tangent = edge->GetTangent(param);
      // Turned towards the pull, the tangent is at most a right angle away from it. With a
      // stopping angle of 10 degrees, an edge 8 degrees from the pull gives false and one at 30
      // degrees passes.
      if (tangent * _Tool->GetPullingDirection() <= 0) tangent = -tangent;
      if (tangent.GetAngleTo(_Tool->GetPullingDirection()) < stopping) return false;
      break;
    }
  }
  return true;
}

// Where along the edge the face's normal leans by that much, next to a point.
HRESULT HardZoneConstructor::ComputeCriticalPointOnEdge(const ZorFace* iFace, const ZorEdge* iEdge,
                                                        const ZorMathVector& iDirection, double iValue, const ZorMathPoint& iNear,
                                                        ZorMathPoint& oPoint, ZorMathVector& oDirection) const {
  ZorSurParam place;
  ZorMathDirection normal;
  const ZorSurface* const surface = iFace->GetSurface();
  ZorPCurve* const onFace = iEdge->GetPCurve(iFace);
  if (!AreThere(onFace) || !surface->GetParam(iNear, place) || !surface->GetNormal(place, normal)) return E_FAIL;
  // Older versions take the opposite direction when the tool removes material, and the switch
  // keeps their results.
  const bool isBackwards =
      _Tool->GetMode() == ZorAutoDraftTool::Remove && !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP1);
  // The direction is turned to the side of the face's normal near the point: if their product is
  // -0.3, the opposite one is used, which gives 0.3. Backwards, the sense is the other way round.
  const ZorMathDirection direction((iDirection * normal >= 0) != isBackwards ? iDirection : -iDirection);
  const ZorCrvLimits limits = iEdge->GetLimits();
  // The equation is solved on the edge's curve in the face, which has its own parameters, so the
  // limits must be converted first.
  const ZorCrvLimits onCurve(iEdge->GetEdgeCurve()->Convert(limits.GetLow(), onFace),
                             iEdge->GetEdgeCurve()->Convert(limits.GetHigh(), onFace));
  // The equation can have several solutions, of which the nearest to iNear is kept. Still infinite
  // at the end means that there was none, and the outputs are then unchanged.
  double nearest = ZorMathInfinite;
  for (const ZorCrvParam& param : ZorEquationNormalToSurface(surface, direction).Solve(onFace, onCurve, iValue)) {
    const ZorCrvEvalLocal local = onFace->Eval(param, ZorCrvEvalCommand::EvalPoint | ZorCrvEvalCommand::EvalFirstDerivative);
    const double distance = local.Point.DistanceTo(iNear);
    if (distance >= nearest) continue;
    nearest = distance;
    oPoint = local.Point;
    oDirection = ZorMathDirection(local.First);
  }
  return nearest < ZorMathInfinite ? S_OK : E_FAIL;
}

// What FindBoundary learns about a junction. IsStep is for two reflect strips whose vertices lie
// apart, IsMixed for a reflect strip beside a neutral one, and IsCritical comes only together with
// IsMixed.
struct HardZoneConstructor::Boundary {
  ZorVertex* Vertex = nullptr;
  ZorMathVector Directions[2];  // of the line before it and behind it
  bool IsMixed = false, IsStep = false, IsCritical = false;
};

// The neutral strip ends where its edge gets too steep.
bool HardZoneConstructor::FindCriticalPoint(const ZorAutoBasePolyPoint& iPoint, const ZorAutoDraftRibbon& iNeutralRibbon,
                                            const ZorMathVector& iDirection, const ZorMathPoint& iNear,
                                            SubSubSector::End& ioEnd) const {
  ZorListPtrZorEdge edges, propagated;
  iPoint.GetUVWContextSet()->GetEdges(edges);
  iNeutralRibbon.GetPropagatedEdges(propagated);
  edges.Intersect(propagated);
  // Without exactly one edge that the strip follows there is no place to search, and the end stays
  // as it is. That is no failure.
  if (edges.Size() != 1) return true;
  // Each face at the point is tried, and a later one that succeeds replaces the end of an earlier
  // one. Finding nothing also gives true; false means that the cutting body could not be made.
  for (const ZorAutoBaseUVContext& place : iPoint.GetUVWContextSet()->GetUVContexts()) {
    ZorMathPoint critical;
    ZorMathVector direction, normal, ruling;
    if (ComputeCriticalPointOnEdge(place.GetFace(), edges[1], _Tool->GetPullingDirection(),
                                   std::sin(_Tool->GetStoppingAngle() * ZorDegreeToRadian), iNear, critical, direction) != S_OK)
      continue;
    // Keeps the sense that the strip has at the boundary, as the lean computed next depends on the
    // direction.
    if (direction * iDirection < 0) direction = -direction;
    if (!LeanAt(critical, direction, normal, ruling)) continue;
    ioEnd.Direction = direction;
    ioEnd.Point = critical;
    ioEnd.CuttingBody.reset(ZorAutoDraftUtilities(Oracle()).ComputeLimitingElement(critical, ruling, normal, 1));
    if (!ioEnd.CuttingBody) return false;
  }
  return true;
}

bool HardZoneConstructor::FindBoundary(const ZorAutoBasePolyPoint* iPoint, SubSubSector& ioPrevious, SubSubSector& ioNext,
                                       Boundary& oBoundary) const {
  SubSubSector::End &before = ioPrevious.GetEnd(), &behind = ioNext.GetStart();
  oBoundary.Directions[0] = before.Direction;
  oBoundary.Directions[1] = behind.Direction;
  // The strip behind gives the vertex, except between two reflect strips, where it is that of the
  // strip before.
  oBoundary.Vertex = behind.Vertex;
  if (IsReflect(ioPrevious) && IsReflect(ioNext)) {
    oBoundary.Vertex = before.Vertex;
    if (!AreThere(before.Vertex, behind.Vertex) || !AreThere(iPoint->GetUVWContextSet())) return false;
    // Each reflect strip has a vertex of its own. Further apart than the length tolerance, they
    // need a step between them.
    oBoundary.IsStep = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_NeutralReflectCriticalPoint) &&
                       before.Vertex->GetMathPoint().DistanceTo(behind.Vertex->GetMathPoint()) > Oracle()->Tolerance().Length();
    // Edges that the end already has are kept. Otherwise both ends get the edge on which the point
    // lies, and without one the step cannot be made.
    if (!oBoundary.IsStep || (before.Edges && before.Edges->Size() > 0)) return true;
    const auto places = iPoint->GetUVWContextSet()->GetWContexts();
    if (places.empty()) return false;
    before.Edges = behind.Edges = ZorListPtrZorEdge(places[0].GetEdge());
    return true;
  }
  if (!AreThere(oBoundary.Vertex)) return false;
  if (!IsReflect(ioPrevious) && !IsReflect(ioNext)) return true;

  oBoundary.IsMixed = true;
  // Index of the neutral strip: 0 before the boundary, 1 behind it.
  const int neutral = IsReflect(ioPrevious) ? 1 : 0;
  SubSubSector& sector = neutral == 1 ? ioNext : ioPrevious;
  const ZorAutoDraftNeutralRibbon* const ribbon = sector.GetRibbon()->AsNeutralRibbon();
  ZorMathVector& direction = oBoundary.Directions[neutral];
  ZorMathVector tangent;
  const ZorMathPoint place = oBoundary.Vertex->GetMathPoint();
  if (!ribbon || !ribbon->GetNonOrientedTangent(place, tangent)) return false;
  // The strip's own tangent replaces the direction from the line but keeps its sense.
  direction = tangent * direction < 0 ? -tangent : tangent;
  const int mode = _Tool->GetMode();
  // Measured from the opposite of the pull, so a small angle means a steep line. With mode 1 and
  // the neutral strip first, a line straight against the pull gives 0 and a level one 90 degrees.
  const double steepness =
      ZorMathDirection(direction * static_cast<double>(neutral == 1 ? -mode : mode)).GetAngleTo(-_Tool->GetPullingDirection());
  const double tolerance = Oracle()->Tolerance().Angle();
  // Critical between the draft angle and the stopping angle: with 3 and 10 degrees, a line at 7 is
  // critical and one at 20 is not.
  oBoundary.IsCritical = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_NeutralReflectCriticalPoint) &&
                         steepness > _Tool->GetDraftAngle() * ZorDegreeToRadian - tolerance &&
                         steepness < _Tool->GetStoppingAngle() * ZorDegreeToRadian + tolerance;
  // Up to the section angle the junction stays critical, but no new end is looked for along the
  // edge.
  if (!oBoundary.IsCritical || steepness <= _Tool->GetSectionAngle() * ZorDegreeToRadian - tolerance ||
      !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_MissingSubSubSectors))
    return true;
  return FindCriticalPoint(*iPoint, *ribbon, direction, place, sector.GetEndAt(neutral == 1 ? -1 : 1));
}

// Older versions know the ends of strips only where two of them meet: from the line, or from the reflect strip of the two.
HRESULT HardZoneConstructor::ComputeEndsAtBoundary(ZorAutoBaseThreadContext* iContext, const Points& iPoints, int iBoundary,
                                                   SubSubSector& ioPrevious, SubSubSector& ioNext) const {
  ZorAutoBasePolyPoint& point = *iPoints[iBoundary];
  if (!AreThere(point.GetUVWContextSet())) return E_FAIL;
  // The vertex of the line is the start value. A reflect strip replaces it with its own.
  ZorVertex* common = point.GetUVWContextSet()->GetVertex();
  for (const int end : {1, -1}) {
    SubSubSector& sector = end > 0 ? ioPrevious : ioNext;
    if (IsReflect(sector)) {
      if (ComputeReflectEnd(iContext, iPoints, iBoundary, sector, end) != S_OK) return E_FAIL;
      common = sector.GetEndAt(end).Vertex;
    } else {
      point.ComputeTangentDirection(sector.GetEndAt(end).Direction, -end, true);
    }
  }
  // A second pass, because the reflect strip may be the one behind, whose vertex is not known when
  // the strip before is visited. Two reflect strips keep a vertex each.
  for (const int end : {1, -1})
    if (SubSubSector& sector = end > 0 ? ioPrevious : ioNext; !IsReflect(sector)) sector.GetEndAt(end).Vertex = common;
  return S_OK;
}

HRESULT HardZoneConstructor::ComputeSectionBoundary(ZorAutoBaseThreadContext* iContext, const Points& iPoints, int iBoundary,
                                                    SubSubSector* ioPrevious, SubSubSector* ioNext) const {
  if (!ioPrevious && !ioNext) return S_OK;  // two gaps
  // Beside a gap the strip ends freely and gets neither an angle nor a cutting body here.
  if (!ioPrevious || !ioNext) {
    (ioPrevious ? ioPrevious->GetEnd() : ioNext->GetStart()).JunctionKind = Kind::Free;
    return S_OK;
  }
  if (!AreThere(iPoints.GetOrNull(iBoundary), ioPrevious->GetRibbon(), ioNext->GetRibbon())) return E_FAIL;
  // Which switch tells that the ends were already computed depends on the pair. Without it they
  // are filled in now, before FindBoundary reads them.
  const int firstToKnowEnds = IsReflect(*ioPrevious) && IsReflect(*ioNext)
                                  ? ZorQelVersionLevel_AutoDraft_NeutralReflectCriticalPoint
                                  : ZorQelVersionLevel_AutoDraft_MissingSubSubSectors;
  if (!Oracle()->IsSwitchActive(firstToKnowEnds) &&
      ComputeEndsAtBoundary(iContext, iPoints, iBoundary, *ioPrevious, *ioNext) != S_OK)
    return E_FAIL;
  Boundary boundary;
  if (!FindBoundary(iPoints[iBoundary], *ioPrevious, *ioNext, boundary)) return E_FAIL;
  SubSubSector::End* const ends[] = {&ioPrevious->GetEnd(), &ioNext->GetStart()};
  ZorMathVector normals[2], rulings[2];
  // Both leans are taken at the same vertex, so they differ by the directions alone.
  for (const int place : {0, 1})
    if (!LeanAt(boundary.Vertex->GetMathPoint(), boundary.Directions[place], normals[place], rulings[place])) return E_FAIL;
  // Normal and ruling together give the line's direction on each side, and the angle between them
  // is taken round the pull. A turn of 90 degrees gives 270 here, which is concave, and one of 300
  // gives 60.
  const double angle = Zor2PI - (normals[0] ^ rulings[0]).GetAngleTo(normals[1] ^ rulings[1], _Tool->GetPullingDirection());
  // The distance to a smooth passage, which may show as 0 or as a full turn: 350 degrees are 10
  // away from it.
  const double tolerance = Oracle()->Tolerance().Angle(), fromTangent = std::min(angle, Zor2PI - angle);
  const double height = std::min(ioPrevious->GetRibbon()->GetSkinHeight(), ioNext->GetRibbon()->GetSkinHeight());
  Kind kind = boundary.IsMixed ? Kind::MixedTurn : boundary.IsStep ? Kind::Step : Kind::Turn;
  // The order matters: critical goes before tangent, and tangent before concave, since a smooth
  // passage may also measure just under a full turn. For tangent, newer versions also want the gap
  // to stay small over the lower of the two skins: 0.0001 radians over a height of 50 open 0.005,
  // which must be below the length tolerance.
  if (boundary.IsCritical)
    kind = Kind::Critical;
  else if (fromTangent < tolerance && (fromTangent * height < Oracle()->Tolerance().Length() ||
                                       !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP1)))
    kind = Kind::Tangent;
  else if (angle > ZorPI)
    kind = Kind::Concave;
  // A critical junction gets no cut here, so the body that FindCriticalPoint may have set is kept.
  // In newer versions a concave one within twice the tolerance of a full turn is not cut either.
  const bool isCut = kind == Kind::Turn || kind == Kind::MixedTurn || kind == Kind::Tangent || kind == Kind::Step ||
                     (kind == Kind::Concave && (angle <= Zor2PI - 2 * tolerance ||
                                                !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_MissingSubSubSectors)));
  for (const int place : {0, 1}) {
    SubSubSector::End& end = *ends[place];
    // At a step the two ends lie apart and keep their own vertices. Elsewhere they must share one.
    if (kind != Kind::Step) end.Vertex = boundary.Vertex;
    if (isCut) {
      // Each strip is cut along its own ruling, so the two ends have separate bodies even at the
      // same vertex.
      end.CuttingBody.reset(
          ZorAutoDraftUtilities(Oracle()).ComputeLimitingElement(end.Vertex->GetMathPoint(), rulings[place], normals[place], 1));
      if (!AreThere(end.CuttingBody.get())) return E_FAIL;
    }
    end.JunctionKind = kind;
    end.Angle = angle;
  }
  return S_OK;
}
