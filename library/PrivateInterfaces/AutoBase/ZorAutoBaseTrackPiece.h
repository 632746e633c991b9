#pragma once

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorPersistentCell.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoBaseTrackPiece;

using ZorListPtrZorAutoBaseTrackPiece = ZorListPtr<ZorAutoBaseTrackPiece>;

// One edge of the run on which a track lies, its orientation along the track, and the face on each side, +1 and -1.
class ZorBrindleTested ZorAutoBaseTrackPiece : public ZorOracleObject {
 public:
  using ZorOracleObject::ZorOracleObject;
  const char* GetClassNameW() const override;
  void SetEdge(ZorPersistentEdge* iEdge, int iOrientation);
  ZorPersistentEdge* GetEdge() const { return _Edge; }
  int GetOrientation() const { return _Orientation; }
  void SetFace(int iSide, ZorPersistentFace* iFace);
  ZorPersistentFace* GetFace(int iSide) const;

  // One for each edge, appended; the caller's. Faces may be none, else there is one for each edge on the side that stands at its
  // place. False when numbers differ or a cell is missing.
  static bool CreatePieces(ZorTopOracle* iOracle, const ZorListPtrZorPersistentEdge& iEdges, const ZorRawCollint& iOrientations,
                           const ZorListPtrZorPersistentFace& iFaces, const ZorRawCollint& iSides,
                           ZorListPtrZorAutoBaseTrackPiece& ioPieces);
  // Says in the journal that what is the face in one body has become the edge in the other.
  void ReportSideFaceModification(const ZorAutoBaseThreadContext* iContext, ZorQelJournalList* ioJournal,
                                  const ZorPersistentBody* iEdgeBody, const ZorPersistentBody* iFaceBody, int iSide) const;
  void CompleteFacesFrom(const ZorAutoBaseTrackPiece* iOther);  // of the same edge and orientation

 private:
  ZorPersistentEdge* _Edge = nullptr;
  ZorPersistentFace* _FacePlus = nullptr;
  ZorPersistentFace* _FaceMinus = nullptr;
  int _Orientation = 0;
};
