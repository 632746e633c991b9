/*
 * Supplies the building steps for junctions that need intersected, extended or filled surfaces.
 * ExtrapolateRibbonSkin uses IntersectAndPickNearestWire to find how far a ribbon's skin must
 * reach, and CutSkinByContour closes a contour with the border from SplitRibbonBorder and cuts a
 * skin along it. SplitShellByClosedPolygon trims a shell by a polygon, and FillCornerPatch spans
 * three wires with a new surface. The steps leave the sector unchanged and hand results out
 * through their last parameter, while helper bodies are held in temporaries that free them on
 * failure as well.
 */
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoDraft/ZorAutoDraftHardZoneSubSubSector.h"
#include "AutoDraft/ZorAutoDraftLinearZone.h"
#include "AutoDraft/ZorAutoDraftRibbon.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "DraftZoneTools.h"
#include "ZorTopLineOperator.h"
#include "ZorTopPointOperator.h"
#include "cut/ZorHybAssemble.h"
#include "cut/ZorHybIntersect.h"
#include "cut/ZorHybSplit.h"
#include "fill/ZorTopologicalAutomaticFill.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "project/ZorLayDownOperator.h"
#include "stream/ZorQelVersionLevel.h"

// Steps of the junctions that close more than a turn.

using Sector = ZorAutoDraftHardZoneSubSubSector;

static ZorTemporary<ZorBody> MakePoint(ZorGeoFactory* iFactory, ZorTopData& ioData, const ZorMathPoint& iPoint) {
  return ZorTemporary<ZorBody>(ZorCreateTopPointXYZ(iFactory, &ioData, iPoint.X, iPoint.Y, iPoint.Z));
}
// Guards the cuts by contour: sides that don't meet leave an open wire or several domains, and
// neither bounds a region.
static bool IsOneClosedWire(const ZorBody* iBody) {
  return iBody && iBody->GetNumberOfDomains() == 1 && iBody->GetDomain(1)->GetDimension() == 1 && iBody->GetDomain(1)->IsClosed();
}

// Two bodies can meet in several wires; the one with an extremity closest to iReference wins.
// Wire, Near and Far point into oWire.Body and are valid only as long as that body lives.
HRESULT Sector::IntersectAndPickNearestWire(ZorBody* iFirst, ZorBody* iSecond, const ZorMathPoint& iReference,
                                            NearestWire& oWire) const {
  if (!iFirst || !iSecond) return E_FAIL;
  ZorTopData data(Oracle()->GetSoftwareConfiguration());
  oWire = {};
  oWire.Body.reset(RunOperator("ZorHybIntersect",
                               [&] { return ZorCreateTopIntersect(_ThreadContext->GetFactory(), &data, iFirst, iSecond); }));
  if (!oWire.Body) return E_FAIL;
  double nearest = ZorMathInfinite;
  for (ZorDomain* const domain : oWire.Body->GetDomains(1, 1)) {
    auto* const wire = static_cast<ZorWire*>(domain);
    ZorVertex *start = nullptr, *end = nullptr;
    wire->GetExtremities(start, end);
    // One wire without extremities fails the whole call instead of being passed over.
    if (!start || !end) return E_FAIL;
    // Squared distances are enough to compare. If the first wire ends 3 and 10 away and the second
    // 5 and 2, nearest goes from 9 to 4, so the second wire is taken with its end as Near and its
    // start as Far. On a tie the earlier one stays.
    const auto take = [&](ZorVertex* near, ZorVertex* far) {
      const double distance = (near->GetMathPoint() - iReference).SquareNorm();
      if (distance >= nearest) return;
      nearest = distance;
      oWire.Wire = wire;
      oWire.Near = near;
      oWire.Far = far;
    };
    take(start, end);
    take(end, start);
  }
  return oWire.Wire ? S_OK : E_FAIL;
}

