#pragma once

#include <optional>

#include "ZorConstraintManager.h"
#include "ZorFlatShell.h"
#include "ZorTopFrFShellUnfold.h"
#include "topology/ZorSmartBodyDuplicator.h"

class ZorTopFrFShellUnfoldImpl final : public ZorTopFrFShellUnfold {
 public:
  // How a skin is laid flat from a line instead of with the least distortion.
  struct Expansion {
    ZorMathPoint Origin;
    ZorMathVector Direction;
    int Mode = 1;
  };

  // Raises an input error unless the skin is one shell.
  static ZorTopFrFShellUnfoldImpl* Create(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin);
  // For transfers alone.
  ZorTopFrFShellUnfoldImpl(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, ZorShell* iShell, ZorBody* iFlat,
                           const ZorListPtrZorFace& iSkinFaces, const ZorListPtrZorFace& iFlatFaces);
  Expansion& SetExpansion() { return _Expansion ? *_Expansion : _Expansion.emplace(); }
  ZorFlattener* GetFlattener() const { return _Flattener.get(); }  // after the run
  // Instead of a run: the flat shells of two parts of the skin, which lie in one plane already, become this one's result. The
  // journal leads from the skin to its parts.
  void TakeHalves(ZorTopFrFShellUnfoldImpl& ioFirst, ZorTopFrFShellUnfoldImpl& ioSecond, ZorQelJournalList* iParting);

  const ZorString& GetOperatorId() const override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  int RunOperator() override;
  ZorBody* GetResult(ZorQelJournalList* iJournal) override;
  ZorBody* GetResult() override { return GetResult(nullptr); }
  void RequireDefinitionOfInputAndOutputObjects() override;
  ZorListPtrZorIQelObject GetOptionObjects() const;  // what the options name, for records
  using ZorTopFrFShellUnfold::RunTransfer;
  void RunTransfer(ZorBody* iBody, ZorBody*& oBody, ZorQelJournalList* iJournal, unsigned char iGoesBack) override;

  int GetMeshSize(int& oNbTriangles, int& oNbVertices) override;
  int GetMeshResult(double* oUV, double* oFlatPoints, double* oMeshPoints, double* oPlaneNormal, double* oVertexNormals,
                    int* oTriangles) override;
  int ComputeDistortion(const int& iVertex, double& oFirst, double& oSecond, double& oThird) override;
  int GetDistortionForVertex(const int& iVertex, double& oDistortion) override;
  int DistributeDistortion(const double& iRatio, double& oFirst, double& oSecond, double& oThird) override;
  int GetDistortionForUV(const double& iU, const double& iV, double& oDistortion) override;
  void GetClosedSharpCorners(ZorListPtrZorCell& oVertices) override { oVertices = FindClosedSharpCorners(); }
  void SetCellsToFix(const ZorListPtrZorCell& iEdges) override;
  void SetWireImages(const ZorListPtrZorBody& iWiresToConstrain, const ZorListPtrZorBody& iWireImages,
                     const ZorRawColldouble& iEndAngles, ZorLaw** iLaws) override;
  void SetFittingWithAddedPoints() override {
    if (!ZorGetUnfoldSwitch("Kwo_DisableBijection")) _FittingWithAddedPoints = true;
  }
  using ZorTopFrFShellUnfold::GetTransformation2D;
  bool GetTransformation2D(const int& iFace, ZorMathTransformation2D& oTransformation) override;
  double GetTransferTolerance() override;
  ZorListPtrZorEdge ComputeEdgesToTear(int iReset) override;
  void GetEdgesAtClosedSharpCorners(const ZorListPtrZorEdge& iEdges, ZorListPtrZorEdge& oAtCorners,
                                    ZorListPtrZorEdge& oOthers) override;
  ZorCell* GetTornImage(ZorCell* iCell) override;

