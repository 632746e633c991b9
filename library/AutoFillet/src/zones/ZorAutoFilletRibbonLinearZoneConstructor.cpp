/*
 * Turns the inside body made by the zone's recursive cut engine into the result of a bitangent
 * fillet zone. SetExpectations makes the engine something to wait for, so that Build finds its
 * bodies and geo tracks there. Build then binds the geo tracks to the zone's side and end tracks,
 * sets the end vertices, merges with the construction body, creates the shell and asks for cap
 * surfaces, in that order. Data for ends that turn back come from the engine's outside bodies.
 */
#include "AutoFillet/ZorAutoFilletRibbonLinearZoneConstructor.h"

#include <atomic>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseCutEngine.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoOpConstructionContext.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletBitangentPolyLineExtractCouple.h"
#include "stream/ZorQelVersionLevel.h"

using RibbonLinearZoneConstructor = ZorAutoFilletRibbonLinearZoneConstructor;

static constexpr int signsOfZone[] = {1, -1};

const char* RibbonLinearZoneConstructor::GetClassNameW() const { return "ZorAutoFilletRibbonLinearZoneConstructor"; }
int RibbonLinearZoneConstructor::GetDisplayGroup() { return 20; }
void RibbonLinearZoneConstructor::GetColor(ZorAutoBaseColor& ioColor) { ioColor = {15, 7, 7}; }
void RibbonLinearZoneConstructor::SetBuildableObject(ZorAutoFilletBitangentLinearZone* iZone) {
  ZorAutoBaseLinearZoneConstructor::SetBuildableObject(iZone);
  _BitangentZone = iZone;
}
void RibbonLinearZoneConstructor::SetExpectations() {
  if (!_BitangentZone) return ZorQelnull();
  ZorAutoBaseLinearZoneConstructor::SetExpectations();
  SetExpecting(_BitangentZone->GetRecursiveCutEngine());
  _BitangentZone->GetRecursiveCutEngine()->CreateConstructor();
}
// The blend is a substitute only for a zone without partings, and only in build-only mode; in
// other cases null says that there is none.
ZorAutoBaseConstructor* RibbonLinearZoneConstructor::CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor&) {
  const bool rollsLater = !ZorAUTOOPDEBUG::IsInBuildOnlyMode();  // along what is left, which gives the asked radius
  if (!_BitangentZone || _BitangentZone->GetPartings().Size() > 0 || rollsLater) return nullptr;
  auto* const blend = new ZorAutoBaseBlendLinearZoneConstructor(Oracle());
  blend->SetBuildableObject(_BitangentZone);
  return blend;
}

void RibbonLinearZoneConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal*) {
  // Replays of a failure ask for it at the first fillet of the process.
  static std::atomic<bool> isFirst = true;
  // The exchange comes first in the test, so the first call uses up the flag even when the debug
  // switch is off. It is atomic: of several threads that build at once, one sees true.
  if (isFirst.exchange(false) && ZorAUTOOPDEBUG::IsFilletFirstFilletThrowEnabled()) return ZorQelnull();
  if (!_BitangentZone) return ZorQelnull();
  const bool isBuilt = UseCutBody(iContext);
  // Comes before the status is set and doesn't depend on isBuilt, since it reads the outside
  // bodies and not the inside one.
  KeepTurningBackData(iContext->GetThreadContext());
  if (isBuilt)
    SetBuilt();
  else
    SetFailure();
}

