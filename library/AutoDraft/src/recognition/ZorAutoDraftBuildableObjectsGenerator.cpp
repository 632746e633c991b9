/*
 * Turns the polylines of an atomic operation into draft zones and tracks. Points are grouped into
 * segmentations of like type, points of different segmentations are coupled, the couples are
 * thinned to the nearest, and what remains becomes extract couples, a skeleton and at last zones.
 * GenerateForAtomicOperation drives that chain; the thinning has to come before extract couples
 * are built, since those are made from the surviving couples. When the tool drafts both sides, the
 * second coupling pass works on other pieces and zones are created once per side.
 * ComputePreviewScans runs the segmentation and coupling steps alone to fill scans from the
 * polylines.
 */
#include "AutoDraft/ZorAutoDraftBuildableObjectsGenerator.h"

#include <algorithm>
#include <cmath>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoBase/ZorAutoBaseBuildableObjectsInstanciator.h"
#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoBase/ZorAutoBasePolyLineExtractContainer.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoDraft/ZorAutoDraftCoupleFinder.h"
#include "AutoDraft/ZorAutoDraftPartingFittedTrack.h"
#include "AutoDraft/ZorAutoDraftPolyLineExtractCouple.h"
#include "AutoDraft/ZorAutoDraftPolyhedron.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "AutoDraft/ZorAutoDraftZoneCreatorSet.h"
#include "ZorAutoBaseScan.h"
#include "math/ZorMathConstants.h"
#include "stream/ZorQelVersionLevel.h"
#include "stream/ZorWatchedRun.h"
#include "topology/ZorTopTools.h"

using Couples = ZorListPtrZorAutoBasePolyPointCouple;
using ExtractCouples = ZorListPtr<ZorAutoBasePolyLineExtractCouple>;
using Generator = ZorAutoDraftBuildableObjectsGenerator;
using Point = ZorAutoBasePolyPoint;
using Segmentation = ZorAutoBasePolyLineSegmentation;

Generator::ZorAutoDraftBuildableObjectsGenerator(ZorTopOracle* iOracle) : ZorAutoBuildableObjectsGenerator(iOracle) {}
const char* Generator::GetClassNameW() const { return "ZorAutoDraftBuildableObjectsGenerator"; }
ZorAutoTool* Generator::GetTool() { return _Tool; }

// Along the sharp edge between two walls, from the reflect line of the one to that of the other, where the edge is too steep for
// a strip at an end. A corner closes all of it.
bool Generator::IsStepBetweenReflects(Point* iFirst, Point* iLast) const {
  // The stopping angle is held in degrees. Adding the angular tolerance makes an edge that lies
  // right at the limit count as steep.
  const double stopping = _Tool->GetStoppingAngle() * ZorDegreeToRadian + Oracle()->Tolerance().Angle();
  bool isSteep = false;
  ZorListPtrZorFace walls, faces;
  // The walk goes outwards from the run: backwards from its first point and forwards from its
  // last. Both ends have to lie on a sharp edge and lead to a wall, but one steep end is enough
  // for isSteep.
  for (const auto& [point, direction] : {std::pair(iFirst, -1), std::pair(iLast, 1)}) {
    const ZorAutoBaseUVWContextSet* const places = point->GetUVWContextSet();
    ZorCrvParam param;
    if (point->GetDraftType() != DraftLimitOnSharpEdge || !places || places->GetWContexts().empty() ||
        places->GetWContexts()[0].GetCurveParam(param) != S_OK)
      return false;
    // With unit vectors the norm of this cross product is the sine of the angle between edge and
    // pulling direction. For a stopping angle of 10 degrees the limit is about 0.174, so an edge
    // leaning 5 degrees (0.087) is steep and one leaning 20 degrees (0.342) is not.
    const ZorMathVector across = places->GetWContexts()[0].GetEdge()->GetTangent(param) ^ _Tool->GetPullingDirection();
    isSteep = isSteep || across.Norm() < std::sin(stopping);
    // Points limited by angle that still have an edge context are passed over, because they do not
    // single out a wall. The first one without such a context supplies the faces, and meeting
    // another draft type before that ends the test with false.
    const Point* beyond = point->GetNeighbour(direction);
    while (beyond && beyond->GetDraftType() == DraftLimitByAngle && beyond->GetUVWContextSet() &&
           !beyond->GetUVWContextSet()->GetWContexts().empty())
      beyond = beyond->GetNeighbour(direction);
    if (!beyond || beyond->GetDraftType() != DraftLimitByAngle || !beyond->GetUVWContextSet()) return false;
    beyond->GetUVWContextSet()->GetFaces(faces);
    walls.Append(faces);
  }
  const ZorAutoBasePolyLineSupport* const support = iFirst->GetPolyLineSupport();
  if (!isSteep || !support || !support->GetPersistentBody()) return false;
  const ZorBody* const body = support->GetPersistentBody()->GetBody(Oracle()->RetrieveThreadContext());
  // Taking the walls away from the faces around the edge must leave nothing. An edge bordered by A
  // and B passes when the walls are A and B, but fails when the walk reached A and C, as B is left
  // over.
  faces = ZorTopTools::GetBorderedFaces(iFirst->GetUVWContextSet()->GetWContexts()[0].GetEdge(), body);
  faces.Remove(walls);
  return faces.Size() == 0;
}

