/*
 * Places points in faces, tests whether bodies meet, and changes topology in place: a vertex
 * splits an edge or is bound in a face, two vertices become one, and two edges that lie together
 * get a common edge curve. Splitting, merging and deleting are told to the journal of the top data
 * when it has one. What is created or removed directly goes through the factory given at
 * construction, whose resolution is the least tolerance used here. The cleaning at the end leans
 * on the factory's tags instead: whatever is newer than a marker and used by nothing goes.
 */
#include "cut/ZorTopologicalOperator.h"

#include <BRepClass3d_SolidClassifier.hxx>
#include <algorithm>
#include <cmath>

#include "engine/ZorEngineAccess.h"
#include "geometry/ZorFootPoints.h"
#include "geometry/ZorGeoFactory.h"
#include "search/ZorDistanceMinBodyBody.h"
#include "search/ZorFacePosition.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorInPlace.h"
#include "topology/ZorQelJournal.h"

// The top data is copied, and an empty one stands in for null, so the methods may ask `_TopData`
// for its journal without checking the caller's pointer.
ZorTopologicalOperator::ZorTopologicalOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody)
    : _Factory(iFactory), _TopData(iTopData ? *iTopData : ZorTopData()), _Body(iBody) {}

short ZorTopologicalOperator::CalculatePosition(const ZorFace* iFace, const ZorSurParam& iParam, const double* iTolerance) {
  return ZorFindPosition(iFace, iParam, iTolerance).Side;
}

short ZorTopologicalOperator::CalculatePosition(const ZorFace* iFace, const ZorSurParam& iParam, ZorEdge*& oEdge,
                                                ZorCrvParam& oParam, const double* iTolerance) {
  const ZorFacePosition position = ZorFindPosition(iFace, iParam, iTolerance);
  oEdge = position.Edge;
  oParam = position.Param;
  return position.Side;
}

void ZorTopologicalOperator::RemoveBody(ZorBody* iBody) {
  // Reported first, while the body that the journal entry names still exists.
  if (iBody && _TopData.GetJournal()) _TopData.GetJournal()->ReportDeletion(ZorListPtr<ZorGeometry>(iBody));
  _Factory->Remove(iBody, 1);
}

void ZorTopologicalOperator::RecalculateTouched(ZorDomain* ioDomain) { TouchCells(ioDomain); }

void ZorTopologicalOperator::ResetBoxes(ZorBody* ioBody) {
  if (!ioBody) return;
  for (const ZorDomain* domain : ioBody->GetDomains(0, 3)) TouchCells(domain);
}

static bool SplitAt(ZorEdge* ioEdge, ZorVertex* iVertex, ZorPoint* iPoint, ZorQelJournalList* ioJournal) {
  // Only a point that knows its place on this very edge curve gives a parameter. Otherwise
  // SplitEdge gets null and has just the vertex to go by.
  const auto* const onCurve = iPoint ? dynamic_cast<const ZorPointOnCurve*>(iPoint->GetPointOn(ioEdge->GetEdgeCurve())) : nullptr;
  const ZorCrvParam param = onCurve ? onCurve->GetParam() : ZorCrvParam();
  const ZorSplitPieces pieces = SplitEdge(ioEdge, iVertex, onCurve ? &param : nullptr);
  if (!pieces) return false;
  if (ioJournal) {
    // One edge is reported as modified into two, so that a search from the old edge leads to both
    // pieces.
    ZorQelJournal::Objects lasts(pieces.First);
    lasts.Append(pieces.Second);
    ioJournal->Report(ZorQelJournal::Modification, ZorQelJournal::Objects(ioEdge), lasts);
  }
  return true;
}

