#pragma once

#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "lean/ZorAutomaticDraftContext.h"
#include "persistent/ZorPersistentBody.h"

class ZorAutoBasePolyLineSupport;
class ZorAutoDraftLinearZone;
class ZorAutoDraftNeutralPolyLineExtractCouple;
class ZorAutoDraftReflectPolyLineExtractCouple;
class ZorAutoDraftRibbon;
class ZorAutoDraftSlaveNeutralPolyLineExtractCouple;
class ZorAutoDraftTool;

// The line from which a strip of draft hangs, and the one where it meets the ground. Once it has both it knows which faces the
// strip replaces, where it ends, and how long it has to be. The virtual operations keep this order.
class ZorBrindleTested ZorAutoDraftPolyLineExtractCouple : public ZorAutoBasePolyLineExtractCouple {
 public:
  ~ZorAutoDraftPolyLineExtractCouple() override;
  ZorAutoBaseLinearZone* CreateZone(ZorListPtr<ZorAutoBaseBuildableObject>& ioObjects) override;
  ZorAutoDraftPolyLineExtractCouple* AsDraftExtractCouple() override;
  void OnExtractsSet() override { ComputeCoupleData(); }
  virtual ZorAutoDraftNeutralPolyLineExtractCouple* AsNeutralExtractCouple();
  virtual ZorAutoDraftReflectPolyLineExtractCouple* AsReflectExtractCouple();
  virtual ZorAutoDraftSlaveNeutralPolyLineExtractCouple* AsSlaveNeutralExtractCouple();
  virtual void ComputeFacesToDraft(ZorAutoBasePolyLineExtract* iExtract) = 0;

  void ComputeCoupleData();
  ZorAutoDraftTool* GetTool() const { return _Tool; }
  int GetDraftSide() const { return _DraftSide; }  // of the extract that the strip hangs from, +1 or -1; 0 when there is none
  ZorAutoBasePolyLineSupport* GetDraftSupport() const { return _DraftSupport; }  // of that one
  ZorPersistentBody* GetSupportBody() const { return _SupportBody; }             // the ground
  const ZorListPtrZorPersistentFace& GetFacesToDraft() const { return _FacesToDraft; }
  const ZorListPtrZorPersistentFace& GetNeutralFaces() const { return _NeutralFaces; }
  const ZorListPtrZorPersistentFace& GetTwistFaces() const { return _TwistFaces; }
  double GetSkinHeight() const { return _SkinHeight; }  // a little more than from one line to the other
  const ZorAutomaticDraftContext::SurfaceHeights& GetSurfaceHeights() const { return _SurfaceHeights; }

 protected:
  ZorAutoDraftPolyLineExtractCouple(ZorTopOracle* iOracle, ZorAutoDraftTool* iTool, int iKind)
      : ZorAutoBasePolyLineExtractCouple(iOracle, iKind), _Tool(iTool) {}
  virtual std::unique_ptr<ZorAutoDraftRibbon> CreateRibbon(ZorAutoDraftLinearZone* iZone) = 0;

  ZorListPtrZorPersistentFace _FacesToDraft, _NeutralFaces;

 private:
  void ComputeSupportExtractBody(const ZorAutoBasePolyLineExtract* iExtract);
  void ComputeHeights();
  void ComputeHeightsOfPoints(const ZorAutoBasePolyLineExtract& iExtract);
  void ComputeHeightsOfCouples(const ZorAutoBasePolyLineExtract& iExtract);
  template <class Visit>
  bool VisitCouples(const ZorAutoBasePolyLineExtract& iExtract, const Visit& iVisit);

  ZorAutoDraftTool* _Tool;
  int _DraftSide = 0;
  ZorAutoBasePolyLineSupport* _DraftSupport = nullptr;
  ZorPersistentBody* _SupportBody = nullptr;
  ZorPersistentBody* _OwnedSupportBody = nullptr;
  double _SkinHeight = 0;
  ZorAutomaticDraftContext::SurfaceHeights _SurfaceHeights;
  ZorListPtrZorPersistentFace _TwistFaces;
};

// From a sharp edge.
class ZorBrindleTested ZorAutoDraftNeutralPolyLineExtractCouple : public ZorAutoDraftPolyLineExtractCouple {
 public:
  ZorAutoDraftNeutralPolyLineExtractCouple(ZorTopOracle* iOracle, ZorAutoDraftTool* iTool)
      : ZorAutoDraftPolyLineExtractCouple(iOracle, iTool, 6) {}
  ZorAutoDraftNeutralPolyLineExtractCouple* AsNeutralExtractCouple() override;
  void ComputeFacesToDraft(ZorAutoBasePolyLineExtract* iExtract) override;
  const ZorListPtrZorEdge& GetPropagatedEdges() const { return _PropagatedEdges; }

 protected:
  std::unique_ptr<ZorAutoDraftRibbon> CreateRibbon(ZorAutoDraftLinearZone* iZone) override;

 private:
  ZorListPtrZorEdge _PropagatedEdges;
};

// From where a face begins to lean too little.
class ZorBrindleTested ZorAutoDraftReflectPolyLineExtractCouple : public ZorAutoDraftPolyLineExtractCouple {
 public:
  ZorAutoDraftReflectPolyLineExtractCouple(ZorTopOracle* iOracle, ZorAutoDraftTool* iTool)
      : ZorAutoDraftPolyLineExtractCouple(iOracle, iTool, 7) {}
  ZorAutoDraftReflectPolyLineExtractCouple* AsReflectExtractCouple() override;
  void ComputeFacesToDraft(ZorAutoBasePolyLineExtract* iExtract) override;

 protected:
  std::unique_ptr<ZorAutoDraftRibbon> CreateRibbon(ZorAutoDraftLinearZone* iZone) override;
};

// From a sharp edge to the line on the parting where the strip of the other side ends.
class ZorBrindleTested ZorAutoDraftSlaveNeutralPolyLineExtractCouple : public ZorAutoDraftPolyLineExtractCouple {
 public:
  ZorAutoDraftSlaveNeutralPolyLineExtractCouple(ZorTopOracle* iOracle, ZorAutoDraftTool* iTool)
      : ZorAutoDraftPolyLineExtractCouple(iOracle, iTool, 6) {}
  ZorAutoBaseLinearZone* CreateZone(ZorListPtr<ZorAutoBaseBuildableObject>& ioObjects) override;
  ZorAutoDraftSlaveNeutralPolyLineExtractCouple* AsSlaveNeutralExtractCouple() override;
  void ComputeFacesToDraft(ZorAutoBasePolyLineExtract* iExtract) override;
  const ZorListPtrZorEdge& GetPropagatedEdges() const { return _PropagatedEdges; }

 protected:
  std::unique_ptr<ZorAutoDraftRibbon> CreateRibbon(ZorAutoDraftLinearZone* iZone) override;

 private:
  ZorListPtrZorEdge _PropagatedEdges;
};