// Cuts each polyline into the longest runs of neighbouring points that share draft type and
// transition flag, and makes one segmentation per run. SplitForSlaveNeutral relies on this when it
// judges a segmentation by its first point. Transitions are noted on the tool along the way, so
// the tool is changed by this call too.
void Generator::CreateDraftSegmentations(ZorAutoBaseAtomicOperation* iOperation, Segmentations& oSegmentations) {
  oSegmentations.clear();
  if (!iOperation || !_Tool) return ZorQelnull();
  for (int i = 1; i <= iOperation->GetNumberOfPolyLines(); i++) {
    ZorAutoBasePolyLine* const polyLine = iOperation->GetPolyLine(i);
    const int count = polyLine->GetNbPolyPoints();
    struct Run {
      int Type;
      bool IsTransition;
      int First, Last;
      bool IsLike(const Run& iOther) const { return Type == iOther.Type && IsTransition == iOther.IsTransition; }
    };
    std::vector<Run> runs;
    for (int index = 1; index <= count; index++) {
      Point* const point = polyLine->GetPolyPoint(index);
      const Run run{point->GetDraftType(), point->IsDraftEdgeTransition(Oracle()), index, index};
      if (!runs.empty() && runs.back().IsLike(run))
        runs.back().Last = index;
      else
        runs.push_back(run);
      // On an open polyline the first point has no predecessor, so noting starts at the second. On
      // a closed one the pair across the seam is looked at through index 1, and thus once.
      if (index > 1 || polyLine->IsClosed()) NoteTransition(point->GetNeighbour(-1), point);
    }
    // A closed polyline with a single run has no ends. It has to be told apart before the merge
    // below, which would otherwise have nothing distinct to join.
    const bool isWhole = polyLine->IsClosed() && runs.size() == 1;
    // With types A A B B A on a closed polyline the runs are 1-2, 3-4 and 5-5. The last is like
    // the first, so the first becomes 5-2 and the last is dropped. First may therefore be greater
    // than Last from here on.
    if (polyLine->IsClosed() && runs.size() > 1 && runs.front().IsLike(runs.back())) {
      runs.front().First = runs.back().First;  // it runs on over the seam
      runs.pop_back();
    }
    for (const Run& run : runs) {
      // The interval starts as one index and grows in direction 1, which is what lets a run such
      // as 5-2 pass over the seam. A run of one point is left as created.
      const std::unique_ptr<ZorAutoBaseSubInterval> points = polyLine->CreateSubInterval(run.First);
      if (isWhole)
        points->SetFullLoop();
      else if (run.First != run.Last)
        points->ExtendTo(run.Last, 1);
      auto segmentation = std::make_unique<Segmentation>(Oracle());
      segmentation->SetPolyLine(polyLine);
      segmentation->SetSubInterval(points.get());
      // A lone point has no length to face another segmentation, and a steep step between two
      // reflect lines gets no strip, so both are kept out of the coupling.
      segmentation->SetNoCoupling(points->GetNbIndices() == 1 ||
                                  IsStepBetweenReflects(polyLine->GetPolyPoint(run.First), polyLine->GetPolyPoint(run.Last)));
      oSegmentations.push_back(std::move(segmentation));
    }
  }
}

