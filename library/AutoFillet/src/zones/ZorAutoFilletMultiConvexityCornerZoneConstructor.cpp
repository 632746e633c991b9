/*
 * Builds the corner as a face-face fillet between the odd fillet's ribbon and the support behind
 * the next fillet, using the radius of a neighbouring fillet. Build first checks the neighbours,
 * then makes the body, binds the four tracks around it, sets their end vertices and merges the
 * result into the construction body if there is one. The zone receives the body only after all
 * this has succeeded; a failure after rounding releases the tracks again. If this constructor has
 * to be replaced, a fill constructor takes over the zone and the cutting element gets its own
 * substitute.
 */
#include "AutoFillet/ZorAutoFilletMultiConvexityCornerZoneConstructor.h"

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseCutEngine.h"
#include "AutoBase/ZorAutoBaseGeoTrackKnowledge.h"
#include "AutoBase/ZorAutoBaseHardZoneInit.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorVLXAutoBaseCheckData.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletFaceFaceFilletHelper.h"
#include "AutoFillet/ZorAutoFilletMultiConvexityCornerZone.h"
#include "CornerTools.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "persistent/ZorTopJournalSpy.h"
#include "topology/ZorQelJournal.h"

using MultiConvexityCornerZoneConstructor = ZorAutoFilletMultiConvexityCornerZoneConstructor;

const char* MultiConvexityCornerZoneConstructor::GetClassNameW() const {
  return "ZorAutoFilletMultiConvexityCornerZoneConstructor";
}
const char* MultiConvexityCornerZoneConstructor::GetClassDesc() { return "MultiConvexityCorner"; }
void MultiConvexityCornerZoneConstructor::SetBuildableObject(ZorAutoFilletMultiConvexityCornerZone* iZone) {
  ZorAutoBaseHardZoneConstructor::SetBuildableObject(iZone);
  _Zone = iZone;
}
void MultiConvexityCornerZoneConstructor::SetExpectations() {
  if (!_Zone) return ZorQelnull();
  // The ribbon gets its constructor before it is waited for, as Round needs its inside body. The
  // neighbours' inits and link tracks supply the edges that BindTracks imposes, and the zone's own
  // init must have its pairs solved.
  _Zone->GetCutRibbon()->CreateConstructor();
  SetExpecting(_Zone->GetCutRibbon());
  for (const int side : {1, -1}) SetExpecting(_Zone->GetNeighbourInit(side));
  for (const int side : {1, -1}) SetExpecting(_Zone->GetNextLinkTrack(side));
  SetExpecting(_Zone->GetInit());
}
// The two other fillets may wait for the corner.
bool MultiConvexityCornerZoneConstructor::IsGeneratingAnExpectingCycle(const ZorListPtrZorAutoBaseBuildableObject& iExpected,
                                                                       ZorListPtrZorAutoBaseBuildableObject& oToDrop) {
  // Emptied first, so that the size tested at the end counts only what this call has added.
  oToDrop.Empty();
  for (const int side : {1, -1}) {
    ZorAutoBaseLinkTrack* const link = _Zone ? _Zone->GetNextLinkTrack(side) : nullptr;
    constexpr int steps = 20;
    // A link is dropped only if it is really being waited for and the wait would close a cycle
    // within 20 steps. Dropping it is acceptable because AreNeighboursReady lets a link without a
    // geo track through, and BindTracks then creates that track from the corner's side.
    if (link && iExpected.Locate(link) && WouldExpectingLinkCreationCreateACycle(link, steps)) oToDrop.Append(link);
  }
  return oToDrop.Size() > 0;
}
ZorAutoBaseConstructor* MultiConvexityCornerZoneConstructor::CreateUnleashedConstructor(
    ZorListPtrZorAutoBaseConstructor& oForOthers) {
  if (!_Zone) {
    ZorQelnull();
    return nullptr;
  }
  // The cap constructor depends on the shell and the odd geo track that this constructor would
  // have set. Once the zone is filled instead, the element needs a constructor that relies on a
  // neighbour's init.
  auto* const ofElement = new ZorAutoFilletMultiCvFailureCuttingElementConstructor(Oracle());
  ofElement->SetBuildableObject(_Zone->GetCuttingElement());
  oForOthers.Append(ofElement);
  auto* const fill = new ZorAutoBaseFillZoneConstructor(Oracle());
  fill->SetBuildableObject(_Zone);
  return fill;
}

// Carries the outcome of Round to BindTracks and Build. The journal links the new edges to the two
// face lists, so all three must come from the same run.
struct MultiConvexityCornerZoneConstructor::Fillet {
  ZorHandle<ZorQelJournalList> Journal;
  ZorListPtrZorCell OddFaces, SupportFaces;  // between which it runs
  TemporaryCornerBody Body;
};

