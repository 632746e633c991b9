/*
 * Cuts the poly line around a corner into sections by the draft type of its points, gives them
 * strips where it can, and groups the strips into sub-sectors. CreateSubSectors drives it:
 * FindTrackEnd examines the strips on both sides, SplitIntoSections fills bounds and types,
 * CreateSubSubSectors makes the strips, and their ends, gaps and boundaries are settled before
 * they are split. Sections holds parallel lists that these steps share, so section numbers shift
 * whenever one is removed or inserted. A single section between two strips that both go on is
 * handled by CreateSubSubSectorFromLinearZones instead.
 */
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoDraft/ZorAutoDraftHardZone.h"
#include "AutoDraft/ZorAutoDraftHardZoneConstructor.h"
#include "AutoDraft/ZorAutoDraftLinearZone.h"
#include "AutoDraft/ZorAutoDraftLinearZoneInit.h"
#include "AutoDraft/ZorAutoDraftPolyLineExtractCouple.h"
#include "AutoDraft/ZorAutoDraftPolyhedron.h"
#include "AutoDraft/ZorAutoDraftRibbonDrafter.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "DraftZoneTools.h"
#include "search/ZorPointSolutions.h"
#include "stream/ZorQelVersionLevel.h"

// How the line round a corner is taken apart.

using HardZoneConstructor = ZorAutoDraftHardZoneConstructor;

static constexpr int ExistingDraft = 3;  // the type of such sections, beside those of points

// The caller fills Link, and FindTrackEnd derives Zone, ZoneEnd and GoesOn from it. Origin is
// computed only where GoesOn is true and means nothing otherwise.
struct HardZoneConstructor::TrackEnd {
  ZorAutoBaseLinkTrack* Link = nullptr;
  ZorAutoDraftLinearZone* Zone = nullptr;
  int ZoneEnd = 0;
  bool GoesOn = false;  // its strip hangs from the same line
  ZorMathPoint Origin;
};

// Sections and what lies on them; they count from 1. A gap has no sub-sub-sector.
class HardZoneConstructor::Sections {
 public:
  using Pointer = std::unique_ptr<SubSubSector>;
  // Section i runs from Bounds[i] to Bounds[i + 1], so there is one more bound than there are
  // types, and neighbouring sections share a point.
  explicit Sections(const ZorAutoBasePolyLineExtractTrack& iTrack) { iTrack.GetPolyPoints(AllPoints); }

  int Size() const { return Types.Size(); }
  // Null for a gap and also for a number outside the range, so callers may ask for i - 1 and i + 1
  // without a check. Set, Take and the flag methods have no such check and need a valid number.
  SubSubSector* Get(int i) const { return i >= 1 && i <= Size() ? _Sectors[Place(i)].get() : nullptr; }
  void Set(int i, Pointer iSector) { _Sectors[Place(i)] = std::move(iSector); }
  // Sizes the strips and flags after Types, so it has to run once the sections are known and
  // before the first Set. Strips held until then are destroyed.
  void Reset() {
    _Sectors.clear();
    _Sectors.resize(static_cast<std::size_t>(Size()));
    _Flags.assign(_Sectors.size(), false);
  }
  void Flag(int i) { _Flags[Place(i)] = true; }
  bool IsFlagged(int i) const { return _Flags[Place(i)]; }
  // The bound that goes is the start of the section, so the section before it grows over its
  // points: removing section 2 from bounds 1, 4, 6, 9 leaves 1, 6, 9, and section 1 now ends at 6.
  void RemoveAt(int i) {
    _Sectors.erase(_Sectors.begin() + (i - 1));
    _Flags.erase(_Flags.begin() + (i - 1));
    Types.RemoveAt(i);
    Bounds.RemoveAt(i);
  }
  // The gap has no length, as its start and end are the same point: a gap at 2 in bounds 1, 4, 9
  // gives 1, 4, 4, 9. The former section 2 becomes section 3.
  void InsertGap(int i) {
    _Sectors.insert(_Sectors.begin() + (i - 1), nullptr);
    _Flags.insert(_Flags.begin() + (i - 1), false);
    Types.Insert(i, DraftLimitByCollision);
    Bounds.Insert(i + 1, Bounds[i]);
  }
  // Leaves the slot empty, so the section looks like a gap afterwards.
  Pointer Take(int i) { return std::move(_Sectors[Place(i)]); }
  const ZorAutoDraftRibbon* GetRibbon(int i) const { return Get(i) ? Get(i)->GetRibbon() : nullptr; }
  bool IsReflect(int i) const { return GetRibbon(i) && Get(i)->GetRibbon()->AsReflectRibbon(); }
  bool IsNeutral(int i) const { return GetRibbon(i) && Get(i)->GetRibbon()->AsNeutralRibbon(); }

  Points AllPoints;
  ZorRawCollint Bounds, Types;

