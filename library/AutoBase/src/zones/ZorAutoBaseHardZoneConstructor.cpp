/*
 * Closes a zone between several tracks by filling the ring of their geo-tracks with a skin. Build
 * gathers the edges, the faces beside them and the continuity of the tracks in Boundaries, runs
 * the topological fill on them, and refuses a result that is inaccurate or twisted or, under a
 * switch, too large or far outside its border. CreateFillBody then ties the new border to the
 * tracks' persistent edges and refuses a skin that folds back. One journal runs through all of
 * this, up to the merge into the construction body and the report to the zone.
 */
#include "AutoBase/ZorAutoBaseHardZoneConstructor.h"

#include <algorithm>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseGeoVertex.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoBase/ZorAutoOpConstructionContext.h"
#include "ZoneTools.h"
#include "cut/ZorBodyChecker.h"
#include "fill/ZorTopologicalAutomaticFill.h"
#include "search/ZorFacePosition.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorDynMassProperties3D.h"
#include "topology/ZorQelJournal.h"

using HardZoneConstructor = ZorAutoBaseHardZoneConstructor;
using FillZone = ZorAutoBaseFillZoneConstructor;

const char* HardZoneConstructor::GetClassNameW() const { return "ZorAutoBaseHardZoneConstructor"; }
void HardZoneConstructor::SetBuildableObject(ZorAutoBaseHardZone* iZone) {
  ZorAutoBaseConstructor::SetBuildableObject(iZone);
  _HardZone = iZone;
}
void HardZoneConstructor::CreateTrackConstructor(ZorAutoBasePolyLineExtractTrack*) {}
// It is the master of a track that is asked for its constructor and waited for, not the track in
// the list. One null track or master stops the method before SetExpecting, so the masters asked so
// far aren't waited for either.
void HardZoneConstructor::SetExpectations() {
  if (!_HardZone) return ZorQelnull();
  ZorListPtr<ZorAutoBaseTrack> tracks;
  _HardZone->GetTracks(tracks);
  ZorListPtrZorAutoBaseBuildableObject masters;
  for (ZorAutoBaseTrack* const track : tracks) {
    ZorAutoBaseTrack* const master = track ? track->GetMasterTrack() : nullptr;
    if (!master) return ZorQelnull();
    master->AskConstructorFrom(this);
    masters.Append(master);
  }
  SetExpecting(masters);
}

// The caller owns the result. With iInverts, ioBody changes too: it then points to the body behind
// the inverted persistent body, no longer to the one passed in.
ZorPersistentBody* HardZoneConstructor::CreatePersistentBody(ZorPersistentCellFactory* iFactory, ZorBody*& ioBody, bool iInverts,
                                                             ZorQelJournalList* ioJournal) const {
  if (!iFactory || !ioBody) {
    ZorQelnull();
    return nullptr;
  }
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  FreezeZorBody(ioBody);
  TemporaryPersistentBody body(iFactory->CreatePersistentBody(context, ioBody, 1));
  body->CreateCellsFromZorBody(context, 1, 0, 0);
  if (iInverts) {
    body.reset(body->Invert(context, ioJournal));
    ioBody = body->GetBody(context);
    body->Freeze();
  }
  return body.release();
}

bool HardZoneConstructor::GetEdgesFromFace(const ZorFace* iFace, const ZorQelJournalList* iJournal, ZorListPtrZorEdge& ioEdges,
                                           bool iOnlyWithCurveOnFace) const {
  const ZorAutoBaseUtilities utilities(Oracle(), Oracle()->RetrieveThreadContext());
  return utilities.GetEdgesFromFaceThroughCreateAndModify(iFace, iJournal, ioEdges, iOnlyWithCurveOnFace);
}

