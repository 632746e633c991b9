/*
 * Lays the course of a poly-line track on its support and stores it as a geometric track. Build
 * settles the end vertices first, then gathers the poly-points, smooths them into a wire, projects
 * that wire on the support and gives the result its faces. The points carry a kind along, which
 * decides where the wire is split into runs that are smoothed apart and joined again. LayAlong
 * enters halfway, with runs that a caller has ready, and shares the smoothing and the projection.
 * Where no course comes out, the track keeps the geometry it had.
 */
#include <algorithm>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseGeoTrackBag.h"
#include "AutoBase/ZorAutoBaseGeoVertex.h"
#include "AutoBase/ZorAutoBaseHardZone.h"
#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBaseTrackAlong.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoBase/ZorAutoBaseVertexBuilder.h"
#include "ZoneTools.h"
#include "curves/ZorCbtMultiSmoothing.h"
#include "cut/ZorHybAssemble.h"
#include "project/ZorProjectWires.h"
#include "search/ZorBodySearch.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorTopBuilder.h"

namespace {

// End marks the known extremities and the points added beyond them. SmoothKinds leaves such points
// as they are, and no run is cut at one or just before one.
enum class Kind { End, Plain, Colliding };
struct Point {
  ZorMathPoint Place;
  Kind What;
};
using Points = std::vector<Point>;

// A point that differs from both its neighbours becomes like them: first the colliding ones, then the plain ones.
void SmoothKinds(Points& ioPoints) {
  // The passes work in place and in this order, so lone collisions vanish before gaps are filled.
  // Plain, colliding, plain, colliding, plain comes out all plain, while two colliding, one plain
  // and two colliding come out as five colliding. The first and last points are not touched, and
  // an End neighbour counts as different from both kinds.
  for (const auto& [from, to] : {std::pair(Kind::Colliding, Kind::Plain), std::pair(Kind::Plain, Kind::Colliding)})
    for (std::size_t i = 1; i + 1 < ioPoints.size(); ++i)
      if (ioPoints[i].What == from && ioPoints[i - 1].What != from && ioPoints[i + 1].What != from) ioPoints[i].What = to;
}

// Straight on beyond the last point, by the mean step of the last three.
void ExtendEnd(Points& ioPoints) {
  constexpr int count = 10;
  if (ioPoints.size() < 3) return;
  // A copy, since push_back may move the points in memory while the loop still needs this one.
  const ZorMathPoint last = ioPoints.back().Place;
  // With the last three at 0, 1 and 3 along a line the step is 1.5, and the ten new points lie
  // from 4.5 to 18.
  const ZorMathVector step = (last - ioPoints[ioPoints.size() - 3].Place) / 2;
  for (int i = 1; i <= count; ++i) ioPoints.push_back({last + step * i, Kind::End});
}
void ExtendStart(Points& ioPoints) {
  // Turned round for the time of the call, so that the start grows by the same rule and the points
  // finish in track order again.
  std::ranges::reverse(ioPoints);
  ExtendEnd(ioPoints);
  std::ranges::reverse(ioPoints);
}

class Constructor : public ZorAutoBaseConstructor {
 public:
  explicit Constructor(ZorAutoBasePolyLineExtractTrack* iTrack) : ZorAutoBaseConstructor(iTrack->Oracle()), _Track(iTrack) {
    SetBuildableObject(iTrack);
  }
  const char* GetClassNameW() const override { return "ZorAutoBasePolyLineTrackBasicConstructor"; }
  void SetExpectations() override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal*) override;
  ZorAutoBaseGeoTrack* LayAlong(ZorAutoBaseThreadContext* iContext, const std::vector<Points>& iRuns) const;

