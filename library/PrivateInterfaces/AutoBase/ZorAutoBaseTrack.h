#pragma once

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorAutoBaseBuildableObject.h"
#include "persistent/ZorPersistentBody.h"

class ZorAutoBaseGeoTrack;
class ZorAutoBaseGeoVertex;
class ZorAutoBaseHardZone;
class ZorAutoBaseHardZoneConstructor;
class ZorAutoBaseLinearZone;
class ZorAutoBaseLinkTrack;
class ZorAutoBasePolyLineExtractTrack;
class ZorAutoBasePolyLineSupport;
class ZorAutoBaseTrack;
class ZorAutoBaseVertexBuilder;
class ZorAutoBaseZone;

using ZorListPtrZorAutoBaseTrack = ZorListPtr<ZorAutoBaseTrack>;

// A boundary curve of one zone. It gets its edges, the geo-track, when it is built, and shares the vertex at each end with all
// tracks that meet there. Ends and directions are -1 for the start and +1 for the end; the side, +1 or -1, tells whether the ring
// of the zone runs along the track.
//
// A track may leave edges and vertices to another one, its master; then all queries and changes go there. The virtual operations
// keep this order.
class ZorBrindleTested ZorAutoBaseTrack : public ZorAutoBaseBuildableObject {
 public:
  explicit ZorAutoBaseTrack(ZorTopOracle* iOracle);
  ~ZorAutoBaseTrack() override;
  const char* GetClassNameW() const override;
  virtual ZorAutoBaseGeoTrack* GetGeoTrack();
  // One on the same edges only completes the faces of the present one.
  virtual void SetGeoTrack(ZorAutoBaseGeoTrack* iGeoTrack);
  virtual void SetZone(int iSide, ZorAutoBaseZone* iZone);  // once
  virtual int GetSide(const ZorAutoBaseZone* iZone) const;
  // A surface that closes the zone at this track, made when it is asked for first; null without one.
  virtual ZorPersistentShell* GetCapSurface(ZorPersistentBody* ioConstructionBody, ZorPersistentCellsJournal* ioCellsJournal,
                                            bool& ioHasFailed, ZorListPtrZorPersistentCell& oCells, bool iPlanarCapAllowed,
                                            ZorPersistentBody* iBodyToSewInto);
  virtual ZorAutoBaseTrack* GetMasterTrack();
  virtual bool HasGeoTrackPieces();
  virtual ZorAutoBaseLinkTrack* AsLinkTrack();
  virtual ZorAutoBasePolyLineExtractTrack* AsPolyLineExtractTrack();
  virtual bool IsLaidDown(ZorAutoBasePolyLineSupport*& oSupport);  // it lies on the input body; untouched when not
  virtual void Show(const ZorAutoBaseColor& iColor);
  virtual void AskConstructorFrom(ZorAutoBaseHardZoneConstructor* iZoneConstructor);
  virtual void CreateConstructor();                                    // by default it is built once its zone is
  virtual void GetBoundaryCells(ZorListPtrZorPersistentCell& oCells);  // untouched when there are none to tell
  // Meets its neighbours in the ring. What it makes for that is appended.
  virtual void ConnectInZone(ZorAutoBaseZone* iZone, ZorAutoBaseTrack* iPrevious, ZorAutoBaseTrack* iNext,
                             ZorListPtrZorAutoBaseBuildableObject& ioObjects);
  virtual void ConnectInHardZone(ZorAutoBaseHardZone* iZone, ZorAutoBaseTrack* iPrevious, ZorAutoBaseTrack* iNext,
                                 ZorListPtrZorAutoBaseBuildableObject& ioObjects);
  virtual void ConnectInLinearZone(ZorAutoBaseLinearZone* iZone, ZorAutoBaseTrack* iPrevious, ZorAutoBaseTrack* iNext,
                                   ZorListPtrZorAutoBaseBuildableObject& ioObjects);
  virtual int GetFillConstraint();  // how a fill meets the surface beside it

  ZorAutoBaseZone* GetZone() const { return _Zone; }
  void SetVertices(ZorAutoBaseGeoVertex* iStart, ZorAutoBaseGeoVertex* iEnd);
  ZorAutoBaseGeoVertex* GetStartVertex();
  ZorAutoBaseGeoVertex* GetEndVertex();
  ZorAutoBaseGeoVertex* GetVertex(int iEnd);
  void CreateExtremityGeoVertices();  // where an end has none, for all tracks that meet there
  // Who builds the vertex of an end. Always the track's own, whatever its master has.
  void SetEndVertexBuilder(int iEnd, ZorAutoBaseVertexBuilder* iBuilder);
  ZorAutoBaseVertexBuilder* GetEndVertexBuilder(int iEnd) const;
  ZorPersistentBody* GetReferenceBody();  // of the geo-track
  // The track of the zone that touches this one there, and +1 when both run the same way round.
  ZorAutoBaseTrack* GetNeighbourTrack(int iDirection, int* oRelativeSide = nullptr) const;
  ZorAutoBaseTrack* GetContinuationTrack(int iDirection) const;  // that goes on in the next zone; null where no zone follows
  int GetFirstPieceOrientation();

 private:
  ZorAutoBaseTrack* ReadMaster();
  ZorHandle<ZorAutoBaseGeoVertex>& VertexAt(int iEnd) { return iEnd < 0 ? _StartVertex : _EndVertex; }
  void CreateGeoVertexAt(int iEnd);

  int _Side = 0;
  ZorAutoBaseZone* _Zone = nullptr;
  ZorHandle<ZorAutoBaseGeoTrack> _GeoTrack;
  ZorHandle<ZorAutoBaseGeoVertex> _StartVertex;
  ZorAutoBaseVertexBuilder* _StartVertexBuilder = nullptr;
  ZorHandle<ZorAutoBaseGeoVertex> _EndVertex;
  ZorAutoBaseVertexBuilder* _EndVertexBuilder = nullptr;
};