HRESULT Sector::SplitRibbonBorder(Sector* iSector, const ZorPersistentBody* iStrip, int iSide, ZorBody* iSplitter,
                                  ZorTemporary<ZorBody>& oWire) const {
  ZorAutoDraftRibbon* const ribbon = iSector ? iSector->_Ribbon : nullptr;
  // Negating both pointers compares them as flags: the ribbon must be exactly one of reflect and
  // neutral, so both or neither fails.
  if (!ribbon || !ribbon->AsReflectRibbon() == !ribbon->AsNeutralRibbon()) return E_FAIL;
  ZorListPtrZorCell edges;
  if (ribbon->AsNeutralRibbon()) {
    ZorListPtrZorEdge propagated;
    ribbon->GetPropagatedEdges(propagated);
    edges = propagated;
  } else {
    // Side 1 reads the track under key 0, the other side under key 1. For a linear zone the track
    // comes from the object beyond it: side -1 with iSide -1 gives product 1, hence side object 1
    // and key 1.
    const int side = ribbon->GetSide(), key = side == 1 ? 0 : 1;
    const ZorAutoBaseGeoTrack* geoTrack = nullptr;
    if (iSector->_LinearZone) {
      ZorAutoDraftCutRibbon* const cutRibbon = iSector->_LinearZone->GetCutRibbon();
      const ZorAutoBaseGeoTrackBag* const beyond = cutRibbon ? cutRibbon->GetSideObject(side * iSide == 1 ? 1 : -1) : nullptr;
      geoTrack = beyond ? beyond->Get(key) : nullptr;
    } else {
      geoTrack = ribbon->GetGeoTrack(key);
    }
    if (!geoTrack || !iStrip) return E_FAIL;
    geoTrack->GetEdgesInContainer(_ThreadContext, iStrip, edges);
  }
  const ZorTemporary<ZorBody> border(
      edges.Size() > 0 ? ZorAutoBaseUtilities(Oracle(), _ThreadContext).CreateBodyFromCellPack(edges) : nullptr);
  if (!border) return E_FAIL;
  ZorTopData data(Oracle()->GetSoftwareConfiguration());
  oWire.reset(RunOperator(
      "ZorHybSplit", [&] { return ZorCreateTopSplitWire(_ThreadContext->GetFactory(), &data, border.get(), iSplitter, 1); }));
  // More than one remaining piece is refused, as the contour needs a single run of border.
  return oWire && oWire->GetNumberOfDomains() == 1 ? S_OK : E_FAIL;
}

// On failure oRibbon may be partly filled, so its members count only after S_OK.
HRESULT Sector::ExtrapolateRibbonSkin(const ZorAutoDraftRibbon* iRibbon, ZorBody* iFirst, ZorBody* iSecond,
                                      const ZorMathPoint& iFrom, const ZorMathPoint& iTo, const ZorListPtrZorEdge& iEdges,
                                      ExtrapolatedRibbon& oRibbon) const {
  if (!iRibbon || IntersectAndPickNearestWire(iSecond, iFirst, iTo, oRibbon.Wire) != S_OK) return E_FAIL;
  ZorGeoFactory* const factory = _ThreadContext->GetFactory();
  ZorTopData data(Oracle()->GetSoftwareConfiguration());
  const ZorMathPoint near = oRibbon.Wire.Near->GetMathPoint();
  // The order matters to users of Points: the near end of the intersection first, then iFrom, then
  // iTo. Only the last two limit the ribbon's edges below.
  oRibbon.Points = {MakePoint(factory, data, near), MakePoint(factory, data, iFrom), MakePoint(factory, data, iTo)};
  const ZorTemporary<ZorBody> edges(
      iEdges.Size() > 0 ? ZorAutoBaseUtilities(Oracle(), _ThreadContext).CreateBodyFromCellPack(iEdges) : nullptr);
  if (!edges || !oRibbon.Points[0] || !oRibbon.Points[1] || !oRibbon.Points[2]) return E_FAIL;
  // Both points go into one body so that a single split cuts the edges at either end.
  const ZorTemporary<ZorBody> ends(
      MakeBodyWith(_ThreadContext, oRibbon.Points[1]->GetDomain(1), oRibbon.Points[2]->GetDomain(1)));
  oRibbon.SplitWire.reset(
      RunOperator("ZorHybSplit", [&] { return ZorCreateTopSplitWire(factory, &data, edges.get(), ends.get(), 1); }));
  if (!oRibbon.SplitWire || oRibbon.SplitWire->GetNumberOfDomains() != 1) return E_FAIL;
  // The extension has to pass the near point, not just reach it. A distance of 10 gives 11 plus
  // the resolution, and if both points coincide the resolution still keeps the length above zero.
  oRibbon.Skin = iRibbon->ExtrapolateSideSkin(_ThreadContext, iEdges, factory->GetResolution() + 1.1 * near.DistanceTo(iTo));
  return oRibbon.Skin ? S_OK : E_FAIL;
}

