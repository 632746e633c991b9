#pragma once

#include "AutoBase/ZorAutoBasePolyLineSupport.h"

// Whether a face, an edge or a region leaves the mould. The values are flags: an answer with one of the bits of
// `MoldableOrPartly` has places that do.
enum ZorAutoDraftMoldability : int {
  MoldabilityUndefined = 0,
  NotMoldable = 1,
  PartlyMoldable = 2,
  Moldable = 4,
  MoldableOrPartly = PartlyMoldable | Moldable
};

// Connected faces of a work body that are alike in that.
class ZorBrindleTested ZorAutoDraftPolyLineSupport : public ZorAutoBasePolyLineSupport {
 public:
  using ZorAutoBasePolyLineSupport::ZorAutoBasePolyLineSupport;
  ZorAutoDraftPolyLineSupport* AsDraftSupport() override;

  void SetMoldability(ZorAutoDraftMoldability iMoldability) { _Moldability = iMoldability; }
  ZorAutoDraftMoldability GetMoldability() const { return _Moldability; }
  // When both sides of a parting are drafted: 0 on the parting, 1 and -1 on the skins beside it. Else 2.
  void SetSide(int iSide) { _Side = iSide; }
  int GetSide() const { return _Side; }
  void SetExistingDraftFaces(const ZorListPtrZorPersistentFace& iFaces) { _ExistingDraftFaces = iFaces; }
  const ZorListPtrZorPersistentFace& GetExistingDraftFaces() const { return _ExistingDraftFaces; }

  // They hide nothing.
  void SetGroundFaces(const ZorListPtrZorFace& iFaces) { _GroundFaces = iFaces; }
  const ZorListPtrZorFace& GetGroundFaces() const { return _GroundFaces; }

  // The only shell of the region's own body, or null.
  ZorShell* GetExtractShell(const ZorBody** oBody = nullptr);

 private:
  ZorAutoDraftMoldability _Moldability = MoldabilityUndefined;
  int _Side = 2;
  ZorListPtrZorPersistentFace _ExistingDraftFaces;
  ZorListPtrZorFace _GroundFaces;
};
using ZorListPtrZorAutoDraftPolyLineSupport = ZorListPtr<ZorAutoDraftPolyLineSupport>;

// A chain of sharp edges on the border of a region, with one other region on the other side.
class ZorBrindleTested ZorAutoDraftPolyLineSupportEdge : public ZorOracleObject {
 public:
  ZorAutoDraftPolyLineSupportEdge(ZorTopOracle* iOracle, ZorPersistentSkin* iSkin) : ZorOracleObject(iOracle), _Skin(iSkin) {}
  const char* GetClassNameW() const override;

  // The one that the edge's attribute names; null for an edge that is on no such border.
  static ZorAutoDraftPolyLineSupportEdge* GetFromEdge(const ZorEdge* iEdge);

  void SetEdges(const ZorListPtr<ZorPersistentEdge>& iEdges) { _Edges = iEdges; }            // in the order of the chain
  void SetInnerEdges(const ZorListPtr<ZorPersistentEdge>& iEdges) { _InnerEdges = iEdges; }  // with the region on both sides
  const ZorListPtr<ZorPersistentEdge>& GetEdges() const { return _Edges; }
  bool ContainsEdge(ZorEdge* iEdge) const;  // it is one of the inner edges
  void SetSupports(ZorAutoDraftPolyLineSupport* iSupport, ZorAutoDraftPolyLineSupport* iOpposite) {
    _Support = iSupport;
    _OppositeSupport = iOpposite;
  }
  ZorAutoDraftPolyLineSupport* GetSupport() const { return _Support; }
  ZorAutoDraftPolyLineSupport* GetOppositeSupport() const { return _OppositeSupport; }
  ZorAutoDraftPolyLineSupport* GetOtherSupport(const ZorAutoDraftPolyLineSupport* iSupport) const;  // null for a stranger
  ZorPersistentSkin* GetSkin() const { return _Skin; }

 private:
  ZorListPtr<ZorPersistentEdge> _Edges, _InnerEdges;
  ZorPersistentSkin* _Skin;
  ZorAutoDraftPolyLineSupport* _Support = nullptr;
  ZorAutoDraftPolyLineSupport* _OppositeSupport = nullptr;
};
using ZorListPtrZorAutoDraftPolyLineSupportEdge = ZorListPtr<ZorAutoDraftPolyLineSupportEdge>;
