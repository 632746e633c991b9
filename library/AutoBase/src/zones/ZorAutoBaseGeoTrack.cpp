/*
 * Keeps an ordered run of pieces, each with a persistent edge, an orientation and a face on either
 * side. The pieces name persistent cells only, so methods that need real geometry take a context
 * and a body and look the edges up there; GetEdgesInContainer does this for the extremities and
 * the intersection check. The track owns its pieces and the bodies given to AddOwnedBody, and
 * lives by a reference count.
 */
#include "AutoBase/ZorAutoBaseGeoTrack.h"

#include <algorithm>

#include "AutoBase/ZorAutoBaseUtilities.h"
#include "cut/ZorBodyChecker.h"
#include "persistent/ZorPersistentUtilities.h"
#include "topology/ZorTopTools.h"

// Owned bodies live in their factory and have to be removed there; dropping the pointers would
// leave them behind.
ZorAutoBaseGeoTrack::~ZorAutoBaseGeoTrack() {
  for (ZorPersistentBody* const body : _OwnedBodies) body->GetPersistentCellFactory()->RemoveBody(body);
}
ZorAutoBaseGeoTrack* ZorAutoBaseGeoTrack::CreateFlagged(ZorTopOracle* iOracle) {
  auto* const geoTrack = new ZorAutoBaseGeoTrack(iOracle);
  geoTrack->_Degenerate = true;
  return geoTrack;
}
const char* ZorAutoBaseGeoTrack::GetClassNameW() const { return "ZorAutoBaseGeoTrack"; }
// Deletes the track when the last reference goes, so the caller mustn't touch it after its own
// Release.
void ZorAutoBaseGeoTrack::Release() {
  if (--_RefCount <= 0) delete this;
}

// Takes ownership of the given pieces, some of which may be held already. Going from A, B to B, C,
// the loop lets go of B, clear deletes A, and B and C are then taken in the new order. A piece may
// stand in the list only once, or it would be owned twice.
void ZorAutoBaseGeoTrack::SetPieces(const ZorListPtrZorAutoBaseTrackPiece& iPieces) {
  for (auto& piece : _Pieces)
    if (iPieces.Locate(piece.get())) static_cast<void>(piece.release());  // it stays
  _Pieces.clear();
  for (ZorAutoBaseTrackPiece* const piece : iPieces) {
    if (piece)
      _Pieces.emplace_back(piece);
    else
      ZorQelnull();
  }
}
void ZorAutoBaseGeoTrack::AppendPiecesTo(ZorListPtrZorAutoBaseTrackPiece& ioPieces) const {
  for (const auto& piece : _Pieces) ioPieces.Append(piece.get());
}
// Appends without emptying the lists first, one entry for each piece, so that edges and
// orientations stay in step.
void ZorAutoBaseGeoTrack::GetPersistentEdges(ZorListPtrZorPersistentEdge& ioEdges, ZorRawCollint* ioOrientations) const {
  for (const auto& piece : _Pieces) {
    ioEdges.Append(piece->GetEdge());
    if (ioOrientations) ioOrientations->Append(piece->GetOrientation());
  }
}
void ZorAutoBaseGeoTrack::GetSideFaces(int iSide, ZorListPtrZorPersistentFace& ioFaces) const {
  for (const auto& piece : _Pieces) ioFaces.Append(piece->GetFace(iSide));
}
// iPiece counts from 1, while the vector counts from 0.
ZorPersistentFace* ZorAutoBaseGeoTrack::GetPieceSideFace(int iPiece, int iSide) const {
  if (iPiece < 1 || iPiece > GetNbPieces()) {
    ZorQelnull();
    return nullptr;
  }
  return _Pieces[static_cast<std::size_t>(iPiece) - 1]->GetFace(iSide);
}

// Sets the face on one side of each piece from the faces that its edge borders in iFaceBody. A
// piece without such a face keeps the one it had and makes the answer false, but the rest are
// still handled. A piece without an edge ends the work at once.
bool ZorAutoBaseGeoTrack::ComputeSideFaces(const ZorAutoBaseThreadContext* iContext, int iSide,
                                           const ZorPersistentBody* iEdgeBody, const ZorPersistentBody* iFaceBody) {
  const ZorBody* const body = iFaceBody ? iFaceBody->GetBody(iContext) : nullptr;
  if (!body) {
    ZorQelnull();
    return false;
  }
  bool isComplete = true;
  for (const auto& piece : _Pieces) {
    if (!piece->GetEdge()) {
      ZorQelnull();
      return false;
    }
    const ZorEdge* const edge = piece->GetEdge()->GetEdgeRepresentation(iContext, iEdgeBody);
    const ZorListPtrZorFace faces = edge ? ZorTopTools::GetBorderedFaces(edge, body) : ZorListPtrZorFace();
    // If several faces border the edge, the last one is taken: of two faces, faces[2].
    if (faces.Size() > 0)
      piece->SetFace(
          iSide, ZorPersistentFace::GetUniquePersistentFaceFromZorFace(Oracle()->PersistentCellFactory(), faces[faces.Size()]));
    else
      isComplete = false;
  }
  return isComplete;
}