 private:
  Points CollectPoints(ZorAutoBaseThreadContext* iContext) const;
  void TrimLoopAt(int iEnd, Points& ioPoints) const;
  bool LeadBack(const Points& iPoints) const;
  ZorBody* SmoothPoints(ZorGeoFactory* iFactory, const Points& iPoints, bool iIsLinear) const;
  ZorBody* SmoothRuns(ZorGeoFactory* iFactory, const std::vector<Points>& iRuns, bool iIsLinear) const;
  ZorBody* CreateSmoothedWire(ZorAutoBaseThreadContext* iContext, bool iProlongStart, bool iProlongEnd, bool iIsLinear) const;
  ZorBody* Project(ZorGeoFactory* iFactory, ZorBody* iWire, ZorBody* iSupport) const;
  ZorBody* ProjectToBorder(ZorGeoFactory* iFactory, ZorBody* iWire, ZorBody* iSupport) const;
  ZorAutoBaseGeoTrack* ProjectOnSupport(ZorAutoBaseThreadContext* iContext, ZorBody* iWire) const;

  ZorAutoBasePolyLineExtractTrack* _Track;
};

// Build asks the vertex builder of each end for its persistent vertex, so both builders are
// expected. The neighbour track is expected only at an end that isn't connected.
void Constructor::SetExpectations() {
  for (const int end : {-1, 1}) {
    if (!_Track->IsEndConnected(end)) SetExpecting(_Track->GetNeighbourTrack(end));
    SetExpecting(_Track->GetEndVertexBuilder(end));
  }
}

Points Constructor::CollectPoints(ZorAutoBaseThreadContext* iContext) const {
  ZorMathPoint ends[2];
  // Index 0 stands for the start and 1 for the end. An end whose vertex gives no point stays null
  // here, is passed on as such and adds no End point, so the list may begin or finish with an
  // ordinary poly-point, or be empty.
  const ZorMathPoint* known[2] = {};
  for (const int end : {-1, 1})
    if (_Track->GetVertex(end)->GetMathPoint(iContext, ends[end > 0]) == S_OK) known[end > 0] = &ends[end > 0];
  ZorListPtrZorAutoBasePolyPoint between;
  _Track->GetPolyPointsBetween(iContext, between, known[0], known[1]);
  Points points;
  if (known[0]) points.push_back({ends[0], Kind::End});
  for (const ZorAutoBasePolyPoint* const point : between) {
    if (!point->IsActive()) continue;
    ZorMathPoint place;
    point->GetPoint(place);
    // Draft points count as plain, whatever their collision flag says.
    const bool collides = !point->IsDraftPoint() && point->GetFilletCollisionFlag();
    points.push_back({place, collides ? Kind::Colliding : Kind::Plain});
  }
  if (known[1]) points.push_back({ends[1], Kind::End});
  return points;
}

// Whether they lead back against the poly-line, within 10 degrees: then its ends overlap there, and the loop is all of the way.
bool Constructor::LeadBack(const Points& iPoints) const {
  const ZorMathDirection chord(iPoints.back().Place - iPoints.front().Place);
  return std::ranges::all_of(std::initializer_list<int>{-1, 1}, [&](int end) {
    ZorAutoBasePolyPoint* beyond = nullptr;
    _Track->GetEndPolyPoint(end, &beyond);
    // One end without an active poly-point beyond it is enough to make the whole answer false.
    if (!beyond || !beyond->IsActive()) return false;
    ZorMathPoint place;
    beyond->GetPoint(place);
    const ZorMathDirection way(place - (end < 0 ? iPoints.front() : iPoints.back()).Place);
    // At the start the way out has to agree with the chord, at the end it has to run against it.
    // The factor -end folds both into one test: the signed product must exceed about 0.985. The
    // points must be in track order, as the front is taken for the start.
    return -end * (way * chord) > std::cos(ZorPI / 18);
  });
}
// Points that come back to that end of the track go, with all between.
void Constructor::TrimLoopAt(int iEnd, Points& ioPoints) const {
  Points kept = ioPoints;
  if (iEnd > 0) std::ranges::reverse(kept);
  // Only a return to within half the length tolerance counts as a loop.
  double nearest = Oracle()->Tolerance().Length() / 2;
  std::ptrdiff_t back = 0;
  for (std::size_t i = 2; i < kept.size(); ++i) {
    const double distance = kept[i].Place.DistanceTo(kept[0].Place);
    // A candidate must be closer to the end than the point before it, so a track that merely sets
    // out in tiny steps isn't taken for a loop. With a tolerance of 0.001 and distances of 0, 5, 3
    // and 0.0001, the limit is 0.0005 and back becomes 3. Points 1 and 2 then go, and points 0 and
    // 3 stay.
    if (distance >= kept[i - 1].Place.DistanceTo(kept[0].Place) || distance >= nearest) continue;
    nearest = distance;
    back = static_cast<std::ptrdiff_t>(i);
  }
  if (back == 0) return;
  kept.erase(kept.begin() + 1, kept.begin() + back);
  // Track order has to be restored before LeadBack looks, since it tells the two ends apart by
  // position. If it says yes, the trimmed copy is dropped and ioPoints stays whole.
  if (iEnd > 0) std::ranges::reverse(kept);
  if (!LeadBack(kept)) ioPoints = std::move(kept);
}

