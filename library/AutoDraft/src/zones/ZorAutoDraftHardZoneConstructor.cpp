/*
 * Builds the draft skin that closes a corner, taking its tool from a strip next to it, and stores
 * the result on the zone. Build runs BuildZone, which cuts the poly line tracks into sub-sectors
 * through CreateSubSectors, has BuildEnvelopes compute and split their bodies, and joins the
 * pieces in AssembleSubSectors. UseResult then ties the result to the edges of the link tracks and
 * merges it with the body under construction. The steps report trouble by a false or null return,
 * and Build alone turns that into SetBuilt or SetFailure. FindTool has to come first, because the
 * height, the length and the sectors depend on _Tool.
 */
#include "AutoDraft/ZorAutoDraftHardZoneConstructor.h"

#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoDraft/ZorAutoDraftHardZone.h"
#include "AutoDraft/ZorAutoDraftLinearZone.h"
#include "AutoDraft/ZorAutoDraftRibbon.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "DraftZoneTools.h"
#include "ZorTopPointOperator.h"
#include "cut/ZorBodyChecker.h"
#include "stream/ZorQelVersionLevel.h"

using HardZoneConstructor = ZorAutoDraftHardZoneConstructor;

HardZoneConstructor::ZorAutoDraftHardZoneConstructor(ZorTopOracle* iOracle) : ZorAutoBaseHardZoneConstructor(iOracle) {}
HardZoneConstructor::~ZorAutoDraftHardZoneConstructor() = default;
const char* HardZoneConstructor::GetClassNameW() const { return "ZorAutoDraftHardZoneConstructor"; }
void HardZoneConstructor::SetHardZone(ZorAutoDraftHardZone* iZone) {
  SetBuildableObject(iZone);
  _Zone = iZone;
}

// Registers the master link tracks as the objects to wait for. A poly line extract master is not
// waited for but gets its constructor made at once. A missing track or master leaves before
// SetExpecting, so no partial list is registered.
void HardZoneConstructor::SetExpectations() {
  if (!AreThere(_Zone)) return;
  ZorListPtr<ZorAutoBaseTrack> tracks;
  _Zone->GetTracks(tracks);
  ZorListPtrZorAutoBaseBuildableObject links;
  for (ZorAutoBaseTrack* const track : tracks) {
    ZorAutoBaseTrack* const master = track ? track->GetMasterTrack() : nullptr;
    if (!AreThere(master)) return;
    if (master->AsLinkTrack())
      links.Append(master);
    else if (master->AsPolyLineExtractTrack())
      master->CreateConstructor();
  }
  SetExpecting(links);
}

// Projects the poly points of the extract tracks on the pulling direction and returns their
// spread, so heights of 2, 5 and 9 give 7. Without a single point the two limits keep their
// infinite start values, and the maximum with 0 turns the negative difference into 0.
double HardZoneConstructor::ComputeZoneHeight(const ZorAutoDraftTool* iTool) const {
  if (!AreThere(_Zone, iTool)) return 0;
  ZorListPtr<ZorAutoBaseTrack> tracks;
  _Zone->GetTracks(tracks);
  double lowest = ZorMathInfinite, highest = -ZorMathInfinite;
  for (ZorAutoBaseTrack* const track : tracks) {
    const ZorAutoBasePolyLineExtractTrack* const extractTrack = track->AsPolyLineExtractTrack();
    if (!extractTrack) continue;
    Points points;
    extractTrack->GetPolyPoints(points);
    for (const ZorAutoBasePolyPoint* const point : points) {
      ZorMathPoint place;
      point->GetPoint(place);
      const double height = iTool->GetPullingDirection() * (place - ZorMathPoint());
      lowest = std::min(lowest, height);
      highest = std::max(highest, height);
    }
  }
  return std::max(0.0, highest - lowest);
}

