/*
 * Pairs one edge and its orientation with up to two faces, one for each side, where side 1 is the
 * plus face and -1 the minus face. CreatePieces builds a run of such pieces from parallel lists,
 * and CompleteFacesFrom later fills sides still empty from another piece on the same edge.
 */
#include "AutoBase/ZorAutoBaseTrackPiece.h"

#include "persistent/ZorPersistentBody.h"
#include "topology/ZorQelJournal.h"

const char* ZorAutoBaseTrackPiece::GetClassNameW() const { return "ZorAutoBaseTrackPiece"; }

void ZorAutoBaseTrackPiece::SetEdge(ZorPersistentEdge* iEdge, int iOrientation) {
  _Edge = iEdge;
  _Orientation = iOrientation;
}

void ZorAutoBaseTrackPiece::SetFace(int iSide, ZorPersistentFace* iFace) {
  if (iSide != 1 && iSide != -1) AutoFilletInternalError();
  (iSide > 0 ? _FacePlus : _FaceMinus) = iFace;
}
ZorPersistentFace* ZorAutoBaseTrackPiece::GetFace(int iSide) const {
  if (iSide != 1 && iSide != -1) AutoFilletInternalError();
  return iSide > 0 ? _FacePlus : _FaceMinus;
}

// Either a piece for each edge is appended or ioPieces stays unchanged: the list sizes and null
// entries are checked before the first piece is made. An empty face list is allowed and gives
// pieces without faces.
bool ZorAutoBaseTrackPiece::CreatePieces(ZorTopOracle* iOracle, const ZorListPtrZorPersistentEdge& iEdges,
                                         const ZorRawCollint& iOrientations, const ZorListPtrZorPersistentFace& iFaces,
                                         const ZorRawCollint& iSides, ZorListPtrZorAutoBaseTrackPiece& ioPieces) {
  const bool hasFaces = iFaces.Size() > 0;
  if (iOrientations.Size() != iEdges.Size()) return false;
  if (hasFaces && (iFaces.Size() != iEdges.Size() || iSides.Size() != iEdges.Size())) return false;
  if (iEdges.Locate(nullptr) || iFaces.Locate(nullptr)) {
    ZorQelnull();
    return false;
  }
  std::vector<std::unique_ptr<ZorAutoBaseTrackPiece>> pieces;
  for (int i = 1; i <= iEdges.Size(); ++i) {
    pieces.push_back(std::make_unique<ZorAutoBaseTrackPiece>(iOracle));
    pieces.back()->SetEdge(iEdges[i], iOrientations[i]);
    if (hasFaces) pieces.back()->SetFace(iSides[i], iFaces[i]);
  }
  // Ownership passes to the list's user only here; until then the unique pointers free the pieces
  // if something throws.
  for (auto& piece : pieces) ioPieces.Append(piece.release());
  return true;
}

void ZorAutoBaseTrackPiece::ReportSideFaceModification(const ZorAutoBaseThreadContext* iContext, ZorQelJournalList* ioJournal,
                                                       const ZorPersistentBody* iEdgeBody, const ZorPersistentBody* iFaceBody,
                                                       int iSide) const {
  if (!ioJournal || !iEdgeBody || !iFaceBody) return ZorQelnull();
  const ZorPersistentFace* const face = GetFace(iSide);
  // A piece without an edge, or without a face on this side, is a normal case and reports nothing,
  // unlike the missing arguments above.
  if (!_Edge || !face) return;
  ZorListPtrZorCell faces, edges;
  face->GetRepresentationInContainer(iContext, iFaceBody, faces);
  _Edge->GetRepresentationInContainer(iContext, iEdgeBody, edges);
  ioJournal->Report(ZorQelJournal::Modification, faces, edges);
}

void ZorAutoBaseTrackPiece::CompleteFacesFrom(const ZorAutoBaseTrackPiece* iOther) {
  if (_Edge != iOther->_Edge || _Orientation != iOther->_Orientation) AutoFilletInternalError();
  // Faces already set win, so the other piece can add a side but not change one.
  if (!_FacePlus) _FacePlus = iOther->_FacePlus;
  if (!_FaceMinus) _FaceMinus = iOther->_FaceMinus;
}