// Lists the real edges of the track in a container, in the order of the pieces. A piece split into
// three edges adds three entries, and oPieces repeats its number, counted from 1, for each. At a
// piece without an edge the lists end with what was gathered so far.
void ZorAutoBaseGeoTrack::GetEdgesInContainer(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iContainer,
                                              ZorListPtrZorCell& oEdges, ZorRawCollint* oOrientations,
                                              ZorRawCollint* oPieces) const {
  oEdges.Empty();
  if (oOrientations) oOrientations->Empty();
  if (oPieces) oPieces->Empty();
  for (int number = 1; const auto& piece : _Pieces) {
    if (!piece->GetEdge()) return ZorQelnull();
    ZorListPtrZorCell edges;
    ZorRawCollint sides;
    piece->GetEdge()->GetRepresentationInContainer(iContext, iContainer, edges, &sides);
    oEdges.Append(edges);
    for (const int side : sides) {
      // An edge that runs against its persistent edge, in a piece that is itself reversed, comes
      // out forward: -1 * -1 is 1.
      if (oOrientations) oOrientations->Append(side * piece->GetOrientation());
      if (oPieces) oPieces->Append(number);
    }
    ++number;
  }
}

bool ZorAutoBaseGeoTrack::FindExtremities(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iContainer,
                                          ZorVertex*& oStart, ZorVertex*& oEnd, ZorEdge** oStartEdge, ZorEdge** oEndEdge) const {
  ZorListPtrZorCell cells;
  ZorRawCollint orientations, kept;
  GetEdgesInContainer(iContext, iContainer, cells, &orientations);
  ZorListPtrZorEdge edges;
  for (int i = 1; i <= cells.Size(); ++i) {
    auto* const edge = static_cast<ZorEdge*>(cells[i]);
    // Two pieces may lead to the same real edge. It is kept once, with its first orientation, so
    // that it counts once when the ends of the wire are sought.
    if (edges.Locate(edge)) continue;
    edges.Append(edge);
    kept.Append(orientations[i]);
  }
  return ZorPersistentUtilities::FindPseudoWireExtremities(edges, kept, oStart, oEnd, oStartEdge, oEndEdge);
}

ZorBody* ZorAutoBaseGeoTrack::CreateEdgesBody(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                              ZorListPtrZorPersistentEdge* oEdges) const {
  if (!iBody) {
    ZorQelnull();
    return nullptr;
  }
  ZorListPtrZorPersistentEdge edges;
  ZorRawCollint orientations;
  GetPersistentEdges(edges, &orientations);
  if (oEdges) *oEdges = edges;
  return iBody->CreateExtractBody(iContext, edges, &orientations, 0);
}

// Extracts the edges into a body of their own and copies their representations, so the same
// persistent edges can be looked up in the new body. The track doesn't keep the result;
// AddOwnedBody has to be called for that.
ZorPersistentBody* ZorAutoBaseGeoTrack::CreateEdgesPersistentBody(ZorAutoBaseThreadContext* iContext,
                                                                  ZorPersistentBody* iBody) const {
  ZorListPtrZorPersistentEdge edges;
  ZorBody* const body = CreateEdgesBody(iContext, iBody, &edges);
  if (!body) return nullptr;
  FreezeZorBody(body);
  ZorPersistentBody* const persistent = Oracle()->PersistentCellFactory()->CreatePersistentBody(iContext, body, 1);
  iBody->CopyCellsListRepresentation(persistent, edges);
  return persistent;
}