// Records on the tool the places where the line changes between a sharp edge and a limit by angle
// on a face, in either direction. Other changes of type are ignored, and so is the whole step when
// the version switch is off. The caller has already checked that the tool exists.
void Generator::NoteTransition(Point* iBefore, Point* iAfter) {
  if (!iBefore || !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_PreProcessUpgrade)) return;
  const int before = iBefore->GetDraftType(), after = iAfter->GetDraftType();
  const bool comesToEdge = before == DraftLimitByAngle && after == DraftLimitOnSharpEdge;
  if (!comesToEdge && !(before == DraftLimitOnSharpEdge && after == DraftLimitByAngle)) return;
  Point *const onEdge = comesToEdge ? iAfter : iBefore, *const onFace = comesToEdge ? iBefore : iAfter;
  // The further point lies on the far side of the edge point from the face point: the next one
  // when the line comes to the edge, the previous one when it leaves it. At the end of an open
  // line there is none and nothing is recorded.
  Point* const further = onEdge->GetNeighbour(comesToEdge ? 1 : -1);
  if (!further) return;
  ZorMathPoint edge, face;
  onEdge->GetPoint(edge);
  onFace->GetPoint(face);
  // The sign of the mode decides which way counts as down. With the pull along Z, the edge point
  // at height 5 and the face point at 3, the product is -2: mode 1 records the transition, mode -1
  // turns it into 2 and does not.
  if (_Tool->GetMode() * ((face - edge) * _Tool->GetPullingDirection()) < 0) _Tool->AddTransition({onEdge, further, onFace});
}

void Generator::FindCouples(ZorAutoBaseAtomicOperation* iOperation,
                            const ZorListPtrZorAutoBasePolyLineSegmentation& iSegmentations, Couples& ioCouples, int iKind,
                            ZorQelProgressBar* iBar) {
  if (!iOperation || !_Tool) return ZorQelnull();
  ZorAutoDraftCoupleFinder finder(Oracle(), iKind, _Tool);
  finder.SetSegmentations(iSegmentations);
  // Steps -35 and -36 are the ones GenerateForAtomicOperation adds to its bar for the first and
  // second pass. The slave pass has no step of its own, so it runs without progress.
  if (iBar && iKind != SlaveNeutral) finder.SetProgressBar(iBar, iKind == Neutral ? -35 : -36);
  finder.Run(ioCouples);
}

void Generator::SplitForSlaveNeutral(const ZorListPtrZorAutoBasePolyLineSegmentation& iSegmentations,
                                     Segmentations& oSegmentations) const {
  oSegmentations.clear();
  for (Segmentation* const segmentation : iSegmentations) {
    const Point* const first = segmentation->GetPolyPoint(1);
    if (!first) continue;
    ZorAutoBasePolyLineSupport* const support = first->GetPolyLineSupport();
    if (!support) return ZorQelnull();
    Segmentations pieces;
    // Collision segmentations contribute their coupled stretches, and just those on side 0; on
    // another side they give no pieces. The remaining types contribute the stretches the first
    // pass left uncoupled.
    if (first->GetDraftType() != DraftLimitByCollision)
      segmentation->SplitUncoupled(pieces);
    else if (support->AsDraftSupport()->GetSide() == 0)
      segmentation->SplitCoupled(pieces);
    for (auto& piece : pieces) oSegmentations.push_back(std::move(piece));
  }
}

void Generator::GenerateForAtomicOperation(ZorAutoBaseAtomicOperation* iOperation, ZorListPtrZorAutoBaseZone& ioZones,
                                           ZorListPtrZorAutoBaseBuildableObject& ioObjects, ZorQelProgressBar* iBar, int iStep) {
  if (!iOperation || !_Tool) return ZorQelnull();
  ZorAutoBaseProgressBar ownBar(Oracle(), 100, iBar);
  ZorQelProgressBar* const bar = iBar ? &ownBar : nullptr;
  if (bar) {
    bar->AddStep(-35, 2);
    bar->AddStep(-36, 1);
    iBar->StartStepWithChildBar(iStep, bar);
  }
  Segmentations pieces;
  CreateDraftSegmentations(iOperation, pieces);
  const ZorListPtrZorAutoBasePolyLineSegmentation whole = Hold(std::move(pieces));
  ZorAutoBaseOwnCouples couples;
  FindCouples(iOperation, whole, couples, Neutral, bar);
  // With both sides the neutral couples are thinned before the split, so that the pieces for the
  // slave pass follow the couples that survive. With one side both passes come first and the
  // thinning of each kind follows.
  if (_Tool->IsBothSides()) {
    RemoveNonNearestCouples(whole, Neutral, couples);
    SplitForSlaveNeutral(whole, pieces);
    FindCouples(iOperation, Hold(std::move(pieces)), couples, SlaveNeutral, nullptr);
    RemoveNonNearestCouples(whole, SlaveNeutral, couples);
  } else {
    CollectSubSegmentations(whole, pieces);
    FindCouples(iOperation, Hold(std::move(pieces)), couples, Reflect, bar);
    RemoveNonNearestCouples(whole, Neutral, couples);
    RemoveNonNearestCouples(whole, Reflect, couples);
  }
  if (ZorAUTOOPDEBUG::IsCldMatchingDebugEnabled())
    for (int i = 1; i <= iOperation->GetNumberOfPolyLines(); i++) iOperation->GetPolyLine(i)->ShowPoints({15, 0, 0, 0});
  FreeCachedDirections(whole);

  const ZorUnstoppedStep couplesGoToZones;
  ExtractCouples extractCouples;
  CreatePolyLineExtractCouples(
      *iOperation, whole, couples,
      [this](ZorAutoBasePolyPointCouple* reference) { return _Tool->CreateExtractCouple(reference); }, extractCouples);
  // The skeleton is built from the containers of the polylines, so extracts on the parting have to
  // be settled before it. If that fails, no zone or object has been handed out yet.
  if (_Tool->IsBothSides() && !ShareExtractsOnParting(extractCouples)) return ZorQelnull();
  if (ZorAUTOOPDEBUG::IsCldMatchingDebugEnabled())
    for (const ZorAutoBasePolyLineExtractCouple* const couple : extractCouples) couple->Show({0, 15, 0});
  ZorListPtr<ZorAutoBasePolyLineExtractContainer> containers;
  for (int i = 1; i <= iOperation->GetNumberOfPolyLines(); i++)
    containers.Append(iOperation->GetPolyLine(i)->GetExtractContainer());
  ZorAutoBaseSkeleton skeleton(Oracle());
  ZorAutoBaseSkeletonBuilder(Oracle()).CreateSkeleton(containers, extractCouples, skeleton);
  CreateZones(*iOperation, skeleton, ioZones, ioObjects);
}