static bool BindInside(ZorFace* iFace, ZorVertex* iVertex, ZorPoint* iPoint) {
  ZorSurface* const surface = iFace->GetSurface();
  ZorSurParam param;
  // A parameter that the point already has on this surface is preferred. Only without it is the
  // surface asked to find one, and when it can't, nothing is bound.
  const auto* const onSurface = iPoint ? dynamic_cast<const ZorPointOnSurface*>(iPoint->GetPointOn(surface)) : nullptr;
  if (onSurface)
    param = onSurface->GetParam();
  else if (!surface->GetParam(iVertex->GetMathPoint(), param))
    return false;
  // Strictly inside is required: a vertex on the border, side 0, is refused before BindVertex can
  // change the face.
  return ZorFindPosition(iFace, param).Side == -1 && BindVertex(iFace, iVertex);
}

void ZorTopologicalOperator::SplitVertex(ZorBody*, ZorCell* ioCell, ZorVertex* iVertex, ZorPoint* iPoint, short& oStatus) {
  // Failure is the starting value, so a missing cell or vertex, and a cell that is neither edge
  // nor face, all end with status 1.
  oStatus = 1;
  if (!ioCell || !iVertex) return;
  bool isDone = false;
  if (auto* const edge = dynamic_cast<ZorEdge*>(ioCell))
    isDone = SplitAt(edge, iVertex, iPoint, _TopData.GetJournal());
  else if (auto* const face = dynamic_cast<ZorFace*>(ioCell))
    isDone = BindInside(face, iVertex, iPoint);
  oStatus = isDone ? 0 : 1;
}

void ZorTopologicalOperator::MergeVertices(ZorVertex* iKept, ZorVertex* iGone, int, ZorBody*, void*) {
  // The same vertex given twice must stop here, or the kept one would be removed at the end.
  if (!iKept || !iGone || iKept == iGone) return;
  ::MergeVertices(iKept, iGone);
  // The merge is reported between the joining and the removal, since the entry still names the
  // vertex that goes.
  if (ZorQelJournalList* const journal = _TopData.GetJournal()) {
    ZorQelJournal::Objects merged(iKept);
    merged.Append(iGone);
    journal->Report(ZorQelJournal::Merge, merged, ZorQelJournal::Objects(iKept));
  }
  _Factory->Remove(iGone, 0);
}

// How far the second edge strays from the first one; the sense tells whether they run together, 1, or against each other.
static double MeasureGap(const ZorEdge* iFirst, const ZorEdge* iSecond, short& oSense) {
  // The ratio runs over the edge's own parameters, from 0 at its start to 1 at its end: with
  // parameters 2 to 6, ratio 0.25 gives 3.
  const auto pointAt = [](const ZorEdge* edge, double ratio) {
    const double start = edge->GetStartParam().GetValue(), end = edge->GetEndParam().GetValue();
    return edge->GetEdgeCurve()->EvalPoint(std::lerp(start, end, ratio));
  };
  // With 0 the start is compared with the start and the end with the end; with 1 the second edge
  // is taken backwards. The worse of the two distances counts.
  const auto endsGap = [&](double start) {
    return std::max(pointAt(iFirst, 0).DistanceTo(pointAt(iSecond, start)),
                    pointAt(iFirst, 1).DistanceTo(pointAt(iSecond, 1 - start)));
  };
  // When both pairings are equally far apart, as for a second edge that starts and ends in one
  // point, the sense is 1.
  oSense = endsGap(0) <= endsGap(1) ? 1 : -1;
  double gap = std::min(endsGap(0), endsGap(1));
  const ZorCrvLimits limits = iFirst->GetLimits();
  const ZorMathInterval part{limits.GetLow().GetValue(), limits.GetHigh().GetValue()};
  ZorCurveFeet feet(iFirst->GetEdgeCurve(), part, iFirst->GetFactory()->GetResolution());
  // The ends are measured already, so 15 points follow, at 1/16 to 15/16 of the second edge. Their
  // feet are sought within the limits of the first edge only.
  constexpr int steps = 16;
  for (int step = 1; step < steps; step++) gap = std::max(gap, feet.FindNearest(pointAt(iSecond, step / double{steps})).Distance);
  return gap;
}

