/*
 * Holds the default behaviour of a track, one member of the closed ring of tracks round a zone.
 * The geotrack and the two end vertices are stored on the master track and read through
 * ReadMaster, so tracks with the same master share them, while zone, side and vertex builders
 * belong to the track itself. SetZone has to come before any search for neighbours, because the
 * zone's ring supplies them. Stepping from neighbour to neighbour, and over link tracks into the
 * next zone, is how one new vertex reaches the track ends that meet in a corner.
 */
#include "AutoBase/ZorAutoBaseTrack.h"

#include <algorithm>

#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseGeoVertex.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"

namespace {

// For tracks whose edges the constructor of their zone sets.
class FromBuiltZoneConstructor : public ZorAutoBaseConstructor {
 public:
  explicit FromBuiltZoneConstructor(ZorAutoBaseTrack* iTrack) : ZorAutoBaseConstructor(iTrack->Oracle()), _Track(iTrack) {
    SetBuildableObject(iTrack);
  }
  const char* GetClassNameW() const override { return "ZorAutoBaseFromBuiltZoneTrackConstructor"; }
  void Build(ZorAutoBaseConstructionContext*, ZorPersistentCellsJournal*) override { SetBuilt(); }
  // Waiting for the zone is what lets Build do nothing but mark the track as built. The track must
  // already have its zone when this is called.
  void SetExpectations() override { SetExpecting(_Track->GetZone()); }

 private:
  ZorAutoBaseTrack* _Track;
};

// The end of the opposite track that stands where this end of the link track is. Where neither follows the other, the pair closes
// one linear zone on itself, and its tracks run against each other.
int FindOppositeEnd(ZorAutoBaseLinkTrack* iLink, int iEnd) {
  // With one master for both tracks, end 1 gives end 1; with different masters, end 1 gives -1.
  // The opposite track must not be null, which both callers test beforehand.
  return iLink->GetMasterTrack() == iLink->GetOppositeTrack()->GetMasterTrack() ? iEnd : -iEnd;
}

}  // namespace

ZorAutoBaseTrack::ZorAutoBaseTrack(ZorTopOracle* iOracle) : ZorAutoBaseBuildableObject(iOracle) {}
ZorAutoBaseTrack::~ZorAutoBaseTrack() = default;
const char* ZorAutoBaseTrack::GetClassNameW() const { return "ZorAutoBaseTrack"; }

ZorAutoBaseTrack* ZorAutoBaseTrack::GetMasterTrack() { return this; }
// Still returns the null after ZorQelnull when there is no master, so callers test the result
// before they use it.
ZorAutoBaseTrack* ZorAutoBaseTrack::ReadMaster() {
  ZorAutoBaseTrack* const master = GetMasterTrack();
  if (!master) ZorQelnull();
  return master;
}

ZorAutoBaseGeoTrack* ZorAutoBaseTrack::GetGeoTrack() {
  const ZorAutoBaseTrack* const master = ReadMaster();
  return master ? master->_GeoTrack : nullptr;
}
void ZorAutoBaseTrack::SetGeoTrack(ZorAutoBaseGeoTrack* iGeoTrack) {
  ZorAutoBaseTrack* const master = ReadMaster();
  if (!master) return;
  // A null argument, or the geotrack already stored, goes straight to the assignment, so null
  // clears the master's geotrack.
  if (iGeoTrack && master->_GeoTrack && master->_GeoTrack != iGeoTrack) {
    // When the stored geotrack can complete its side faces from the new one, it stays and the new
    // one is not stored. Otherwise the new one takes its place.
    if (master->_GeoTrack->CompleteSideFacesFrom(iGeoTrack)) return;
    Trace("#t : replacing existing geotrack");
  }
  master->_GeoTrack = iGeoTrack;
}
bool ZorAutoBaseTrack::HasGeoTrackPieces() {
  const ZorAutoBaseGeoTrack* const geoTrack = GetGeoTrack();
  return geoTrack && geoTrack->GetNbPieces() > 0;
}
ZorPersistentBody* ZorAutoBaseTrack::GetReferenceBody() {
  const ZorAutoBaseGeoTrack* const geoTrack = GetGeoTrack();
  return geoTrack ? geoTrack->GetReferenceBody() : nullptr;
}
int ZorAutoBaseTrack::GetFirstPieceOrientation() {
  ZorListPtrZorAutoBaseTrackPiece pieces;
  if (const ZorAutoBaseGeoTrack* const geoTrack = GetGeoTrack()) geoTrack->AppendPiecesTo(pieces);
  // Lists count from 1. Without a geotrack or without pieces the result is 0.
  if (pieces.Size() > 0) return pieces[1]->GetOrientation();
  ZorQelnull();
  return 0;
}