// The caller takes over the wire. Null stands for fewer than two points as well as for a smoothing
// that threw.
ZorBody* Constructor::SmoothPoints(ZorGeoFactory* iFactory, const Points& iPoints, bool iIsLinear) const {
  if (iPoints.size() < 2) return nullptr;
  std::vector<ZorMathPoint> places;
  for (const Point& point : iPoints) places.push_back(point.Place);
  const bool isNewer = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_AutomaticSetback);
  // Three or four places are either reduced to the two ends, where the neighbour extracts differ,
  // or filled up with midpoints. Going from the back keeps the lower indices valid: A, B, C first
  // becomes A, B, BC, C and then A, AB, B, BC, C. So three places give five and four give seven.
  if (places.size() == 3 || places.size() == 4) {
    if (isNewer && _Track->GetNeighbourExtract(-1) != _Track->GetNeighbourExtract(1))
      places = {places.front(), places.back()};
    else
      for (std::size_t i = places.size() - 1; i > 0; --i)
        places.insert(places.begin() + static_cast<std::ptrdiff_t>(i), places[i - 1] + (places[i] - places[i - 1]) / 2);
  }
  if (!iIsLinear && isNewer) {
    // A first step against the chord would make the wire set out backwards. Places after the first
    // go until one lies forward or only two remain, so both ends survive and the chord holds
    // throughout.
    const ZorMathVector chord = places.back() - places.front();
    while (places.size() > 2 && (places[1] - places[0]) * chord < 0) places.erase(places.begin() + 1);
  }
  double bend = 0;  // the largest distance from the mean of the neighbourhood
  // The mean counts the place itself twice and each neighbour once. For (0,0), (1,1), (2,0) the
  // two steps add up to (0,-2), so the bend is 2 / 4 = 0.5. The smoothing tolerance is then 0.25,
  // unless ten times the length tolerance is larger. Straight, evenly spaced places give 0.
  for (std::size_t i = 1; i + 1 < places.size(); ++i)
    bend = std::max(bend, ((places[i - 1] - places[i]) + (places[i + 1] - places[i])).Norm() / 4);

  ZorMathSetOfPointsND set(3);
  for (const ZorMathPoint& place : places) set.AddPoint(place);
  const ZorMathSetOfPointsND* const sets[] = {&set};
  ZorTopData topData(Oracle()->SoftwareConfiguration());
  ZorBody* wire = nullptr;
  ZorAUTOOPDEBUG::CallOperator("ZorCbtMultiSmoothing");
  try {
    const std::unique_ptr<ZorCbtMultiSmoothing> smoothing(ZorCbtCreateMultiSmoothing(iFactory, &topData, 1, sets, 0));
    smoothing->SetTolerance(std::max(bend / 2, 10 * Oracle()->Tolerance().Length()));
    smoothing->Run();
    wire = smoothing->GetResult();
  } catch (ZorXHContext&) {
  }
  // Placed after the catch so that the call is closed on both ways out. After a throw wire is
  // still null.
  ZorAUTOOPDEBUG::EndCallOperator("ZorCbtMultiSmoothing");
  return wire;
}

