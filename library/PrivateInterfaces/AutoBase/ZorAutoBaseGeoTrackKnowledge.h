#pragma once

#include "AutoBase/ZorAutoBaseGeoTrackCreator.h"

class ZorTopJournalSpy;

// A way to find the geo-track of one declaration. The virtual operations keep this order.
class ZorBrindleTested ZorAutoBaseGeoTrackKnowledge : public ZorOracleObject {
 public:
  ZorAutoBaseGeoTrackKnowledge(ZorTopOracle* iOracle, ZorAutoBaseGeoTrackDeclaration* iDeclaration)
      : ZorOracleObject(iOracle), _Declaration(iDeclaration) {}
  const char* GetClassNameW() const override;
  virtual bool IsApplicable(const ZorListPtrZorAutoBaseGeoTrackKnowledge& iKnowledges) = 0;
  virtual ZorAutoBaseGeoTrack* CreateGeoTrack(ZorAutoBaseGeoTrackCreator* iCreator) = 0;  // new, or null

  ZorAutoBaseGeoTrackDeclaration* GetDeclaration() const { return _Declaration; }
  void SetApplied() { _Applied = true; }
  void SetObsolete() { _Obsolete = true; }  // another one was first
  bool IsPending() const { return !_Applied && !_Obsolete; }

 protected:
  // The persistent edge that stands for the edge in the body: a candidate of the declaration, a known one or a new one.
  ZorPersistentEdge* FindPersistentEdge(ZorEdge* iEdge, ZorPersistentBody* ioBody, int& oOrientation) const;

 private:
  ZorPersistentEdge* FindCandidate(const ZorEdge* iEdge, const ZorListPtrZorPersistentCell& iCandidates, bool iAcceptInclusion,
                                   int& oOrientation) const;

  ZorAutoBaseGeoTrackDeclaration* _Declaration;
  bool _Applied = false, _Obsolete = false;
};

// Kinds that go by the neighbours along the border.
class ZorBrindleTested ZorAutoBaseGeoTrackContextualKnowledge : public ZorAutoBaseGeoTrackKnowledge {
 public:
  using ZorAutoBaseGeoTrackKnowledge::ZorAutoBaseGeoTrackKnowledge;
  const char* GetClassNameW() const override;

 protected:
  ZorAutoBaseGeoTrack* CreateGeoTrackFromEdges(const ZorListPtrZorEdge& iEdges, const ZorRawCollint& iOrientations,
                                               ZorPersistentBody* ioBody) const;
  // What lies after the edges of the previous geo-track and before those of the next one: nothing where these touch. False when
  // there is no such place.
  bool GetBorderEdgesBetween(ZorAutoBaseGeoTrackCreator* iCreator, const ZorListPtrZorCell& iPrevious,
                             const ZorListPtrZorCell& iNext, ZorListPtrZorEdge& oEdges, ZorRawCollint& oOrientations) const;
  ZorEdge* GetNeighbourBorderEdge(ZorAutoBaseGeoTrackCreator* iCreator, const ZorListPtrZorCell& iEdges, int iDirection,
                                  int& oOrientation) const;  // or null

 private:
  struct Loop {
    ZorListPtrZorEdge Edges;
    ZorRawCollint Orientations;
  };
  Loop FindLoop(ZorAutoBaseGeoTrackCreator* iCreator, const ZorListPtrZorCell& iEdges) const;
  int FindPlaceBeside(const Loop& iLoop, const ZorListPtrZorCell& iEdges, int iDirection) const;  // 0 when there is none
};

// The one border edge beside a neighbour.
class ZorBrindleTested ZorAutoBaseGeoTrackMonoEdgeKnowledge : public ZorAutoBaseGeoTrackContextualKnowledge {
 public:
  using ZorAutoBaseGeoTrackContextualKnowledge::ZorAutoBaseGeoTrackContextualKnowledge;
  const char* GetClassNameW() const override;
  bool IsApplicable(const ZorListPtrZorAutoBaseGeoTrackKnowledge& iKnowledges) override;
  ZorAutoBaseGeoTrack* CreateGeoTrack(ZorAutoBaseGeoTrackCreator* iCreator) override;
};

// All that lies between both neighbours.
class ZorBrindleTested ZorAutoBaseGeoTrackSurroundedKnowledge : public ZorAutoBaseGeoTrackContextualKnowledge {
 public:
  using ZorAutoBaseGeoTrackContextualKnowledge::ZorAutoBaseGeoTrackContextualKnowledge;
  const char* GetClassNameW() const override;
  bool IsApplicable(const ZorListPtrZorAutoBaseGeoTrackKnowledge& iKnowledges) override;
  ZorAutoBaseGeoTrack* CreateGeoTrack(ZorAutoBaseGeoTrackCreator* iCreator) override;
};

// The border edges that an operator has made from given cells, or from the edges of a geo-track. Spy and journal stay the
// caller's; the spy says which cells count.
class ZorBrindleTested ZorAutoBaseGeoTrackFollowThroughJournalKnowledge : public ZorAutoBaseGeoTrackKnowledge {
 public:
  // With `iKeeps` the pieces get the followed cells as faces beside them.
  ZorAutoBaseGeoTrackFollowThroughJournalKnowledge(ZorTopOracle* iOracle, ZorAutoBaseGeoTrackDeclaration* iDeclaration,
                                                   const ZorTopJournalSpy* iSpy, const ZorQelJournalList* iJournal,
                                                   const ZorListPtrZorPersistentCell& iCells, ZorPersistentBody* iBody,
                                                   bool iKeeps);
  ZorAutoBaseGeoTrackFollowThroughJournalKnowledge(ZorTopOracle* iOracle, ZorAutoBaseGeoTrackDeclaration* iDeclaration,
                                                   const ZorTopJournalSpy* iSpy, const ZorQelJournalList* iJournal,
                                                   const ZorListPtrZorCell& iCells, bool iKeeps);
  ZorAutoBaseGeoTrackFollowThroughJournalKnowledge(ZorTopOracle* iOracle, ZorAutoBaseGeoTrackDeclaration* iDeclaration,
                                                   const ZorTopJournalSpy* iSpy, const ZorQelJournalList* iJournal,
                                                   ZorPersistentBody* iBody, ZorAutoBaseGeoTrack* iGeoTrack);
  const char* GetClassNameW() const override;
  bool IsApplicable(const ZorListPtrZorAutoBaseGeoTrackKnowledge& iKnowledges) override;
  ZorAutoBaseGeoTrack* CreateGeoTrack(ZorAutoBaseGeoTrackCreator* iCreator) override;

 private:
  void CollectStartCells(ZorListPtrZorCell& oCells, ZorListPtrZorPersistentCell& oPersistentCells) const;

  ZorPersistentBody* _FollowBody = nullptr;
  ZorListPtrZorPersistentCell _FollowedPersistentCells;
  bool _KeepPersistentCells = false;
  ZorListPtrZorCell _FollowedCells;
  ZorAutoBaseGeoTrack* _FollowedGeoTrack = nullptr;
  const ZorTopJournalSpy* _Spy;
  const ZorQelJournalList* _Journal;
};