// The lists run in parallel, and iInits counts only if it is as long as iTracks. A track whose
// extremities aren't found makes the result false, but the others still get their vertices; a
// missing geo-track or geo-vertex stops the loop at once.
bool HardZoneConstructor::SetTrackEndVertices(ZorAutoBaseThreadContext* iContext, ZorPersistentBody* ioContainer,
                                              const ZorListPtr<ZorAutoBaseTrack>& iTracks, const ZorRawCollint& iEnds,
                                              const ZorListPtr<ZorAutoBaseLinearZoneInit>& iInits) const {
  bool areAllFound = true;
  for (int i = 1; i <= iTracks.Size(); ++i) {
    const ZorAutoBaseGeoTrack* const geoTrack = iTracks[i]->GetGeoTrack();
    ZorAutoBaseGeoVertex* const geoVertex = iTracks[i]->GetVertex(iEnds[i]);
    if (!geoTrack || !geoVertex) {
      ZorQelnull();
      return false;
    }
    ZorVertex *start = nullptr, *end = nullptr;
    if (!geoTrack->FindExtremities(iContext, ioContainer, start, end)) {
      areAllFound = false;
      continue;
    }
    if (!start || !end) continue;
    const ZorAutoBaseLinearZoneInit* const init = iInits.Size() == iTracks.Size() ? iInits[i] : nullptr;
    // A corner vertex that the init already has for this geo-vertex is used again, so that both
    // share one persistent vertex; otherwise a new one is made.
    ZorPersistentVertex* vertex = init ? init->GetCornerVertex(geoVertex) : nullptr;
    if (!vertex) vertex = Oracle()->PersistentCellFactory()->CreatePersistentVertex();
    vertex->SetRepresentationInContainer(iContext, ioContainer, iEnds[i] < 0 ? start : end);
    geoVertex->_Vertex = vertex;
    geoVertex->_Container = ioContainer;
  }
  return areAllFound;
}

void HardZoneConstructor::ReleaseTracks(const ZorPersistentBody* iBody) const {
  ZorListPtr<ZorAutoBaseTrack> tracks;
  _HardZone->GetTracks(tracks);
  for (ZorAutoBaseTrack* const track : tracks)
    if (track && track->GetReferenceBody() == iBody) track->SetGeoTrack(nullptr);
}

const char* FillZone::GetClassNameW() const { return "ZorAutoBaseFillZoneConstructor"; }
const char* FillZone::GetClassDesc() { return "PowerFill"; }
void FillZone::CreateTrackConstructor(ZorAutoBasePolyLineExtractTrack* iTrack) { iTrack->CreateBasicConstructor(); }

// Edges, Supports and Constraints get one entry per edge and must stay in step, as Fill and
// HasSmoothSide match them by index. False means that the boundaries are incomplete, and
// oBoundaries may then be partly filled.
bool FillZone::PrepareBoundaries(ZorAutoBaseThreadContext* iContext, const ZorListPtr<ZorAutoBaseTrack>& iTracks,
                                 bool iNeedsPieces, Boundaries& oBoundaries) const {
  for (ZorAutoBaseTrack* const track : iTracks) {
    const ZorAutoBaseGeoTrack* const geoTrack = track->GetGeoTrack();
    // A degenerate geo-track adds no edge to the ring. It is left out of Tracks as well, so
    // CreateFillBody doesn't meet it.
    if (geoTrack && geoTrack->IsDegenerate()) continue;
    if (iNeedsPieces && !track->HasGeoTrackPieces()) return false;
    const ZorPersistentBody* const body = geoTrack ? geoTrack->GetReferenceBody() : nullptr;
    if (!body) {
      ZorQelnull();
      return false;
    }
    oBoundaries.Tracks.Append(track);
    const int side = track->GetSide(track->GetZone());
    const ZorPersistentBody* const sideBody = geoTrack->GetSideBody(side);
    ZorListPtrZorPersistentEdge edges;
    ZorListPtrZorPersistentFace faces;
    geoTrack->GetPersistentEdges(edges);
    geoTrack->GetSideFaces(side, faces);
    for (int i = 1; i <= edges.Size(); ++i) {
      ZorBody* const edge = edges[i] ? body->CreateExtractBody(iContext, edges[i]) : nullptr;
      if (!edge) return false;
      oBoundaries.Edges.emplace_back(edge);
      // A null support keeps the place of an edge without a face on that side.
      oBoundaries.Supports.emplace_back(sideBody && faces[i] ? sideBody->CreateExtractBody(iContext, faces[i]) : nullptr);
      oBoundaries.Constraints.Append(track->GetFillConstraint());
    }
  }
  return true;
}

// On a grid: a fill that has run wild has a hundred times the area that it should have, and takes seconds to measure exactly.
// Tells its places, too.
static double EstimateArea(const ZorFace* iFace, ZorMathBox& ioBox) {
  constexpr int steps = 20;
  const ZorSurLimits& limits = *iFace->GetLimits();
  double area = 0;
  for (int i = 0; i < steps; ++i)
    for (int j = 0; j < steps; ++j) {
      // Samples lie in the middle of the grid cells: i = 0 gives 0.025 and i = 19 gives 0.975, so
      // none falls on the limits.
      const ZorSurParam param = limits.GetParam((i + 0.5) / steps, (j + 0.5) / steps);
      if (ZorFindPosition(iFace, param).Side == 1) continue;
      ZorSurEvalLocal place;
      iFace->GetSurface()->Eval(param, ZorSurEvalCommand::First, place);
      area += (place.U ^ place.V).Norm();
      ioBox.AddInside(place.Point);
    }
  const ZorSurParam low = limits.GetLow(), high = limits.GetHigh();
  // The sum of the local area factors is divided by the 400 samples and multiplied by the size of
  // the parameter rectangle. If all 400 count with a factor of 2 and the rectangle is 3 by 5, that
  // gives 30.
  return area * (high.U - low.U) * (high.V - low.V) / (steps * steps);
}