HRESULT Sector::CutSkinByContour(ZorPersistentCellsJournal* ioCellsJournal, Sector* iSector, const ZorPersistentBody* iStrip,
                                 int iSide, const PointBodies& iPoints, ZorBody* iFirstWire, ZorBody* iSecondWire,
                                 ZorPersistentBody* iSkin, ZorPersistentBody*& oBody) const {
  oBody = nullptr;
  ZorBody* const skin = iSkin ? iSkin->GetBody(_ThreadContext) : nullptr;
  if (!iSector || iSide == 0 || !iPoints[0] || !iPoints[1] || !iPoints[2] || !iFirstWire || !iSecondWire || !skin ||
      skin->GetNumberOfDomains() != 1)
    return E_FAIL;
  // Here the first and third points limit the border, so iPoints must hold the ends of the contour
  // in those places.
  const ZorTemporary<ZorBody> ends(MakeBodyWith(_ThreadContext, iPoints[0]->GetDomain(1), iPoints[2]->GetDomain(1)));
  ZorTemporary<ZorBody> border;
  if (SplitRibbonBorder(iSector, iStrip, iSide, ends.get(), border) != S_OK) return E_FAIL;
  // The border joins the two wires; together they have to form one closed loop, which is checked
  // before the skin is touched.
  ZorListPtrZorBody wires(iSecondWire);
  wires.Append(border.get());
  wires.Append(iFirstWire);
  const ZorTemporary<ZorBody> contour(AssembleBodies(Oracle(), _ThreadContext, wires, nullptr, 0));
  if (!IsOneClosedWire(contour.get())) return E_FAIL;
  // What has the outer border goes.
  const ZorShell* const shell = GetOnlyShell(skin);
  // One cell from an outer loop is enough to name the part to be removed, so the search takes the
  // first it finds.
  ZorListPtrZorCell outside;
  for (const ZorFace* const face : shell ? shell->GetCells<ZorFace>() : ZorListPtrZorFace())
    for (const ZorDomain* const loop : face->GetOwnDomains())
      if (loop->GetLocation() == 1 && outside.Size() == 0) outside.Append(loop->GetCell(1));
  if (outside.Size() == 0) return E_FAIL;
  const auto journal = MakeJournal(Oracle());
  ZorTopData data(Oracle()->GetSoftwareConfiguration(), journal);
  ZorBody* const cut = RunOperator("ZorHybSplit", [&] {
    ZorHybSplit* const split = ZorCreateTopSplitShellWithKeepRemove(_ThreadContext->GetFactory(), &data, skin, contour.get());
    split->SetSelectedCells(outside, {});
    return split;
  });
  oBody = MakePersistent(Oracle(), _ThreadContext, cut, iSkin, journal);
  if (!oBody) return E_FAIL;
  oBody->CreateCellsFromZorBody(_ThreadContext, 1, 0, 0);
  if (!ioCellsJournal) return S_OK;
  // Below this level the cut faces are reported as created. Above it the side track face is
  // reported as modified into the new one, but only if there is exactly one of each; otherwise
  // nothing is reported and the call still succeeds.
  if (!Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_PreProcessUpgrade)) {
    ioCellsJournal->ReportCreationFromQelJournal(journal, cut->GetCells(2));
    return S_OK;
  }
  ZorListPtrZorPersistentFace sideFaces, faces;
  iSector->GetSideTrackFaces(sideFaces);
  oBody->GetAllFaces(faces);
  if (sideFaces.Size() == 1 && faces.Size() == 1) ioCellsJournal->ReportModification(sideFaces[1], faces[1]);
  return S_OK;
}