 private:
  static std::size_t Place(int i) { return static_cast<std::size_t>(i) - 1; }
  std::vector<Pointer> _Sectors;
  std::vector<bool> _Flags;
};

namespace {

// Where a line only touches an edge, or a face, the strip of that still needs a section.
class SectionRefinement {
 public:
  SectionRefinement(ZorTopOracle* iOracle, const ZorListPtr<ZorAutoBasePolyPoint>& iPoints, ZorRawCollint& ioBounds,
                    ZorRawCollint& ioTypes)
      : _Oracle(iOracle), _Points(iPoints), _Bounds(ioBounds), _Types(ioTypes) {}
  void Run();
  void RunAsBefore();  // in older versions

 private:
  // Yields DraftTypeNone beyond either end of the line, which lets the refinements look at both
  // neighbours of a point without testing the range.
  int GetTypeAt(int i) const { return _Points.GetOrNull(i) ? _Points[i]->GetDraftType() : DraftTypeNone; }
  ZorListPtrZorEdge GetEdgesAt(int i) const {
    ZorListPtrZorEdge edges;
    if (_Points.GetOrNull(i) && _Points[i]->GetUVWContextSet()) _Points[i]->GetUVWContextSet()->GetEdges(edges);
    return edges;
  }
  bool IsTransition(int i) const { return _Points[i]->IsDraftEdgeTransition(_Oracle); }
  // A section between the bound and a point that may be the same. The bound moves behind it.
  void Insert(int& ioBound, int iType, int iPoint) {
    // With bounds 1, 5, 9 and bound 2, point 4 gives 1, 4, 5, 9 and point 6 gives 1, 5, 6, 9. In
    // both cases the new section is number 2, and the increment makes the caller's loop go on
    // behind it instead of treating it again.
    _Types.Insert(ioBound, iType);
    _Bounds.Insert(iPoint < _Bounds[ioBound] ? ioBound : ioBound + 1, iPoint);
    ++ioBound;
  }
  void InsertStep(int& ioBound, int iDirection) {
    // If the neighbouring bound already lies one point away, a section covers exactly this step
    // and no second one is inserted.
    const int next = _Bounds[ioBound] + iDirection;
    if (_Bounds[ioBound + iDirection] != next) Insert(ioBound, DraftLimitOnSharpEdge, next);
  }

  ZorTopOracle* _Oracle;
  const ZorListPtr<ZorAutoBasePolyPoint>& _Points;
  ZorRawCollint &_Bounds, &_Types;
};

// Visits the inner bounds only, as the first and last have a section on one side. The size is read
// anew in each round because insertions lengthen the list.
void SectionRefinement::Run() {
  for (int bound = 2; bound < _Bounds.Size(); ++bound) {
    const int at = _Bounds[bound];
    if (GetTypeAt(at) == DraftLimitByAngle) {
      // A lone angle point between two collision points would otherwise belong to no section of
      // its own type, so it gets one without length.
      if (_Oracle->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP3) && GetTypeAt(at - 1) == DraftLimitByCollision &&
          GetTypeAt(at + 1) == DraftLimitByCollision)
        Insert(bound, DraftLimitByAngle, at);
      continue;
    }
    const bool isBeforeOnEdge = GetTypeAt(at - 1) == DraftLimitOnSharpEdge,
               isAfterOnEdge = GetTypeAt(at + 1) == DraftLimitOnSharpEdge;
    if (GetTypeAt(at) != DraftLimitOnSharpEdge || (isBeforeOnEdge && isAfterOnEdge)) continue;
    // What remains after the subtraction are edges that the line touches at this point without
    // following them to a neighbour on a sharp edge. If the one left over also occurs at the other
    // neighbour, the section covers the step there; two left over at a transition get a section
    // without length.
    ZorListPtrZorEdge edges = GetEdgesAt(at);
    if (isBeforeOnEdge) edges.Remove(GetEdgesAt(at - 1));
    if (isAfterOnEdge) edges.Remove(GetEdgesAt(at + 1));
    if (edges.Size() == 1 && GetEdgesAt(at - 1).Locate(edges[1]))
      InsertStep(bound, -1);
    else if (edges.Size() == 1 && GetEdgesAt(at + 1).Locate(edges[1]))
      InsertStep(bound, 1);
    else if (edges.Size() == 2 && IsTransition(at))
      Insert(bound, DraftLimitOnSharpEdge, at);
  }
}

