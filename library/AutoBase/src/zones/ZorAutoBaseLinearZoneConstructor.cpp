/*
 * Builds the surface of a linear zone and stores it on the zone as a persistent body. Build is the
 * frame: it takes a body and its end edges from the virtual CreateSurfaces, gives these edges to
 * the link tracks, merges the body into the construction body and then publishes the results on
 * the zone. The blend variant fills in CreateSurfaces with the topological blend operator, run
 * with one set of laws after another until a result comes. Arrays with two places follow
 * endsOfZone: place 0 is end or side +1, place 1 is -1. A temporary holder owns the new body until
 * the zone takes it.
 */
#include "AutoBase/ZorAutoBaseLinearZoneConstructor.h"

#include <algorithm>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseGeoVertex.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoOpConstructionContext.h"
#include "ZoneTools.h"
#include "fill/ZorTopBlend.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopTools.h"

using LinearZoneConstructor = ZorAutoBaseLinearZoneConstructor;
using Blend = ZorAutoBaseBlendLinearZoneConstructor;

static constexpr int endsOfZone[] = {1, -1};  // in the order of their places

const char* LinearZoneConstructor::GetClassNameW() const { return "ZorAutoBaseLinearZoneConstructor"; }
const char* ZorAutoBaseLinearZoneConstructor2::GetClassNameW() const { return "ZorAutoBaseLinearZoneConstructor2"; }
void LinearZoneConstructor::SetBuildableObject(ZorAutoBaseLinearZone* iZone) {
  ZorAutoBaseHardZoneConstructor::SetBuildableObject(iZone);
  _LinearZone = iZone;
}
void LinearZoneConstructor::OnBuilt() {}
// Without an override Build gets no body and leaves before it marks the zone as built.
ZorPersistentBody* LinearZoneConstructor::CreateSurfaces(ZorAutoBaseConstructionContext*, ZorPersistentCellsJournal*, Surfaces&) {
  return nullptr;
}
bool LinearZoneConstructor::StoresResultFaces() { return true; }
bool LinearZoneConstructor::IsBlend() { return false; }

void LinearZoneConstructor::SetExpectations() {
  if (!_LinearZone) return ZorQelnull();
  // The zone waits for the inits of both ends; the link tracks below get a constructor but are not
  // waited for here.
  for (const int end : endsOfZone) SetExpecting(_LinearZone->GetLinearZoneInit(end));
  for (const int end : {-1, 1}) {
    ZorAutoBaseLinkTrack* const link = _LinearZone->GetEndLinkTrack(end);
    if (!link) return ZorQelnull();
    link->CreateConstructor();
  }
}

bool LinearZoneConstructor::FindEndFaces(ZorAutoBaseThreadContext* iContext, const ZorAutoBasePolyLineExtractCouple* iCouple,
                                         const ZorPersistentBody* iBody, ZorFace*& oFirst, ZorFace*& oSecond) {
  return iCouple->FindEndFaces(iContext, iBody, oFirst, oSecond, 0);
}

// To where the tangents at its ends meet, and as far again. Near a half circle that is far off, and beyond it behind the ends:
// there the distance between the ends stands for it.
double LinearZoneConstructor::ComputeCapExtrapolationLength(const ZorBody* iEdgesBody) const {
  if (!iEdgesBody) {
    ZorQelnull();
    return 0;
  }
  // Domains count from 1. The dimension test has to come before the cast to a wire below.
  if (iEdgesBody->GetNumberOfDomains() == 0 || iEdgesBody->GetDomain(1)->GetDimension() != 1) return 0;
  ZorVertex *start = nullptr, *end = nullptr;
  ZorMathVector startTangent, endTangent;
  static_cast<const ZorWire*>(iEdgesBody->GetDomain(1))->GetExtremities(start, end, &startTangent, &endTangent);
  if (!start || !end) return 0;
  const double factor = _BindsEnds && Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_CapSurfaceV2_Rattrape) ? 3.0 : 2.0;
  // Both end tangents run along the wire, so the second is turned round: positive parameters on
  // both lines then mean that they meet on the outer side of the arc.
  const ZorMathLine first(start->GetMathPoint(), startTangent), second(end->GetMathPoint(), endTangent * -1.0);
  double distance = 0, param = 0, otherParam = 0;
  const double chord = start->GetMathPoint().DistanceTo(end->GetMathPoint());
  // With unit tangents, a quarter circle of radius 10 gives parameters 10 and 10 and a chord of
  // 14.1, so the length is 2 * 10 = 20. From 120 degrees on the chord is the smaller value and
  // takes over; a half circle gives 2 * 20 = 40.
  const bool meetAhead = first.DistanceTo(second, distance, param, otherParam) == 1 && std::min(param, otherParam) > 0;
  return factor * (meetAhead ? std::min(chord, std::max(param, otherParam)) : chord);
}