bool RibbonLinearZoneConstructor::UseCutBody(ZorAutoBaseConstructionContext* iContext) const {
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  ZorAutoBaseRecursiveCutEngine* const engine = _BitangentZone->GetRecursiveCutEngine();
  ZorPersistentBody* const body = engine->GetInsideBody();
  ZorAutoOpConstructionContext* const operation = iContext->AsAutoOpConstructionContext();
  if (!body || (operation && !operation->ValidateBody(body, "RIBBON"))) return false;
  if (!BindTracks(body) || !SetSideTrackEndVertices(context, body)) return false;
  ZorPersistentBody* const target = iContext->ReadConstructionBody();
  if (target && !body->MergeBodyInto(context, target)) return false;
  ZorPersistentShell* const shell = body->CreatePersistentShell(context);
  if (!shell) {
    ZorQelnull();
    return false;
  }
  // Up to here the body belongs to the engine, so each false return above leaves it there. Once
  // the shell exists the zone takes the body over, and the engine has to let go of it first.
  engine->ReleaseInsideBodyOwnership();
  _BitangentZone->SetResultBody(body);
  shell->SetColor({15, 15, 15, 0});
  _BitangentZone->SetPersistentShell(shell, 2346);
  _BitangentZone->SetResultIndex(1);
  return RequestCapSurfaces(context, shell, body);
}

bool RibbonLinearZoneConstructor::BindTracks(ZorPersistentBody* iCutBody) const {
  const ZorAutoBaseRecursiveCutEngine* const engine = _BitangentZone->GetRecursiveCutEngine();
  ZorAutoBaseTrack *const plus = _BitangentZone->GetSideTrack(1), *const minus = _BitangentZone->GetSideTrack(-1);
  if (!plus || !minus) return false;
  // Side tracks get their geometry as a pair or not at all. A missing geo track is no failure: the
  // ends are still treated.
  if (engine->GetSideGeoTrack(1) && engine->GetSideGeoTrack(-1))
    for (const int side : signsOfZone) {
      ZorAutoBaseGeoTrack* const geoTrack = engine->GetSideGeoTrack(side);
      geoTrack->SetReferenceBody(iCutBody);
      // Side 1 of the geo track is the relimiting body, side -1 the fillet's own cut body.
      geoTrack->SetSideBody(1, _BitangentZone->GetSingleRelimitingBody());
      geoTrack->SetSideBody(-1, iCutBody);
      (side > 0 ? plus : minus)->SetGeoTrack(geoTrack);
    }
  for (const int end : signsOfZone) {
    ZorAutoBaseGeoTrack* const geoTrack = engine->GetEndGeoTrack(end);
    if (!geoTrack) continue;
    // SphericalZoneConstructor::CloseGaps reads this mark to tell that a fillet ends at its ball.
    geoTrack->SetMark(true);
    geoTrack->SetReferenceBody(iCutBody);
    geoTrack->SetSideBody(-1, iCutBody);
    if (!TreatEndLinkTrack(end, geoTrack, iCutBody)) return false;
  }
  return true;
}

// On a parting the fillets of both its sides meet: the second one to come finds the contact that the first one has made.
bool RibbonLinearZoneConstructor::TreatEndLinkTrack(int iEnd, ZorAutoBaseGeoTrack* iGeoTrack, ZorPersistentBody* iCutBody) const {
  ZorAutoBaseLinkTrack* const link = _BitangentZone->GetEndLinkTrack(iEnd);
  if (!link) {
    ZorQelnull();
    return false;
  }
  ZorRawCollint ends;
  const ZorListPtrZorAutoFilletParting& partings = _BitangentZone->GetPartings(&ends);
  ZorListPtrZorPersistentEdge edges;
  iGeoTrack->GetPersistentEdges(edges);
  // The contact is filed under all edges of the first fillet's end, so the second fillet can look
  // it up with its first edge alone, provided both ends share that persistent edge.
  if (ends.Locate(iEnd) && edges.Size() > 0) {
    if (const ZorAutoBasePartingContact* const known = partings[1]->FindContactOfCell(edges[1])) {
      ZorAutoBaseLinkTrack* const opposite = known->GetLinkTrack();
      if (!opposite) {
        ZorQelnull();
        return false;
      }
      opposite->SetOppositeTrack(link);
      link->SetOppositeTrack(opposite);
      // Only the later fillet follows; the link of the earlier one just learns its opposite.
      link->SetFollowsOpposite();
    } else {
      ZorAutoBasePartingContact* const contact = partings[1]->CreatePartingContact(Oracle());
      link->CancelCapSurface();
      contact->SetLinkTrack(link);
      contact->SetContactCells(edges, iCutBody);
    }
  }
  link->SetGeoTrack(iGeoTrack);
  if (!link->GetOtherZone(_BitangentZone) && Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_SkinJournal))
    link->CancelCapSurface();
  return true;
}

