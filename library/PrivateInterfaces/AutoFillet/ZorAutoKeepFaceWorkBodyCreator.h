#pragma once

#include <memory>
#include <vector>

#include "AutoBase/ZorAutoWorkBodyCreator.h"
#include "AutoFillet/ZorAutoFilletShell.h"
#include "topology/ZorTopData.h"

// A shell before it is extrapolated, with the free edges that are to grow.
class ZorBrindleTested ZorAutoKeepFaceShellExtrapolationData : public ZorOracleObject {
 public:
  using ZorOracleObject::ZorOracleObject;
  const char* GetClassNameW() const override;

  void SetShellCreationData(std::unique_ptr<ZorAutoFilletShellCreationData> iData);  // null is a null notice, nothing changes
  ZorAutoFilletShellCreationData* GetShellCreationData() const { return _ShellCreationData.get(); }
  ZorPersistentSkin* GetSkinBody() const;

  struct Edge {
    ZorPersistentEdge* Edge;
    ZorListPtrZorPersistentFace Faces;  // that it bounds
  };
  void AddEdge(ZorPersistentEdge* iEdge, const ZorListPtrZorPersistentFace& iFaces) { _Edges.push_back({iEdge, iFaces}); }
  const std::vector<Edge>& GetEdges() const { return _Edges; }

 private:
  std::unique_ptr<ZorAutoFilletShellCreationData> _ShellCreationData;
  std::vector<Edge> _Edges;
};

// Finds the shells that the fillet treats: the input body without the faces that are to stay as they are, cut by a parting when
// there is one. Free edges grow, so that fillets may run out over them.
class ZorBrindleTested ZorAutoKeepFaceWorkBodyCreator : public ZorAutoWorkBodyCreator {
 public:
  // Free edges grow by the length; 0 for not at all.
  ZorAutoKeepFaceWorkBodyCreator(ZorTopOracle* iOracle, double iExtrapolationLength)
      : ZorAutoWorkBodyCreator(iOracle), _ExtrapolationLength(iExtrapolationLength) {}
  ZorAutoKeepFaceWorkBodyCreator(const ZorAutoKeepFaceWorkBodyCreator&) = delete;
  ZorAutoKeepFaceWorkBodyCreator& operator=(const ZorAutoKeepFaceWorkBodyCreator&) = delete;
  ~ZorAutoKeepFaceWorkBodyCreator() override;
  const char* GetClassNameW() const override;

  // The faces to treat of the base are those to keep, with all that go on smoothly from them. Only faces are the opposite: what
  // isn't joined to them smoothly is kept.
  void SetOnlyFaces(const ZorListPtrZorPersistentFace& iFaces) { _OnlyFaces = iFaces; }
  void SetPartings(const ZorListPtrZorAutoFilletParting& iPartings) { _Partings = iPartings; }
  void SetTool(ZorAutoConstantFilletTool* iTool) { _Tool = iTool; }

  void CreateAtomicOperations(ZorListPtr<ZorAutoBaseAtomicOperation>& oShells) override;
  void CompleteWorkBody(const ZorListPtr<ZorAutoBaseAtomicOperation>& iShells) override;  // finds the kept faces
  void GetFacesAtFailedExtrapolations(ZorListPtrZorPersistentFace& oFaces) const { oFaces = _FacesAtFailedExtrapolations; }

 private:
  using ShellData = std::vector<std::unique_ptr<ZorAutoFilletShellCreationData>>;
  using ExtrapolationData = std::vector<std::unique_ptr<ZorAutoKeepFaceShellExtrapolationData>>;
  struct Cut;

  // Round faces among the kept ones go first, and the edges that they have rounded are back.
  void RemoveKeptCylinders();
  ZorListPtrZorPersistentFace FindCylinderCandidates(ZorBody* iBody) const;
  bool IsToBeRemoved(ZorPersistentFace* iFace, const ZorListPtrZorPersistentFace& iCandidates, const ZorBody* iBody) const;
  // Null when it stays.
  ZorPersistentBody* RemoveCylinder(const ZorPersistentFace* iFace, ZorPersistentBody* iBody,
                                    const ZorListPtrZorPersistentFace& iCandidates, ZorListPtrZorPersistentFace& ioHandled);

  void CreateExtrapolationData(const ZorAutoFilletShellCreationData& iData, const ZorListPtrZorPersistentEdge& iPartingEdges,
                               ExtrapolationData& ioData) const;
  // Where free edges can't both grow, because an edge between them runs out of one face into the other.
  void FindImpossibleExtrapolationEdges(const ZorBody* iBody, const ZorShell* iShell, const ZorListPtrZorEdge& iBorder,
                                        ZorListPtrZorEdge& ioEdges) const;
  void ExtrapolateShell(ZorAutoKeepFaceShellExtrapolationData& ioData);
  ZorBody* ExtrapolateSkin(ZorTopData& iTopData, ZorBody* iSkin, const ZorListPtrZorEdge& iEdges) const;

  // False when the parting leaves less than two shells.
  bool IsCutSkin();  // with borders: it needn't fall apart, so that it stays whole, and its fillets are divided in the end
  bool SplitByParting(ShellData& oData, ZorListPtrZorPersistentEdge& oPartingEdges);
  void CreateShellCreationDataOfSide(const Cut& iCut, ZorBody* iPart, ZorBody* iOtherPart, int iSide, ShellData& ioData);
  ZorListPtrZorPersistentSkin CreateSkinsOfBody(const Cut& iCut, const ZorBody* iBody) const;

  double _ExtrapolationLength;
  ZorPersistentBody* _BodyWithoutCylinders = nullptr;  // its own; null where none was removed
  ZorListPtrZorPersistentBody _BodiesOfCut;            // its own, too: the parting and what lies beyond it
  ZorAutoConstantFilletTool* _Tool = nullptr;
  ZorListPtrZorPersistentFace _OnlyFaces, _FacesAtFailedExtrapolations;
  ZorListPtrZorAutoFilletParting _Partings;
};