ZorBody* Constructor::CreateSmoothedWire(ZorAutoBaseThreadContext* iContext, bool iProlongStart, bool iProlongEnd,
                                         bool iIsLinear) const {
  if (!_Track->GetSupport()) {
    ZorQelnull();
    return nullptr;
  }
  Points points = CollectPoints(iContext);
  SmoothKinds(points);
  if (_Track->GetSupport()->IsMarked() && _Track->IsExtendingFreeEnds()) {
    if (iProlongStart) ExtendStart(points);
    if (iProlongEnd) ExtendEnd(points);
  }
  // Extension has come first, so at a prolonged end the loop is measured from the outermost added
  // point. A closed track is left alone, since it comes back to its start by nature.
  if (!_Track->IsClosed() && !(ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle()) &&
                               _Track->GetNeighbourExtract(1) == _Track->GetNeighbourExtract(-1))) {
    TrimLoopAt(-1, points);
    TrimLoopAt(1, points);
  }

  // Runs end where the track begins or ceases to collide.
  std::vector<Points> runs;
  Points run;
  for (std::size_t i = 0; i < points.size(); ++i) {
    run.push_back(points[i]);
    const bool isLast = i + 1 == points.size();
    // A cut falls on a plain point next to a colliding one. With End, plain, plain, three
    // colliding, plain, plain, End the cuts are at 2 and 6, which gives the runs 0 to 2, 2 to 6
    // and 6 to 8. Fewer than six points, or a linear zone, give one run at most.
    const bool isCut = !isLast && i > 0 && points.size() >= 6 && !iIsLinear && points[i].What == Kind::Plain &&
                       points[i + 1].What != Kind::End &&
                       (points[i - 1].What == Kind::Colliding || points[i + 1].What == Kind::Colliding);
    if (!isLast && !isCut) continue;
    runs.push_back(std::move(run));
    // The cut point opens the next run too, so that neighbouring wires meet there. What the last
    // point opens is never stored.
    run = {points[i]};
  }
  return SmoothRuns(iContext->GetFactory(), runs, iIsLinear);
}

// Runs that yield no wire are passed over. With none left the result is null, a single wire is
// handed out as it is, and only two or more go through the assembly.
ZorBody* Constructor::SmoothRuns(ZorGeoFactory* iFactory, const std::vector<Points>& iRuns, bool iIsLinear) const {
  std::vector<ZorTemporary<ZorBody>> wires;
  for (const Points& run : iRuns)
    if (ZorBody* const wire = SmoothPoints(iFactory, run, iIsLinear)) wires.emplace_back(wire);
  if (wires.size() < 2) return wires.empty() ? nullptr : wires[0].release();
  ZorListPtrZorBody parts;
  for (const auto& wire : wires) parts.Append(wire.get());
  ZorTopData topData(Oracle()->SoftwareConfiguration());
  const std::unique_ptr<ZorHybAssemble> assembly(ZorCreateTopAssemble(iFactory, &topData, parts));
  assembly->Run();
  return assembly->GetResult();
}

ZorBody* Constructor::Project(ZorGeoFactory* iFactory, ZorBody* iWire, ZorBody* iSupport) const {
  ZorTopData topData(Oracle()->SoftwareConfiguration());
  ZorTemporary<ZorBody> result;
  bool isRefused = false;
  ZorAUTOOPDEBUG::CallOperator("ZorTopSmartProject");
  try {
    const std::unique_ptr<ZorTopSmartProject> projection(ZorCreateTopSmartProject(iFactory, &topData, iWire, iSupport, nullptr));
    // Without a positive distance no limit is set.
    if (const double distance = _Track->GetPolyLine()->GetProjectionDistance(); distance > 0)
      projection->SetMaxDistanceValue(distance);
    projection->Run();
    result.reset(projection->GetResult());
    // Below this switch level a result that crosses a sharp edge is accepted.
    isRefused = projection->CrossesSharpEdge() && Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_ClosedBlends);
  } catch (ZorXHContext&) {
    AutoFilletTrace("Throw in projection", 1);
  }
  ZorAUTOOPDEBUG::EndCallOperator("ZorTopSmartProject");
  // The course has to be one connected piece, so a result in several domains is refused as well.
  if (result && result->GetNumberOfDomains() != 1) {
    Trace("#t : Domains.Size() != 1 in projection result");
    return nullptr;
  }
  if (isRefused) Trace("#t : projection result is crossing a sharp edge");
  return isRefused ? nullptr : result.release();
}

