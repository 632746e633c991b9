/*
 * Closes a corner where pointed fillets meet, using the pieces they left beyond their ends. The
 * creator picks the joints for this, and the constructor waits for the neighbouring fillets before
 * it builds. Build collects the tips, joins them into one body, moves the bordering tracks onto it
 * and merges it with the construction body. The order matters, as each step needs persistent cells
 * that the one before has brought into the corner. If a tip doesn't end in a point or the joining
 * fails, the build is marked as failed.
 */
#include "AutoFillet/ZorAutoFilletPointedHardZoneConstructor.h"

#include <algorithm>

#include "AutoBase/ZorAutoBaseCutEngine.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletBitangentPolyLineExtractCouple.h"
#include "CornerTools.h"
#include "cut/ZorHybAssemble.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "persistent/ZorTopJournalSpy.h"
#include "topology/ZorQelJournal.h"

using PointedHardZoneCreator = ZorAutoFilletPointedHardZoneCreator;
using PointedHardZoneConstructor = ZorAutoFilletPointedHardZoneConstructor;

const char* PointedHardZoneCreator::GetClassNameW() const { return "ZorAutoFilletPointedHardZoneCreator"; }
bool PointedHardZoneCreator::IsConcerned(ZorAutoBaseSkeletonElement* iElement) {
  const ZorAutoBaseSkeletonJoint* const joint = iElement->AsJoint();
  // At least three cartilages are needed; two fillets meeting end to end are not a case for this
  // zone.
  if (!joint || joint->GetCartilages().size() <= 2) return false;
  return std::ranges::all_of(joint->GetCartilages(), [](const auto& cartilage) {
    const ZorAutoBaseSkeletonBone* const bone = cartilage->GetBone();
    // A cartilage without a bone has no fillet to examine, so it doesn't speak against the corner.
    // One whose bone has no bitangent fillet does.
    if (!bone) return true;
    ZorAutoFilletBitangentLinearZone* const fillet =
        bone->GetLinearZone() ? bone->GetLinearZone()->AsBitangentLinearZone() : nullptr;
    return fillet && fillet->IsPointedEnd(cartilage->GetBoneEnd());
  });
}
ZorAutoFilletHardZone* PointedHardZoneCreator::CreateHardZone() {
  ZorAutoFilletHardZone* const zone = ZorAutoFilletHardZoneCreator::CreateHardZone();
  // The zone is otherwise the one that the base creator makes.
  zone->SetPointed(true);
  return zone;
}

const char* PointedHardZoneConstructor::GetClassNameW() const { return "ZorAutoFilletPointedHardZoneConstructor"; }
const char* PointedHardZoneConstructor::GetClassDesc() { return "PointedHardZone"; }
void PointedHardZoneConstructor::SetExpectations() {
  if (!GetHardZone()) return ZorQelnull();
  ZorListPtrZorAutoBaseZone neighbours;
  GetHardZone()->GetNeighbourZones(neighbours, false, false, false);
  // CollectTips reads the cut engines of exactly these zones, so they have to be finished first.
  SetExpecting(neighbours);
}
// The way out when the tips can't be used: the same hard zone is given to a fill constructor. The
// list passed in is left alone.
ZorAutoBaseConstructor* PointedHardZoneConstructor::CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor&) {
  ZorQelOutput::GetOut() << "[!!] Degrade pointed hard zone in fill\n";
  auto* const fill = new ZorAutoBaseFillZoneConstructor(Oracle());
  fill->SetBuildableObject(GetHardZone());
  return fill;
}

// What a fillet has left beyond its end. The shell and the body made of it are null when there is nothing.
struct PointedHardZoneConstructor::Tip {
  ZorAutoFilletBitangentLinearZone* Fillet;
  // The piece cut off past the end. Unlike the shell it must exist, or CollectTips gives up.
  ZorPersistentBody* Outside;
  ZorPersistentShell* Shell;
  ZorTemporary<ZorBody> Body;
};
// Journal and Spy have to be set before the first Take, which hands both on. JoinTips fills all
// three members.
struct PointedHardZoneConstructor::Corner {
  ZorHandle<ZorQelJournalList> Journal;
  std::unique_ptr<ZorTopJournalSpy> Spy;
  TemporaryCornerBody Body;

