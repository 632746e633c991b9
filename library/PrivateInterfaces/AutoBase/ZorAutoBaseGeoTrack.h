#pragma once

#include <memory>
#include <vector>

#include "AutoBase/ZorAutoBaseTrackPiece.h"
#include "persistent/ZorPersistentBody.h"

class ZorAutoBaseGeoTrack;

using ZorListPtrZorAutoBaseGeoTrack = ZorListPtr<ZorAutoBaseGeoTrack>;

// The edges of a body on which a track lies, in their order, with the faces beside them. Several tracks and constructors hold
// one; it begins without a holder and dies with the last one (ZorHandle). Sides are +1 and -1. Unless said otherwise, lists are
// appended to.
class ZorBrindleTested ZorAutoBaseGeoTrack : public ZorOracleObject {
 public:
  explicit ZorAutoBaseGeoTrack(ZorTopOracle* iOracle) : ZorOracleObject(iOracle) {}
  static ZorAutoBaseGeoTrack* CreateFlagged(ZorTopOracle* iOracle);  // a degenerate one
  const char* GetClassNameW() const override;
  void AddRef() { ++_RefCount; }
  void Release();

  void SetPieces(const ZorListPtrZorAutoBaseTrackPiece& iPieces);  // takes them over, in the place of those before
  void AppendPiecesTo(ZorListPtrZorAutoBaseTrackPiece& ioPieces) const;
  int GetNbPieces() const { return static_cast<int>(_Pieces.size()); }
  void GetPersistentEdges(ZorListPtrZorPersistentEdge& ioEdges, ZorRawCollint* ioOrientations = nullptr) const;
  void GetSideFaces(int iSide, ZorListPtrZorPersistentFace& ioFaces) const;  // one for each piece, maybe null
  ZorPersistentFace* GetPieceSideFace(int iPiece, int iSide) const;          // from 1
  // Gives each piece the face of one body that its edge, as it stands in the other body, bounds. False when one finds none.
  bool ComputeSideFaces(const ZorAutoBaseThreadContext* iContext, int iSide, const ZorPersistentBody* iEdgeBody,
                        const ZorPersistentBody* iFaceBody);
  // What stands for the pieces there, with orientations along the track and the numbers of the pieces. Lists are filled anew.
  void GetEdgesInContainer(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iContainer,
                           ZorListPtrZorCell& oEdges, ZorRawCollint* oOrientations = nullptr,
                           ZorRawCollint* oPieces = nullptr) const;
  // Where the run begins and ends there. False when it has no two ends.
  bool FindExtremities(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iContainer, ZorVertex*& oStart,
                       ZorVertex*& oEnd, ZorEdge** oStartEdge = nullptr, ZorEdge** oEndEdge = nullptr) const;
  // A wire on the edges of that body; the caller's. Null when nothing stands for them.
  ZorBody* CreateEdgesBody(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                           ZorListPtrZorPersistentEdge* oEdges = nullptr) const;
  ZorPersistentBody* CreateEdgesPersistentBody(ZorAutoBaseThreadContext* iContext, ZorPersistentBody* iBody) const;

  ZorPersistentBody* GetReferenceBody() const { return _ReferenceBody; }  // that the edges are in
  void SetReferenceBody(ZorPersistentBody* iBody) { _ReferenceBody = iBody; }
  void AddOwnedBody(ZorPersistentBody* iBody);            // removed with the geo-track
  void SetSideBody(int iSide, ZorPersistentBody* iBody);  // that the faces of that side are in
  ZorPersistentBody* GetSideBody(int iSide) const;

  void ReportSideFaces(const ZorAutoBaseThreadContext* iContext, ZorQelJournalList* ioJournal, int iSide) const;
  // Takes faces that are missing here from a geo-track on the same edges. False, and no change, when the edges differ.
  bool CompleteSideFacesFrom(const ZorAutoBaseGeoTrack* iOther);
  void RemoveSharedPieces(const ZorAutoBaseGeoTrack* iOther);  // that lie on edges of the other one
  // Whether the two cross. False when it can't be told.
  bool CheckIntersectionWith(ZorAutoBaseThreadContext* iContext, const ZorAutoBaseGeoTrack* iOther, int& oFound) const;

  void SetDegenerate(bool iIs) { _Degenerate = iIs; }  // a single vertex: no pieces
  bool IsDegenerate() const { return _Degenerate; }
  void SetMark(bool iIs) { _Mark = iIs; }
  bool GetMark() const { return _Mark; }

 private:
  ~ZorAutoBaseGeoTrack() override;

  std::vector<std::unique_ptr<ZorAutoBaseTrackPiece>> _Pieces;
  ZorListPtrZorPersistentBody _OwnedBodies;
  ZorPersistentBody* _ReferenceBody = nullptr;
  ZorPersistentBody* _SideBodyPlus = nullptr;
  ZorPersistentBody* _SideBodyMinus = nullptr;
  bool _Degenerate = false, _Mark = false;
  int _RefCount = 0;
};
