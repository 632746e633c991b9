#pragma once

#include <algorithm>
#include <functional>

#include "AutoBase/ZorAutoTool.h"
#include "math/ZorMathTransformation.h"
#include "persistent/ZorPersistentBody.h"

class ZorAutoBasePolyLineSupport;
class ZorAutoBasePolyPoint;

// Faces that lean by the draft angle but for this much count as drafted. A hundredth of a degree.
inline constexpr double ZorAutoDraftAngleTolerance = 1.745e-4;

// The automatic draft's own objects, and what they share during one run. The faces to treat of the base are those that the caller
// keeps, its faces to keep those of their supports. Angles are in degrees.
class ZorBrindleTested ZorAutoDraftTool : public ZorAutoTool {
 public:
  enum Mode : int { Remove = -1, Add = 1 };  // matter

  explicit ZorAutoDraftTool(ZorTopOracle* iOracle);
  ZorAutoDraftTool(const ZorAutoDraftTool&) = delete;
  ZorAutoDraftTool& operator=(const ZorAutoDraftTool&) = delete;
  ~ZorAutoDraftTool() override;
  const char* GetClassNameW() const override;
  std::unique_ptr<ZorAutoWorkBodyCreator> CreateWorkBodyCreator() override;
  std::unique_ptr<ZorAutoBaseFrontiersExtractor> CreateFrontiersExtractor(ZorAutoBaseAtomicOperation* iShell,
                                                                          ZorPersistentBody* iInputBody) override;
  std::unique_ptr<ZorAutoBuildableObjectsGenerator> CreateBuildableObjectsGenerator() override;
  ZorAutoBasePolyLineExtractCouple* CreateExtractCouple(ZorAutoBasePolyPointCouple* iReference) override;
  void ConfigureDressmaker(ZorAutoBaseDressmaker* ioDressmaker) override;
  // The conical faces that are to go from the result, and the side of the matter.
  void GetReferenceFacesAndSide(ZorListPtrZorPersistentFace& ioFaces, short& ioSide) override;

  // Before the run begins.
  void SetDraft(double iAngle, const ZorMathDirection& iPullingDirection, Mode iMode);
  void SetPartingBody(ZorBody* iParting, bool iBothSides);  // once
  void SetPreviewOnly(bool iIs) { _IsPreviewOnly = iIs; }   // nothing is built
  double GetDraftAngle() const { return _DraftAngle; }
  double GetStoppingAngle() const { return _DraftAngle + 5; }  // where a draft ends that can't go on
  double GetSectionAngle() const { return _DraftAngle + 2; }   // up to which sections of hard zones are one
  const ZorMathDirection& GetPullingDirection() const { return _PullingDirection; }
  int GetMode() const { return _Mode; }
  bool IsBothSides() const { return _BothSides; }
  bool IsPreviewOnly() const { return _IsPreviewOnly; }
  ZorBody* GetPartingBody() const { return _PartingBody; }
  const ZorListPtrZorPersistentSkin& GetPartingSkins() const { return _PartingSkins; }

  // The draft frame has the pulling direction along Z.
  void SetDraftFrame(const ZorMathTransformation& iToFrame, const ZorMathTransformation& iFromFrame);
  const ZorMathTransformation& GetToDraftFrame() const { return _ToDraftFrame; }
  const ZorMathTransformation& GetFromDraftFrame() const { return _FromDraftFrame; }

  // Of the meshes on which lines are found: fine enough for small solids, and no larger for those of many metres.
  void SetSolidSize(double iLength) { _MeshScale = iLength > 0 ? iLength / std::clamp(iLength, 30.0, 1000.0) : 1; }
  double GetTessellationStep() const { return 3 * _MeshScale; }
  double GetTessellationSag() const { return 0.05 * _MeshScale; }
  double GetStructuringRadius() const { return _MeshScale; }  // of the probes

  bool HasKeepFace(ZorAutoBasePolyLineSupport* iSupport) const;

  // What the objects of the run tell one another. Each face comes once.
  void AddConicalFaceToRemove(ZorPersistentFace* iFace) { AddTo(_ConicalFacesToRemove, iFace); }
  void AddRemainingConicalFace(ZorPersistentFace* iFace) { AddTo(_RemainingConicalFaces, iFace); }
  void AddExistingDraftFace(ZorPersistentFace* iFace) { AddTo(_ExistingDraftFaces, iFace); }
  void AddRemovableFace(ZorPersistentFace* iFace) { AddTo(_RemovableFaces, iFace); }  // may go with conical faces
  const ZorListPtrZorPersistentFace& GetConicalFacesToRemove() const { return _ConicalFacesToRemove; }
  const ZorListPtrZorPersistentFace& GetRemainingConicalFaces() const { return _RemainingConicalFaces; }
  const ZorListPtrZorPersistentFace& GetExistingDraftFaces() const { return _ExistingDraftFaces; }
  const ZorListPtrZorPersistentFace& GetRemovableFaces() const { return _RemovableFaces; }

  // Where a line on a sharp edge goes over into one on a face and falls back: the last point on the edge, the one before it
  // there, and the first one on the face. Points behind it are not coupled.
  struct Transition {
    ZorAutoBasePolyPoint *OnEdge, *BeforeIt, *OnFace;
  };
  void AddTransition(const Transition& iTransition) { _Transitions.push_back(iTransition); }
  const std::vector<Transition>& GetTransitions() const { return _Transitions; }

  // Whether a sewn body can become the result.
  void SetResultCheck(std::function<bool(ZorPersistentBody*)> iCheck) { _ResultCheck = std::move(iCheck); }

 private:
  static void AddTo(ZorListPtrZorPersistentFace& ioFaces, ZorPersistentFace* iFace) {
    if (iFace && !ioFaces.Locate(iFace)) ioFaces.Append(iFace);
  }

  bool _BothSides = false, _IsPreviewOnly = false;
  ZorHandle<ZorBody> _PartingBody;
  ZorTemporary<ZorBody> _OwnPartingBody;  // in both-sides mode a copy of the caller's
  ZorListPtrZorPersistentSkin _PartingSkins;
  double _DraftAngle = 0;
  double _MeshScale = 1;
  ZorMathDirection _PullingDirection{0, 0, 1};
  Mode _Mode = Add;
  ZorMathTransformation _ToDraftFrame, _FromDraftFrame;
  ZorListPtrZorPersistentFace _ConicalFacesToRemove, _RemainingConicalFaces, _ExistingDraftFaces, _RemovableFaces;
  std::vector<Transition> _Transitions;
  std::function<bool(ZorPersistentBody*)> _ResultCheck;
};