  // Gives persistent cells of another body their representation in the corner body, found through
  // the journal of the joining. Tracks and shells that name these cells can then refer to the
  // corner.
  void Take(ZorAutoBaseThreadContext* iContext, ZorPersistentBody* iFrom, const ZorListPtrZorPersistentCell& iCells) const {
    iFrom->CreateCellsListRepresentationFromJournal(iContext, iCells, Body.get(), Journal, Spy.get());
  }
};

// False when one of them doesn't end in a point.
bool PointedHardZoneConstructor::CollectTips(ZorAutoBaseThreadContext* iContext, std::vector<Tip>& oTips) const {
  ZorListPtrZorAutoBaseZone neighbours;
  GetHardZone()->GetNeighbourZones(neighbours, false, false, false);
  for (ZorAutoBaseZone* const zone : neighbours) {
    ZorAutoFilletBitangentLinearZone* const fillet =
        zone->AsLinearZone() ? zone->AsLinearZone()->AsBitangentLinearZone() : nullptr;
    // Zero stands for no fillet; the test that follows returns before it is used as an end.
    const int end = fillet ? fillet->GetEndTowardsZone(GetHardZone()) : 0;
    if (!fillet || !fillet->IsPointedEnd(end)) return false;
    ZorAutoBaseRecursiveCutEngine* const engine = fillet->GetRecursiveCutEngine();
    Tip tip{fillet, engine->GetOutsideBody(end), engine->GetSideShell(end), {}};
    const ZorAutoBaseGeoTrackBag* const borders = engine->GetSideObject(end);
    const ZorAutoBaseGeoTrack *const plus = borders ? borders->GetSideGeoTrack(1) : nullptr, *const minus =
                                                                                                 borders
                                                                                                     ? borders->GetSideGeoTrack(
                                                                                                           -1)
                                                                                                     : nullptr;
    if (!tip.Outside || !plus || !minus) return false;
    ZorVertex *plusEnds[2] = {}, *minusEnds[2] = {};
    plus->FindExtremities(iContext, tip.Outside, plusEnds[0], plusEnds[1]);
    minus->FindExtremities(iContext, tip.Outside, minusEnds[0], minusEnds[1]);
    // The two borders run in opposite ways, so the point is the last vertex of one and the first
    // of the other. At end 1 the plus border is read at its second place and the minus border at
    // its first, at end -1 the other way round. If the vertices differ, the end is blunt.
    const ZorVertex* const point = plusEnds[end > 0 ? 1 : 0];
    if (!point || point != minusEnds[end > 0 ? 0 : 1]) return false;
    // A tip without a shell stays in the list with a null body. Its link track still has to be
    // moved.
    if (tip.Shell) {
      const ZorListPtrZorFace faces =
          ZorPersistentFace::GetListPOfPersistentFacesRepresentation(iContext, tip.Outside, tip.Shell->GetPersistentFaces());
      ZorRawCollint orientations;
      // One entry for each face: -1 if the couple's orientation is 1, otherwise 1.
      for (int i = 1; i <= faces.Size(); ++i) orientations.Append(fillet->GetBitangentCouple()->GetOrientation() == 1 ? -1 : 1);
      tip.Body.reset(ZorAutoBaseUtilities(Oracle(), iContext).CreateBodyFromCellPack(faces, &orientations));
    }
    oTips.push_back(std::move(tip));
  }
  // At least one tip must have left something, or there would be nothing to join.
  return std::ranges::any_of(oTips, [](const Tip& tip) { return static_cast<bool>(tip.Body); });
}