// Makes couples that meet on side 0 refer to the extract held by the polyline's own container,
// instead of an equal one beside it. It returns false when an extract or its support is lacking,
// or when the container has no counterpart.
bool Generator::ShareExtractsOnParting(const ExtractCouples& iCouples) const {
  for (ZorAutoBasePolyLineExtractCouple* const couple : iCouples)
    for (const int side : {-1, 1}) {
      ZorAutoBasePolyLineExtract* const extract = couple->GetExtract(side);
      ZorAutoBasePolyLineSupport* const support = extract ? extract->GetSupport() : nullptr;
      if (!support) return false;
      if (support->AsDraftSupport()->GetSide() != 0) continue;
      ZorListPtrZorAutoBasePolyLineExtract known;
      extract->GetPolyLine()->GetExtractContainer()->GetExtracts(known);
      if (known.Locate(extract)) continue;
      int first = 0, last = 0;
      extract->GetIndexRange(first, last);
      // Equality means the same index range. An extract over 4 to 9 is replaced by the container's
      // one over 4 to 9; if the container has just 4 to 8, the search fails.
      const auto same = std::ranges::find_if(known, [&](const ZorAutoBasePolyLineExtract* one) {
        int oneFirst = 0, oneLast = 0;
        one->GetIndexRange(oneFirst, oneLast);
        return oneFirst == first && oneLast == last;
      });
      if (same == known.end()) return false;
      // The two calls number the sides differently: GetExtract takes 1 and -1, SetExtract takes 1
      // and 2.
      couple->SetExtract(side == 1 ? 1 : 2, *same);
    }
  return true;
}