// From a point on the skin both ways, as far as it leads. Ends that aren't free have to be reached.
ZorBody* Constructor::ProjectToBorder(ZorGeoFactory* iFactory, ZorBody* iWire, ZorBody* iSupport) const {
  ZorListPtrZorAutoBasePolyPoint points;
  _Track->GetPolyPoints(points);
  std::vector<ZorMathPoint> places;  // on the skin
  for (const ZorAutoBasePolyPoint* const point : points) {
    if (!point->IsActive()) continue;
    ZorMathPoint place;
    point->GetPoint(place);
    // A poly-point counts as on the skin up to ten times the resolution away from it.
    if (ZorFindNearestOnBody(iSupport, place).Distance <= 10 * iFactory->GetResolution()) places.push_back(place);
  }
  const double distance = _Track->GetPolyLine()->GetProjectionDistance();
  // Unlike Project, this way needs a positive distance, and a place to start from.
  if (places.empty() || distance <= 0) return nullptr;
  ZorTopBuilder builder(iFactory);
  // The middle place is the start: of four, the one at index 2.
  const ZorTemporary<ZorBody> start(builder.CreateBody(builder.CreateVertex(places[places.size() / 2])));
  ZorTemporary<ZorBody> result;
  try {
    ZorTopData topData(Oracle()->SoftwareConfiguration());
    ZorTopProjectWiresOnShell projection(iFactory, &topData, nullptr, iWire, iSupport);
    projection.SetStart(start.get());
    projection.SetMaxDistanceValue(distance);
    projection.Run();
    result.reset(projection.GetResult());
    // Refused here at each version level, unlike in Project.
    if (projection.CrossesSharpEdge()) return nullptr;
  } catch (ZorXHContext&) {
    return nullptr;
  }
  if (!result || result->GetNumberOfDomains() != 1) return nullptr;
  ZorVertex *ends[2] = {}, *wanted[2] = {};
  static_cast<ZorWire*>(result->GetDomain(1))->GetExtremities(ends[0], ends[1]);
  static_cast<ZorWire*>(iWire->GetDomain(1))->GetExtremities(wanted[0], wanted[1]);
  for (const int end : {-1, 1}) {
    const int place = end > 0;
    if (_Track->GetZone()->IsFreeEnd(_Track, end)) continue;
    // Start is compared with start and end with end. A free end may stop short, but another one
    // has to come within the projection distance of the wire's own end.
    if (!ends[place] || ends[place]->GetMathPoint().DistanceTo(wanted[place]->GetMathPoint()) > distance) return nullptr;
  }
  return result.release();
}

ZorAutoBaseGeoTrack* Constructor::ProjectOnSupport(ZorAutoBaseThreadContext* iContext, ZorBody* iWire) const {
  ZorBody* const support = _Track->GetPolyLine()->GetSupportBody(iContext, _Track->GetBody());
  ZorBody* projected = support ? Project(iContext->GetFactory(), iWire, support) : nullptr;
  // A second try, made only where the plain projection gave nothing and the track ends at a
  // border. The wire stays with the caller on both ways.
  if (support && !projected && _Track->EndsAtBorder()) projected = ProjectToBorder(iContext->GetFactory(), iWire, support);
  if (!projected) return nullptr;
  // Build has filled in the persistent vertices of an open track before it gets here.
  ZorAutoBaseGeoTrack* const geoTrack =
      CreateWireGeoTrack(Oracle(), iContext, projected, _Track->GetStartVertex()->_Vertex, _Track->GetEndVertex()->_Vertex);
  ZorListPtrZorAutoBaseTrackPiece pieces;
  geoTrack->AppendPiecesTo(pieces);
  for (ZorAutoBaseTrackPiece* const piece : pieces) {
    const ZorEdge* const edge = piece->GetEdge()->GetEdgeRepresentation(iContext, geoTrack->GetReferenceBody());
    // Only faces among the cells that carry the edge are of use. If there are several, the last
    // one in the list stays.
    for (const ZorCellUse& use : edge->GetSupports(support))
      if (use.Cell->GetDimension() == 2)
        piece->SetFace(1, ZorPersistentFace::GetUniquePersistentFaceFromZorFace(Oracle()->PersistentCellFactory(),
                                                                                static_cast<ZorFace*>(use.Cell)));
    if (!piece->GetFace(1)) AutoFilletTrace("No support found after projection", 1);
  }
  geoTrack->SetSideBody(1, _Track->GetBody());
  return geoTrack;
}

