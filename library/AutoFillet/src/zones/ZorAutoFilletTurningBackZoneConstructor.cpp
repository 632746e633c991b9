/*
 * Builds a turning back zone from one point-ended fillet computed at the vertex that both fillets
 * run to. Build looks for an input body and a vertex common to the two, runs the fillet operator
 * there, lays the rebuilt track along the borders of the result, and then lets the base class do
 * the filling. Fill supplies the computed fillet when its edges fit the boundaries, and the
 * ordinary fill otherwise. _Fillet carries the result from Build to Fill, so it must be set before
 * the base Build runs.
 */
#include "AutoFillet/ZorAutoFilletTurningBackZoneConstructor.h"

#include <algorithm>

#include "AutoBase/ZorAutoBaseGeoVertex.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBaseTrackAlong.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletBitangentPolyLineExtractCouple.h"
#include "AutoFillet/ZorAutoFilletSuperEdge.h"
#include "AutoFillet/ZorAutoFilletTurningBackZone.h"
#include "persistent/ZorPersistentUtilities.h"
#include "round/ZorTopPointEndedFilletManager.h"
#include "search/ZorBodySearch.h"
#include "search/ZorTopPropagationEdge.h"
#include "topology/ZorQelJournal.h"

using TurningBackZoneConstructor = ZorAutoFilletTurningBackZoneConstructor;

const char* TurningBackZoneConstructor::GetClassNameW() const { return "ZorAutoFilletTurningBackZoneConstructor"; }
void TurningBackZoneConstructor::SetBuildableObject(ZorAutoFilletTurningBackZone* iZone) {
  ZorAutoBaseFillZoneConstructor::SetBuildableObject(iZone);
  // The zone is kept under its own type as well, since the steps below need its fillets and track
  // indices.
  _Zone = iZone;
}
// The fallback is a plain fill of the same zone, which needs neither a common body nor a common
// vertex.
ZorAutoBaseConstructor* TurningBackZoneConstructor::CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor&) {
  ZorQelOutput::GetOut() << "[!!] Degrade turning back zone in fill\n";
  auto* const fill = new ZorAutoBaseFillZoneConstructor(Oracle());
  fill->SetBuildableObject(_Zone);
  return fill;
}

// Makes the zone wait for the master tracks around it, except for the one it rebuilds. Build lays
// that track itself, so expecting it would make the zone wait for its own result. With a rebuilt
// index of 0 no track matches, as the loop starts at 1, and all of them are expected.
void TurningBackZoneConstructor::SetExpectations() {
  if (!_Zone) return ZorQelnull();
  ZorListPtr<ZorAutoBaseTrack> tracks;
  _Zone->GetTracks(tracks);
  for (int i = 1; i <= tracks.Size(); ++i) {
    ZorAutoBaseTrack* const master = tracks[i]->GetMasterTrack();
    if (!master) return ZorQelnull();
    if (ZorAutoBasePolyLineExtractTrack* const gap = master->AsPolyLineExtractTrack()) {
      if (i == _Zone->GetRebuiltTrackIndex()) {
        gap->CreateConstructor();  // from the zone
        continue;
      }
      gap->CreateBasicConstructor();
    }
    SetExpecting(master);
  }
}