// Gives null for a null body and for any number of domains other than one, so callers need a
// single test.
static ZorShell* GetSingleShell(const ZorBody* iBody) {
  return iBody && iBody->GetNumberOfDomains() == 1 ? ZorTopRibObject::ConvertToShell(iBody->GetDomain(1)) : nullptr;
}

// Fillets that end there have to be whole ones, and the vertices of the corner known.
bool MultiConvexityCornerZoneConstructor::AreNeighboursReady() const {
  for (const int side : {1, -1}) {
    ZorAutoBaseLinkTrack* const link = _Zone->GetNextLinkTrack(side);
    // A link without a geo track is accepted, since the corner can create it. One that already has
    // a geo track must carry a nonzero mark.
    if (!link || (link->GetGeoTrack() && !link->GetGeoTrack()->GetMark())) return false;
  }
  return _Zone->GetInit() && _Zone->GetInit()->AreAllPairsSolved();
}

// When only one of them touches both ends of the support track.
ZorBody* MultiConvexityCornerZoneConstructor::KeepShellAtSupportEnds(ZorAutoBaseThreadContext* iContext, ZorBody* iBody) const {
  // Each end of the support track votes for the shell with the nearest vertex, and both must
  // choose the same one. If end -1 lies 0.01 from shell A and 3 from shell B it votes for A;
  // should end 1 then vote for B, the result is null.
  ZorShell* kept = nullptr;
  for (const int end : {-1, 1}) {
    const ZorAutoBasePolyPoint* const point = _Zone->GetSupportTrack()->GetEndPolyPoint(end);
    if (!point) {
      ZorQelnull();
      return nullptr;
    }
    ZorMathPoint place;
    point->GetPoint(place);
    // Starting from the largest length means that a first vertex at any smaller distance is taken;
    // with no vertices at all, found stays null.
    double nearest = Oracle()->Tolerance().LargeLength();
    ZorShell* found = nullptr;
    for (ZorDomain* const domain : iBody->GetDomains(2, 2))
      for (const ZorVertex* const vertex : domain->GetCells<ZorVertex>())
        if (const double distance = vertex->GetMathPoint().DistanceTo(place); distance < nearest) {
          nearest = distance;
          found = static_cast<ZorShell*>(domain);
        }
    if (!found || (kept && found != kept)) return nullptr;
    kept = found;
  }
  // The chosen shell goes into a new body, which the caller owns; iBody remains the caller's as
  // well.
  ZorBody* const body = iContext->GetFactory()->CreateBody();
  body->AddDomain(kept);
  body->Complete();
  return body;
}

bool MultiConvexityCornerZoneConstructor::Round(ZorAutoBaseThreadContext* iContext, Fillet& oFillet) const {
  const ZorPersistentBody* const ribbon = _Zone->GetCutRibbon()->GetInsideBody();
  ZorAutoBasePolyLineSupport* const support = _Zone->GetSupportTrack() ? _Zone->GetSupportTrack()->GetSupport() : nullptr;
  ZorShell* const odd = GetSingleShell(ribbon ? ribbon->GetBody(iContext) : nullptr);
  ZorShell* const opposite = GetSingleShell(support ? support->GetBody(iContext) : nullptr);
  if (!odd || !opposite) return false;
  // Both shells are put into one body, which is then passed to the helper as the support of each
  // side.
  const ZorTemporary<ZorBody> both(iContext->GetFactory()->CreateBody());
  for (ZorShell* const shell : {odd, opposite}) both->AddDomain(shell);
  both->Complete();
  oFillet.OddFaces = odd->GetCells<ZorFace>();
  oFillet.SupportFaces = opposite->GetCells<ZorFace>();

  int orientation = 0;
  const double radius = _Zone->GetNeighbourRadius(&orientation);
  // Only -1 puts the ball on side -1. Orientation 1, and also 0 when no couple was found, give
  // side 1. The same choice decides the flag passed to CreatePersistentBody below.
  const short ballSide = orientation == -1 ? -1 : 1;
  oFillet.Journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->GetSoftwareConfiguration()));
  ZorAutoFilletFaceFaceFilletHelper helper(Oracle(), iContext);
  helper.SetDomainSupports(both.get(), both.get(), odd, opposite, odd->GetCells<ZorFace>(), opposite->GetCells<ZorFace>(),
                           ballSide);
  helper.SetRelimitationMode(true);
  helper.SetFaceFaceInitMode(true);
  helper.SetSimplification(true);
  ZorTemporary<ZorBody> fillet(helper.Run(radius, oFillet.Journal, nullptr, false, true));
  if (!fillet) return false;
  // More than one shell is tolerated if a single one reaches both ends of the support track; the
  // others are then dropped.
  if (fillet->GetNumberOfDomains() != 1) {
    ZorBody* const kept = KeepShellAtSupportEnds(iContext, fillet.get());
    if (!kept) {
      Trace("#t : Fillet returning more than one shell (building #o)", ZorListPtr<ZorTopRibObject>(_Zone));
      return false;
    }
    fillet.reset(kept);
  }
  // Ownership leaves the temporary here and goes on to the persistent body.
  ZorBody* result = fillet.release();
  oFillet.Body.reset(CreatePersistentBody(Oracle()->PersistentCellFactory(), result, ballSide == 1, oFillet.Journal));
  return oFillet.Body != nullptr;
}