ZorBody* FillZone::Fill(ZorGeoFactory* iFactory, ZorQelJournalList* ioJournal, const Boundaries& iBoundaries) const {
  ZorListPtrZorBody edges, supports;
  double length = 0;
  ZorMathBox border;
  for (const auto& edge : iBoundaries.Edges) {
    edges.Append(edge.get());
    border.AddInside(edge->GetBoundingBox());
    length += ZorDynMassProperties3D(edge.get()).GetLength();
  }
  for (const auto& support : iBoundaries.Supports) supports.Append(support.get());
  ZorTopData topData(Oracle()->SoftwareConfiguration(), ioJournal);
  ZorTemporary<ZorBody> result;
  ZorAUTOOPDEBUG::CallOperator("ZorTopologicalAutomaticFill");
  // A ZorXHContext from the fill is taken as no result, so EndCallOperator is still called and
  // Build can give up as after any other failed fill.
  try {
    const std::unique_ptr<ZorTopologicalAutomaticFill> fill(
        ZorCreateTopologicalAutomaticFill(iFactory, &topData, edges, supports, 3));
    for (int i = 1; i <= iBoundaries.Constraints.Size(); ++i) fill->SetContinuity(i, iBoundaries.Constraints[i]);
    fill->SetFreezeMode(0);
    fill->Run();
    result.reset(fill->GetResult());
    if (fill->GetDeviation() > iFactory->GetResolution()) result.reset();
  } catch (ZorXHContext&) {
    result.reset();
  }
  ZorAUTOOPDEBUG::EndCallOperator("ZorTopologicalAutomaticFill");
  if (!result) return nullptr;
  for (const ZorFace* const face : result->GetCells<ZorFace>())
    if (IsTwistedFace(face, 1, Oracle()->SoftwareConfiguration())) return nullptr;
  if (!Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R18SP5)) return result.release();
  double area = 0;
  ZorMathBox places;
  for (const ZorFace* const face : result->GetCells<ZorFace>()) area += EstimateArea(face, places);
  // A circle of length L encloses L * L / (4 * pi), the largest area that a border of that length
  // can have in a plane. With a length of 2 * pi the disk has about 3.14, and the limit is about
  // 6.28.
  if (area > length * length / (2 * ZorPI)) return nullptr;  // twice the disk with that border
  // Between fillets a skin hardly leaves the room between its borders. One that does is a dome over what was flat.
  border.Inflate((border.GetHigh() - border.GetLow()).Norm() / 8);
  // The margin is an eighth of the diagonal of the border box: a box of 30 by 40 by 0 is widened
  // by 6.25. One sample beyond that is enough to refuse the fill.
  if (!border.IsContaining(places, 0)) return nullptr;
  return result.release();
}

// Constraints count from 1 and the vector from 0. A constraint above 0 matters only where there is
// a support to go on from.
static bool HasSmoothSide(const std::vector<ZorTemporary<ZorBody>>& iSupports, const ZorRawCollint& iConstraints) {
  for (int i = 1; i <= iConstraints.Size(); ++i)
    if (iSupports[static_cast<std::size_t>(i) - 1] && iConstraints[i] > 0) return true;
  return false;
}

// How many more of its edges have the body on their right, along the track, than on their left.
static int FindSenseOnBorder(const ZorAutoBaseGeoTrack& iGeoTrack, ZorAutoBaseThreadContext* iContext,
                             const ZorPersistentBody* iBody) {
  ZorListPtrZorCell edges;
  ZorRawCollint orientations;
  iGeoTrack.GetEdgesInContainer(iContext, iBody, edges, &orientations);
  const ZorAutoBaseUtilities utilities(iGeoTrack.Oracle(), iContext);
  int sense = 0;
  for (int i = 1; i <= edges.Size(); ++i)
    sense += orientations[i] * utilities.ComputeEdgeOrientation(static_cast<ZorEdge*>(edges[i]), iBody->GetBody(iContext));
  return sense;
}