// The curves under the edge, along it alone, with their sense against it.
static ZorListVal<ZorEdgeCurveMember> CurvesAlong(const ZorEdge* iEdge) {
  short onCurve = 1, orientation = 1;
  const ZorEdgeCurve* const edgeCurve = iEdge->GetEdgeCurve(&onCurve);
  ZorEdgeCurveIterator curves(edgeCurve);
  curves.SetLeafScan(1);
  ZorListVal<ZorEdgeCurveMember> members;
  while (ZorCurve* const curve = curves.Next(&orientation)) {
    // The edge may cover just a part of its edge curve. Its two ends are converted to each curve
    // below, so every member is limited to this edge.
    const ZorCrvLimits limits(edgeCurve->Convert(iEdge->GetStartParam(), curve), edgeCurve->Convert(iEdge->GetEndParam(), curve),
                              1);
    // Two senses multiply: a curve against the edge curve, -1, under an edge that is also against
    // it, -1, runs with the edge, 1.
    members.Append({curve, limits, static_cast<short>(orientation * onCurve)});
  }
  return members;
}

static ZorEdgeCurveMember TurnMember(const ZorEdgeCurveMember& iMember) {
  const Handle(Geom_Curve) curve = EngineCurveOf(iMember.Curve);
  if (curve.IsNull()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo);
  // Turning a curve swaps its ends, so the old high end gives the new low one. On a line the
  // parameter changes its sign: 2 to 5 becomes -5 to -2.
  const ZorMathInterval part{curve->ReversedParameter(iMember.Limits.GetHigh().GetValue()),
                             curve->ReversedParameter(iMember.Limits.GetLow().GetValue())};
  ZorCurve* const turned = iMember.Curve->GetFactory()->CreateEngineCurve(MakeEngineRef(curve->Reversed()), part);
  return {turned, turned->GetLimits(), static_cast<short>(-iMember.Orientation)};
}

ZorEdgeCurve* ZorTopologicalOperator::ComputeMerge(const ZorEdge* iFirst, const ZorEdge* iSecond, double iTolerance,
                                                   int iIsReversed) {
  if (!iFirst || !iSecond) ZorRaise(ZorErrors::TopOpIntInvalidInput);
  short sense = 1;
  const double gap = MeasureGap(iFirst, iSecond, sense);
  // A tolerance below the factory's resolution has no effect, because the larger of the two is the
  // limit.
  if (gap > std::max(iTolerance, _Factory->GetResolution())) return nullptr;

  ZorListVal<ZorEdgeCurveMember> members = CurvesAlong(iFirst);
  for (ZorEdgeCurveMember member : CurvesAlong(iSecond)) {
    const auto* const pCurve = dynamic_cast<const ZorPCurve*>(member.Curve);
    // A curve that the first edge curve holds already would stand there twice.
    if (iFirst->GetEdgeCurve()->GetOrientation(member.Curve) != 0) continue;
    // One curve for each surface: where the first edge has its own on that surface, the second's
    // is left out.
    if (pCurve && iFirst->GetEdgeCurve()->GetPCurve(pCurve->GetSurface())) continue;
    // From here on all orientations are against the first edge. A member that runs with the second
    // edge, 1, gets -1 when the edges run against each other.
    member.Orientation = static_cast<short>(member.Orientation * sense);
    members.Append(member);
  }
  // The reference, which gives the sense, stands first.
  const short wanted = iIsReversed ? -1 : 1;
  // Only a curve that is not a ZorPCurve can be the reference, and its orientation must be the
  // wanted one.
  const auto isReference = [&](const ZorEdgeCurveMember& member) {
    return member.Orientation == wanted && !dynamic_cast<const ZorPCurve*>(member.Curve);
  };
  ZorListVal<ZorEdgeCurveMember> ordered;
  const auto reference = std::ranges::find_if(members, isReference);
  // Lists count from 1. Without a fitting reference the first member is turned; that is a new
  // curve, so the loop below still adds the one it was made from.
  ordered.Append(reference != members.end() ? *reference : TurnMember(members[1]));
  for (const ZorEdgeCurveMember& member : members)
    if (member.Curve != ordered[1].Curve) ordered.Append(member);
  return _Factory->CreateEdgeCurve(
      ordered, std::max({gap, iFirst->GetEdgeCurve()->GetTolerance(), iSecond->GetEdgeCurve()->GetTolerance()}));
}

