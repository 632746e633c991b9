#pragma once

#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoDraft/ZorAutoDraftPolyLineSupport.h"

class ZorAutoDraftTool;

// A shell under treatment, or the parting and the two skins beside it when both sides are drafted. It knows which of its faces
// leave the mould.
class ZorBrindleTested ZorAutoDraftShell : public ZorAutoBaseAtomicOperation {
 public:
  ZorAutoDraftShell(ZorTopOracle* iOracle, ZorAutoDraftTool* iTool);
  ~ZorAutoDraftShell() override;
  const char* GetClassNameW() const override;
  int GetProgressWeight() override;
  ZorAutoDraftShell* AsDraftShell() override;
  void AnalyseBody() override;
  virtual void GetPolyLineSupports(ZorListPtrZorAutoBasePolyLineSupport& oSupports) const;

  ZorAutoDraftTool* GetDraftTool() const { return _DraftTool; }
  const ZorListPtrZorPersistentFace& GetExistingDraftFaces() const { return _ExistingDraftFaces; }  // they lean by the angle

  // Warns of walls that stand in the result as they did, but for those that were told before. Below a parting they may.
  void ReportFacesNotDrafted(ZorAutoBaseThreadContext* iContext, ZorPersistentBody* iResult, ZorListPtrZorFace& ioTold) const;

  // Of a face as it lies in the shell. An existing draft leans by the angle everywhere. Edges come from the face's own list.
  struct FaceMoldability {
    ZorAutoDraftMoldability Face = MoldabilityUndefined;
    std::vector<ZorAutoDraftMoldability> Edges;
    bool IsExistingDraft = false;
  };
  // Of a face that goes on below an unbounded parting, only what lies above counts when that is given.
  FaceMoldability ComputeFaceMoldability(ZorFace* iFace, ZorShell* iShell, double iTolerance,
                                         const ZorListPtrZorEdge& iEdges = {}, const ZorBody* iParting = nullptr) const;
  bool RisesAboveParting(const ZorFace* iFace) const;  // all do without one

 private:
  struct Analysis;
  void AnalyseSkin(ZorPersistentSkin* iSkin, int iSide);
  void ComputeMoldability(Analysis& ioAnalysis);
  bool IsExistingDraftFace(const ZorFace* iFace, ZorShell* iShell) const;
  void CreateSupports(Analysis& ioAnalysis);
  ZorListPtrZorFace CollectFaceGroup(const Analysis& iAnalysis, ZorFace* iFace, ZorAutoDraftMoldability& oMoldability) const;
  void CreateSupportEdges(const Analysis& iAnalysis);
  void CreateSupportEdge(const Analysis& iAnalysis, ZorEdge* iEdge, ZorAutoDraftPolyLineSupport* iSupport);
  void MarkVertices(const Analysis& iAnalysis);
  bool IsSharp(const ZorEdge* iEdge, const Analysis& iAnalysis) const;

  ZorAutoDraftTool* _DraftTool;
  ZorMathDirection _PullingDirection;  // turned round for the skin beyond a parting, as long as that is analysed
  double _DraftSine;
  std::vector<std::unique_ptr<ZorAutoDraftPolyLineSupportEdge>> _SupportEdges;
  ZorAutoBaseAttributeManager _EdgeAttributes, _VertexAttributes;
  ZorListPtrZorPersistentFace _ExistingDraftFaces, _NotMoldableFaces, _PartlyMoldableFaces;
};