// A body serves when the edges of both fillets can be found on it. If the fillets are relimited by
// different bodies, the second body is tried first with the edges of the first fillet, then the
// first body with the edges of the second. Null means that neither holds both.
ZorPersistentBody* TurningBackZoneConstructor::FindCommonInputBody(ZorAutoBaseThreadContext* iContext) const {
  ZorPersistentBody* bodies[2] = {};
  const ZorAutoFilletSuperEdge* edges[2] = {};
  for (const int i : {0, 1}) {
    ZorAutoFilletBitangentLinearZone* const fillet = _Zone->GetFillet(i).Zone;
    bodies[i] = fillet ? fillet->GetSingleRelimitingBody() : nullptr;
    edges[i] = fillet ? fillet->GetSuperEdge() : nullptr;
    if (!bodies[i] || !edges[i]) return nullptr;
  }
  if (bodies[0] == bodies[1] || edges[0]->HasEdge(iContext, bodies[1])) return bodies[1];
  return edges[1]->HasEdge(iContext, bodies[0]) ? bodies[0] : nullptr;
}
ZorVertex* TurningBackZoneConstructor::FindCommonVertex(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                                        Chains& oChains) const {
  ZorVertex* ends[2] = {};
  for (const int i : {0, 1}) {
    int orientation = 0;
    // FindCommonInputBody has already checked that both fillets and their super edges exist, so
    // this must not be called before it has returned a body.
    ZorTopPropagationEdge* const chain = _Zone->GetFillet(i).Zone->GetSuperEdge()->GetPropagation(iContext, iBody, orientation);
    if (!chain) return nullptr;
    // The chain may run against the fillet, so the zone end is multiplied by the orientation. End
    // 1 with orientation 1 gives the end vertex; end 1 with orientation -1 gives -1 and so the
    // start vertex.
    ends[i] = _Zone->GetFillet(i).End * orientation == -1 ? chain->GetStartVertex() : chain->GetEndVertex();
    oChains.Append(chain);
  }
  // The chains have to meet in the very same vertex object; two vertices at the same place don't
  // count.
  return ends[0] == ends[1] ? ends[0] : nullptr;
}
ZorBody* TurningBackZoneConstructor::CreatePointEndedFillet(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                                            ZorVertex* iVertex, const Chains& iChains) const {
  ZorTopData topData(Oracle()->GetSoftwareConfiguration());
  ZorTopPointEndedFilletManager fillet(iContext->GetFactory(), &topData);
  fillet.SetVertexInCommun(iVertex);
  fillet.SetPropagationEdgeList(iChains);
  // Radii go in as slot 0, then slot 1, the order in which FindCommonVertex appended the chains.
  // Keep the two orders alike.
  fillet.SetRadii(_Zone->GetFillet(0).Zone->GetBitangentCouple()->GetRadius(),
                  _Zone->GetFillet(1).Zone->GetBitangentCouple()->GetRadius());
  fillet.SetDistanceForExtrapolation(_Zone->GetExtrapolationDistance());
  fillet.SetInputBody(iBody->GetBody(iContext));
  try {
    fillet.Run();
  } catch (ZorXHContext& caught) {
    AutoFilletTrace(caught.what());
    // A failed operator becomes null, which Build reports as a failure of the zone.
    return nullptr;
  }
  return fillet.GetResult();
}

// From the tip on, as far as the place where the track ends.
static std::vector<ZorMathPoint> FollowBorder(const ZorEdge* iEdge, const ZorMathPoint& iTip, const ZorMathPoint& iEnd) {
  constexpr int steps = 40;
  std::vector<ZorMathPoint> points;
  for (int i = 0; i <= steps; ++i) {
    ZorCrvParam place;
    place.SetParam(static_cast<double>(i) / steps, iEdge->GetLimits());
    points.push_back(iEdge->GetEdgeCurve()->EvalPoint(place.GetValue()));
  }
  // An edge may start at either of its ends. Turning the samples round puts the tip first, which
  // the lines below rely on.
  if (points.back().DistanceTo(iTip) < points.front().DistanceTo(iTip)) std::ranges::reverse(points);
  // Samples closer than half a step to the end, or beyond it, are dropped so that the last piece
  // neither folds back nor gets very short. With the end 10 away from the tip and a first step of
  // 1, reach is 9.5: the sample at 10 goes, the one at 9 stays.
  const double reach = iEnd.DistanceTo(iTip) - points[0].DistanceTo(points[1]) / 2;
  while (points.size() > 1 && points.back().DistanceTo(iTip) > reach) points.pop_back();
  // The exact tip replaces the sampled one, and the exact end is added, so the run starts and
  // stops at the given places even if a single sample is left.
  points.front() = iTip;
  points.push_back(iEnd);
  return points;
}

// Along the borders of the fillet that lie on the floors of the step: from one end to the tip, and back to the other.
bool TurningBackZoneConstructor::RebuildTrack(ZorAutoBaseThreadContext* iContext, const ZorBody* iFillet,
                                              const ZorVertex* iVertex) const {
  ZorListPtr<ZorAutoBaseTrack> tracks;
  _Zone->GetTracks(tracks);
  // Build gets here only with a kept index above 0, so the rebuilt index is not 0 and can be used
  // in this list, which counts from 1.
  ZorAutoBasePolyLineExtractTrack* const track = tracks[_Zone->GetRebuiltTrackIndex()]->AsPolyLineExtractTrack();
  if (!track) return false;
  const ZorMathPoint tip = iVertex->GetMathPoint();
  std::vector<std::vector<ZorMathPoint>> runs;
  for (const int end : {-1, 1}) {
    ZorMathPoint place;
    if (!track->GetVertex(end) || track->GetVertex(end)->GetMathPoint(iContext, place) != S_OK) return false;
    std::vector<ZorMathPoint> nearest;
    double smallest = _Zone->GetExtrapolationDistance();  // else it is the fillet of another corner
    for (const ZorEdge* const edge : iFillet->GetCells<ZorEdge>()) {
      const double ends[] = {edge->GetStartVertex()->GetMathPoint().DistanceTo(tip),
                             edge->GetEndVertex()->GetMathPoint().DistanceTo(tip)};
      const double resolution = iContext->GetFactory()->GetResolution();
      // Exactly one end must lie at the tip. An edge with neither end there doesn't start from it,
      // and one with both there leads nowhere.
      if ((ends[0] < resolution) == (ends[1] < resolution)) continue;
      const ZorVertex* const far = ends[0] < resolution ? edge->GetEndVertex() : edge->GetStartVertex();
      const double distance = far->GetMathPoint().DistanceTo(place);
      if (distance >= smallest) continue;
      // Lowering the limit with each hit leaves the border whose far end is nearest to this end of
      // the track.
      smallest = distance;
      nearest = FollowBorder(edge, tip, place);
    }
    if (nearest.empty()) return false;
    // FollowBorder goes from the tip outwards. Reversing the run for end -1 makes the two join:
    // from end -1 to the tip, then from the tip to end 1.
    if (end < 0) std::ranges::reverse(nearest);
    runs.push_back(std::move(nearest));
  }
  return ZorAutoBaseLayTrackAlong(iContext, track, runs);
}