bool RibbonLinearZoneConstructor::SetSideTrackEndVertices(ZorAutoBaseThreadContext* iContext, ZorPersistentBody* iCutBody) const {
  if (_BitangentZone->GetBitangentCouple()->IsClosed()) return true;  // a ring, without ends
  ZorListPtr<ZorAutoBaseTrack> tracks;
  ZorRawCollint ends;
  ZorListPtr<ZorAutoBaseLinearZoneInit> inits;
  for (const int side : signsOfZone)
    for (const int end : {-1, 1}) {
      tracks.Append(_BitangentZone->GetSideTrack(side));
      ends.Append(end);
      // The two sides run in opposite directions, so the product picks the init: side 1 with end
      // -1 and side -1 with end 1 both give -1, the other two pairs give 1. The three lists are
      // parallel, with four entries each.
      inits.Append(_BitangentZone->GetLinearZoneInit(side * end));
    }
  return SetTrackEndVertices(iContext, iCutBody, tracks, ends, inits);
}

bool RibbonLinearZoneConstructor::RequestCapSurfaces(ZorAutoBaseThreadContext* iContext, ZorPersistentShell* iShell,
                                                     const ZorPersistentBody* iCutBody) const {
  const int orientation = _BitangentZone->GetBitangentCouple()->GetOrientation();
  for (const int end : signsOfZone) {
    // With orientation 0 no link gets a request, yet the zone is still flagged as requested and
    // the result is true.
    if (orientation == 0) break;
    ZorAutoBaseLinkTrack* const link = _BitangentZone->GetEndLinkTrack(end);
    if (!link) {
      ZorQelnull();
      return false;
    }
    double length = 0;
    if (const ZorAutoBaseGeoTrack* const geoTrack = _BitangentZone->GetRecursiveCutEngine()->GetEndGeoTrack(end)) {
      const ZorTemporary<ZorBody> wire(geoTrack->CreateEdgesBody(iContext, iCutBody));
      length = ComputeCapExtrapolationLength(wire.get());
    }
    link->SetCapSurfaceRequest(iShell, -orientation, length);
  }
  _BitangentZone->SetCapSurfacesRequested();
  return true;
}

// What lies beyond the ends is where a fillet that turns back goes on.
void RibbonLinearZoneConstructor::KeepTurningBackData(ZorAutoBaseThreadContext* iContext) const {
  // One end that turns back is enough to look at both; an end without an outside body is then
  // passed over.
  if (!_BitangentZone->IsTurningBackEnd(1) && !_BitangentZone->IsTurningBackEnd(-1)) return;
  ZorAutoBaseRecursiveCutEngine* const engine = _BitangentZone->GetRecursiveCutEngine();
  for (const int end : signsOfZone) {
    ZorPersistentBody* const body = engine->GetOutsideBody(end);
    if (!body) continue;
    _BitangentZone->ComputeSuperEdge();
    const ZorAutoBaseGeoTrackBag* const geoTracks = engine->GetSideObject(end);
    if (!geoTracks) continue;
    if (const ZorAutoBaseGeoTrack* const first = geoTracks->GetSideGeoTrack(1)) {
      _BitangentZone->SetFirstTrackEdges(end, first->CreateEdgesPersistentBody(iContext, body));
      _BitangentZone->SetFirstTrackFace(end, first->GetPieceSideFace(1, 1));
    }
    if (const ZorAutoBaseGeoTrack* const second = geoTracks->GetSideGeoTrack(-1)) {
      // The second side runs against the first, so its data go under the opposite end: for end 1
      // the first track is filed under 1 and the second under -1.
      _BitangentZone->SetSecondTrackEdges(-end, second->CreateEdgesPersistentBody(iContext, body));
      _BitangentZone->SetSecondTrackFace(-end, second->GetPieceSideFace(1, 1));
    }
  }
}
