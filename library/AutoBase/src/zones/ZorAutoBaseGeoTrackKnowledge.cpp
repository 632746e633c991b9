/*
 * Builds a geo-track, a chain of edges with the faces beside them, for a declaration on the border
 * of a body. One way takes the border edge next to a neighbour's geo-track, another takes the
 * border edges between two neighbours, and a third follows given cells through a journal to their
 * images. All three turn plain edges into persistent ones with FindPersistentEdge, gather them in
 * Pieces and hand these over to a new geo-track at the end. The two neighbour ways can work only
 * after the neighbours have their geo-tracks, which is what their IsApplicable asks.
 */
#include "AutoBase/ZorAutoBaseGeoTrackKnowledge.h"

#include "ZoneTools.h"
#include "persistent/ZorTopJournalSpy.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorTopTools.h"

using Knowledge = ZorAutoBaseGeoTrackKnowledge;
using Contextual = ZorAutoBaseGeoTrackContextualKnowledge;
using MonoEdge = ZorAutoBaseGeoTrackMonoEdgeKnowledge;
using Surrounded = ZorAutoBaseGeoTrackSurroundedKnowledge;
using FollowThroughJournal = ZorAutoBaseGeoTrackFollowThroughJournalKnowledge;

const char* Knowledge::GetClassNameW() const { return "ZorAutoBaseGeoTrackKnowledge"; }

// Bodies are the outer loop, so a match in an earlier body wins over an earlier candidate in a
// later body. Matching ends are tried first, and nesting only when the declaration accepts
// inclusion. A non-zero oOrientation is both the sign of a match and its sense.
ZorPersistentEdge* Knowledge::FindCandidate(const ZorEdge* iEdge, const ZorListPtrZorPersistentCell& iCandidates,
                                            bool iAcceptInclusion, int& oOrientation) const {
  ZorListPtrZorPersistentBody bodies = _Declaration->GetPersistentBodies();
  bodies.RemoveNulls();
  if (bodies.Size() == 0 && iCandidates.Size() > 0 && iCandidates[1]) bodies.Append(iCandidates[1]->GetDefaultContainer());
  for (const ZorPersistentBody* const body : bodies)
    for (ZorPersistentCell* const cell : iCandidates) {
      ZorPersistentEdge* const candidate = cell ? cell->CastToEdge() : nullptr;
      if (!candidate) {
        ZorQelnull();
        return nullptr;
      }
      const ZorEdge* const edge = candidate->GetEdgeRepresentation(_Declaration->GetCreator()->GetThreadContext(), body);
      if (!edge) continue;
      oOrientation = CompareEnds(iEdge, edge);
      if (oOrientation == 0 && iAcceptInclusion) oOrientation = CompareNested(iEdge, edge);
      if (oOrientation != 0) return candidate;
    }
  return nullptr;
}

// Tries the declared candidates first. With no candidate list, it looks for a persistent edge that
// already stands for iEdge in ioBody, and failing that it adds a new one. If there is a list but
// no match, isCandidatesOnly decides between null and a new edge, and the known persistent edges
// aren't searched.
ZorPersistentEdge* Knowledge::FindPersistentEdge(ZorEdge* iEdge, ZorPersistentBody* ioBody, int& oOrientation) const {
  const ZorAutoBaseThreadContext* const context = _Declaration->GetCreator()->GetThreadContext();
  oOrientation = 0;
  bool isCandidatesOnly = false, acceptsInclusion = false;
  if (const ZorListPtrZorPersistentCell* const candidates = _Declaration->GetGeometry(isCandidatesOnly, acceptsInclusion)) {
    if (ZorPersistentEdge* const candidate = FindCandidate(iEdge, *candidates, acceptsInclusion, oOrientation)) {
      // The match may have been found through another edge in another body, so iEdge itself is
      // registered in ioBody as a representation of the candidate.
      candidate->SetRepresentationInContainer(context, ioBody, iEdge, oOrientation);
      return candidate;
    }
    if (isCandidatesOnly) return nullptr;
  } else {
    for (ZorPersistentCell* const known :
         ZorPersistentCell::GetPersistentCellListFromZorCell(Oracle()->PersistentCellFactory(), iEdge)) {
      ZorListPtrZorCell cells;
      ZorRawCollint sides;
      known->GetRepresentationInContainer(context, ioBody, cells, &sides);
      const int place = cells.Locate(iEdge);
      // Locate gives 0 when the persistent cell is represented in this body by other cells than
      // iEdge.
      if (place == 0) continue;
      oOrientation = sides[place];
      return known->CastToEdge();
    }
  }
  oOrientation = 1;
  return ioBody->AddZorEdge(context, iEdge, 1);
}