// The runs are taken as they stand, without trimming, extension or splitting. Passing true for
// linear also spares them the removal of backward first steps.
ZorAutoBaseGeoTrack* Constructor::LayAlong(ZorAutoBaseThreadContext* iContext, const std::vector<Points>& iRuns) const {
  const ZorTemporary<ZorBody> wire(SmoothRuns(iContext->GetFactory(), iRuns, true));
  return wire ? ProjectOnSupport(iContext, wire.get()) : nullptr;
}

void Constructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal*) {
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  const bool isClosed = _Track->IsClosed();
  if (isClosed && !_Track->IsMarked() && !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_ClosedBlends))
    return SetFailure();
  for (const int end : {-1, 1}) {
    ZorAutoBaseGeoVertex* const vertex = _Track->GetVertex(end);
    if (!vertex) return ZorQelnull();
    // A vertex that already has a persistent one keeps it, and a closed track gets none here. What
    // is set stays set even if the laying below fails.
    if (vertex->_Vertex || isClosed) continue;
    const ZorAutoBaseVertexBuilder* const builder = _Track->GetEndVertexBuilder(end);
    if (builder) vertex->_Vertex = builder->GetPersistentVertex(vertex);
    if (!vertex->_Vertex) vertex->_Vertex = Oracle()->PersistentCellFactory()->CreatePersistentVertex();  // no ball found it
  }
  ZorAutoBaseZone* const zone = _Track->GetZone();
  if (!zone || !_Track->GetPolyLine()) return ZorQelnull();

  ZorHandle<ZorAutoBaseGeoTrack> geoTrack;
  const ZorPersistentVertex* const start = _Track->GetStartVertex()->_Vertex;
  // Two null vertices don't count as the same, so a closed track without persistent vertices still
  // goes through smoothing and projection.
  if (start && start == _Track->GetEndVertex()->_Vertex) {
    geoTrack = ZorAutoBaseGeoTrack::CreateFlagged(Oracle());
  } else {
    const ZorTemporary<ZorBody> wire(
        CreateSmoothedWire(context, zone->IsFreeEnd(_Track, -1), zone->IsFreeEnd(_Track, 1), zone->IsLinear()));
    if (wire) geoTrack = ProjectOnSupport(context, wire.get());
  }
  if (!geoTrack) return;
  const ZorAutoBaseHardZone* const hardZone = zone->AsHardZone();
  if (const auto* const crossing = hardZone ? hardZone->GetCrossingTracks() : nullptr)
    for (ZorAutoBaseTrack* const track : *crossing) {
      int found = 0;
      // A course that meets a crossing track which already has its geometry is thrown away.
      // Leaving here skips SetBuilt, as it does above when there is no geoTrack.
      if (track->GetGeoTrack() && track->GetGeoTrack()->CheckIntersectionWith(context, geoTrack, found) && found) return;
    }
  _Track->SetGeoTrack(geoTrack);
  SetBuilt();
}

}  // namespace

// True when the track got a new course. Build isn't involved, so the vertices of the track are
// used as they are.
bool ZorAutoBaseLayTrackAlong(ZorAutoBaseThreadContext* iContext, ZorAutoBasePolyLineExtractTrack* ioTrack,
                              const std::vector<std::vector<ZorMathPoint>>& iRuns) {
  std::vector<Points> runs;
  for (const std::vector<ZorMathPoint>& run : iRuns) {
    runs.emplace_back();
    // The kind isn't read on this path, so Plain will do for all of them.
    for (const ZorMathPoint& place : run) runs.back().push_back({place, Kind::Plain});
  }
  const ZorHandle<ZorAutoBaseGeoTrack> geoTrack = Constructor(ioTrack).LayAlong(iContext, runs);
  if (geoTrack) ioTrack->SetGeoTrack(geoTrack);
  return geoTrack != nullptr;
}
// Constructor is local to this file, so other code gets it only through here or through
// ZorAutoBaseLayTrackAlong.
void ZorAutoBasePolyLineExtractTrack::CreateBasicConstructor() { SetConstructor(new Constructor(this)); }
