#pragma once

#include "AutoBase/ZorAutoBaseGeoTrack.h"

class ZorAutoBaseGeoTrackCreator;
class ZorAutoBaseGeoTrackDeclaration;
class ZorAutoBaseGeoTrackKnowledge;

using ZorListPtrZorAutoBaseGeoTrackDeclaration = ZorListPtr<ZorAutoBaseGeoTrackDeclaration>;
using ZorListPtrZorAutoBaseGeoTrackKnowledge = ZorListPtr<ZorAutoBaseGeoTrackKnowledge>;

// A wanted geo-track along the border of the creator's body. Declarations follow each other in a ring. The orientation, +1 or -1,
// is the sense of the track against the border; on that side of it comes what was followed there, on the other one the body.
class ZorBrindleTested ZorAutoBaseGeoTrackDeclaration : public ZorOracleObject {
 public:
  ZorAutoBaseGeoTrackDeclaration(ZorAutoBaseGeoTrackCreator* iCreator, int iOrientation, int iPriority);
  const char* GetClassNameW() const override;
  static void Link(ZorAutoBaseGeoTrackDeclaration* ioFirst, ZorAutoBaseGeoTrackDeclaration* ioSecond);
  ZorAutoBaseGeoTrackDeclaration* GetNeighbour(int iDirection) const;
  ZorAutoBaseGeoTrackCreator* GetCreator() const { return _Creator; }
  int GetOrientation() const { return _Orientation; }

  // Persistent edges to use again, and where they stand. The list stays the caller's; null is none. Edges that match none get a
  // new one, or nothing with `iCandidatesOnly`. With `iAcceptInclusion` a part of a candidate matches too.
  void SetGeometry(const ZorListPtrZorPersistentCell* iCandidates, const ZorListPtrZorPersistentBody& iBodies,
                   bool iCandidatesOnly, bool iAcceptInclusion);
  void SetGeometryOnBody(const ZorListPtrZorPersistentCell* iCandidates, ZorPersistentBody* iBody, bool iCandidatesOnly,
                         bool iAcceptInclusion);
  const ZorListPtrZorPersistentCell* GetGeometry(bool& oCandidatesOnly, bool& oAcceptInclusion) const;
  const ZorListPtrZorPersistentBody& GetPersistentBodies() const { return _CandidateBodies; }

  void SetGeoTrack(ZorAutoBaseGeoTrack* iGeoTrack) { _GeoTrack = iGeoTrack; }
  ZorAutoBaseGeoTrack* GetGeoTrack() const { return _GeoTrack; }
  bool SharesEdgesWith(const ZorAutoBaseGeoTrackDeclaration* iOther) const;
  bool ResolveSharedEdges(ZorAutoBaseGeoTrackDeclaration* ioOther);  // the higher priority keeps them; false when equal

 private:
  int _Orientation;
  ZorAutoBaseGeoTrackDeclaration* _Previous = nullptr;
  ZorAutoBaseGeoTrackDeclaration* _Next = nullptr;
  const ZorListPtrZorPersistentCell* _CandidateEdges = nullptr;
  ZorListPtrZorPersistentBody _CandidateBodies;
  bool _CandidatesOnly = false, _AcceptInclusion = false;
  ZorHandle<ZorAutoBaseGeoTrack> _GeoTrack;
  ZorAutoBaseGeoTrackCreator* _Creator;
  int _Priority;
};

// Finds the geo-tracks round a region at once: some from what is known of them, others from their neighbours. Declarations and
// knowledges stay the caller's. A declaration between two others needs no knowledge of its own.
class ZorBrindleTested ZorAutoBaseGeoTrackCreator : public ZorOracleObject {
 public:
  ZorAutoBaseGeoTrackCreator(ZorTopOracle* iOracle, ZorPersistentBody* iBody, ZorAutoBaseThreadContext& iContext);
  ZorAutoBaseGeoTrackCreator(const ZorAutoBaseGeoTrackCreator&) = delete;
  ZorAutoBaseGeoTrackCreator& operator=(const ZorAutoBaseGeoTrackCreator&) = delete;
  ~ZorAutoBaseGeoTrackCreator() override;
  const char* GetClassNameW() const override;
  void AddDeclaration(ZorAutoBaseGeoTrackDeclaration* iDeclaration) { _Declarations.Append(iDeclaration); }
  void AddDeclarations(const ZorListPtrZorAutoBaseGeoTrackDeclaration& iDeclarations) { _Declarations.Append(iDeclarations); }
  void AddKnowledge(ZorAutoBaseGeoTrackKnowledge* iKnowledge) { _Knowledges.Append(iKnowledge); }
  void AddKnowledges(const ZorListPtrZorAutoBaseGeoTrackKnowledge& iKnowledges) { _Knowledges.Append(iKnowledges); }
  bool CreateGeoTracks();  // whether each declaration has one, and no two an edge in common

  ZorPersistentBody* GetPersistentBody() const { return _Body; }
  ZorAutoBaseThreadContext* GetThreadContext() const { return &_ThreadContext; }
  // Borders of all shells of the body run with the faces on their left, or on their right where the tracks of zones do.
  void SetFacesOnRight() { _HasFacesOnRight = true; }
  int GetNumberOfBorderLoops();
  int GetBorderEdgeOrientation(const ZorEdge* iEdge);  // 0 for an edge that isn't on the border
  void GetBorderLoop(const ZorShell* iShell, ZorEdge* iEdge, ZorListPtrZorEdge& oEdges, ZorRawCollint& oOrientations);

 private:
  void ComputeBorders();
  void AddDefaultKnowledges();
  bool ApplyKnowledges();
  bool ResolveSharedEdges();

  ZorPersistentBody* _Body;
  ZorListPtrZorAutoBaseGeoTrackDeclaration _Declarations;
  ZorListPtrZorAutoBaseGeoTrackKnowledge _Knowledges;
  std::vector<std::unique_ptr<ZorAutoBaseGeoTrackKnowledge>> _OwnedKnowledges;
  ZorListPtr<ZorShell> _LoopShells;
  ZorRawCollint _LoopStarts;  // in the list of edges, and where the last one ends
  bool _BordersComputed = false, _HasFacesOnRight = false;
  ZorListPtrZorEdge _BorderEdges;
  ZorRawCollint _BorderOrientations;
  ZorAutoBaseThreadContext& _ThreadContext;
};