// Round the corner: the odd fillet, the one after it, the support, and the other one.
bool MultiConvexityCornerZoneConstructor::BindTracks(ZorAutoBaseThreadContext* iContext, const Fillet& iFillet) const {
  using Knowledge = ZorAutoBaseGeoTrackFollowThroughJournalKnowledge;
  ZorPersistentBody* const body = iFillet.Body.get();
  ZorAutoBaseGeoTrackCreator creator(Oracle(), body, *iContext);
  creator.SetFacesOnRight();
  // One entry for each border of the corner, in ring order. Entries with Followed find their edges
  // through the journal, from the faces the fillet ran between; the other two take theirs from the
  // neighbouring fillets.
  struct Wanted {
    ZorAutoBaseTrack* Track;
    int Orientation;
    const ZorListPtrZorCell* Followed = nullptr;
    ZorListPtrZorPersistentCell Known = {};  // edges where the fillets beside it end
    std::unique_ptr<ZorAutoBaseGeoTrackDeclaration> Declaration = nullptr;
    std::unique_ptr<Knowledge> Follower = nullptr;
  } ring[] = {{_Zone->GetOddLinkTrack(), -1, &iFillet.OddFaces},
              {_Zone->GetNextLinkTrack(1), -1},
              {_Zone->GetSupportTrack(), 1, &iFillet.SupportFaces},
              {_Zone->GetNextLinkTrack(-1), -1}};
  // The spy is limited to edges, dimension 1, and to those of the new body, so the journal search
  // cannot settle on cells from elsewhere.
  ZorTopJournalSpy spy(Oracle()->GetSoftwareConfiguration());
  spy.SetLookedUpDimension(1);
  spy.SetChildEdgeShouldHaveAPLineOnParentFace(true);
  spy.SetCellsToTakeIntoAccount(body->GetBody(iContext)->GetCells(1));
  for (Wanted& wanted : ring) {
    if (!wanted.Track) {
      ZorQelnull();
      return false;
    }
    wanted.Declaration = std::make_unique<ZorAutoBaseGeoTrackDeclaration>(&creator, wanted.Orientation, 0);
    creator.AddDeclaration(wanted.Declaration.get());
    if (wanted.Followed) {
      wanted.Follower =
          std::make_unique<Knowledge>(Oracle(), wanted.Declaration.get(), &spy, iFillet.Journal, *wanted.Followed, true);
      creator.AddKnowledge(wanted.Follower.get());
      continue;
    }
    const ZorAutoBaseGeoTrack* const known = wanted.Track->GetGeoTrack();
    const ZorAutoBaseLinearZoneInit* const init = _Zone->GetNeighbourInit(&wanted == &ring[1] ? 1 : -1);
    // Edges of an existing geo track come first, along with the body of the fillet beyond it.
    // Failing that, the cells of the neighbour's init are used. With neither, the declaration gets
    // no geometry and is determined only by its links to the tracks before and after it.
    if (known) {
      ZorListPtrZorPersistentEdge edges;
      known->GetPersistentEdges(edges);
      wanted.Known = edges;
      const ZorAutoBaseZone* const other = wanted.Track->AsLinkTrack()->GetOtherZone(_Zone);
      wanted.Declaration->SetGeometryOnBody(&wanted.Known, other ? other->GetResultBody() : nullptr, true, false);
    } else if (init && init->GetCells()) {
      wanted.Declaration->SetGeometryOnBody(init->GetCells(), nullptr, true, false);
    }
  }
  // Closes the ring by linking 0 to 1, 1 to 2, 2 to 3 and, as (3 + 1) % 4 is 0, 3 back to 0. The
  // order of the entries above therefore matters.
  for (const int i : {0, 1, 2, 3})
    ZorAutoBaseGeoTrackDeclaration::Link(ring[i].Declaration.get(), ring[(i + 1) % 4].Declaration.get());
  if (!creator.CreateGeoTracks()) return false;

  // Starts with all tracks of the zone; those of the ring are taken out as they are bound, and
  // whatever remains receives a flagged geo track at the end.
  ZorListPtr<ZorAutoBaseTrack> others;
  _Zone->GetTracks(others);
  for (const Wanted& wanted : ring) {
    ZorAutoBaseGeoTrack* const geoTrack = wanted.Declaration->GetGeoTrack();
    geoTrack->SetReferenceBody(body);
    // The corner's body goes on the side opposite to the orientation: -1 puts it on side 1, and 1
    // puts it on side -1. For the support track this leaves side 1 free for the support's own
    // body.
    geoTrack->SetSideBody(-wanted.Orientation, body);
    if (wanted.Track == _Zone->GetSupportTrack()) geoTrack->SetSideBody(1, _Zone->GetSupportTrack()->GetBody());
    wanted.Track->SetGeoTrack(geoTrack);
    others.Remove(wanted.Track);
    ZorListPtrZorPersistentEdge edges;
    geoTrack->GetPersistentEdges(edges);
    // The new edges are passed on to whatever cuts the adjoining fillet: the shared cutting
    // element for the odd one, and the linear zone inits for entries 1 and 3, which stand for
    // sides 1 and -1.
    if (&wanted == &ring[0]) {
      _Zone->GetCuttingElement()->SetCells(edges, body);
    } else if (!wanted.Followed) {
      const int side = &wanted == &ring[1] ? 1 : -1;
      int end = 0;
      const ZorAutoFilletBitangentLinearZone* const fillet = _Zone->GetNeighbourBitangentZone(side, end);
      if (fillet && fillet->GetLinearZoneInit(end)) fillet->GetLinearZoneInit(end)->SetCells(edges, fillet->GetResultBody());
    }
  }
  for (ZorAutoBaseTrack* const track : others) track->SetGeoTrack(ZorAutoBaseGeoTrack::CreateFlagged(Oracle()));
  return true;
}