// The edge that runs along all of the other one, or null.
static ZorEdge* FindEdgeAlong(const ZorListPtrZorEdge& iEdges, const ZorEdge* iOther, double iSlack) {
  // The middle is tested as well as the ends, because two different edges can share both end
  // vertices.
  ZorCrvParam middle;
  middle.SetParam(0.5, iOther->GetLimits());
  const ZorMathPoint places[] = {iOther->GetStartVertex()->GetMathPoint(), iOther->GetEndVertex()->GetMathPoint(),
                                 iOther->GetEdgeCurve()->EvalPoint(middle.GetValue())};
  ZorEdge* nearest = nullptr;
  for (ZorEdge* const edge : iEdges) {
    // The edge is put into a body of its own so that the distance is measured to it and not to its
    // neighbours.
    const ZorTemporary<ZorBody> alone(ZorPersistentUtilities::CreateBodyFromCellPack(edge));
    double away = 0;
    for (const ZorMathPoint& place : places) away = std::max(away, ZorFindNearestOnBody(alone.get(), place).Distance);
    // The slack doubles as the best value so far. With a slack of 0.01, edges at 0.004, 0.006 and
    // 0.001 give: first taken, second skipped, third taken.
    if (away >= iSlack) continue;
    iSlack = away;
    nearest = edge;
  }
  return nearest;
}

// The fillet itself, where the two others end as it does.
ZorBody* TurningBackZoneConstructor::Fill(ZorGeoFactory* iFactory, ZorQelJournalList* ioJournal,
                                          const Boundaries& iBoundaries) const {
  const double slack = 10 * iFactory->GetResolution();
  const ZorListPtrZorEdge edges = _Fillet->GetCells<ZorEdge>();
  std::vector<std::pair<ZorEdge*, ZorEdge*>> pairs;
  for (const auto& boundary : iBoundaries.Edges)
    for (ZorEdge* const edge : boundary->GetCells<ZorEdge>()) {
      pairs.emplace_back(edge, FindEdgeAlong(edges, edge, slack));
      // One boundary edge without a partner sends the whole zone to the ordinary fill. The journal
      // is written in a second loop, so nothing has been reported yet at this point.
      if (!pairs.back().second) return ZorAutoBaseFillZoneConstructor::Fill(iFactory, ioJournal, iBoundaries);
    }
  for (const auto& [edge, own] : pairs)
    ioJournal->Report(ZorQelJournal::Modification, ZorListPtr<ZorGeometry>(edge), ZorListPtr<ZorGeometry>(own));
  ZorBody* const fill = iFactory->CreateBody();
  fill->AddDomain(_Fillet->GetDomain(1));
  fill->Complete();
  return fill;
}

void TurningBackZoneConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) {
  if (!_Zone) return ZorQelnull();
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  const ZorPersistentBody* const body = _Zone->GetKeptTrackIndex() > 0 ? FindCommonInputBody(context) : nullptr;
  Chains chains;
  ZorVertex* const vertex = body ? FindCommonVertex(context, body, chains) : nullptr;
  // This one test covers three cases: no kept track, no common body and no common vertex, since
  // each leaves the vertex null.
  if (!vertex) return SetFailure();
  _Fillet.reset(CreatePointEndedFillet(context, body, vertex, chains));
  // The track has to be laid before the base Build, as it is one of the tracks around the zone to
  // be filled.
  if (!_Fillet || !RebuildTrack(context, _Fillet.get(), vertex)) return SetFailure();
  ZorAutoBaseFillZoneConstructor::Build(iContext, ioCellsJournal);
  _Fillet.reset();
}