// Only where both neighbours lie beside the edge, or where three edges meet.
void SectionRefinement::RunAsBefore() {
  for (int bound = 2; bound < _Bounds.Size(); ++bound) {
    const int at = _Bounds[bound];
    if (GetTypeAt(at) != DraftLimitOnSharpEdge) continue;
    // Ends the whole run, not just this bound; sections inserted so far stay.
    if (!AreThere(_Points.GetOrNull(at - 1), _Points.GetOrNull(at + 1))) return;
    const int before = GetTypeAt(at - 1), after = GetTypeAt(at + 1);
    const ZorListPtrZorEdge edges = GetEdgesAt(at);
    if (before != DraftLimitOnSharpEdge && after != DraftLimitOnSharpEdge) {
      // The edge has to be shared with exactly one neighbour, and that side gets the step. Shared
      // with both or with neither, it gives no clear direction and nothing is inserted.
      ZorListPtrZorEdge sharedBefore = edges, sharedAfter = edges;
      sharedBefore.Intersect(GetEdgesAt(at - 1));
      sharedAfter.Intersect(GetEdgesAt(at + 1));
      if (sharedBefore.Size() == 1 && sharedAfter.Size() == 0)
        InsertStep(bound, -1);
      else if (sharedBefore.Size() == 0 && sharedAfter.Size() == 1)
        InsertStep(bound, 1);
    } else if (before + after == DraftLimitOnSharpEdge + DraftLimitByCollision) {
      // At least one neighbour is on a sharp edge in this branch, so the sum above can only match
      // if the other is a collision point.
      if (edges.Size() == 3 && IsTransition(at)) Insert(bound, DraftLimitOnSharpEdge, at);
    }
  }
}

}  // namespace

// A new section starts at each marked point and takes the type of the last point before its end.
// With nine points and marks at 4 and 6 the bounds are 1, 4, 6, 9 and the types come from points
// 3, 5 and 9. If the last point is marked too, the final section has no length.
void HardZoneConstructor::SplitIntoSections(const ZorAutoBasePolyLineExtractTrack* iTrack, ZorRawCollint& oBounds,
                                            ZorRawCollint& oTypes) const {
  Points points;
  iTrack->GetPolyPoints(points);
  // Both lists stay empty then, which CreateSubSectors recognises by a size of 0.
  if (points.Size() == 0 || points.Locate(nullptr)) return ZorQelnull();
  oBounds.Append(1);
  for (int i = 2; i <= points.Size(); ++i) {
    if (!points[i]->IsDraftMarked()) continue;
    oTypes.Append(points[i - 1]->GetDraftType());
    oBounds.Append(i);
  }
  oTypes.Append(points[points.Size()]->GetDraftType());
  oBounds.Append(points.Size());
  SectionRefinement refinement(Oracle(), points, oBounds, oTypes);
  if (Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_PreProcessUpgrade))
    refinement.Run();
  else if (Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_MissingSubSubSectors))
    refinement.RunAsBefore();
  if (!Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP4)) return;
  // Runs after the refinement, which compares with the types of the points and does not know
  // ExistingDraft. The first two points of the section must both carry the draft flag, and the
  // size test keeps the second within the list.
  for (int i = 1; i <= oTypes.Size(); ++i)
    if (oTypes[i] == DraftLimitOnSharpEdge && oBounds[i] < points.Size() && points[oBounds[i]]->GetDraftFlag() &&
        points[oBounds[i] + 1]->GetDraftFlag())
      oTypes[i] = ExistingDraft;
}

// Crosses the link track to the strip behind it. A neighbour that is no draft strip, has no draft
// side, or has no extract beyond this end of the track is a failure, not a gap.
bool HardZoneConstructor::FindTrackEnd(const ZorAutoBasePolyLineExtractTrack& iTrack, int iEnd, TrackEnd& ioEnd) const {
  const ZorAutoBaseLinkTrack* const opposite = ioEnd.Link ? ioEnd.Link->GetOppositeTrack() : nullptr;
  ZorAutoBaseZone* const zone = opposite ? opposite->GetZone() : nullptr;
  ZorAutoBaseLinearZone* const linear = zone ? zone->AsLinearZone() : nullptr;
  ioEnd.Zone = linear ? linear->AsDraftLinearZone() : nullptr;
  const ZorAutoBasePolyLineExtract* const beyond = iTrack.GetNeighbourExtract(iEnd);
  if (!AreThere(ioEnd.Zone, beyond) || ioEnd.Zone->GetDraftSide() == 0) return false;
  ioEnd.ZoneEnd = linear->GetEndOfLinkTrack(opposite);
  // The strip goes on if the line on its draft side is the very extract that follows this track.
  // Otherwise it hangs from another line, and the end section gets no strip from it.
  ioEnd.GoesOn = ioEnd.Zone->GetDraftCouple()->GetExtract(ioEnd.Zone->GetDraftSide()) == beyond;
  return true;
}

