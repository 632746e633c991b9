#pragma once

#include <memory>

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorAutoBaseBuildableObject.h"
#include "persistent/ZorPersistentBody.h"

class ZorAutoBaseGeoTrack;
class ZorAutoBaseHardZone;
class ZorAutoBaseLinearZone;
class ZorAutoBaseLinkTrack;
class ZorAutoBasePolyLineExtract;
class ZorAutoBasePolyLineExtractTrack;
class ZorAutoBasePolyLineSupport;
class ZorAutoBaseTrack;
class ZorAutoBaseZone;
class ZorAutoFilletMultiConvexityCornerZone;

using ZorListPtrZorAutoBaseZone = ZorListPtr<ZorAutoBaseZone>;

// A region that one constructor rebuilds as one set of surfaces, inside a ring of tracks. A track's side is +1 where the ring
// runs along it and -1 where it runs against it. Tracks belong to the operation, the result body to the zone until it is
// released.
//
// Lists given out are filled anew, unless an operation appends to them. The virtual operations keep this order.
class ZorBrindleTested ZorAutoBaseZone : public ZorAutoBaseBuildableObject {
 public:
  explicit ZorAutoBaseZone(ZorTopOracle* iOracle) : ZorAutoBaseBuildableObject(iOracle) {}
  ~ZorAutoBaseZone() override;
  const char* GetClassNameW() const override;
  void FreeUselessDataAfterConstruction() override;
  void ROdeShow() override;  // its tracks, and its tag in its middle
  virtual bool IsLinear();
  virtual void ShowTracks(const ZorAutoBaseColor& iColor);
  virtual void GetDisplayColor(ZorAutoBaseColor& ioColor);
  virtual bool IsFreeEnd(ZorAutoBaseTrack* iTrack, int iDirection);  // no zone goes on there
  virtual const char* GetTypeName() = 0;
  virtual void GetResultFaces(ZorListPtrZorPersistentCell& oFaces);             // untouched where a kind has none to tell
  virtual void ConnectTracks(ZorListPtrZorAutoBaseBuildableObject& ioObjects);  // appends what the tracks make for it
  virtual void ConnectTrack(ZorAutoBaseTrack* iTrack, ZorAutoBaseTrack* iPrevious, ZorAutoBaseTrack* iNext,
                            ZorListPtrZorAutoBaseBuildableObject& ioObjects);
  virtual void GetTrackCells(ZorListPtrZorPersistentCell& oCells);
  virtual ZorAutoBaseLinearZone* AsLinearZone();
  virtual ZorAutoBaseHardZone* AsHardZone();
  virtual ZorAutoFilletMultiConvexityCornerZone* AsMultiConvexityCornerZone();

  // The ring. Each track learns its zone and side.
  void AddTrack(ZorAutoBaseTrack* iTrack, int iSide);
  void AddTracks(const ZorListPtr<ZorAutoBaseTrack>& iTracks, const ZorRawCollint& iSides);
  void GetTracks(ZorListPtr<ZorAutoBaseTrack>& oTracks) const { oTracks = _Tracks; }
  ZorAutoBaseTrack* GetNextTrack(const ZorAutoBaseTrack* iTrack, int iDirection) const;  // direction +1 or -1
  ZorAutoBaseLinkTrack* FindNextLinkTrack(ZorAutoBaseTrack* iTrack, int iDirection) const;
  ZorAutoBasePolyLineExtractTrack* FindExtractTrackWith(const ZorAutoBasePolyLineExtract* iExtract) const;
  ZorAutoBaseLinkTrack* GetLinkTrackTowards(const ZorAutoBaseZone* iZone) const;
  // Tracks on the input body. Supports are appended, each once.
  void GetLaidDownTracks(ZorListPtr<ZorAutoBaseTrack>& oTracks, ZorListPtr<ZorAutoBasePolyLineSupport>& ioSupports) const;
  // Their geo-tracks, with the sides of the tracks. All lists are appended to.
  void GetLaidDownGeoTracks(ZorListPtr<ZorAutoBaseGeoTrack>& ioGeoTracks, ZorRawCollint& ioSides,
                            ZorListPtr<ZorAutoBasePolyLineSupport>& ioSupports) const;
  void CreateTrackGeoVertices();