// Gives the link track of that end the edges where the surface ends.
bool LinearZoneConstructor::BindEnd(ZorAutoBaseThreadContext* iContext, int iEnd, const Surfaces& iSurfaces,
                                    ZorPersistentBody* iBody) const {
  const int place = iEnd > 0 ? 0 : 1;
  ZorAutoBaseLinkTrack* const link = _LinearZone->GetEndLinkTrack(iEnd);
  // A missing link, or one that already has its geo track, counts as success: false comes back
  // just when the side faces can't be computed.
  if (!link || link->GetGeoTrack()) return true;
  const int side = link->GetSide(_LinearZone);
  ZorListPtrZorAutoBaseTrackPiece pieces;
  for (ZorPersistentEdge* const edge : iSurfaces.EndEdges[place]) {
    // Lists count from 1, so pieces[pieces.Size()] is the piece just appended. The edges of one
    // end share one orientation.
    pieces.Append(new ZorAutoBaseTrackPiece(Oracle()));
    pieces[pieces.Size()]->SetEdge(edge, iSurfaces.EndOrientations[place]);
  }
  const ZorHandle<ZorAutoBaseGeoTrack> geoTrack = new ZorAutoBaseGeoTrack(Oracle());
  geoTrack->SetPieces(pieces);
  // The link gets the geo track after this step, so a failure here leaves the link as it was.
  if (!geoTrack->ComputeSideFaces(iContext, -side, iBody, iBody)) return false;
  geoTrack->SetReferenceBody(iBody);
  geoTrack->SetSideBody(-side, iBody);
  if (iSurfaces.IsCapRequested) geoTrack->SetMark(true);
  link->SetGeoTrack(geoTrack);
  return true;
}

void LinearZoneConstructor::ReportFreeEnds(ZorPersistentCellsJournal* ioCellsJournal) const {
  if (!ioCellsJournal || !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_SkinJournal)) return;
  for (const int end : endsOfZone) {
    ZorAutoBaseLinkTrack* const link = _LinearZone->GetEndLinkTrack(end);
    // An end with a zone on its other side is not free, and one without a geo track has no edges
    // to report.
    if (!link || link->GetOtherZone(_LinearZone) || !link->GetGeoTrack()) continue;
    ZorListPtrZorPersistentEdge edges;
    ZorListPtrZorPersistentFace faces;
    link->GetGeoTrack()->GetPersistentEdges(edges);
    link->GetGeoTrack()->GetSideFaces(link->GetSide(_LinearZone), faces);
    // The two lists run in parallel: faces[i] is the face beside edges[i]. A gap in either one
    // skips that pair.
    for (int i = 1; i <= edges.Size(); ++i)
      if (edges[i] && faces[i]) ioCellsJournal->ReportCreation(faces[i], edges[i]);
  }
}

void LinearZoneConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) {
  if (!_LinearZone) return ZorQelnull();
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  // The end edges are to come from this surface, so a link that already has a geo track fails the
  // build before any surface is made.
  for (const int end : endsOfZone)
    if (ZorAutoBaseLinkTrack* const link = _LinearZone->GetEndLinkTrack(end); link && link->GetGeoTrack()) return SetFailure();

  Surfaces surfaces;
  TemporaryPersistentBody body(CreateSurfaces(iContext, ioCellsJournal, surfaces));
  // A null edge in either list spoils the whole surface: the holder still owns the body here and
  // the zone receives nothing.
  if (!body || surfaces.EndEdges[0].Locate(nullptr) || surfaces.EndEdges[1].Locate(nullptr))
    return ReportFreeEnds(ioCellsJournal);
  const bool hasEnds = surfaces.EndEdges[0].Size() + surfaces.EndEdges[1].Size() > 0;  // a ring hasn't
  // Caps need open ends and a cap mode other than 0; the lengths below are measured under the same
  // condition.
  const bool hasCaps = hasEnds && surfaces.CapMode != 0 && !ZorAUTOOPDEBUG::IsGroupSurfacesDebugEnabled();
  double capLengths[2] = {};
  for (const int place : {0, 1}) {
    if (surfaces.EndEdges[place].Size() == 0) continue;
    if (hasCaps) {
      // The wire serves for measuring alone and goes at the end of this block. The length is kept
      // until the cap request after the merge.
      const ZorTemporary<ZorBody> wire(body->CreateExtractBody(context, surfaces.EndEdges[place]));
      capLengths[place] = ComputeCapExtrapolationLength(wire.get());
    }
    // When place 1 fails, the link of place 0 may already hold a geo track that refers to this
    // body, hence the release of the tracks before the holder lets the body go.
    if (_BindsEnds && !BindEnd(context, endsOfZone[place], surfaces, body.get())) {
      ReleaseTracks(body.get());
      return ZorQelnull();
    }
  }
  ZorPersistentShell* const shell = body->CreatePersistentShell(context, 1);
  if (shell) {
    ZorAutoBaseColor color;
    GetColor(color);
    shell->SetColor(color);
  }
  ZorPersistentBody* const target = iContext->ReadConstructionBody();
  // Without a construction body there is nothing to merge into and the build goes on. A failed
  // merge must undo the bindings made above, as the links refer to the body.
  if (target && !body->MergeBodyInto(context, target)) {
    Trace("#t : Merge failed (#o)", _LinearZone);
    ReleaseTracks(body.get());
    return SetFailure();
  }
  _LinearZone->SetPersistentShell(shell, GetDisplayGroup());
  _LinearZone->SetResultIndex(surfaces.ResultIndex);
  // The zone takes over the body here. The exits that give up come before this line, so the holder
  // can still clean up in each of them.
  _LinearZone->SetResultBody(body.release());
  SetBuilt();
  if (shell && StoresResultFaces()) _LinearZone->SetResultCells(shell->GetPersistentFaces());
  // Mode 1 asks for orientation -1, any other mode that gets here for +1. The shell passed on is
  // the one created before the merge, and an end without edges has length 0.
  if (surfaces.IsCapRequested && hasCaps)
    for (const int place : {0, 1})
      if (ZorAutoBaseLinkTrack* const link = _LinearZone->GetEndLinkTrack(endsOfZone[place]))
        link->SetCapSurfaceRequest(shell, surfaces.CapMode == 1 ? -1.0 : 1.0, capLengths[place]);
  // The hook runs once the zone has its shell, index and body, so an override can read them.
  OnBuilt();
  ReportFreeEnds(ioCellsJournal);
}

const char* Blend::GetClassNameW() const { return "ZorAutoBaseBlendLinearZoneConstructor"; }
const char* Blend::GetClassDesc() { return "Blend"; }
int Blend::GetDisplayGroup() { return 3; }
void Blend::GetColor(ZorAutoBaseColor& ioColor) { ioColor = {7, 7, 7}; }
bool Blend::IsBlend() { return true; }

void Blend::SetExpectations() {
  if (!GetLinearZone()) return ZorQelnull();
  ZorListPtrZorAutoBaseBuildableObject tracks;
  // Both tracks are checked before either gets a constructor, so a bad one leaves the other
  // untouched.
  for (const int side : endsOfZone) {
    ZorAutoBaseTrack* const track = GetLinearZone()->GetSideTrack(side);
    if (!track || !track->AsPolyLineExtractTrack()) return ZorQelnull();
    tracks.Append(track);
  }
  for (const int side : endsOfZone) GetLinearZone()->GetSideTrack(side)->AsPolyLineExtractTrack()->CreateBasicConstructor();
  // The side tracks are waited for because CreateSurfaces reads their geo tracks and vertices; the
  // base class adds the inits of the ends.
  SetExpecting(tracks);
  LinearZoneConstructor::SetExpectations();
}