// The only face beside the edge.
static ZorPersistentFace* FindOnlyFace(const ZorTopOracle* iOracle, const ZorEdge* iEdge, const ZorBody* iBody) {
  ZorListPtrZorFace faces;
  // A border edge has one face in the body. With none, or with two or more, there is no single
  // answer and the result is null, which Pieces::Add leaves out.
  if (ZorTopTools::GetBnddFacesOnShell(iEdge, nullptr, iBody, faces) != 1) return nullptr;
  return ZorPersistentFace::GetUniquePersistentFaceFromZorFace(iOracle->PersistentCellFactory(), faces[1]);
}

namespace {

// Pieces until a geo-track takes them.
class Pieces {
 public:
  void Add(ZorTopOracle* iOracle, ZorPersistentEdge* iEdge, int iOrientation, int iSide, ZorPersistentFace* iFace,
           ZorPersistentFace* iOtherFace) {
    _Pieces.push_back(std::make_unique<ZorAutoBaseTrackPiece>(iOracle));
    _Pieces.back()->SetEdge(iEdge, iOrientation);
    if (iFace) _Pieces.back()->SetFace(iSide, iFace);
    if (iOtherFace) _Pieces.back()->SetFace(-iSide, iOtherFace);
  }
  ZorAutoBaseGeoTrack* CreateGeoTrack(ZorTopOracle* iOracle) {
    if (_Pieces.empty()) return nullptr;
    ZorListPtrZorAutoBaseTrackPiece pieces;
    // Ownership leaves the unique_ptrs here, and they stay behind as nulls, so this can be called
    // only once on a Pieces. Before this point, a caller that returns early has its pieces deleted
    // with the object.
    for (auto& piece : _Pieces) pieces.Append(piece.release());
    auto* const geoTrack = new ZorAutoBaseGeoTrack(iOracle);
    geoTrack->SetPieces(pieces);
    return geoTrack;
  }

 private:
  std::vector<std::unique_ptr<ZorAutoBaseTrackPiece>> _Pieces;
};

}  // namespace

const char* Contextual::GetClassNameW() const { return "ZorAutoBaseGeoTrackContextualKnowledge"; }

ZorAutoBaseGeoTrack* Contextual::CreateGeoTrackFromEdges(const ZorListPtrZorEdge& iEdges, const ZorRawCollint& iOrientations,
                                                         ZorPersistentBody* ioBody) const {
  const int side = GetDeclaration()->GetOrientation();
  const ZorBody* const body = ioBody->GetBody(GetDeclaration()->GetCreator()->GetThreadContext());
  Pieces pieces;
  for (int i = 1; i <= iEdges.Size(); ++i) {
    int orientation = 0;
    ZorPersistentEdge* const edge = FindPersistentEdge(iEdges[i], ioBody, orientation);
    if (!edge) return nullptr;
    // Three senses multiply into one: the plain edge against the persistent edge, the edge along
    // the border loop, and the side of the declaration. With -1, 1 and -1 the piece gets 1. The
    // face of the body goes to -side, and side itself gets none here.
    pieces.Add(Oracle(), edge, orientation * iOrientations[i] * side, side, nullptr, FindOnlyFace(Oracle(), iEdges[i], body));
  }
  return pieces.CreateGeoTrack(Oracle());
}