bool PointedHardZoneConstructor::JoinTips(ZorAutoBaseThreadContext* iContext, const std::vector<Tip>& iTips,
                                          Corner& oCorner) const {
  ZorSoftwareConfiguration* const configuration = Oracle()->GetSoftwareConfiguration();
  // Comes first, because the assembling writes into this journal and both the persistent body and
  // Take read from it.
  oCorner.Journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(configuration));
  oCorner.Spy = std::make_unique<ZorTopJournalSpy>(configuration);
  ZorListPtrZorBody bodies;
  for (const Tip& tip : iTips) bodies.Append(tip.Body.get());
  // Tips without a shell have put null entries into the list.
  bodies.RemoveNulls();
  ZorTopData topData(configuration, oCorner.Journal);
  ZorBody* joined = nullptr;
  // If the assembling throws, joined stays null, and the corner fails like any other that gives no
  // result.
  try {
    const std::unique_ptr<ZorHybAssemble> assemble(ZorCreateNewTopAssemble(iContext->GetFactory(), &topData, bodies));
    assemble->Run();
    joined = assemble->GetResult();
  } catch (ZorXHContext& caught) {
    AutoFilletTrace(caught.what());
  }
  if (!joined) return false;
  oCorner.Body.reset(CreatePersistentBody(Oracle()->PersistentCellFactory(), joined, false, oCorner.Journal));
  if (!oCorner.Body) return false;
  // The tips' own persistent faces carry on in the corner, so Build can later report them as
  // created.
  for (const Tip& tip : iTips)
    if (tip.Shell) oCorner.Take(iContext, tip.Outside, tip.Shell->GetPersistentFaces());
  return true;
}

// Where the fillets end the corner begins.
bool PointedHardZoneConstructor::MoveLinkTracks(ZorAutoBaseThreadContext* iContext, const std::vector<Tip>& iTips,
                                                const Corner& iCorner) const {
  for (const Tip& tip : iTips) {
    ZorAutoBaseLinkTrack* const link = GetHardZone()->GetLinkTrackTowards(tip.Fillet);
    ZorAutoBaseGeoTrack* const geoTrack = link ? link->GetGeoTrack() : nullptr;
    if (!geoTrack || !geoTrack->GetReferenceBody()) return false;
    ZorListPtrZorPersistentEdge edges;
    geoTrack->GetPersistentEdges(edges);
    // The edges must be in the corner before ComputeSideFaces looks there for the faces beside
    // them.
    iCorner.Take(iContext, geoTrack->GetReferenceBody(), edges);
    geoTrack->ComputeSideFaces(iContext, link->GetSide(GetHardZone()), iCorner.Body.get(), iCorner.Body.get());
  }
  return true;
}