// From a strip that ends here.
bool HardZoneConstructor::FindTool() {
  ZorListPtr<ZorAutoBaseTrack> tracks;
  _Zone->GetTracks(tracks);
  for (ZorAutoBaseTrack* const track : tracks) {
    const ZorAutoBaseLinkTrack* const link = track->AsLinkTrack();
    if (!link) continue;
    ZorAutoBaseZone* const other = link->GetOppositeTrack() ? link->GetOppositeTrack()->GetZone() : nullptr;
    ZorAutoBaseLinearZone* const linear = other ? other->AsLinearZone() : nullptr;
    const ZorAutoDraftLinearZone* const draft = linear ? linear->AsDraftLinearZone() : nullptr;
    // A neighbour that is no draft strip ends the search with failure, whereas one that merely has
    // no tool lets the loop try the next link track.
    if (!AreThere(draft)) return false;
    _Tool = draft->GetTool();
    if (_Tool) return true;
  }
  return false;
}

bool HardZoneConstructor::BuildEnvelopes(ZorPersistentCellsJournal* ioCellsJournal, double iLength,
                                         const SubSectors& iSubSectors) const {
  for (const auto& sector : iSubSectors)
    if (sector->ComputeConeEnvelopBodies(ioCellsJournal, iLength) != S_OK) {
      Trace("#t : Unable to compute ConeEnvelopBodies");
      return false;
    }
  // Closes the sectors into a ring: of three, 0 leads to 1, 1 to 2 and 2 back to 0. A single
  // sector is its own next.
  for (std::size_t i = 0; i < iSubSectors.size(); ++i) iSubSectors[i]->SetNext(iSubSectors[(i + 1) % iSubSectors.size()].get());
  const bool isNewer = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP2);
  const auto hasEnvelope = [](const auto& sector) { return sector->GetConeEnvelopBody() != nullptr; };
  // False only for exactly two sectors of which at least one has no cone envelope, so it must be
  // read after the first pass. It matters just for the older call that takes a flag.
  const bool hasSupport = iSubSectors.size() != 2 || std::ranges::all_of(iSubSectors, hasEnvelope);
  for (const auto& sector : iSubSectors)
    if ((isNewer ? sector->ComputeSupportAndConeEnvelopBodies()
                 : sector->ComputeSupportAndConeEnvelopBodiesWithFlag(hasSupport)) != S_OK) {
      Trace("#t : Unable to compute SupportAndConeEnvelopBodies");
      return false;
    }
  for (const auto& sector : iSubSectors)
    if (sector->SplitConeEnvelopBody() != S_OK) {
      Trace("#t : Unable to split ConeEnvelopBodies");
      return false;
    }
  return true;
}

ZorPersistentBody* HardZoneConstructor::AssembleSubSectors(ZorAutoBaseThreadContext* iContext,
                                                           const SubSectors& iSubSectors) const {
  ZorListPtrZorPersistentBody parts;
  for (const auto& sector : iSubSectors) parts.Append(sector->GetSplitResultBody());
  // A sector may have no split result. Only when none has one is there nothing to assemble.
  parts.RemoveNulls();
  if (parts.Size() == 0) return nullptr;
  TemporaryDraftBody result(AssemblePersistentBodies(Oracle(), iContext, parts));
  if (!result) return nullptr;
  const ZorShell* const shell = GetOnlyShell(result->GetBody(iContext));
  if (!shell) {
    Trace("#t : Assemble result is multi-shell");
    return nullptr;
  }
  const bool isTwisted = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_NeutralReflectCriticalPoint) &&
                         CheckTwistedSkin(shell, Oracle()->GetSoftwareConfiguration());
  // Ownership passes to the caller only for an accepted skin; for a twisted one the holder keeps
  // the body.
  return isTwisted ? nullptr : result.release();
}

// The strips beside the corner end on edges of it.
bool HardZoneConstructor::UseResult(ZorAutoBaseConstructionContext* iContext, ZorPersistentBody* iResult) const {
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  ZorListPtr<ZorAutoBaseTrack> tracks;
  _Zone->GetTracks(tracks);
  ZorListPtrZorPersistentCell edges;
  for (ZorAutoBaseTrack* const track : tracks) {
    if (!track->AsLinkTrack()) continue;
    ZorAutoBaseGeoTrack* const geoTrack = track->GetGeoTrack();
    if (geoTrack) {
      ZorListPtrZorPersistentEdge ofTrack;
      geoTrack->GetPersistentEdges(ofTrack);
      edges.Append(ZorListPtrZorPersistentCell(ofTrack));
    }
    // The minus sign asks for the side of the track that faces away from the zone. A link track
    // without a geometric track fails here too, so it must have received one before, as
    // GiveEndGeoTrack does for the strips at the ends.
    if (!geoTrack || !geoTrack->ComputeSideFaces(context, -track->GetSide(_Zone), iResult, iResult)) {
      Trace("#t : Couldn't find geotrack support");
      return false;
    }
  }
  ZorPersistentBody* const target = iContext->ReadConstructionBody();
  if (target && !iResult->MergeBodyInto(context, target, nullptr, &edges)) return false;
  ZorPersistentShell* const shell = iResult->CreatePersistentShell(context, 1);
  if (shell) shell->SetColor({15, 15, 7, 0});
  _Zone->SetResultBody(iResult, &edges);
  _Zone->SetPersistentShell(shell, 2);
  _Zone->SetResultIndex(1);
  return true;
}

