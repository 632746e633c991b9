#pragma once

#include "AutoBase/ZorAutoBaseCutEngine.h"
#include "AutoBase/ZorAutoBaseRibbon.h"
#include "lean/ZorAutomaticDraftContext.h"
#include "lean/ZorDynDraftDomain.h"
#include "persistent/ZorPersistentBody.h"

class ZorAutoBasePolyLineSupport;
class ZorAutoBasePolyPoint;
class ZorAutoDraftLinearZone;
class ZorAutoDraftNeutralRibbon;
class ZorAutoDraftReflectRibbon;
class ZorAutoDraftSlaveNeutralRibbon;
class ZorAutoDraftTool;

// A strip that leans by the draft angle. Its side, +1 or -1, is that of the line it hangs from. The strips of linear zones follow
// their zone and its couple; those of the sections of a corner are told all they need. The virtual operations keep this order.
class ZorBrindleTested ZorAutoDraftRibbon : public ZorAutoBaseRibbon {
 public:
  struct Section {
    ZorListPtrZorPersistentFace FacesToDraft, NeutralFaces;
    ZorListPtrZorEdge PropagatedEdges;  // that it hangs from, where that is sharp
    ZorPersistentBody* Body = nullptr;
    ZorAutoBasePolyLineSupport* Support = nullptr;
    double SkinHeight = 0;
    ZorAutoBasePolyPoint *Start = nullptr, *End = nullptr;  // or null: as far as the line goes
    ZorAutoBasePolyPoint* Middle = nullptr;
    int Side = 1;
  };

  ~ZorAutoDraftRibbon() override;
  const char* GetClassNameW() const override;
  ZorAutoDraftRibbon* AsDraftRibbon() override;
  ZorAutoBaseLinearZone* GetLinearZone() override;
  bool Compute(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  virtual int GetDraftDomainType() const = 0;
  // The body to draft and the neutral one of a body, and the faces to draft.
  virtual void PrepareDraftInput(ZorPersistentBody* iBody, ZorPersistentBody*& oToDraft, ZorPersistentBody*& oNeutral) = 0;
  virtual ZorAutoDraftNeutralRibbon* AsNeutralRibbon();
  virtual ZorAutoDraftReflectRibbon* AsReflectRibbon();
  virtual ZorAutoDraftSlaveNeutralRibbon* AsSlaveNeutralRibbon();
  virtual void GetPropagatedEdges(ZorListPtrZorEdge& oEdges) const;  // none for those without

  int GetSide() const { return _Side; }
  double GetSkinHeight() const { return _SkinHeight; }
  double GetDraftAngle() const { return _DraftAngle; }
  int GetMode() const { return _Mode; }
  ZorAutoBasePolyLineSupport* GetSupport() const { return _Support; }
  ZorPersistentBody* GetSourceBody() const { return _Bodies.GetOrNull(1); }  // that it was drafted on

  // Beside the line that it hangs from: the faces there, and that line.
  ZorAutoBaseGeoTrack* GetSideGeoTrack() const;  // null reported
  void GetSideTrackFaces(ZorListPtrZorPersistentFace& ioFaces) const;
  // Those faces, grown by a length beyond the edges; the caller's, or null.
  ZorPersistentBody* ExtrapolateSideSkin(ZorAutoBaseThreadContext* iContext, const ZorListPtrZorCell& iEdges,
                                         double iLength) const;

  static int GetUntwistSwitch();  // for debugging

 protected:
  ZorAutoDraftRibbon(ZorTopOracle* iOracle, ZorAutoDraftLinearZone* iZone);
  ZorAutoDraftRibbon(ZorTopOracle* iOracle, const ZorAutoDraftTool* iTool, const Section& iSection);
  void PrepareNeutralInput(ZorPersistentBody* iBody, ZorPersistentBody*& oToDraft, ZorPersistentBody*& oNeutral);
  void RepresentFacesToDraft(const ZorPersistentBody* iBody);
  ZorPersistentBody* MakeExtractBody(ZorPersistentBody* iBody, const ZorListPtrZorPersistentCell& iFaces) const;

  ZorListPtrZorPersistentBody _Bodies;
  ZorMathVector _PullingDirection;
  double _DraftAngle = 0, _StoppingAngle = 0;  // degrees
  int _Mode = 1;
  ZorAutoBasePolyLineSupport* _Support = nullptr;
  ZorListPtrZorFace _DraftFaces;
  ZorListPtrZorPersistentFace _NeutralFaces, _FacesToDraft;
  ZorPersistentBody* _DraftBody = nullptr;
  ZorPersistentBody* _NeutralBody = nullptr;

 private:
  struct ZoneData;
  bool FollowZone(ZoneData& oData);
  ZorBody* Draft(const ZoneData& iData, ZorQelJournalList* ioJournal);
  bool CreateGeoTracks(ZorAutoBaseThreadContext* iContext, ZorPersistentBody* ioBody, const ZorQelJournalList* iJournal);

  ZorAutoDraftLinearZone* _LinearZone = nullptr;
  double _SkinHeight = 0;
  ZorAutoBasePolyPoint* _StartPoint = nullptr;
  ZorAutoBasePolyPoint* _EndPoint = nullptr;
  ZorAutoBasePolyPoint* _MiddlePoint = nullptr;
  int _Side = 0;
};

class ZorBrindleTested ZorAutoDraftNeutralRibbon : public ZorAutoDraftRibbon {
 public:
  ZorAutoDraftNeutralRibbon(ZorTopOracle* iOracle, ZorAutoDraftLinearZone* iZone);
  ZorAutoDraftNeutralRibbon(ZorTopOracle* iOracle, const ZorAutoDraftTool* iTool, const Section& iSection);
  const char* GetClassNameW() const override;
  int GetDraftDomainType() const override;
  void PrepareDraftInput(ZorPersistentBody* iBody, ZorPersistentBody*& oToDraft, ZorPersistentBody*& oNeutral) override;
  ZorAutoDraftNeutralRibbon* AsNeutralRibbon() override;
  void GetPropagatedEdges(ZorListPtrZorEdge& oEdges) const override;