HRESULT HardZoneConstructor::ComputeSubSectorOriginData(ZorAutoBaseThreadContext* iContext, const ZorAutoDraftLinearZone* iZone,
                                                        int iEnd, ZorMathPoint& oOrigin) const {
  const int side = iZone->GetDraftSide();
  ZorAutoDraftCutRibbon* const cutRibbon = iZone->GetCutRibbon();
  if (!AreThere(cutRibbon)) return E_FAIL;
  const ZorAutoBaseGeoTrackBag* const beyond = cutRibbon->GetSideObject(iEnd);
  const ZorAutoBaseGeoTrack* const line = beyond ? beyond->GetSideGeoTrack(side) : nullptr;
  const ZorPersistentBody* const body = cutRibbon->GetOutsideBody(iEnd);
  StripLineEnd ends[2];
  if (!AreThere(body) || !FindStripLineEnds(line, iContext, body, ends)) return E_FAIL;
  // The line's ends are chosen by the product of side and end: equal signs, such as -1 and -1,
  // take the first, and different signs take the second.
  oOrigin = ends[side * iEnd == 1 ? 0 : 1].Vertex->GetMathPoint();
  return S_OK;
}

HRESULT HardZoneConstructor::ComputeSubSectorOriginDataForNewlyCreatedRibbon(ZorAutoBaseThreadContext* iContext,
                                                                             const ZorAutoDraftRibbon* iRibbon,
                                                                             const ZorMathPoint& iPoint,
                                                                             ZorMathPoint& oOrigin) const {
  const ZorAutoBaseGeoTrack* const line = iRibbon->GetSideGeoTrack();
  if (!line || !AreThere(iRibbon->GetBody())) return E_FAIL;
  ZorListPtrZorCell edges;
  line->GetEdgesInContainer(iContext, iRibbon->GetBody(), edges);
  // Keeps the closest point over all edges of the line, each searched only within its own limits.
  // If no edge yields a point, the distance stays infinite, oOrigin is left as it was and the call
  // fails.
  double nearest = ZorMathInfinite;
  for (const ZorCell* const cell : edges) {
    const auto* const edge = static_cast<const ZorEdge*>(cell);
    ZorPointOnCurveSearch search(iContext->GetFactory(), iPoint, edge->GetEdgeCurve(), ZorPointSearch::Nearest);
    search.SetLimits(edge->GetLimits());
    search.Run();
    if (search.GetNumberOfPoints() == 0 || search.GetDistance() >= nearest) continue;
    nearest = search.GetDistance();
    oOrigin = edge->GetEdgeCurve()->Eval(search.GetParam()).Point;
  }
  return nearest < ZorMathInfinite ? S_OK : E_FAIL;
}

// Where one strip passes from zone to zone, the higher one's is used. At the other zone it ends where that begins.
std::unique_ptr<HardZoneConstructor::SubSubSector> HardZoneConstructor::CreateSubSubSectorFromLinearZones(
    ZorAutoBaseThreadContext* iContext, const TrackEnd (&iEnds)[2]) const {
  // At equal heights the second zone supplies the strip. The side passed to the sub-sub-sector
  // follows the choice: 1 for the first zone, -1 for the second.
  const bool isFirstHigher = iEnds[0].Zone->GetDraftCouple()->GetSkinHeight() > iEnds[1].Zone->GetDraftCouple()->GetSkinHeight();
  const TrackEnd &own = iEnds[isFirstHigher ? 0 : 1], &other = iEnds[isFirstHigher ? 1 : 0];
  auto sector = std::make_unique<SubSubSector>(Oracle(), iContext, own.Zone, isFirstHigher ? 1 : -1);
  sector->SetOrigin(own.Origin);
  ZorPersistentBody* element = nullptr;
  ZorDomain* domain = nullptr;
  ZorAutoBaseLinearZoneInit* const init = other.Zone->GetLinearZoneInit(other.ZoneEnd);
  if (init) init->GetCuttingElement(element, domain);
  if (!AreThere(element, domain)) return nullptr;
  // Has to be set before ComputeSplitBody, which cuts the strip with it. The edge left by that cut
  // is read below as CutEdge.
  sector->GetEnd().CuttingBody.reset(MakeBodyWith(iContext, domain));
  if (sector->ComputeSplitBody(MakeJournal(Oracle())) != S_OK) return nullptr;
  sector->GiveEndGeoTrack(own.Link);

  ZorAutoBaseGeoTrack* const geoTrack =
      other.Zone->GetCutRibbon() ? other.Zone->GetCutRibbon()->GetEndGeoTrack(other.ZoneEnd) : nullptr;
  ZorListPtrZorPersistentEdge edges;
  if (geoTrack) geoTrack->GetPersistentEdges(edges);
  const ZorEdge* const known =
      edges.Size() == 1 ? edges[1]->GetEdgeRepresentation(iContext, other.Zone->GetCutRibbon()->GetInsideBody()) : nullptr;
  ZorEdge* const cut = sector->GetEnd().CutEdge;
  if (!known || !cut) return nullptr;
  // The cut edge and the end edge of the other strip are the same border. Adding the cut as a
  // representation of the existing persistent edge lets the corner and that strip share it instead
  // of having two edges in one place.
  if (cut != known) {
    const ZorMathPoint start = cut->GetStartVertex()->GetMathPoint();
    // The cut may run against the known edge. If its start lies nearer to the known end than to
    // the known start, the orientation is reversed.
    const bool runsAlong =
        start.DistanceTo(known->GetStartVertex()->GetMathPoint()) <= start.DistanceTo(known->GetEndVertex()->GetMathPoint());
    int side = 1;
    edges[1]->GetEdgeRepresentation(iContext, other.Zone->GetCutRibbon()->GetInsideBody(), &side);
    edges[1]->SetRepresentationInContainer(iContext, sector->GetSplitBody(), cut, runsAlong ? side : -side);
  }
  other.Link->SetGeoTrack(geoTrack);
  return sector;
}