void ZorAutoBaseTrack::SetZone(int iSide, ZorAutoBaseZone* iZone) {
  // A track gets its zone once: a second call is refused, even with the same zone, and leaves side
  // and zone as they were.
  if ((iSide != 1 && iSide != -1) || _Zone) return ZorQelnull();
  _Side = iSide;
  _Zone = iZone;
}
int ZorAutoBaseTrack::GetSide(const ZorAutoBaseZone* iZone) const {
  if (iZone != _Zone) AutoFilletInternalError();
  return _Side;
}

ZorPersistentShell* ZorAutoBaseTrack::GetCapSurface(ZorPersistentBody*, ZorPersistentCellsJournal*, bool&,
                                                    ZorListPtrZorPersistentCell&, bool, ZorPersistentBody*) {
  return nullptr;
}
ZorAutoBaseLinkTrack* ZorAutoBaseTrack::AsLinkTrack() { return nullptr; }
ZorAutoBasePolyLineExtractTrack* ZorAutoBaseTrack::AsPolyLineExtractTrack() { return nullptr; }
bool ZorAutoBaseTrack::IsLaidDown(ZorAutoBasePolyLineSupport*&) { return false; }
void ZorAutoBaseTrack::Show(const ZorAutoBaseColor&) {}
void ZorAutoBaseTrack::AskConstructorFrom(ZorAutoBaseHardZoneConstructor*) {}
void ZorAutoBaseTrack::CreateConstructor() { SetConstructor(new FromBuiltZoneConstructor(this)); }
void ZorAutoBaseTrack::GetBoundaryCells(ZorListPtrZorPersistentCell&) {}
void ZorAutoBaseTrack::ConnectInZone(ZorAutoBaseZone*, ZorAutoBaseTrack*, ZorAutoBaseTrack*,
                                     ZorListPtrZorAutoBaseBuildableObject&) {}
// The linear case falls back on the hard one, and that on ConnectInZone, so a subclass that
// overrides only ConnectInZone covers all three.
void ZorAutoBaseTrack::ConnectInHardZone(ZorAutoBaseHardZone* iZone, ZorAutoBaseTrack* iPrevious, ZorAutoBaseTrack* iNext,
                                         ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  ConnectInZone(iZone, iPrevious, iNext, ioObjects);
}
void ZorAutoBaseTrack::ConnectInLinearZone(ZorAutoBaseLinearZone* iZone, ZorAutoBaseTrack* iPrevious, ZorAutoBaseTrack* iNext,
                                           ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  ConnectInHardZone(iZone, iPrevious, iNext, ioObjects);
}
int ZorAutoBaseTrack::GetFillConstraint() { return 1; }

void ZorAutoBaseTrack::SetVertices(ZorAutoBaseGeoVertex* iStart, ZorAutoBaseGeoVertex* iEnd) {
  ZorAutoBaseTrack* const master = ReadMaster();
  if (!master) return;
  master->_StartVertex = iStart;
  master->_EndVertex = iEnd;
}
ZorAutoBaseGeoVertex* ZorAutoBaseTrack::GetStartVertex() { return GetVertex(-1); }
ZorAutoBaseGeoVertex* ZorAutoBaseTrack::GetEndVertex() { return GetVertex(1); }
ZorAutoBaseGeoVertex* ZorAutoBaseTrack::GetVertex(int iEnd) {
  if (iEnd != 1 && iEnd != -1) AutoFilletInternalError();
  ZorAutoBaseTrack* const master = ReadMaster();
  return master ? master->VertexAt(iEnd) : nullptr;
}