ZorTopologicalOperator* ZorCreateTopologicalOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody) {
  return new ZorTopologicalOperator(iFactory, iTopData, iBody);
}

// Any vertex of the other body tells, once their borders are known not to meet.
static bool IsInsideSolid(const ZorBody* iSolid, const ZorBody* iOther, double iTolerance) {
  const auto vertices = iOther->GetTable().Vertices();
  // A body without volumes holds nothing, and one without vertices has no point to test.
  if (iSolid->GetTable().Volumes().empty() || vertices.empty()) return false;
  bool isInside = false;
  CallEngine("point in a solid", [&] {
    for (const ZorVolume* volume : iSolid->GetTable().Volumes()) {
      BRepClass3d_SolidClassifier classifier(ShapeOf(volume), ToEngine(vertices.front()->GetMathPoint()), iTolerance);
      // One volume that holds the point is enough, and a point on its border counts as inside.
      isInside |= classifier.State() == TopAbs_IN || classifier.State() == TopAbs_ON;
    }
  });
  return isInside;
}

int ZorTopologicalOperator::IsIntersecting(ZorBody* iFirst, ZorBody* iSecond) {
  const double resolution = _Factory->GetResolution();
  // The boxes are compared first, with the resolution as margin, which spares bodies far apart the
  // costly search.
  if (!iFirst || !iSecond || !iFirst->GetBoundingBox().IsIntersecting(iSecond->GetBoundingBox(), resolution)) return 0;
  ZorTopData silent = _TopData.GetSilentCopy();
  ZorDistanceMinBodyBody distance(_Factory, &silent, iFirst, iSecond);
  // Only distances up to the resolution count as touching, so the search needn't look much further
  // than that.
  distance.SetDistanceMax(2 * resolution);
  distance.Run();
  // A body deep inside a solid may be far from its border, so a large distance alone doesn't
  // settle it. Either may be the outer one, hence both ways.
  return distance.GetDistance() <= resolution || IsInsideSolid(iFirst, iSecond, resolution) ||
         IsInsideSolid(iSecond, iFirst, resolution);
}

// Bodies are what operators hand out: they stay, with all that they use. What older objects are used for is not asked: they are
// the caller's.
void ZorTopologicalOperator::CleanNewerUnused(ZorBody* iMarker) {
  if (!iMarker) return;
  ZorGeoFactory* factory = iMarker->GetFactory();
  // A point made for a moment shows how far the tags have come, as new objects get higher ones.
  const std::uint32_t newest = ZorTemporary<ZorPoint>(factory->CreatePoint(ZorMathPoint()))->GetPersistentTag();
  // Users are mostly newer than what they use, but not always: until nothing goes any more.
  for (bool hasRemoved = true; hasRemoved;) {
    hasRemoved = false;
    // Downwards, so that a user newer than what it uses goes first and frees it in the same pass.
    // If the used object is the newer one, it is met too early and goes in the next pass. The
    // marker itself is not reached.
    for (std::uint32_t tag = newest; tag > iMarker->GetPersistentTag(); tag--) {
      auto* object = dynamic_cast<ZorGeometry*>(factory->FindObject(tag));
      if (!object || object->IsUsed() || dynamic_cast<ZorBody*>(object)) continue;
      factory->Remove(object, 0);
      // Only an object that has really gone asks for another pass. Counting one that stays would
      // keep the loop running forever.
      hasRemoved = hasRemoved || !factory->FindObject(tag);  // one that somebody holds stays
    }
  }
}