// Strips of both zones at the ends, new ones between.
bool HardZoneConstructor::CreateSubSubSectors(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal* ioCellsJournal,
                                              const ZorAutoBasePolyLineExtractTrack& iTrack, const TrackEnd (&iEnds)[2],
                                              double iLength, Sections& ioSections) {
  const int count = ioSections.Size();
  const auto useZone = [&](int section, const TrackEnd& end, int side) {
    auto sector = std::make_unique<SubSubSector>(Oracle(), iContext, end.Zone, side);
    sector->SetOrigin(end.Origin);
    ioSections.Set(section, std::move(sector));
  };
  if (iEnds[0].GoesOn) useZone(1, iEnds[0], 1);
  const ZorAutoDraftRibbonDrafter drafter(Oracle());
  // Only inner sections get new ribbons. The first and last can have none but the strip of the
  // neighbouring zone and are gaps where that does not go on.
  for (int i = 2; i < count; ++i) {
    std::unique_ptr<ZorAutoDraftRibbon> ribbon;
    if (drafter.CreateSectionRibbon(i, ioSections.Bounds, ioSections.Types, &iTrack, _Tool, iLength, 1, ribbon) != S_OK)
      return false;
    // No ribbon is no error: the section stays a gap.
    if (!ribbon) continue;
    // The sub-sub-sector gets a bare pointer, so the ribbon must live on in _Ribbons for as long
    // as the sector is used.
    _Ribbons.push_back(std::move(ribbon));
    // Between two reflect lines an edge may be too steep for a strip.
    const bool mayBeNone = ioSections.Types[i - 1] == DraftLimitByAngle && ioSections.Types[i + 1] == DraftLimitByAngle;
    // An invalid ribbon is accepted between two reflect lines, and its section is still filled;
    // ComputeEnds takes a neutral one without a body out again. For ExistingDraft the validity is
    // not even asked, as that section is dropped later.
    if (ioSections.Types[i] != ExistingDraft && !_Ribbons.back()->IsValid(iContext, ioCellsJournal) && !mayBeNone) return false;
    ioSections.Set(i, std::make_unique<SubSubSector>(Oracle(), iContext, _Ribbons.back().get(), _Tool));
  }
  const bool isOnce = count == 2 || !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_AlmostTotalHardZone);
  // When the same zone goes on at both ends, its strip was already placed in section 1. With two
  // sections, or in older versions, it is not used a second time, and the last section stays a
  // gap.
  if (iEnds[1].GoesOn && !(iEnds[0].GoesOn && iEnds[0].Zone == iEnds[1].Zone && isOnce)) useZone(count, iEnds[1], -1);

  int lastGap = 0;
  for (int i = 1; i <= count; ++i)
    if (!ioSections.Get(i)) lastGap = i;
  // Finds the first strip of each run that lies between two gaps. Such a run touches neither end
  // of the track, so no neighbouring zone has given it an origin, and one is computed on its own
  // ribbon.
  for (int i = 2; i < lastGap; ++i) {
    if (!ioSections.Get(i) || ioSections.Get(i - 1)) continue;
    // The point halfway along the section, rounded down: bounds 4 and 7 give 5. A collision point
    // there is passed over for the one behind it.
    const int middle = (ioSections.Bounds[i] + ioSections.Bounds[i + 1]) / 2;
    const ZorAutoBasePolyPoint* point = ioSections.AllPoints.GetOrNull(middle);
    if (point && point->GetDraftType() == DraftLimitByCollision) point = ioSections.AllPoints.GetOrNull(middle + 1);
    if (!AreThere(point)) return false;
    ZorMathPoint place, origin;
    point->GetPoint(place);
    if (ComputeSubSectorOriginDataForNewlyCreatedRibbon(iContext, ioSections.GetRibbon(i), place, origin) != S_OK) {
      Trace("#t : Unable to compute newly created ribbon origin data");
      return false;
    }
    ioSections.Get(i)->SetOrigin(origin);
  }
  return true;
}