// Unlike the vertices, builders are kept on this track and not on its master. A negative end means
// the start, a positive one the end.
void ZorAutoBaseTrack::SetEndVertexBuilder(int iEnd, ZorAutoBaseVertexBuilder* iBuilder) {
  if (iEnd == 0) return ZorQelnull();
  (iEnd < 0 ? _StartVertexBuilder : _EndVertexBuilder) = iBuilder;
}
ZorAutoBaseVertexBuilder* ZorAutoBaseTrack::GetEndVertexBuilder(int iEnd) const {
  if (iEnd == 0) ZorQelnull();
  return iEnd < 0 ? _StartVertexBuilder : iEnd > 0 ? _EndVertexBuilder : nullptr;
}

ZorAutoBaseTrack* ZorAutoBaseTrack::GetNeighbourTrack(int iDirection, int* oRelativeSide) const {
  // The direction is the track's own, and the side turns it into a direction round the ring: with
  // side -1, direction 1 asks the zone for the track before this one.
  ZorAutoBaseTrack* const neighbour = _Zone && iDirection && _Side ? _Zone->GetNextTrack(this, _Side * iDirection) : nullptr;
  if (!neighbour)
    ZorQelnull();
  else if (oRelativeSide)
    *oRelativeSide = neighbour->GetSide(_Zone) * _Side;
  return neighbour;
}

ZorAutoBaseTrack* ZorAutoBaseTrack::GetContinuationTrack(int iDirection) const {
  int relativeSide = 0;
  ZorAutoBaseTrack* const neighbour = GetNeighbourTrack(iDirection, &relativeSide);
  ZorAutoBaseLinkTrack* const link = neighbour ? neighbour->AsLinkTrack() : nullptr;
  if (!link || !link->GetOppositeTrack()) return nullptr;
  // The link track meets this one with its end -relativeSide * iDirection: for direction 1 and
  // equal sides, that is its end -1. The same corner is then found on the opposite track, whose
  // neighbour there lies in the next zone.
  return link->GetOppositeTrack()->GetNeighbourTrack(FindOppositeEnd(link, -relativeSide * iDirection));
}

void ZorAutoBaseTrack::CreateExtremityGeoVertices() {
  // An end may have its vertex already, from a neighbour's corner or from the first turn of this
  // loop: a closed track alone in its ring gets the same vertex at both ends in one go.
  for (const int end : {-1, 1})
    if (!GetVertex(end)) CreateGeoVertexAt(end);
}
void ZorAutoBaseTrack::CreateGeoVertexAt(int iEnd) {
  const ZorHandle<ZorAutoBaseGeoVertex> vertex = new ZorAutoBaseGeoVertex(Oracle());
  // All ends that meet in the corner: from each to its neighbour in the ring and to the opposite track in the next zone. A track
  // that closes is there with both ends.
  std::vector<std::pair<ZorAutoBaseTrack*, int>> ends{{this, iEnd}};
  // Leaving out pairs already listed is what ends the walk, since it comes back to its start round
  // a corner.
  const auto add = [&](ZorAutoBaseTrack* iTrack, int iItsEnd) {
    if (std::ranges::find(ends, std::pair(iTrack, iItsEnd)) == ends.end()) ends.emplace_back(iTrack, iItsEnd);
  };
  for (std::size_t i = 0; i < ends.size(); ++i) {
    // The pair is copied, because add can grow the vector and move its elements. The loop counts
    // by index for the same reason.
    const auto [track, end] = ends[i];
    // Only a master stores the vertex. Other tracks read it from their master, but the walk still
    // goes on through them to reach the rest of the corner.
    if (track->GetMasterTrack() == track) {
      if (track->VertexAt(end))
        ZorQelnull();
      else
        track->VertexAt(end) = vertex;
    }
    int relativeSide = 0;
    ZorAutoBaseTrack* const neighbour = track->GetNeighbourTrack(end, &relativeSide);
    // The ends handled so far keep the vertex when the walk stops here.
    if (!neighbour) return;
    // The neighbour touches this end with its opposite end if both run the same way (end 1 meets
    // -1), and with the same end if they run against each other (1 meets 1).
    add(neighbour, -relativeSide * end);
    if (ZorAutoBaseLinkTrack* const link = track->AsLinkTrack(); link && link->GetOppositeTrack())
      add(link->GetOppositeTrack(), FindOppositeEnd(link, end));
  }
}
