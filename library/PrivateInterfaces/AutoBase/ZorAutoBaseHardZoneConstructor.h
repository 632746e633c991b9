#pragma once

#include "AutoBase/ZorAutoBaseHardZone.h"

class ZorAutoBaseLinearZoneInit;

// Builds a zone once the tracks of its ring are built. The virtual operations keep this order.
class ZorBrindleTested ZorAutoBaseHardZoneConstructor : public ZorAutoBaseConstructor {
 public:
  using ZorAutoBaseConstructor::ZorAutoBaseConstructor;
  const char* GetClassNameW() const override;
  void SetExpectations() override;
  virtual void CreateTrackConstructor(ZorAutoBasePolyLineExtractTrack* iTrack);  // nothing by default

  void SetBuildableObject(ZorAutoBaseHardZone* iZone);
  ZorAutoBaseHardZone* GetHardZone() const { return _HardZone; }

 protected:
  // On the faces of a new body, which is frozen. With `iInverts` the other way round; then the body is another one.
  ZorPersistentBody* CreatePersistentBody(ZorPersistentCellFactory* iFactory, ZorBody*& ioBody, bool iInverts,
                                          ZorQelJournalList* ioJournal) const;
  // Edges that an operator has made from the face, appended. With the flag only those with a curve on it. False when it has made
  // nothing.
  bool GetEdgesFromFace(const ZorFace* iFace, const ZorQelJournalList* iJournal, ZorListPtrZorEdge& ioEdges,
                        bool iOnlyWithCurveOnFace) const;
  // The ends of these tracks, as they stand in the container, get their persistent vertices: those of the corner where an init is
  // given, else new ones. False when a track has no two ends there.
  bool SetTrackEndVertices(ZorAutoBaseThreadContext* iContext, ZorPersistentBody* ioContainer,
                           const ZorListPtr<ZorAutoBaseTrack>& iTracks, const ZorRawCollint& iEnds,
                           const ZorListPtr<ZorAutoBaseLinearZoneInit>& iInits) const;
  // Before a body goes that tracks of the zone were laid on: the next constructor finds them free.
  void ReleaseTracks(const ZorPersistentBody* iBody) const;

 private:
  ZorAutoBaseHardZone* _HardZone = nullptr;
};

// Fills the hole that the ring bounds, smoothly beside faces that the tracks know.
class ZorBrindleTested ZorAutoBaseFillZoneConstructor : public ZorAutoBaseHardZoneConstructor {
 public:
  using ZorAutoBaseHardZoneConstructor::ZorAutoBaseHardZoneConstructor;
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  const char* GetClassDesc() override;
  void CreateTrackConstructor(ZorAutoBasePolyLineExtractTrack* iTrack) override;

 protected:
  // One entry for each edge; supports may be null.
  struct Boundaries {
    std::vector<ZorTemporary<ZorBody>> Edges, Supports;
    ZorRawCollint Constraints;
    ZorListPtr<ZorAutoBaseTrack> Tracks;  // that the edges come from
  };
  // False when something is missing, with `iNeedsPieces` also when a track has no edges.
  bool PrepareBoundaries(ZorAutoBaseThreadContext* iContext, const ZorListPtr<ZorAutoBaseTrack>& iTracks, bool iNeedsPieces,
                         Boundaries& oBoundaries) const;
  // Null when it is refused, or a track isn't found again in it.
  ZorPersistentBody* CreateFillBody(ZorAutoBaseConstructionContext* iContext, ZorBody* iFill, const Boundaries& iBoundaries,
                                    const ZorQelJournalList* iJournal) const;
  // The surface between the boundaries, with a journal that leads from their edges to its own. Null where there is none.
  virtual ZorBody* Fill(ZorGeoFactory* iFactory, ZorQelJournalList* ioJournal, const Boundaries& iBoundaries) const;
};