bool MultiConvexityCornerZoneConstructor::SetNeighbourTrackEndVertices(ZorAutoBaseThreadContext* iContext,
                                                                       ZorPersistentBody* ioBody) const {
  // The three lists run in parallel, one position for each track end: first side -1 with ends -1
  // and 1, then side 1 with the same. The init is repeated for both ends of a link, so the lists
  // keep equal lengths.
  ZorListPtr<ZorAutoBaseTrack> tracks;
  ZorRawCollint ends;
  ZorListPtr<ZorAutoBaseLinearZoneInit> inits;
  for (const int side : {-1, 1}) {
    ZorAutoBaseLinkTrack* const link = _Zone->GetNextLinkTrack(side);
    int filletEnd = 0;
    const ZorAutoFilletBitangentLinearZone* const fillet = _Zone->GetNeighbourBitangentZone(side, filletEnd);
    if (!link || !fillet) return false;
    for (const int end : {-1, 1}) {
      tracks.Append(link);
      ends.Append(end);
      inits.Append(fillet->GetLinearZoneInit(filletEnd));
    }
  }
  return SetTrackEndVertices(iContext, ioBody, tracks, ends, inits);
}

void MultiConvexityCornerZoneConstructor::Build(ZorAutoBaseConstructionContext* iContext,
                                                ZorPersistentCellsJournal* ioCellsJournal) {
  if (!_Zone) return ZorQelnull();
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  Fillet fillet;
  if (ZorAUTOOPDEBUG::AreMultiCvZoneDisabled() || !AreNeighboursReady() || !Round(context, fillet)) return SetFailure();
  ZorPersistentBody* const target = iContext->ReadConstructionBody();
  // The steps run in this order and stop at the first failure, leaving shell null. Without a
  // target the merge is skipped and counts as successful.
  ZorPersistentShell* const shell = BindTracks(context, fillet) && SetNeighbourTrackEndVertices(context, fillet.Body.get()) &&
                                            (!target || fillet.Body->MergeBodyInto(context, target))
                                        ? fillet.Body->CreatePersistentShell(context, 1)
                                        : nullptr;
  if (!shell) {
    // BindTracks may already have given the tracks geo tracks that refer to this body. They have
    // to let go of it before fillet goes out of scope with the body.
    ReleaseTracks(fillet.Body.get());
    return SetFailure();
  }
  shell->SetColor({0, 15, 15, 0});
  // Must come before release(), because the faces are read through fillet.Body, which is empty
  // afterwards.
  if (ioCellsJournal) ioCellsJournal->ReportCreationFromQelJournal(fillet.Journal, fillet.Body->GetBody(context)->GetCells(2));
  _Zone->SetResultBody(fillet.Body.release());
  _Zone->SetPersistentShell(shell, 242);
  _Zone->SetResultIndex(1);
  if (ZorVLXAutoBaseCheckData* const checkData = Oracle()->ReadCheckData()) checkData->AddSuccessfullyBuiltMultiCvCorner();
  SetBuilt();
}