HRESULT Sector::SplitShellByClosedPolygon(ZorQelJournalList* ioJournal, const ZorMathPoint& iFirst, const ZorMathPoint& iSecond,
                                          double iCosine, const ZorAutoDraftRibbon* iRibbon, const ZorMathVector& iRuling,
                                          ZorBody* iBody, ZorWire* iWire, ZorBody* iShell, ZorBody*& oBody) const {
  oBody = nullptr;
  if (!iRibbon || !iBody || !iWire || !iShell) return E_FAIL;
  ZorGeoFactory* const factory = _ThreadContext->GetFactory();
  const ZorMathVector upwards = GetUpwards();
  const double height = (iFirst - iSecond) * upwards;
  // The corner must lie far enough along the ruling to get down to iFirst, and at least a skin
  // height away. With height -6, cosine 0.5 and skin height 10 the distance is 12; with height 4
  // the first term is -8 and the skin height 10 applies. iCosine must not be zero.
  const ZorMathPoint corner = iSecond + iRuling * std::max(-height / iCosine, iRibbon->GetSkinHeight());
  // Points and lines are only construction aids, so they are built without a journal; ioJournal
  // records just the final split.
  ZorTopData silent(Oracle()->GetSoftwareConfiguration());
  const ZorTemporary<ZorBody> first = MakePoint(factory, silent, iFirst), second = MakePoint(factory, silent, iSecond),
                              third = MakePoint(factory, silent, corner);
  if (!first || !second || !third) return E_FAIL;
  const auto makeLine = [&](const ZorTemporary<ZorBody>& from, const ZorTemporary<ZorBody>& to) {
    return ZorTemporary<ZorBody>(RunOperator(
        "ZorTopLineOperator", [&] { return ZorCreateTopLineOperatorFromPoints(factory, &silent, from.get(), to.get()); }));
  };
  const ZorTemporary<ZorBody> ruling = makeLine(second, third), back = makeLine(third, first),
                              wire(MakeBodyWith(_ThreadContext, iWire));
  if (!ruling || !back) return E_FAIL;
  // Ruling and back line lead from iSecond over the corner to iFirst. iBody and iWire have to
  // bridge the way back, or the polygon stays open and the call fails.
  ZorListPtrZorBody sides(ruling.get());
  for (ZorBody* const side : {back.get(), iBody, wire.get()}) sides.Append(side);
  const ZorTemporary<ZorBody> polygon(AssembleBodies(Oracle(), _ThreadContext, sides, nullptr, 0));
  if (!IsOneClosedWire(polygon.get())) return E_FAIL;
  // If iRuling is a unit vector whose product with upwards is -iCosine, this sum is perpendicular
  // to the ruling, so it points across it within the wall. The flip below makes it point upwards
  // in other cases too.
  ZorMathVector inside = ZorMathDirection(iRuling * iCosine + upwards);
  if (inside * upwards < 0) inside = -inside;
  // The polygon's turning sense depends on where the corner fell and on the tool's mode, so the
  // side to keep is worked out from the sign of inside * normal rather than fixed.
  const ZorMathVector normal = (iRuling ^ (iFirst - corner)) * static_cast<double>(_Tool->GetMode());
  ZorTopData data(Oracle()->GetSoftwareConfiguration(), ioJournal);
  oBody = RunOperator("ZorHybSplit", [&] {
    ZorHybSplit* const split = ZorCreateTopSplitShell(factory, &data, iShell, polygon.get(), inside * normal < 0 ? 1 : 4, 1);
    if (Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP1)) split->DesactiveFatEdgeTreatment();
    return split;
  });
  return oBody ? S_OK : E_FAIL;
}

HRESULT Sector::FillCornerPatch(ZorPersistentCellsJournal* ioCellsJournal, const std::array<ZorBody*, 3>& iWires,
                                const std::array<ZorBody*, 3>& iSupports, ZorPersistentBody*& oBody) const {
  oBody = nullptr;
  ZorGeoFactory* const factory = _ThreadContext->GetFactory();
  const auto journal = MakeJournal(Oracle());
  ZorTopData data(Oracle()->GetSoftwareConfiguration(), journal);
  ZorListPtrZorBody boundaries, supports;
  // Laid down wires must outlive the fill that reads them; the vector frees them on every way out.
  std::vector<ZorTemporary<ZorBody>> owned;
  for (std::size_t i = 0; i < 3; ++i) {
    if (!iWires[i] || !iSupports[i]) return E_FAIL;
    ZorBody* const laid =
        RunOperator("ZorLayDownOperator", [&] { return ZorCreateTopLayDown(factory, &data, iWires[i], iSupports[i]); });
    if (!laid) return E_FAIL;
    // The operator may hand back its input, which belongs to the caller and must not be freed
    // here.
    if (laid != iWires[i]) owned.emplace_back(laid);
    boundaries.Append(laid);
    supports.Append(iSupports[i]);
  }
  ZorBody* const patch = RunOperator("ZorTopologicalAutomaticFill", [&] {
    ZorTopologicalAutomaticFill* const fill = ZorCreateTopologicalAutomaticFill(factory, &data, boundaries, supports, 3);
    fill->SetContinuity(3, 0);
    fill->SetFreezeMode(0);
    return fill;
  });
  oBody = MakePersistent(Oracle(), _ThreadContext, patch);
  if (!oBody) return E_FAIL;
  oBody->CreateCellsFromZorBody(_ThreadContext, 1, 0, 0);
  if (ioCellsJournal) ioCellsJournal->ReportCreationFromQelJournal(journal, patch->GetCells(2));
  return S_OK;
}