Contextual::Loop Contextual::FindLoop(ZorAutoBaseGeoTrackCreator* iCreator, const ZorListPtrZorCell& iEdges) const {
  Loop loop;
  if (iEdges.Size() == 0) return loop;
  const ZorBody* const body = iCreator->GetPersistentBody()->GetBody(iCreator->GetThreadContext());
  iCreator->GetBorderLoop(ZorTopTools::GetShell(body, iEdges[1]), static_cast<ZorEdge*>(iEdges[1]), loop.Edges,
                          loop.Orientations);
  return loop;
}
// Steps from the first of iEdges along the loop, round its end if need be, to the first place that
// isn't in iEdges. In a loop of five with iEdges at 4 and 5, direction 1 goes 4, 5, 1 and gives 1,
// while -1 goes 4, 3 and gives 3. Places count from 1, so 0 means none: iEdges fill the whole
// loop, or, under the switch below, don't start on it.
int Contextual::FindPlaceBeside(const Loop& iLoop, const ZorListPtrZorCell& iEdges, int iDirection) const {
  const int count = iLoop.Edges.Size();
  int place = iEdges.Size() > 0 ? iLoop.Edges.Locate(static_cast<ZorEdge*>(iEdges[1])) : 0;
  if (place == 0) {
    if (Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_SkinJournal)) return 0;
    AutoFilletInternalError();
  }
  for (int step = 0; step < count; ++step) {
    if (!iEdges.Locate(iLoop.Edges[place])) return place;
    place += iDirection > 0 ? 1 : -1;
    if (place > count) place = 1;
    if (place < 1) place = count;
  }
  return 0;
}
ZorEdge* Contextual::GetNeighbourBorderEdge(ZorAutoBaseGeoTrackCreator* iCreator, const ZorListPtrZorCell& iEdges, int iDirection,
                                            int& oOrientation) const {
  const Loop loop = FindLoop(iCreator, iEdges);
  const int place = FindPlaceBeside(loop, iEdges, iDirection);
  oOrientation = place ? loop.Orientations[place] : 0;
  return place ? loop.Edges[place] : nullptr;
}
// The way goes forward along the loop, from the place after iPrevious to the place before iNext,
// both included. In a loop of six with iPrevious at 1 and 2 and iNext at 5, it yields 3 and 4.
// True with empty lists means that the two touch; false means that a place wasn't found.
bool Contextual::GetBorderEdgesBetween(ZorAutoBaseGeoTrackCreator* iCreator, const ZorListPtrZorCell& iPrevious,
                                       const ZorListPtrZorCell& iNext, ZorListPtrZorEdge& oEdges,
                                       ZorRawCollint& oOrientations) const {
  oEdges.Empty();
  oOrientations.Empty();
  const Loop loop = FindLoop(iCreator, iPrevious);
  const int start = FindPlaceBeside(loop, iPrevious, 1), end = FindPlaceBeside(loop, iNext, -1);
  if (!start || !end) return false;
  // When the two touch, end lies behind start: with iPrevious at 2 and iNext at 3, start is 3 and
  // end is 2, and the loop below would collect the whole border.
  if (iNext.Locate(loop.Edges[start])) return true;
  for (int place = start;; place = place == loop.Edges.Size() ? 1 : place + 1) {
    oEdges.Append(loop.Edges[place]);
    oOrientations.Append(loop.Orientations[place]);
    if (place == end) return true;
  }
}

static ZorAutoBaseGeoTrack* GetNeighbourGeoTrack(const ZorAutoBaseGeoTrackDeclaration* iDeclaration, int iDirection) {
  const ZorAutoBaseGeoTrackDeclaration* const neighbour = iDeclaration->GetNeighbour(iDirection);
  return neighbour ? neighbour->GetGeoTrack() : nullptr;
}
static ZorListPtrZorCell GetEdges(const ZorAutoBaseGeoTrack* iGeoTrack, const ZorAutoBaseGeoTrackCreator* iCreator) {
  ZorListPtrZorCell edges;
  iGeoTrack->GetEdgesInContainer(iCreator->GetThreadContext(), iCreator->GetPersistentBody(), edges);
  return edges;
}