void Generator::CreateZones(ZorAutoBaseAtomicOperation& iOperation, const ZorAutoBaseSkeleton& iSkeleton,
                            ZorListPtrZorAutoBaseZone& ioZones, ZorListPtrZorAutoBaseBuildableObject& ioObjects) const {
  ZorAutoBaseBuildableObjectsInstanciator instanciator(Oracle());
  ZorAutoDraftZoneCreatorSet creators(Oracle(), &instanciator);
  ZorListPtr<ZorAutoBaseTrack> tracks;
  ZorListPtrZorAutoBaseZone zones;
  if (_Tool->IsBothSides()) {
    // Side 1 works with body 2 and side -1 with body 3, each together with body 1. Both passes add
    // to the same zones and tracks, which the linking further down needs in order to find partners
    // across the parting.
    for (const int side : {1, -1}) {
      ZorListPtrZorPersistentBody bodies(iOperation.GetBody(side == 1 ? 2 : 3));
      bodies.Append(iOperation.GetBody(1));
      creators.SetBodyOfCreatorsDraft(bodies);
      creators.SetSideFilter(side);
      creators.CreateZones(&iSkeleton, zones, tracks, ioObjects);
    }
  } else {
    creators.SetBodyOfCreatorsDraft(iOperation.GetBody(1));
    creators.CreateZones(&iSkeleton, zones, tracks, ioObjects);
  }
  ioObjects.Append(tracks);
  ioObjects.Append(zones);
  ioZones.Append(zones);
  if (!_Tool->IsBothSides()) return;

  // A draft that follows the one beyond the parting has to know it.
  ZorListPtr<ZorAutoDraftLinearZone> onPlus, onMinus;
  ZorListPtr<ZorAutoDraftPartingFittedTrack> fitted;
  // Zero stands for a zone without draft couple or support as well as for side 0. Such zones enter
  // neither list and cannot be found as partners.
  const auto sideOf = [](const ZorAutoDraftLinearZone* zone) {
    ZorAutoBasePolyLineSupport* const support = zone->GetDraftCouple() ? zone->GetDraftCouple()->GetDraftSupport() : nullptr;
    return support ? support->AsDraftSupport()->GetSide() : 0;
  };
  for (ZorAutoBaseZone* const zone : zones) {
    ZorAutoBaseLinearZone* const linear = zone->AsLinearZone();
    ZorAutoDraftLinearZone* const ofDraft = linear ? linear->AsDraftLinearZone() : nullptr;
    if (!ofDraft) continue;
    if (ofDraft->GetPartingFittedTrack())
      fitted.Append(ofDraft->GetPartingFittedTrack());
    else if (const int side = sideOf(ofDraft); side != 0)
      (side == 1 ? onPlus : onMinus).Append(ofDraft);
  }
  // A fitted track looks for its partner on the side opposite to its own zone. Zones that carry a
  // fitted track were not put in the two lists, so one of them cannot serve as partner for
  // another. By now the zones and objects have already been passed to the caller.
  for (ZorAutoDraftPartingFittedTrack* const track : fitted)
    if (!track->GetLinearZone() || !track->FindLinearZone(sideOf(track->GetLinearZone()) == 1 ? onMinus : onPlus))
      return ZorQelnull();
}

// How far apart they are across the pulling direction, but for what the draft itself needs.
void Generator::OnNearestSegmentation(double& ioSquareDistance, int iPosition, const Couples& iCouples, Point* iPoint) {
  const ZorAutoBasePolyPointCouple* const couple = iCouples.GetOrNull(iPosition);
  ZorMathVector way;
  if (!couple || !_Tool || !couple->GetVectorToOtherPoint(iPoint, way)) return ZorQelnull();
  const double height = std::abs(way * _Tool->GetPullingDirection());
  // Removes the height from the squared distance, then subtracts the offset the draft angle gives
  // over that height. For 25 with height 3 the sideways distance is 4; at 45 degrees the draft
  // needs 3, so 1 is written back, as a length and not a square. The clamp at 0 keeps rounding
  // from feeding a negative number to the root.
  ioSquareDistance = std::abs(std::sqrt(std::max(ioSquareDistance - height * height, 0.)) -
                              height * std::tan(_Tool->GetDraftAngle() * ZorDegreeToRadian));
}

// Couples are neither thinned nor turned into zones here, and the one-sided sequence of passes is
// used whatever the tool drafts. The same three scans gather the polylines of all operations.
void Generator::ComputePreviewScans(ZorListPtr<ZorAutoBaseScan>& oScans) {
  constexpr const char* names[] = {"NeutralDraftWire", "ReflectDraftWire", "LimitingWire"};
  oScans.Empty();
  for (const int type : {1, 2, 3}) oScans.Append(new ZorAutoBaseScan(static_cast<ZorAutoBaseScan::ScanType>(type)));
  for (ZorAutoBaseAtomicOperation* const operation : GetAtomicOperations()) {
    Segmentations pieces;
    CreateDraftSegmentations(operation, pieces);
    const ZorListPtrZorAutoBasePolyLineSegmentation whole = Hold(std::move(pieces));
    ZorAutoBaseOwnCouples couples;
    FindCouples(operation, whole, couples, Neutral, nullptr);
    CollectSubSegmentations(whole, pieces);
    FindCouples(operation, Hold(std::move(pieces)), couples, Reflect, nullptr);
    for (int i = 1; i <= operation->GetNumberOfPolyLines(); i++) operation->GetPolyLine(i)->FillPreviewScans(oScans, nullptr);
  }
  // Lists count from one and the names from zero. The names stand in the order of scan types 1, 2
  // and 3 and have to stay in step with them.
  if (ZorAUTOOPDEBUG::IsDumpPreviewEnabled())
    for (int i = 1; i <= oScans.Size(); i++) oScans[i]->GenerateCode(ZorQelOutput::GetOut(), names[i - 1]);
}