// One input side of the blend. The track is borrowed, while both bodies are owned here and must
// outlive the operator, which gets plain pointers to them.
struct Blend::Side {
  ZorAutoBasePolyLineExtractTrack* Track = nullptr;
  ZorTemporary<ZorBody> Wire, Support;
};

ZorPersistentBody* Blend::FinishBlend(ZorAutoBaseConstructionContext* iContext, ZorBody* iBlend, const Side (&iSides)[2],
                                      const ZorQelJournalList* iJournal, Surfaces& ioSurfaces) const {
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  // The body is frozen before a persistent body is wrapped round it.
  FreezeZorBody(iBlend);
  TemporaryPersistentBody body(Oracle()->PersistentCellFactory()->CreatePersistentBody(context, iBlend, 1));
  ZorAutoOpConstructionContext* const operation = iContext->AsAutoOpConstructionContext();
  if (!body || !operation) {
    ZorQelnull();
    return nullptr;
  }
  body->CreateCellsFromZorBody(context, 1);
  if (!operation->ValidateBody(body.get(), "BLEND")) {
    Trace("#t : ValidateBody KO");
    return nullptr;
  }
  // The spy is filled while the persistent edges of both side tracks are carried over into the new
  // body through the operator's journal. The vertex lookups below depend on that.
  ZorTopJournalSpy spy(Oracle()->SoftwareConfiguration());
  for (const Side& side : iSides) {
    ZorListPtrZorPersistentEdge edges;
    side.Track->GetGeoTrack()->GetPersistentEdges(edges);
    side.Track->GetReferenceBody()->CreateCellsListRepresentationFromJournal(context, edges, body.get(), iJournal, &spy);
  }
  // From here on a lookup gives edges: for an end vertex of a side track, the border edges of the
  // blend that arose from it.
  spy.SetLookedUpDimension(1);
  for (const int place : {0, 1}) {
    const Side& side = iSides[place];
    for (const int end : {-1, 1}) {
      ZorPersistentVertex* const persistent = side.Track->GetVertex(end)->_Vertex;
      const ZorVertex* const vertex =
          persistent ? persistent->GetVertexRepresentation(context, side.Track->GetReferenceBody()) : nullptr;
      if (!vertex) continue;
      // An image edge may touch the old vertex with either end. The end that lies within the
      // resolution becomes the representation of the persistent vertex in the new body.
      ZorListPtrZorCell images;
      spy.SpyCell(iJournal, vertex, images);
      for (ZorCell* const image : images)
        for (ZorVertex* const near :
             {static_cast<ZorEdge*>(image)->GetStartVertex(), static_cast<ZorEdge*>(image)->GetEndVertex()})
          if (near->GetMathPoint().DistanceTo(vertex->GetMathPoint()) <= context->GetFactory()->GetResolution())
            persistent->SetRepresentationInContainer(context, body.get(), near);
      // Start vertices are done once they are represented. Side +1 ends at zone end +1 and side
      // -1, which runs the other way, at zone end -1, so taking the border at the end of each side
      // gives one edge for each place.
      if (end < 0) continue;
      if (images.Size() != 1) {
        AutoFilletTrace("Couldn't find blend border edge");
        continue;
      }
      // The link track begins where the side track ends.
      auto* const border = static_cast<ZorEdge*>(images[1]);
      const ZorMathPoint here = vertex->GetMathPoint();
      // The orientation is 1 when the border edge starts nearer to this vertex, and also on a tie;
      // otherwise it is -1.
      const bool beginsHere =
          border->GetStartVertex()->GetMathPoint().DistanceTo(here) <= border->GetEndVertex()->GetMathPoint().DistanceTo(here);
      ioSurfaces.EndOrientations[place] = beginsHere ? 1 : -1;
      ioSurfaces.EndEdges[place].Append(body->AddZorEdge(context, border));
    }
  }
  return body.release();
}