// The ends of all strips; a sharp edge between two reflect lines that needs none goes.
bool HardZoneConstructor::ComputeEnds(ZorAutoBaseThreadContext* iContext, Sections& ioSections) const {
  const auto& [points, bounds] = std::tie(ioSections.AllPoints, ioSections.Bounds);
  // Reflect strips come first, because the neutral ones are given their neighbours and the test
  // for needless sections reads the end vertices.
  for (int i = 1; i <= ioSections.Size(); ++i)
    if (ioSections.IsReflect(i) && ComputeReflectEndData(iContext, points, bounds[i], bounds[i + 1], ioSections.Get(i)) != S_OK)
      return false;
  const bool knowsEdges = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_MissingSubSubSectors);
  for (int i = 1; knowsEdges && i <= ioSections.Size(); ++i)
    if (ioSections.IsNeutral(i) && ComputeNeutralEndData(points, bounds[i], bounds[i + 1], ioSections.Get(i - 1),
                                                         ioSections.Get(i), ioSections.Get(i + 1)) != S_OK)
      return false;
  for (int i = 2; i < ioSections.Size();) {
    if (ioSections.IsReflect(i - 1) && ioSections.IsNeutral(i) && ioSections.IsReflect(i + 1)) {
      ZorListPtrZorEdge edges;
      ioSections.GetRibbon(i)->GetPropagatedEdges(edges);
      if (!ioSections.GetRibbon(i)->GetBody() ||
          !IsNeutralBetweenReflectsNeeded(iContext, ioSections.Get(i - 1)->GetEnd().Vertex,
                                          ioSections.Get(i + 1)->GetStart().Vertex, edges)) {
        // The strips may go on along the edge, but end with the reflect lines.
        for (const int end : {1, -1}) {
          // For end 1 this is the strip before the section and the point before its start, for end
          // -1 the strip and the point behind it. A section from 4 to 6 thus looks at points 3 and
          // 7.
          const int bound = bounds[end > 0 ? i : i + 1], inner = bound - end;
          if (points[bound]->GetDraftType() == DraftLimitOnSharpEdge && points.GetOrNull(inner) &&
              points[inner]->GetDraftType() == DraftLimitByAngle && points[inner]->GetUVWContextSet() &&
              ComputeReflectEnd(iContext, points, inner, *ioSections.Get(i - end), end) != S_OK)
            return false;
        }
        // The neighbours take over the edges before the section is removed, as the numbers shift
        // afterwards. The index is not advanced, so the section that moves into this place is
        // tested as well.
        ioSections.Get(i - 1)->GetEnd().Edges = edges;
        ioSections.Get(i + 1)->GetStart().Edges = edges;
        ioSections.RemoveAt(i);
        continue;
      }
    }
    ++i;
  }
  return true;
}

// Reflect lines that turn outwards without meeting leave a gap. Where they meet at a tip there is none, though the track is
// rounded off beside it.
void HardZoneConstructor::InsertReflectCorners(Sections& ioSections) const {
  const auto meets = [&](const SubSubSector::End& before, const SubSubSector::End& behind) {
    return before.Vertex && behind.Vertex &&
           before.Vertex->GetMathPoint().DistanceTo(behind.Vertex->GetMathPoint()) <= Oracle()->Tolerance().Length();
  };
  // Runs backwards so that a removal does not shift the sections still to be visited.
  for (int i = ioSections.Size() - 1; i > 1; --i)
    if (!ioSections.Get(i) && ioSections.IsReflect(i - 1) && ioSections.IsReflect(i + 1) &&
        meets(ioSections.Get(i - 1)->GetEnd(), ioSections.Get(i + 1)->GetStart()))
      ioSections.RemoveAt(i);
  for (int i = 2; i <= ioSections.Size(); ++i) {
    if (!ioSections.IsReflect(i - 1) || !ioSections.IsReflect(i)) continue;
    const SubSubSector::End &before = ioSections.Get(i - 1)->GetEnd(), &behind = ioSections.Get(i)->GetStart();
    if (!before.Vertex || !behind.Vertex || meets(before, behind)) continue;
    ZorMathVector normals[2], rulings[2];
    // Without a lean at both ends the turn is unknown, and the strips stay joined.
    if (!LeanAt(before.Vertex->GetMathPoint(), before.Direction, normals[0], rulings[0]) ||
        !LeanAt(behind.Vertex->GetMathPoint(), behind.Direction, normals[1], rulings[1]))
      continue;
    const double turn = (normals[0] ^ rulings[0]).GetAngleTo(normals[1] ^ rulings[1], _Tool->GetPullingDirection());
    // A turn below half a circle, measured about the pulling direction, gets the gap. After the
    // insertion the second strip is at i + 1, and the extra increment makes the loop go on with
    // that strip and its successor.
    if (turn < ZorPI) ioSections.InsertGap(i++);
  }
}