bool HardZoneConstructor::BuildZone(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) {
  if (!FindTool()) return false;
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  // Length along the slant that covers the height, with a tenth to spare: height 10 at 60 degrees
  // gives 1.1 * 10 / 0.5 = 22.
  const double length = 1.1 * ComputeZoneHeight(_Tool) / std::cos(_Tool->GetDraftAngle() * ZorDegreeToRadian);
  ZorListPtr<ZorAutoBaseTrack> tracks;
  _Zone->GetTracks(tracks);
  SubSectors sectors;
  for (ZorAutoBaseTrack* const track : tracks) {
    ZorAutoBasePolyLineExtractTrack* const extractTrack = track->AsPolyLineExtractTrack();
    if (!extractTrack) continue;
    // Its edges are what the corner leaves there.
    ZorHandle<ZorAutoBaseGeoTrack> geoTrack = track->GetGeoTrack();
    if (!geoTrack) geoTrack = new ZorAutoBaseGeoTrack(Oracle());
    geoTrack->SetDegenerate(true);
    track->SetGeoTrack(geoTrack);
    ZorAutoBaseTrack *const previous = _Zone->GetNextTrack(track, -1), *const next = _Zone->GetNextTrack(track, 1);
    // An extract track has to lie between two link tracks, since CreateSubSectors looks for a
    // strip at both of its ends.
    if (!previous || !next || !previous->AsLinkTrack() || !next->AsLinkTrack()) return false;
    if (CreateSubSectors(context, ioCellsJournal, extractTrack, previous->AsLinkTrack(), next->AsLinkTrack(), length, sectors) !=
        S_OK) {
      Trace("#t : Unable to create SubSectors");
      return false;
    }
  }
  if (!BuildEnvelopes(ioCellsJournal, length, sectors)) return false;
  TemporaryDraftBody result(AssembleSubSectors(context, sectors));
  if (!result || !UseResult(iContext, result.get())) return false;
  // The zone has the body now, so the holder lets go of it. After a failure in UseResult it is
  // still the owner.
  result.release();
  return true;
}

// Debug aid that creates a point at the first extract track with an end point and prints its tag.
// It stops there, so one failure gives at most one point.
void HardZoneConstructor::ShowFailure() const {
  if (!ZorAUTOOPDEBUG::IsNoSewingDebugEnabled()) return;
  ZorListPtr<ZorAutoBaseTrack> tracks;
  _Zone->GetTracks(tracks);
  for (ZorAutoBaseTrack* const track : tracks) {
    const ZorAutoBasePolyLineExtractTrack* const extractTrack = track->AsPolyLineExtractTrack();
    const ZorAutoBasePolyPoint* const point = extractTrack ? extractTrack->GetEndPolyPoint(1) : nullptr;
    if (!point) continue;
    ZorMathPoint place;
    point->GetPoint(place);
    ZorTopData data(Oracle()->GetSoftwareConfiguration());
    const ZorBody* const body =
        ZorCreateTopPointXYZ(Oracle()->RetrieveThreadContext()->GetFactory(), &data, place.X, place.Y, place.Z);
    ZorQelOutput::GetOut() << "HardZone failed, see point " << body->GetPersistentTag() << "\n";
    return;
  }
}

void HardZoneConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) {
  if (!AreThere(_Zone)) return SetFailure();
  if (BuildZone(iContext, ioCellsJournal)) return SetBuilt();
  ShowFailure();
  SetFailure();
}