const char* MonoEdge::GetClassNameW() const { return "ZorAutoBaseGeoTrackMonoEdgeKnowledge"; }
bool MonoEdge::IsApplicable(const ZorListPtrZorAutoBaseGeoTrackKnowledge&) {
  return GetNeighbourGeoTrack(GetDeclaration(), 1) || GetNeighbourGeoTrack(GetDeclaration(), -1);
}
ZorAutoBaseGeoTrack* MonoEdge::CreateGeoTrack(ZorAutoBaseGeoTrackCreator* iCreator) {
  // The neighbour at 1 is preferred, and the first one with a geo-track decides alone: if its
  // border edge isn't found, the other isn't tried.
  for (const int direction : {1, -1}) {
    const ZorAutoBaseGeoTrack* const neighbour = GetNeighbourGeoTrack(GetDeclaration(), direction);
    if (!neighbour) continue;
    ZorRawCollint orientations;
    // Makes the entry that orientations[1] refers to as the output argument.
    orientations.Append(0);
    ZorEdge* const edge = GetNeighbourBorderEdge(iCreator, GetEdges(neighbour, iCreator), -direction, orientations[1]);
    return edge ? CreateGeoTrackFromEdges(edge, orientations, iCreator->GetPersistentBody()) : nullptr;
  }
  ZorQelnull();
  return nullptr;
}

const char* Surrounded::GetClassNameW() const { return "ZorAutoBaseGeoTrackSurroundedKnowledge"; }
bool Surrounded::IsApplicable(const ZorListPtrZorAutoBaseGeoTrackKnowledge&) {
  return GetNeighbourGeoTrack(GetDeclaration(), 1) && GetNeighbourGeoTrack(GetDeclaration(), -1);
}
ZorAutoBaseGeoTrack* Surrounded::CreateGeoTrack(ZorAutoBaseGeoTrackCreator* iCreator) {
  const ZorAutoBaseGeoTrack* const previous = GetNeighbourGeoTrack(GetDeclaration(), -1);
  const ZorAutoBaseGeoTrack* const next = GetNeighbourGeoTrack(GetDeclaration(), 1);
  if (!previous || !next) {
    ZorQelnull();
    return nullptr;
  }
  ZorListPtrZorEdge edges;
  ZorRawCollint orientations;
  if (!GetBorderEdgesBetween(iCreator, GetEdges(previous, iCreator), GetEdges(next, iCreator), edges, orientations))
    return nullptr;
  if (edges.Size() == 0) return ZorAutoBaseGeoTrack::CreateFlagged(Oracle());  // a single vertex
  return CreateGeoTrackFromEdges(edges, orientations, iCreator->GetPersistentBody());
}

// iBody must not be null here, since a null _FollowBody sends CollectStartCells to _FollowedCells,
// which this constructor doesn't fill.
FollowThroughJournal::ZorAutoBaseGeoTrackFollowThroughJournalKnowledge(
    ZorTopOracle* iOracle, ZorAutoBaseGeoTrackDeclaration* iDeclaration, const ZorTopJournalSpy* iSpy,
    const ZorQelJournalList* iJournal, const ZorListPtrZorPersistentCell& iCells, ZorPersistentBody* iBody, bool iKeeps)
    : Knowledge(iOracle, iDeclaration),
      _FollowBody(iBody),
      _FollowedPersistentCells(iCells),
      _KeepPersistentCells(iKeeps),
      _Spy(iSpy),
      _Journal(iJournal) {}
FollowThroughJournal::ZorAutoBaseGeoTrackFollowThroughJournalKnowledge(ZorTopOracle* iOracle,
                                                                       ZorAutoBaseGeoTrackDeclaration* iDeclaration,
                                                                       const ZorTopJournalSpy* iSpy,
                                                                       const ZorQelJournalList* iJournal,
                                                                       const ZorListPtrZorCell& iCells, bool iKeeps)
    : Knowledge(iOracle, iDeclaration), _KeepPersistentCells(iKeeps), _FollowedCells(iCells), _Spy(iSpy), _Journal(iJournal) {}