  ZorBody* GetNeutralFacesBody(ZorAutoBaseThreadContext* iContext) const;
  // Of the edges that it hangs from, at a point of them.
  bool GetNonOrientedTangent(const ZorMathPoint& iPoint, ZorMathVector& oTangent) const;

 protected:
  ZorListPtrZorEdge _PropagatedEdges;

 private:
  struct Place;
  bool FindPlaces(const ZorMathPoint& iPoint, std::vector<Place>& oPlaces) const;
  const Place* FindNearestPlace(const std::vector<Place>& iPlaces) const;
  const Place* FindOnlyPlace(const std::vector<Place>& iPlaces) const;
};

class ZorBrindleTested ZorAutoDraftReflectRibbon : public ZorAutoDraftRibbon {
 public:
  ZorAutoDraftReflectRibbon(ZorTopOracle* iOracle, ZorAutoDraftLinearZone* iZone) : ZorAutoDraftRibbon(iOracle, iZone) {}
  ZorAutoDraftReflectRibbon(ZorTopOracle* iOracle, const ZorAutoDraftTool* iTool, const Section& iSection)
      : ZorAutoDraftRibbon(iOracle, iTool, iSection) {}
  const char* GetClassNameW() const override;
  int GetDraftDomainType() const override;
  void PrepareDraftInput(ZorPersistentBody* iBody, ZorPersistentBody*& oToDraft, ZorPersistentBody*& oNeutral) override;
  ZorAutoDraftReflectRibbon* AsReflectRibbon() override;

  // What is left of the support above the line, with the faces that were cut. The body is the caller's.
  HRESULT SplitSupportAlongSideTrack(ZorListPtrZorPersistentFace& ioFaces, ZorPersistentBody*& oBody) const;
  // At the vertex of the line, beside one of the faces, that is nearest to a point; and the point nearest to that vertex.
  HRESULT GetTangentAtNearestVertex(ZorAutoBaseThreadContext* iContext, const ZorListPtr<ZorAutoBasePolyPoint>& iPoints,
                                    int iIndex, const ZorListPtrZorFace& iFaces, ZorMathVector& oTangent, ZorVertex*& oVertex,
                                    ZorAutoBasePolyPoint*& oPoint) const;

 private:
  ZorBody* SplitAbove(ZorBody* iFaces, ZorBody* iLine, ZorTopData* iTopData) const;
};

class ZorBrindleTested ZorAutoDraftSlaveNeutralRibbon : public ZorAutoDraftRibbon {
 public:
  ZorAutoDraftSlaveNeutralRibbon(ZorTopOracle* iOracle, ZorAutoDraftLinearZone* iZone);
  const char* GetClassNameW() const override;
  int GetDraftDomainType() const override;
  void PrepareDraftInput(ZorPersistentBody* iBody, ZorPersistentBody*& oToDraft, ZorPersistentBody*& oNeutral) override;
  ZorAutoDraftSlaveNeutralRibbon* AsSlaveNeutralRibbon() override;
  void GetPropagatedEdges(ZorListPtrZorEdge& oEdges) const override;

 private:
  ZorListPtrZorEdge _PropagatedEdges;
};

class ZorBrindleTested ZorAutoDraftCutRibbon : public ZorAutoBaseCutRibbon {
 public:
  ZorAutoDraftCutRibbon(ZorTopOracle* iOracle, std::unique_ptr<ZorAutoDraftRibbon> iRibbon);
  const char* GetClassNameW() const override;
  void CreateConstructor() override;
  ZorAutoDraftCutRibbon* AsDraftCutRibbon() override;
  ZorAutoDraftRibbon* GetDraftRibbon() const;
};