  // What the constructor leaves. Cells may be null.
  void SetResultBody(ZorPersistentBody* iBody, const ZorListPtrZorPersistentCell* iCells = nullptr);
  ZorPersistentBody* GetResultBody() const { return _ResultBody; }
  const ZorListPtrZorPersistentCell* GetResultCells() const { return _ResultCells.get(); }
  void ReleaseResultBody();  // removes it
  void SetPersistentShell(ZorPersistentShell* iShell, int iDisplayGroup);
  ZorPersistentShell* GetPersistentShell() const;  // null until the zone is built
  void SetResultIndex(int iIndex) { _ResultIndex = iIndex; }
  int GetResultIndex() const { return _ResultIndex; }
  // Tells where the faces of the body come from: from what the operator's journal names, and with the geo-tracks also from the
  // faces beside them.
  void ReportConstructionJournal(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal* ioCellsJournal,
                                 const ZorQelJournalList* iJournal, const ZorPersistentBody* iBody, bool iWithGeoTracks) const;

  // State of the sewing.
  bool GetSewingState() const;  // still to be sewn
  void SetDeactivated(bool iIs) { _Deactivated = iIs; }
  bool IsDeactivated() const { return _Deactivated; }
  void SetSewn(bool iIs) { _Sewn = iIs; }
  bool IsSewn() const { return _Sewn; }
  void SetInSewing(bool iIs) { _InSewing = iIs; }  // while its trial is sewn
  bool IsInSewing() const { return _InSewing; }
  void SetDegenerated(bool iIs) { _Degenerated = iIs; }
  bool IsDegenerated() const { return _Degenerated; }
  void SetSeparateShells(bool iAre) { _SeparateShells = iAre; }  // each shell of the result is sewn as a body of its own
  bool HasSeparateShells() const { return _SeparateShells; }
  // Caps of the ends where no zone is sewn, with the sides of their tracks, and the cells that go with them. False after an
  // error.
  bool GetCapSurfaces(ZorListPtrZorPersistentShell& oShells, ZorRawCollint& oSides, ZorListPtrZorPersistentCell& oCells,
                      ZorPersistentBody* ioConstructionBody, ZorPersistentCellsJournal* ioCellsJournal, bool iPlanarCapAllowed,
                      ZorPersistentBody* iBodyToSewInto);
  // Who sews this zone together with the first one must have the second one too.
  void AddObjectPair(ZorAutoBaseZone* iFirst, ZorAutoBaseZone* iSecond);
  const ZorListPtrZorAutoBaseZone& GetPairFirsts() const { return _PairFirsts; }
  const ZorListPtrZorAutoBaseZone& GetPairSeconds() const { return _PairSeconds; }

  // One face or a list, in the place of those before.
  void SetFacesToHeal(const ZorListPtrZorPersistentFace& iFaces) { _FacesToHeal = iFaces; }
  void GetFacesToHeal(ZorListPtrZorPersistentFace& oFaces) const { oFaces = _FacesToHeal; }
  void SetSharpEdgeFaces(const ZorListPtrZorPersistentFace& iFaces) { _SharpEdgeFaces = iFaces; }
  void GetSharpEdgeFaces(ZorListPtrZorPersistentFace& oFaces) const { oFaces = _SharpEdgeFaces; }

  // The mark is for whoever groups zones; who sets it clears it.
  void SetMark(bool iIs) { _Mark = iIs; }
  bool GetMark() const { return _Mark; }
  // Across the link tracks, appended; a zone comes again for each track that leads to it.
  void GetNeighbourZones(ZorListPtrZorAutoBaseZone& ioZones, bool iSkipMarked, bool iMark, bool iSkipCapped) const;
  // All that link tracks reach, this one first. Marks them; empty when this one is marked already.
  void GetConnectedZones(ZorListPtrZorAutoBaseZone& oZones, bool iSkipCapped);

  using ZorAutoBaseBuildableObject::Dump;
  void Dump(const ZorPersistentBody* iBody, ZorQelOutput& ioOutput);

 private:
  template <class Visit>
  void VisitNeighbours(bool iSkipCapped, const Visit& iVisit) const;

  ZorListPtrZorPersistentFace _FacesToHeal, _SharpEdgeFaces;
  bool _Mark = false;
  ZorPersistentShell* _PersistentShell = nullptr;
  int _ResultIndex = 0;
  ZorPersistentBody* _ResultBody = nullptr;
  std::unique_ptr<ZorListPtrZorPersistentCell> _ResultCells;
  ZorListPtr<ZorAutoBaseTrack> _Tracks;
  ZorRawCollint _Sides;
  bool _Deactivated = false, _InSewing = false, _Sewn = false;
  ZorListPtrZorAutoBaseZone _PairFirsts, _PairSeconds;
  bool _Degenerated = false, _SeparateShells = false;
};