// Gaps between two fillets run along the borders of both tips.
void PointedHardZoneConstructor::BindLaidDownTracks(ZorAutoBaseThreadContext* iContext, const Corner& iCorner) const {
  ZorListPtr<ZorAutoBaseTrack> tracks;
  ZorListPtr<ZorAutoBasePolyLineSupport> supports;
  GetHardZone()->GetLaidDownTracks(tracks, supports);
  for (ZorAutoBaseTrack* const track : tracks) {
    ZorListPtrZorAutoBaseTrackPiece pieces;
    // The track before comes first, then the one after, so the pieces follow in the direction of
    // the gap.
    for (const int direction : {-1, 1}) {
      const ZorAutoBaseLinkTrack* const link = GetHardZone()->GetNextTrack(track, direction)->AsLinkTrack();
      ZorAutoBaseZone* const other = link ? link->GetOtherZone(GetHardZone()) : nullptr;
      ZorAutoFilletBitangentLinearZone* const fillet =
          other && other->AsLinearZone() ? other->AsLinearZone()->AsBitangentLinearZone() : nullptr;
      // A neighbour that is no bitangent fillet adds no pieces. The track still gets a new
      // geometric track, with whatever the other direction has given.
      if (!fillet) continue;
      const int end = fillet->GetEndOfLinkTrack(link->GetOppositeTrack());
      ZorAutoBaseRecursiveCutEngine* const engine = fillet->GetRecursiveCutEngine();
      const ZorAutoBaseGeoTrackBag* const borders = engine->GetSideObject(end);
      // The product picks the border that faces this gap. At end 1 the track before lies along
      // side -1 and the one after along side 1; at end -1 it is the reverse.
      const ZorAutoBaseGeoTrack* const border = borders ? borders->GetSideGeoTrack(end * direction) : nullptr;
      if (!border) continue;
      ZorListPtrZorAutoBaseTrackPiece known;
      border->AppendPiecesTo(known);
      for (const ZorAutoBaseTrackPiece* const piece : known) {
        ZorListPtrZorPersistentCell cells(piece->GetEdge());
        for (const int side : {1, -1}) cells.Append(piece->GetFace(side));
        // A piece at a free border may have a face on one side only.
        cells.RemoveNulls();
        iCorner.Take(iContext, engine->GetOutsideBody(end), cells);
        // The copy names the same persistent edge and faces, but is an object of its own, so the
        // fillet's border keeps its pieces.
        auto* const copy = new ZorAutoBaseTrackPiece(Oracle());
        copy->SetEdge(piece->GetEdge(), piece->GetOrientation());
        for (const int side : {1, -1}) copy->SetFace(side, piece->GetFace(side));
        pieces.Append(copy);
      }
    }
    const ZorHandle<ZorAutoBaseGeoTrack> geoTrack = new ZorAutoBaseGeoTrack(Oracle());
    geoTrack->SetPieces(pieces);
    geoTrack->SetReferenceBody(iCorner.Body.get());
    track->SetGeoTrack(geoTrack);
  }
}

void PointedHardZoneConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) {
  ZorAutoBaseHardZone* const zone = GetHardZone();
  if (!zone) return ZorQelnull();
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  std::vector<Tip> tips;
  Corner corner;
  // Stops at the first step that fails, as each relies on the one before. Nothing has been set on
  // the zone's result by then.
  if (!CollectTips(context, tips) || !JoinTips(context, tips, corner) || !MoveLinkTracks(context, tips, corner))
    return SetFailure();
  BindLaidDownTracks(context, corner);
  ZorPersistentBody* const target = iContext->ReadConstructionBody();
  // Without a construction body there is nothing to merge with, and the corner stands by itself.
  if (target && !corner.Body->MergeBodyInto(context, target)) {
    Trace("#t : Merge failed (#o)", ZorListPtr<ZorTopRibObject>(zone));
    // The tracks already refer to the corner body, which goes away on this return, so they must
    // let go of it first.
    ReleaseTracks(corner.Body.get());
    return SetFailure();
  }
  // Made while the corner still owns its body; the release below leaves it empty.
  if (ZorPersistentShell* const shell = corner.Body->CreatePersistentShell(context, 0)) {
    shell->SetColor({15, 15, 15});
    zone->SetPersistentShell(shell, 4);
  }
  zone->SetResultBody(corner.Body.release());
  zone->SetResultIndex(1);
  zone->SetSeparateShells(true);
  SetBuilt();
  // The zone counts as built even if nothing is reported. Reporting needs the shell of every tip,
  // so one tip without a shell leaves out all of them.
  if (!ioCellsJournal || !std::ranges::all_of(tips, &Tip::Shell)) return;
  for (const Tip& tip : tips) {
    ZorAutoBaseLinkTrack* const link = zone->GetLinkTrackTowards(tip.Fillet);
    ZorListPtrZorPersistentFace origins;
    // These are the faces that MoveLinkTracks found on this zone's side of the link. Each face of
    // the tip is reported as coming from them.
    link->GetGeoTrack()->GetSideFaces(link->GetSide(zone), origins);
    origins.RemoveNulls();
    for (ZorPersistentFace* const face : tip.Shell->GetPersistentFaces()) ioCellsJournal->ReportCreation(origins, face);
  }
}