FollowThroughJournal::ZorAutoBaseGeoTrackFollowThroughJournalKnowledge(ZorTopOracle* iOracle,
                                                                       ZorAutoBaseGeoTrackDeclaration* iDeclaration,
                                                                       const ZorTopJournalSpy* iSpy,
                                                                       const ZorQelJournalList* iJournal,
                                                                       ZorPersistentBody* iBody, ZorAutoBaseGeoTrack* iGeoTrack)
    : Knowledge(iOracle, iDeclaration), _FollowBody(iBody), _FollowedGeoTrack(iGeoTrack), _Spy(iSpy), _Journal(iJournal) {}
const char* FollowThroughJournal::GetClassNameW() const { return "ZorAutoBaseGeoTrackFollowThroughJournalKnowledge"; }
bool FollowThroughJournal::IsApplicable(const ZorListPtrZorAutoBaseGeoTrackKnowledge&) { return true; }

// The two lists run in parallel: a start cell has beside it the persistent cell to carry over to
// its images, or null.
void FollowThroughJournal::CollectStartCells(ZorListPtrZorCell& oCells, ZorListPtrZorPersistentCell& oPersistentCells) const {
  oCells.Empty();
  oPersistentCells.Empty();
  if (!_FollowBody) {
    for (ZorCell* const cell : _FollowedCells) {
      oCells.Append(cell);
      oPersistentCells.Append(_KeepPersistentCells
                                  ? ZorPersistentCell::GetUniquePersistentCellFromZorCell(Oracle()->PersistentCellFactory(), cell)
                                  : nullptr);
    }
    return;
  }
  ZorListPtrZorPersistentCell followed = _FollowedPersistentCells, carried = _FollowedPersistentCells;
  if (_FollowedGeoTrack) {
    ZorListPtrZorPersistentEdge edges;
    ZorListPtrZorPersistentFace faces;
    _FollowedGeoTrack->GetPersistentEdges(edges);
    _FollowedGeoTrack->GetSideFaces(GetDeclaration()->GetOrientation(), faces);
    // Edges are followed, but the side faces are what the new pieces need, so both lists are read
    // with the same index.
    followed = edges;
    carried = faces;
  }
  for (int i = 1; i <= followed.Size(); ++i) {
    if (!followed[i]) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntRibbonInternalError);
    ZorListPtrZorCell cells;
    followed[i]->GetRepresentationInContainer(GetDeclaration()->GetCreator()->GetThreadContext(), _FollowBody, cells);
    for (ZorCell* const cell : cells) {
      oCells.Append(cell);
      // A persistent edge may have several cells in the body; with three, carried[i] is entered
      // three times to keep the lists in step.
      oPersistentCells.Append(_FollowedGeoTrack || _KeepPersistentCells ? carried[i] : nullptr);
    }
  }
}

ZorAutoBaseGeoTrack* FollowThroughJournal::CreateGeoTrack(ZorAutoBaseGeoTrackCreator* iCreator) {
  const int side = GetDeclaration()->GetOrientation();
  ZorPersistentBody* const container = iCreator->GetPersistentBody();
  const ZorBody* const body = container->GetBody(iCreator->GetThreadContext());
  ZorListPtrZorCell cells;
  ZorListPtrZorPersistentCell carried;
  CollectStartCells(cells, carried);
  Pieces pieces;
  for (int i = 1; i <= cells.Size(); ++i) {
    ZorListPtrZorCell images;
    _Spy->SpyCell(_Journal, cells[i], images);
    for (ZorCell* const image : images) {
      // Images may have other dimensions, and only those of dimension 1 are edges, which the cast
      // below relies on.
      if (image->GetDimension() != 1) continue;
      auto* const edge = static_cast<ZorEdge*>(image);
      int orientation = 0;
      ZorPersistentEdge* const persistent = FindPersistentEdge(edge, container, orientation);
      const int borderOrientation = persistent ? iCreator->GetBorderEdgeOrientation(edge) : 0;
      // 0 stands for an edge without a persistent edge or without a sense on the border; one such
      // image gives up the whole geo-track.
      if (borderOrientation == 0) return nullptr;
      pieces.Add(Oracle(), persistent, borderOrientation * orientation * side, side,
                 carried[i] ? carried[i]->CastToFace() : nullptr, FindOnlyFace(Oracle(), edge, body));
    }
  }
  return pieces.CreateGeoTrack(Oracle());
}