// Beside the ground a strip from a sharp edge may run into its own support. Older versions look whether that is steep there.
bool HardZoneConstructor::FlagSections(Sections& ioSections) const {
  if (!Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_MissingSubSubSectors)) return true;
  // The limit for steepness is the cosine of the draft angle less the angular tolerance, so a face
  // that leans by just the draft angle does not count as steep. A place without a normal does not
  // count either.
  const double level = std::cos(_Tool->GetDraftAngle() * ZorDegreeToRadian) - Oracle()->Tolerance().Angle();
  const auto isSteep = [&](const ZorAutoBaseUVContext& place) {
    ZorMathVector normal;
    return place.GetNormal(normal) == S_OK && -_Tool->GetMode() * (normal * _Tool->GetPullingDirection()) < level;
  };
  const bool isNewer = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP2);
  for (int i = 1; i < ioSections.Size(); ++i) {
    if (ioSections.Types[i] + ioSections.Types[i + 1] != DraftLimitByCollision + DraftLimitOnSharpEdge) continue;
    // The flag goes to the section with the strip: i if it has one, otherwise i + 1. The collision
    // point is then sought on the other side, so for bound 6 it is point 7 in the first case and
    // point 5 in the second.
    const int next = ioSections.Get(i) ? 0 : 1, bound = ioSections.Bounds[i + 1];
    const ZorAutoBasePolyPoint* point = ioSections.AllPoints[bound];
    if (point->GetDraftType() != DraftLimitByCollision) point = ioSections.AllPoints.GetOrNull(bound + 1 - 2 * next);
    if (!point || !AreThere(point->GetUVWContextSet())) return false;
    const auto& places = point->GetUVWContextSet()->GetUVContexts();
    // One place alone means that no further support meets here. Newer versions flag as soon as
    // there are several, older ones only if one of them is steep.
    if (places.size() > 1 && (isNewer || std::ranges::any_of(places, isSteep))) ioSections.Flag(i + next);
  }
  return true;
}

// A section along a face that leans already has no strip. Its neighbours close themselves against that face.
bool HardZoneConstructor::RemoveExistingDrafts(Sections& ioSections) const {
  for (int i = ioSections.Size() - 1; i >= 2; --i) {
    if (ioSections.Types[i] != ExistingDraft) continue;
    SubSubSector* const sector = ioSections.Get(i);
    if (!AreThere(sector)) return false;
    ZorListPtrZorEdge edges;
    ZorListPtrZorFace faces;
    // Keeps only the edges and faces common to all points of the section, starting with those of
    // the first. A face touched at a single point thus drops out.
    for (int point = ioSections.Bounds[i]; point <= ioSections.Bounds[i + 1]; ++point) {
      const ZorAutoBaseUVWContextSet* const places =
          ioSections.AllPoints[point] ? ioSections.AllPoints[point]->GetUVWContextSet() : nullptr;
      if (!AreThere(places)) return false;
      ZorListPtrZorEdge ofPoint;
      ZorListPtrZorFace facesOfPoint;
      places->GetEdges(ofPoint);
      places->GetFaces(facesOfPoint);
      if (point == ioSections.Bounds[i]) {
        edges = ofPoint;
        faces = facesOfPoint;
      }
      edges.Intersect(ofPoint);
      faces.Intersect(facesOfPoint);
    }
    ZorListPtrZorPersistentFace drafts;
    for (const ZorFace* const face : faces)
      drafts.Append(ZorPersistentFace::GetPersistentFaceListFromZorFace(Oracle()->GetPersistentCellFactory(), face));
    drafts.Intersect(_Tool->GetExistingDraftFaces());
    // Several faces may lead to the same persistent face, which must count once for the test
    // below. Anything but exactly one edge and one drafted face leaves it open what the neighbours
    // should close against, and fails.
    drafts.RemoveDuplicates();
    if (edges.Size() != 1 || drafts.Size() != 1) return false;
    // Reads the junction kinds, so it relies on CreateSubSectors having run ComputeSectionBoundary
    // over all neighbouring pairs before.
    const bool closesStart = sector->GetStart().JunctionKind == ZorAutoDraftJunctionKind::Turn,
               closesEnd = sector->GetEnd().JunctionKind == ZorAutoDraftJunctionKind::Turn;
    const auto close = [&](SubSubSector* neighbour, int end) {
      if (!AreThere(neighbour)) return false;
      SubSubSector::End& at = neighbour->GetEndAt(end);
      at.JunctionKind = ZorAutoDraftJunctionKind::Orphan;
      at.OrphanEdge = edges[1];
      at.OrphanFace = drafts[1];
      return true;
    };
    // The neighbour behind is closed at its start and the one before at its end, hence the
    // opposite signs. A turn without a neighbouring strip is a failure.
    if ((closesEnd && !close(ioSections.Get(i + 1), -1)) || (closesStart && !close(ioSections.Get(i - 1), 1))) return false;
    // An empty slot splits the run, so the neighbours land in different sub-sectors. Removing the
    // section instead leaves them side by side in the same one.
    if (closesStart && closesEnd)
      ioSections.Set(i, nullptr);  // nothing joins the two
    else
      ioSections.RemoveAt(i);
  }
  return true;
}