ZorPersistentBody* Blend::CreateSurfaces(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal,
                                         Surfaces& oSurfaces) {
  ZorAutoBaseLinearZone* const zone = GetLinearZone();
  const ZorAutoBasePolyLineExtractCouple* const couple = zone->GetExtractCouple();
  if (ZorAUTOOPDEBUG::AreBlendZoneDisabled() || !couple) return nullptr;
  if (!zone->IsConstructible() && !Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R17SP5)) return nullptr;
  oSurfaces.ResultIndex = 1;
  // An orientation of 0 leaves the blend without caps.
  oSurfaces.CapMode = couple->GetOrientation();

  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  Side sides[2];
  for (const int place : {0, 1}) {
    Side& side = sides[place];
    ZorAutoBaseTrack* const track = zone->GetSideTrack(endsOfZone[place]);
    side.Track = track ? track->AsPolyLineExtractTrack() : nullptr;
    const ZorAutoBaseGeoTrack* const geoTrack = side.Track ? side.Track->GetGeoTrack() : nullptr;
    if (!geoTrack || geoTrack->IsDegenerate()) {
      AutoFilletTrace("Curve creation error A");
      return nullptr;
    }
    bool hasEnds = true;
    for (const int end : endsOfZone) {
      const ZorAutoBaseGeoVertex* const vertex = side.Track->GetVertex(end);
      if (!vertex) {
        ZorQelnull();
        return nullptr;
      }
      // Both vertices must have a persistent vertex for the side to count as open with known ends.
      // A side that lacks one is accepted below if it is closed.
      hasEnds = hasEnds && vertex->_Vertex;
    }
    side.Wire.reset(geoTrack->CreateEdgesBody(context, geoTrack->GetReferenceBody()));
    side.Support.reset(side.Track->GetSupport()->CreateBody(context, side.Track->GetBody()));
    if (!side.Wire || !side.Support || !(hasEnds || side.Track->IsClosed())) {
      AutoFilletTrace("Curve creation error B");
      return nullptr;
    }
  }
  // The vectors own the laws through all attempts, as the operator gets plain pointers to them.
  std::vector<ZorTemporary<ZorLaw>> laws[3];  // of side +1, of side -1, of both
  for (const int kind : {0, 1, 2}) {
    ZorListPtr<ZorLaw> made;
    if (kind < 2)
      zone->GetSetbackLaws(context, made, endsOfZone[kind]);
    else
      zone->GetOptionalLaws(context, made);
    for (ZorLaw* const law : made) laws[kind].emplace_back(law);
  }
  // The laws of side +1 set the number of attempts, so without them there is none. With 2 laws on
  // +1, 1 on -1 and 2 for both, the first attempt uses the pair and the second the second law for
  // both.
  for (std::size_t i = 0; i < laws[0].size(); ++i) {
    // Each attempt has a journal of its own, so records of a failed one don't mix with those of
    // the next.
    const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->SoftwareConfiguration()));
    ZorTopData topData(Oracle()->SoftwareConfiguration(), journal);
    ZorLaw* now[3];
    for (const int kind : {0, 1, 2}) now[kind] = i < laws[kind].size() ? laws[kind][i].get() : nullptr;
    ZorBody* result = nullptr;
    ZorAUTOOPDEBUG::CallOperator("ZorTopBlend");
    try {
      const std::unique_ptr<ZorTopBlend> blend(ZorCreateTopBlend(context->GetFactory(), &topData, sides[0].Wire.get(),
                                                                 sides[1].Wire.get(), sides[0].Support.get(),
                                                                 sides[1].Support.get()));
      if (now[0] && now[1]) {
        blend->SetTension(1, now[0]);
        blend->SetTension(2, now[1]);
      } else if (now[2]) {
        blend->SetTension(0, now[2]);
      }
      blend->Run();
      // A throw leaves the result null, and the debug call is closed below in either case.
      result = blend->GetResult();
    } catch (ZorXHContext&) {
      AutoFilletTrace("Throw in TopBlend");
    }
    ZorAUTOOPDEBUG::EndCallOperator("ZorTopBlend");
    if (!result) continue;
    ZorPersistentBody* const body = FinishBlend(iContext, result, sides, journal, oSurfaces);
    if (body && ioCellsJournal) zone->ReportConstructionJournal(context, ioCellsJournal, journal, body, true);
    // The first operator result ends the search, even when FinishBlend turned it down and the body
    // is null.
    return body;
  }
  return nullptr;
}