  // What a record holds besides the skin. Null entries were not given.
  struct Options {
    ZorListPtrZorEdge EdgesToTear;
    ZorVertex* InitialVertex = nullptr;
    ZorEdge* InitialEdge = nullptr;
    ZorFace* InitialFace = nullptr;
    ZorBody* FixedWire = nullptr;
    std::optional<ZorMathPlane> NewPositionPlane, TargetPlane;
    ZorFace* NewPositionFace = nullptr;
    bool DifferentiatesTornEdges = false;
    int ItemType = ZorQelJournal::Creation;
    ZorListPtrZorCell CellsToFix;
    ZorListPtrZorBody Wires, Images;
    ZorRawColldouble EndAngles;
    std::vector<ZorLaw*> Laws;
    bool FittingWithAddedPoints = false;
    ZorPlane* UnfoldPlane = nullptr;
    ZorPoint* UnfoldOrigin = nullptr;
    double TransferTolerance = 0;
  };
  void SetOptions(Options& iOptions);
  void WriteOptions(ZorQelStream& ioStream) const;
  static bool ReadOptions(ZorQelStream& ioStream, ZorGeoFactory* iFactory, Options& oOptions, ZorBody*& oSkin);

 private:
  enum class Stage { Created, Started, Flattened, Measured, Computing, Done };
  ZorTopFrFShellUnfoldImpl(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, ZorShell* iShell);

  void TearEdges();
  void TearEdge(ZorEdge* iEdge, ZorListPtr<ZorDomain>& ioDomains);
  ZorBody* MakeTornWire(const ZorBody* iWire) const;
  void CheckInput();
  void CheckExpansion();
  ZorListPtrZorCell FindClosedSharpCorners() const;
  bool IsConstrained() const { return _WireImages || _CellsToFix.Size() > 0; }
  void FlattenMesh(int iFineness);
  void MakeFlattener();
  void MakeConstraints();
  bool FlattenConstrained();
  void ComputeResult();
  struct Fault {  // of a shell that can't be the result, with the cells to blame
    ZorNamedError Error;
    ZorListPtrZorCell Cells;
  };
  struct FittedShell {
    ZorFlatShell Shell;
    std::optional<Fault> Failure;
    int Turned = 0;  // triangles of the mesh that turn over somewhere on it, maybe too little for a fault
    bool IsBetterThan(const FittedShell& iOther) const {
      return std::pair(Failure.has_value(), Turned) < std::pair(iOther.Failure.has_value(), iOther.Turned);
    }
  };
  FittedShell FitFlatShell();
  void TakeFlatShell(ZorFlatShell& ioShell);
  struct FlatMesh {
    std::unique_ptr<ZorSkinMesh> Mesh;
    std::unique_ptr<ZorFlattener> Flattener;  // goes before its mesh
    std::unique_ptr<ZorConstraintManager> Constraints;
    ZorMathPlane FixingPlane, FlatPlane;
  };
  std::optional<FlatMesh> FlattenFinerMesh();
  void SetFlatMesh(FlatMesh& ioMesh);
  void FindInitialEdgeImage();
  void CheckOverlap();
  [[noreturn]] void RaiseAt(const ZorNamedError& iError, const ZorListPtrZorCell& iCells);
  bool IsReady(Stage iFrom) const { return _Stage >= iFrom && _Flattener; }
  double GetLongerSide(double (&oLimits)[4]) const;

  Stage _Stage = Stage::Created;
  ZorTemporary<ZorBody> _TornSkin;
  std::unique_ptr<ZorSmartBodyDuplicator> _Duplicator;  // of the skin into the torn one
  std::unique_ptr<ZorSkinMesh> _Mesh;
  std::unique_ptr<ZorFlattener> _Flattener;
  std::unique_ptr<ZorConstraintManager> _Constraints;
  std::unique_ptr<ZorWireImages> _WireImages;
  ZorMathPlane _FixingPlane;  // of the flat mesh, seen from where its triangles run counter-clockwise
  ZorListPtrZorCell _CellsToFix;
  bool _FittingWithAddedPoints = false;
  double _DistributedRatio = 0;
  bool _IsMeshSizeTold = false;  // callers make their arrays by it
  std::optional<Expansion> _Expansion;
};