HRESULT HardZoneConstructor::CreateSubSectors(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal* ioCellsJournal,
                                              ZorAutoBasePolyLineExtractTrack* iTrack, ZorAutoBaseLinkTrack* iPrevious,
                                              ZorAutoBaseLinkTrack* iNext, double iLength, SubSectors& ioSubSectors) {
  if (!AreThere(_Zone, _Tool, iTrack, iPrevious, iNext)) return E_FAIL;
  const int side = iTrack->GetSide(_Zone);
  TrackEnd ends[2];
  ends[0].Link = iPrevious;
  ends[1].Link = iNext;
  for (const int place : {0, 1}) {
    // The poly line may run against the zone. With side 1 the previous strip is at end -1 and the
    // next at end 1; with side -1 it is the other way round.
    if (!FindTrackEnd(*iTrack, place == 0 ? -side : side, ends[place])) return E_FAIL;
    if (ends[place].GoesOn &&
        ComputeSubSectorOriginData(iContext, ends[place].Zone, ends[place].ZoneEnd, ends[place].Origin) != S_OK) {
      Trace("#t : Unable to compute SubSectors origin data");
      return E_FAIL;
    }
  }
  Sections sections(*iTrack);
  SplitIntoSections(iTrack, sections.Bounds, sections.Types);
  if (sections.Size() == 0) return E_FAIL;
  sections.Reset();
  // One section between two strips that both go on needs no new ribbon and no boundary. The strip
  // made here is already split and has its end tracks, so the steps of the other branch must not
  // run on it.
  if (sections.Size() == 1 && ends[0].GoesOn && ends[1].GoesOn) {
    sections.Set(1, CreateSubSubSectorFromLinearZones(iContext, ends));
    if (!sections.Get(1)) return E_FAIL;
  } else {
    if (!CreateSubSubSectors(iContext, ioCellsJournal, *iTrack, ends, iLength, sections)) return E_FAIL;
    if (Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_NeutralReflectCriticalPoint)) {
      if (!ComputeEnds(iContext, sections)) return E_FAIL;
      InsertReflectCorners(sections);
      if (!FlagSections(sections)) return E_FAIL;
    }
    // Includes pairs in which one or both strips are missing, as a strip also has to be bounded
    // against a gap.
    for (int i = 1; i < sections.Size(); ++i)
      if (ComputeSectionBoundary(iContext, sections.AllPoints, sections.Bounds[i + 1], sections.Get(i), sections.Get(i + 1)) !=
          S_OK)
        return E_FAIL;
    if (!RemoveExistingDrafts(sections)) return E_FAIL;
    // Splitting comes last, when the boundaries are final and the sections along existing drafts
    // are gone. The end tracks can be given only after it.
    for (int i = 1; i <= sections.Size(); ++i)
      if (sections.Get(i) && sections.Get(i)->ComputeSplitBody(MakeJournal(Oracle())) != S_OK) return E_FAIL;
    if (sections.Get(1)) sections.Get(1)->GiveEndGeoTrack(iPrevious);
    if (sections.Get(sections.Size())) sections.Get(sections.Size())->GiveEndGeoTrack(iNext);
  }

  // Each run without a gap is a sub-sector; a track without any strip has one too, its ground.
  SubSectors made;
  ZorAutoDraftHardZoneSubSector::SubSubSectors run;
  bool isFlagged = false, hasAny = false;
  // Goes one past the last section so that a run reaching the end of the track is closed as well.
  // Strips in 1, 2 and 4 with a gap in 3 give the runs 1 to 2 and 4.
  for (int i = 1; i <= sections.Size() + 1; ++i) {
    if (i <= sections.Size() && sections.Get(i)) {
      isFlagged = isFlagged || sections.IsFlagged(i);
      run.push_back(sections.Take(i));
      hasAny = true;
      continue;
    }
    // An empty run is passed over unless the end is reached without any strip at all; that one
    // yields the sub-sector for the ground.
    if (run.empty() && (hasAny || i <= sections.Size())) continue;
    made.push_back(
        std::make_unique<ZorAutoDraftHardZoneSubSector>(Oracle(), iContext, iTrack->GetSupport(), std::move(run), side, _Tool));
    const bool isLast = i > sections.Size();
    // A flag in the run that ends the track counts only in newer versions, while flags in earlier
    // runs are passed on in all.
    if (isFlagged && (!isLast || Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP2))) made.back()->SetSectionFlag();
    run.clear();
    isFlagged = false;
  }
  // Puts the sub-sectors into the direction of the zone, since the caller appends those of several
  // tracks and links them into a ring by position. Only this track's own are reversed, which is
  // why they are gathered apart first.
  if (side == -1) std::ranges::reverse(made);
  std::ranges::move(made, std::back_inserter(ioSubSectors));
  return S_OK;
}
