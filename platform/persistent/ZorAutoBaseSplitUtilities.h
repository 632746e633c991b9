#pragma once

#include "persistent/ZorPersistentCell.h"
#include "persistent/ZorTopOracle.h"

// Faces of a cut body that hang together between the cuts.
class ZorPlatformAPI ZorAutoBaseSplitFaceSet : public ZorOracleObject {
 public:
  // With the orientations that they have in the body.
  void GetFaceList(ZorListPtr<ZorFace>& oFaces, ZorRawCollint& oOrientations) const;
  void GetAllCells(ZorListPtr<ZorCell>& oCells, int iDimension) const;
  // Of the body that is cut: -1 where the cutters' normals point to, thus between two that look at each other; 1 beyond; 10 on a
  // cutter. Of what cuts it: 1 outside the matter, -1 inside, 0 where it lies on a face of the body.
  int GetLocation() const { return _Location; }
  ZorListPtr<ZorPersistentFace> GetPersistentFaces() const;
  // Whether one of its edges comes from that cutter.
  bool IsIntersectedBy(const ZorBody* iCutter, const ZorQelJournalList* iJournal) const;

 private:
  friend class ZorAutoBaseSplitUtilities;
  ZorAutoBaseSplitFaceSet(ZorTopOracle* iOracle, int iLocation) : ZorOracleObject(iOracle), _Location(iLocation) {}
  ZorListPtr<ZorFace> _Faces;
  ZorRawCollint _Orientations;
  int _Location;
};
using ZorListPtrZorAutoBaseSplitFaceSet = ZorListPtr<ZorAutoBaseSplitFaceSet>;

// Cuts bodies apart for the automatic operations. The sets are the caller's, as are the bodies. Errors of the cut pass on.
class ZorPlatformAPI ZorAutoBaseSplitUtilities : public ZorOracleObject {
 public:
  ZorAutoBaseSplitUtilities(ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext)
      : ZorOracleObject(iOracle), _Context(iContext) {}

  // The whole body with faces that end at the cutters, and the edges along them. Without cutters all of it is one set at -1.
  ZorBody* MultiIntersectAndDisconnect(ZorQelJournalList* ioJournal, ZorBody* iBody, const ZorListPtr<ZorBody>& iCutters,
                                       ZorListPtrZorAutoBaseSplitFaceSet& oSets, ZorListPtr<ZorEdge>& oEdges, int = 0);

  // A solid and a parting skin, both cut by the other, in one body. Where a parting face lies on a face of the solid the two stay
  // apart, on common edges, and make a pair: the parting's one first.
  ZorBody* IntersectAndDisconnect(ZorQelJournalList* ioJournal, ZorBody* iSolid, ZorBody* iParting,
                                  ZorListPtrZorAutoBaseSplitFaceSet& oSolidSets, int,
                                  ZorListPtrZorAutoBaseSplitFaceSet& oPartingSets, const void*,
                                  ZorListPtr<ZorFace>& oConfusionPairs, const void* = nullptr, int = 0, int = 0);

  // Both parts of a solid that a parting skin cuts, each closed by the faces of the cut. Of a side the first body is the part
  // there, the second one the other part; 1 is where the parting's normals point to. Then the faces of the cut as a body and as a
  // list, and the edges round them. False when nothing is cut.
  struct Side {
    ZorBody *Part = nullptr, *OtherPart = nullptr;
  };
  bool AutoFilletPartingSplit(ZorBody* iSolid, ZorBody* iParting, Side& oFirst, Side& oSecond, ZorBody*& oParting,
                              ZorQelJournalList* ioJournal, ZorListPtr<ZorEdge>& oEdges, ZorListPtr<ZorFace>& oFaces);

 private:
  struct PlacedFace {
    ZorFace* Face;
    int Part, Location;
  };
  // One for each part and location, in the order of their first faces.
  ZorListPtrZorAutoBaseSplitFaceSet MakeSets(const ZorBody* iBody, const std::vector<PlacedFace>& iFaces) const;
  ZorTopData MakeTopData(ZorQelJournalList* ioJournal) const;
  ZorAutoBaseThreadContext* _Context;
};
