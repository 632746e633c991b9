/*
 * Closes a hard zone by linking the faces around it directly, without making a surface for it.
 * Build collects four track pieces from the neighbours, pairs them by the vertices their edges
 * share, exchanges the faces of each pair and marks the zone as degenerated. The zone has to be
 * set before that. As the fallback, a fill constructor is offered for the same zone.
 */
#include "AutoFillet/ZorAutoBaseDegeneratedHardZoneConstructor.h"

#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseHardZoneConstructor.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBaseUtilities.h"

using DegeneratedHardZoneConstructor = ZorAutoBaseDegeneratedHardZoneConstructor;

const char* DegeneratedHardZoneConstructor::GetClassNameW() const { return "ZorAutoBaseDegeneratedHardZoneConstructor"; }
// The zone is kept twice: by the base class as its buildable object, and here with its own type
// for Build and the fallback.
void DegeneratedHardZoneConstructor::SetHardZone(ZorAutoBaseHardZone* iZone) {
  SetBuildableObject(iZone);
  _HardZone = iZone;
}
void DegeneratedHardZoneConstructor::SetExpectations() { SetExpecting(_Awaited); }
ZorAutoBaseConstructor* DegeneratedHardZoneConstructor::CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor&) {
  ZorQelOutput::GetOut() << "[!!] Degrade Degenerated HardZone fillet in FillZone\n";
  if (!_HardZone) {
    ZorQelnull();
    return nullptr;
  }
  auto* const fill = new ZorAutoBaseFillZoneConstructor(Oracle());
  fill->SetBuildableObject(_HardZone);
  return fill;
}

namespace {

struct Piece {
  ZorAutoBaseTrackPiece* Where;
  const ZorEdge* Edge;
};

// Of the ends of the linear zones round it: first those of one piece, then those of several.
std::vector<Piece> FindPiecesOfZone(const ZorAutoBaseHardZone& iZone, const ZorAutoBaseThreadContext* iContext) {
  ZorListPtrZorAutoBaseZone neighbours;
  iZone.GetNeighbourZones(neighbours, false, false, false);
  std::vector<Piece> single, several;
  for (const ZorAutoBaseZone* const zone : neighbours) {
    ZorAutoBaseLinkTrack* const link = zone->GetLinkTrackTowards(&iZone);
    const ZorAutoBaseGeoTrack* const geoTrack = link ? link->GetGeoTrack() : nullptr;
    if (!geoTrack) continue;
    ZorListPtrZorAutoBaseTrackPiece pieces;
    geoTrack->AppendPiecesTo(pieces);
    // The edge stays null when the piece has none or its zone has no result body. Such a piece is
    // still listed, so that the counts below are right and Build can fail on it.
    for (ZorAutoBaseTrackPiece* const piece : pieces)
      (pieces.Size() == 1 ? single : several)
          .push_back({piece, piece->GetEdge() && zone->GetResultBody()
                                 ? piece->GetEdge()->GetEdgeRepresentation(iContext, zone->GetResultBody())
                                 : nullptr});
  }
  // A track of several pieces adds at least two at once, so this asks for two neighbours with one
  // piece and one neighbour with two. The result is either empty or has the single pieces at 0 and
  // 1 and the others at 2 and 3, which Build relies on.
  if (single.size() != 2 || several.size() != 2) return {};
  single.insert(single.end(), several.begin(), several.end());
  return single;
}

}  // namespace

void DegeneratedHardZoneConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal*) {
  if (!_HardZone) return ZorQelnull();
  const std::vector<Piece> pieces = FindPiecesOfZone(*_HardZone, iContext->GetThreadContext());
  if (pieces.empty() || std::ranges::count(pieces, nullptr, &Piece::Edge) > 0) return SetFailure();
  const ZorAutoBaseUtilities utilities(Oracle(), iContext->GetThreadContext());
  const auto meet = [&](std::size_t first, std::size_t second) {
    int orientation = 0;
    return utilities.TestWetherTwoEdgesHaveSameVertices(pieces[first].Edge, pieces[second].Edge, orientation);
  };
  // The possible partners are 2 and 3, which add up to 5, so picking one gives the other. If 0
  // meets 2 but 1 doesn't meet 3, ofFirst becomes 3 and ofSecond 2, and the next line tests that
  // pairing before it is used.
  const std::size_t ofFirst = meet(0, 2) && meet(1, 3) ? 2 : 3, ofSecond = 5 - ofFirst;
  if (!meet(0, ofFirst) || !meet(1, ofSecond)) return SetFailure();

  ZorListPtrZorPersistentFace faces;
  for (const auto& [first, second] : {std::pair(std::size_t{0}, ofFirst), {std::size_t{1}, ofSecond}}) {
    ZorAutoBaseTrackPiece &one = *pieces[first].Where, &other = *pieces[second].Where;
    ZorPersistentFace *const ofOne = one.GetFace(-1), *const ofOther = other.GetFace(-1);
    // Both faces are read before either piece is changed. A pair that lacks one is left as it was,
    // and the build goes on.
    if (!ofOne || !ofOther) continue;
    one.SetFace(1, ofOther);
    other.SetFace(1, ofOne);
    faces.Append(ofOne);
    faces.Append(ofOther);
  }
  if (faces.Size() > 0) _HardZone->SetSharpEdgeFaces(faces);
  ZorListPtr<ZorAutoBaseTrack> tracks;
  _HardZone->GetTracks(tracks);
  for (ZorAutoBaseTrack* const track : tracks)
    if (!track->AsLinkTrack() && !track->GetGeoTrack()) track->SetGeoTrack(ZorAutoBaseGeoTrack::CreateFlagged(Oracle()));
  _HardZone->SetDegenerated(true);
  SetBuilt();
}