// A body is listed once only, because the destructor removes each entry from its factory.
void ZorAutoBaseGeoTrack::AddOwnedBody(ZorPersistentBody* iBody) {
  if (iBody && !_OwnedBodies.Locate(iBody)) _OwnedBodies.Append(iBody);
}
// Only the sign of iSide counts, and 0 is refused. The body isn't owned through this call.
void ZorAutoBaseGeoTrack::SetSideBody(int iSide, ZorPersistentBody* iBody) {
  if (iSide == 0) return ZorQelnull();
  (iSide > 0 ? _SideBodyPlus : _SideBodyMinus) = iBody;
}
ZorPersistentBody* ZorAutoBaseGeoTrack::GetSideBody(int iSide) const {
  if (iSide == 0) ZorQelnull();
  return iSide > 0 ? _SideBodyPlus : iSide < 0 ? _SideBodyMinus : nullptr;
}

// Does nothing for a side without a body. The side is reduced to 1 or -1 before it reaches the
// pieces.
void ZorAutoBaseGeoTrack::ReportSideFaces(const ZorAutoBaseThreadContext* iContext, ZorQelJournalList* ioJournal,
                                          int iSide) const {
  const ZorPersistentBody* const sideBody = GetSideBody(iSide);
  if (!sideBody) return;
  for (const auto& piece : _Pieces)
    piece->ReportSideFaceModification(iContext, ioJournal, _ReferenceBody, sideBody, iSide > 0 ? 1 : -1);
}

// Matches pieces by edge and orientation, whatever their order, and completes the faces from the
// partners. All partners are found before the first piece is changed, so a false answer leaves the
// track untouched.
bool ZorAutoBaseGeoTrack::CompleteSideFacesFrom(const ZorAutoBaseGeoTrack* iOther) {
  if (_Pieces.size() != iOther->_Pieces.size()) return false;
  std::vector<const ZorAutoBaseTrackPiece*> sources;  // for each piece
  for (const auto& piece : _Pieces) {
    const auto source = std::ranges::find_if(iOther->_Pieces, [&](const auto& other) {
      return other->GetEdge() == piece->GetEdge() && other->GetOrientation() == piece->GetOrientation();
    });
    if (piece->GetEdge() && source == iOther->_Pieces.end()) return false;
    // Null marks a piece without an edge, which needs no partner and is skipped below.
    sources.push_back(piece->GetEdge() ? source->get() : nullptr);
  }
  for (std::size_t i = 0; i < sources.size(); ++i)
    if (sources[i]) _Pieces[i]->CompleteFacesFrom(sources[i]);
  return true;
}

// Compares edges only, so a piece goes even if the other track runs along that edge the opposite
// way. The remaining pieces keep their order.
void ZorAutoBaseGeoTrack::RemoveSharedPieces(const ZorAutoBaseGeoTrack* iOther) {
  ZorListPtrZorPersistentEdge edges;
  iOther->GetPersistentEdges(edges);
  std::erase_if(_Pieces, [&](const auto& piece) { return edges.Locate(piece->GetEdge()) > 0; });
}

// The return value tells whether the check could be run, and oFound holds its answer. With false,
// oFound is 0 and says nothing about the tracks.
bool ZorAutoBaseGeoTrack::CheckIntersectionWith(ZorAutoBaseThreadContext* iContext, const ZorAutoBaseGeoTrack* iOther,
                                                int& oFound) const {
  oFound = 0;
  if (!_ReferenceBody || !iOther || !iOther->_ReferenceBody) return false;
  ZorListPtrZorCell edges, others;
  ZorRawCollint orientations, ofOthers;
  GetEdgesInContainer(iContext, _ReferenceBody, edges, &orientations);
  // Each track is looked up in its own reference body, then the edges of both go into one
  // temporary body for the checker.
  iOther->GetEdgesInContainer(iContext, iOther->_ReferenceBody, others, &ofOthers);
  edges.Append(others);
  orientations.Append(ofOthers);
  const ZorTemporary<ZorBody> both(ZorAutoBaseUtilities(Oracle(), iContext).CreateBodyFromCellPack(edges, &orientations));
  if (!both) return false;
  constexpr int touchingEnds = 5;
  try {
    ZorTopData topData(Oracle()->SoftwareConfiguration());
    const std::unique_ptr<ZorWireIntersectionChecker> checker(
        ZorCreateWireIntersectionChecker(iContext->GetFactory(), &topData, both.get()));
    checker->Run();
    // Tracks that merely touch at their ends don't count: if the checker reports only that kind,
    // oFound stays 0, and one diagnosis of another kind makes it 1.
    oFound =
        std::ranges::any_of(checker->GetDiagnoses(), [](const ZorWireIntersection& one) { return one.Kind != touchingEnds; });
    return true;
  } catch (ZorXHContext&) {
    return false;
  }
}
