/*
 * Joins two polyline extract tracks with a wire, and makes that wire the ghost track's geo-track.
 * The constructor waits for both neighbours, takes the end vertex and the normal there from each,
 * and lays a curve between the two points. ConnectInZone marks the ends of the neighbours that
 * face the ghost as connected. Unless both neighbours are extract tracks, nothing is connected and
 * nothing is built.
 */
#include "AutoBase/ZorAutoBaseGhostTrack.h"

#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseGeoVertex.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "ZoneTools.h"
#include "build/ZorTopWire.h"
#include "curves/ZorQuinticInterpolation.h"

namespace {

class GhostConstructor : public ZorAutoBaseConstructor {
 public:
  explicit GhostConstructor(ZorAutoBaseGhostTrack* iTrack) : ZorAutoBaseConstructor(iTrack->Oracle()), _Track(iTrack) {
    SetBuildableObject(iTrack);
  }
  void SetExpectations() override {
    // The ends of the wire are read from the neighbours, so this one has to wait for them.
    for (const int direction : {-1, 1}) SetExpecting(_Track->GetNeighbourTrack(direction));
  }
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal*) override;

 private:
  struct End {
    ZorVertex* Vertex = nullptr;
    ZorMathVector Normal;
  };
  End FindEnd(const ZorAutoBaseThreadContext* iContext, int iEnd) const;
  ZorBody* CreateWire(ZorGeoFactory* iFactory, const End& iStart, const End& iEnd) const;

  ZorAutoBaseGhostTrack* _Track;
};

// In the extract track that touches the ghost there; none when another kind of track does.
GhostConstructor::End GhostConstructor::FindEnd(const ZorAutoBaseThreadContext* iContext, int iEnd) const {
  End end;
  ZorAutoBaseTrack* const neighbour = _Track->GetNeighbourTrack(iEnd);
  ZorAutoBasePolyLineExtractTrack* const extractTrack = neighbour ? neighbour->AsPolyLineExtractTrack() : nullptr;
  ZorPersistentBody* const body = extractTrack ? extractTrack->GetReferenceBody() : nullptr;
  const ZorPersistentVertex* const vertex = _Track->GetVertex(iEnd)->_Vertex;
  // The empty End is the answer for a missing body or vertex as well; Build takes its null Vertex
  // as a sign to stop.
  if (!body || !vertex) return end;
  // The ghost's end is the extract track's end with the same geo-vertex.
  extractTrack->GetEndNormal(extractTrack->GetVertex(1) == _Track->GetVertex(iEnd) ? 1 : -1, end.Normal);
  end.Vertex = vertex->GetVertexRepresentation(iContext, body);
  return end;
}

ZorBody* GhostConstructor::CreateWire(ZorGeoFactory* iFactory, const End& iStart, const End& iEnd) const {
  const ZorMathVector chord = iEnd.Vertex->GetMathPoint() - iStart.Vertex->GetMathPoint();
  ZorMathSetOfPointsND points(3), tangents(3);
  for (const End* const end : {&iStart, &iEnd}) {
    points.AddPoint(end->Vertex->GetMathPoint());
    // The double cross product leaves the part of the chord that is perpendicular to the normal,
    // so the curve starts and ends along the plane that the normal defines. With normal (0, 0, 1)
    // and chord (3, 0, 4) it is (3, 0, 0).
    const ZorMathDirection tangent = (end->Normal ^ chord) ^ end->Normal;
    // The set takes points, so the direction is added to the origin.
    tangents.AddPoint(ZorMathPoint() + tangent);
  }
  const int kinds[] = {ZorQuinticInterpolation::Tangent, ZorQuinticInterpolation::Tangent};
  const int keepsNorms[] = {1, 1};
  const std::unique_ptr<ZorQuinticInterpolation> interpolation(ZorCreateCrvQuinticInterpolation(
      iFactory, Oracle()->SoftwareConfiguration(), &points, nullptr, &tangents, nullptr, kinds, 1));
  interpolation->SetTangentNorms(keepsNorms);
  interpolation->Run();
  const ZorTemporary<ZorCurve> curve(interpolation->CreateCurve(iFactory));  // the wire keeps it
  ZorCurve* const curves[] = {curve.get()};
  ZorTopData topData(Oracle()->SoftwareConfiguration());
  const std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(iFactory, &topData, 1, curves, nullptr, nullptr));
  wire->Run();
  return wire->GetResult();
}

void GhostConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal*) {
  if (!_Track->GetStartVertex() || !_Track->GetEndVertex()) return ZorQelnull();
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  const End start = FindEnd(context, -1), end = FindEnd(context, 1);
  // Unlike the missing geo-vertices above, this isn't reported; the track just stays unbuilt.
  if (!start.Vertex || !end.Vertex) return;
  // A geo-track that is there already is kept, and the track counts as built with it.
  if (!_Track->GetGeoTrack()) {
    ZorBody* const wire = CreateWire(context->GetFactory(), start, end);
    if (!wire) return ZorQelnull();
    _Track->SetGeoTrack(
        CreateWireGeoTrack(Oracle(), context, wire, _Track->GetStartVertex()->_Vertex, _Track->GetEndVertex()->_Vertex));
  }
  SetBuilt();
}

}  // namespace

const char* ZorAutoBaseGhostTrack::GetClassNameW() const { return "ZorAutoBaseGhostTrack"; }

void ZorAutoBaseGhostTrack::ConnectInZone(ZorAutoBaseZone* iZone, ZorAutoBaseTrack* iPrevious, ZorAutoBaseTrack* iNext,
                                          ZorListPtrZorAutoBaseBuildableObject&) {
  ZorAutoBasePolyLineExtractTrack* const previous = iPrevious ? iPrevious->AsPolyLineExtractTrack() : nullptr;
  ZorAutoBasePolyLineExtractTrack* const next = iNext ? iNext->AsPolyLineExtractTrack() : nullptr;
  if (!previous || !next) return;
  GetSide(iZone);  // of this very zone
  // With side 1 for both, this marks end 1 of the previous track and end -1 of the next, the two
  // that face the ghost. A side of -1 swaps the end of that track.
  previous->MarkEndConnected(previous->GetSide(previous->GetZone()));
  next->MarkEndConnected(-next->GetSide(next->GetZone()));
}

void ZorAutoBaseGhostTrack::CreateBasicConstructor() { SetConstructor(new GhostConstructor(this)); }