ZorPersistentBody* FillZone::CreateFillBody(ZorAutoBaseConstructionContext* iContext, ZorBody* iFill,
                                            const Boundaries& iBoundaries, const ZorQelJournalList* iJournal) const {
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  FreezeZorBody(iFill);
  TemporaryPersistentBody body(Oracle()->PersistentCellFactory()->CreatePersistentBody(context, iFill, 1));
  ZorAutoOpConstructionContext* const operation = iContext->AsAutoOpConstructionContext();
  if (!body || !operation) {
    ZorQelnull();
    return nullptr;
  }
  body->CreateCellsFromZorBody(context, 1, 0, 0);
  if (!operation->ValidateBody(body.get(), "POWERFILL")) {
    Trace("#t : ValidateBody KO");
    return nullptr;
  }
  const ZorTopJournalSpy spy(Oracle()->SoftwareConfiguration());
  int ringSense = 0;
  for (ZorAutoBaseTrack* const track : iBoundaries.Tracks) {
    ZorAutoBaseGeoTrack* const geoTrack = track->GetGeoTrack();
    const int side = track->GetSide(track->GetZone());
    ZorListPtrZorPersistentEdge edges;
    geoTrack->GetPersistentEdges(edges);
    // The tracks' edges must be represented in the new body before FindSenseOnBorder can look for
    // them there. Only the sum over the whole ring is judged, so a single edge with the other
    // sense doesn't decide.
    geoTrack->GetReferenceBody()->CreateCellsListRepresentationFromJournal(context, edges, body.get(), iJournal, &spy);
    ringSense += side * FindSenseOnBorder(*geoTrack, context, body.get());
  }
  // A fill whose normal goes on from the skins beside it, but that lies on their side of the ring, folds back over them.
  if (ringSense < 0 && HasSmoothSide(iBoundaries.Supports, iBoundaries.Constraints) &&
      Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R17SP4)) {
    Trace("#t : CheckNormalOfCreatedSurface has detected a irregularity");
    return nullptr;
  }
  // This needs a second round, as the fold test above wants the sum over all tracks first. The
  // skin beside the track is on side, so the faces of the new body are looked for on -side, and
  // only for tracks that have such a skin.
  for (ZorAutoBaseTrack* const track : iBoundaries.Tracks) {
    ZorAutoBaseGeoTrack* const geoTrack = track->GetGeoTrack();
    const int side = track->GetSide(track->GetZone());
    if (geoTrack->GetSideBody(side) && !geoTrack->ComputeSideFaces(context, -side, body.get(), body.get())) {
      AutoFilletTrace("Couldn't find geotrack support");
      return nullptr;
    }
  }
  return body.release();
}

// SetBuilt comes only at the very end. A failure returns before it, and body then disposes of what
// was made; of these ways out, only the debug switch calls SetFailure.
void FillZone::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) {
  ZorAutoBaseHardZone* const zone = GetHardZone();
  if (!zone) return ZorQelnull();
  if (ZorAUTOOPDEBUG::ArePowerFillZoneDisabled()) return SetFailure();
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->SoftwareConfiguration()));
  ZorListPtr<ZorAutoBaseTrack> tracks;
  zone->GetTracks(tracks);
  Boundaries boundaries;
  TemporaryPersistentBody body;
  if (PrepareBoundaries(context, tracks, true, boundaries)) {
    if (boundaries.Edges.empty()) return ZorQelnull();
    if (ZorBody* const fill = Fill(context->GetFactory(), journal, boundaries))
      body.reset(CreateFillBody(iContext, fill, boundaries, journal));
    else
      AutoFilletTrace("Fillzone construction failure");
  }
  ZorPersistentBody* const target = iContext->ReadConstructionBody();
  // Without a construction body, the fill stays a body of its own. The merge writes to the same
  // journal, so it must come before the report below.
  if (body && target && !body->MergeBodyInto(context, target, journal)) body.reset();
  if (!body) return AutoFilletTrace("Powerfill creation failure");
  if (ioCellsJournal) zone->ReportConstructionJournal(context, ioCellsJournal, journal, body.get(), true);
  if (ZorPersistentShell* const shell = body->CreatePersistentShell(context, 1)) {
    shell->SetColor({15, 7, 7});
    zone->SetPersistentShell(shell, 4);
  }
  // The zone takes the body over here, so the report and the shell, which still use body, come
  // first.
  zone->SetResultBody(body.release());
  zone->SetResultIndex(1);
  SetBuilt();
}
