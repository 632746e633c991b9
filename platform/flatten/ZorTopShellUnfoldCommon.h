#pragma once

#include "geometry/ZorPCurve.h"
#include "math/ZorMathTransformation.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopOperator.h"

using ZorShellUnfoldMethod = int;

// What operators share that lay a skin flat: where to tear it, where to put it, which cells became which, and the transfer of
// other bodies between the skin and its flat shell.
//
// Each face of the flat shell has the parameters of its face on the skin. That is how wires and points go from one to the other.
class ZorPlatformAPI ZorTopShellUnfoldCommon : public ZorTopOperator {
 public:
  ZorTopShellUnfoldCommon(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, ZorShell* iShell);
  // For transfers alone: face i of the first body lies flat as face i of the second one.
  ZorTopShellUnfoldCommon(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, ZorShell* iShell, ZorBody* iFlat,
                          const ZorListPtrZorFace& iSkinFaces, const ZorListPtrZorFace& iFlatFaces);
  ~ZorTopShellUnfoldCommon() override;

  virtual void SetUnfoldMethod(ZorShellUnfoldMethod iMethod) { _UnfoldMethod = iMethod; }  // kept for who asks
  // Where the result goes when nothing is to stay; either may be null.
  virtual void SetUnfoldLocation(ZorPlane* iPlane, ZorPoint* iOrigin);
  // Answers 0 when all can be torn. Else nothing changes, the diagnosis is 1, and the first list names those that are no inner
  // edges of the skin. The other lists stay empty: edges are torn as they are given.
  virtual int SetEdgesToTear(const ZorListPtrZorEdge& iEdges, int& oDiagnosis, ZorListPtrZorEdge& oRefused,
                             ZorListPtrZorEdge& oMissing, ZorListPtrZorEdge* oFirstChoice = nullptr,
                             ZorListPtrZorEdge* oSecondChoice = nullptr);
  virtual ZorListPtrZorEdge GetEdgesMustToTear() { return _EdgesMustToTear; }
  // What stays where it is, one of: a face that goes to a plane (none: the whole goes to that plane), a wire on the skin, an edge
  // with one of its vertices and the face beside it. Without a face the edge must not be torn. 0, or 1 when something is missing
  // or doesn't belong together.
  virtual int SetInitialLocation(const ZorMathPlane& iPlane, ZorFace* iFace);
  virtual int SetInitialLocation(ZorBody* iFixedWire);
  virtual int SetInitialLocation(ZorVertex* iVertex, ZorEdge* iEdge, ZorFace* iFace);
  virtual void SetTargetLocation(const ZorMathPlane* iPlane);  // null takes it back
  virtual void SetJournalOptions(unsigned char iDifferentiatesTornEdges, ZorQelJournal::Type iItemType);

  // Carries wires and points that lie on the skin to the flat shell, or back with the flag. The list has a body for each input,
  // or null; the answer is the number of those that failed. The journal leads from the cells to their images.
  virtual int RunTransfer(const ZorListPtrZorBody& iBodies, ZorListPtrZorBody& oBodies, ZorQelJournalList* iJournal,
                          unsigned char iGoesBack);
  virtual void RunTransfer(ZorBody* iBody, ZorBody*& oBody, ZorQelJournalList* iJournal, unsigned char iGoesBack);
  virtual void SetTransfertTolerance(double iTolerance) { _TransferTolerance = iTolerance; }
  virtual bool GetTransformation2D(ZorFace* iFace, ZorMathTransformation2D& oTransformation);  // the identity on its faces

  // What became of a cell of the skin, or with the flag, what a cell of the result came from. 0, or 1 and an empty list.
  virtual int GetCellImage(ZorCell* iCell, ZorListPtrZorCell& oImages, unsigned char iGoesBack);
  virtual void TreatEdgesToTearAsCluster(int iMode) { _TearsClusters = iMode; }  // kept for who asks
  virtual void SetLevel(int iLevel) { _Level = iLevel; }                         // the same
  virtual double GetTransferTolerance();

  // From the skin that was given to the result.
  ZorQelJournalList* GetJournalLocal() const { return _JournalLocal; }
  const ZorMathTransformation& GetApplied3DTransformation() const { return _Applied; }

 protected:
  // Whether the skin may be torn along these edges: they are inner edges, and it stays in one piece.
  bool AreEdgesToTear(const ZorListPtrZorEdge& iEdges, bool iWithThoseGiven = false) const;
  void ClusterTheEdgesIfPossible(const ZorListPtrZorEdge& iEdges);  // they must be torn together
  // The result moved in its place so that what should stay is where it was.
  ZorBody* MoveResultBody();
  // Adds a copy of the local journal to the caller's, and to the operator's own.
  void InsertJournalInParent();

  ZorMathPlane _FlatPlane;  // in which the result is made, with the normal of its shell; set by who makes it
  ZorHandle<ZorBody> _InputBody;
  ZorHandle<ZorBody> _WorkingBody;  // the same, or what was made of it by tearing
  ZorShell* _Shell;                 // of the working body
  ZorListPtrZorEdge _EdgesToTear;
  ZorHandle<ZorPlane> _UnfoldPlane;
  ZorHandle<ZorPoint> _UnfoldOrigin;
  bool _HasInitialLocation = false;
  ZorVertex* _InitialVertex = nullptr;
  ZorEdge* _InitialEdge = nullptr;
  ZorFace* _InitialFace = nullptr;
  ZorEdge* _InitialEdgeImage = nullptr;  // in the result
  ZorHandle<ZorBody> _FixedWire;
  std::unique_ptr<ZorMathPlane> _NewPositionPlane;
  ZorFace* _NewPositionFace = nullptr;
  std::unique_ptr<ZorMathPlane> _TargetPlane;
  bool _DifferentiatesTornEdges = false;
  ZorQelJournal::Type _ItemType = ZorQelJournal::Creation;
  ZorListPtrZorFace _SkinFaces;      // all of the skin
  ZorListPtrZorFace _UnfoldedFaces;  // those of the working body that lie flat, and at the same places
  ZorListPtrZorFace _FlatFaces;      // their images
  ZorListPtrZorEdge _EdgesMustToTear;
  int _CommonEdgeCount = 0;
  ZorHandle<ZorBody> _FlatBody;  // given for transfers alone
  ZorHandle<ZorQelJournalList> _JournalLocal;
  double _TransferTolerance = 0;  // 0 until it is set

 private:
  bool FindMove(ZorMathPlane& oFrom, ZorMathPlane& oTo);

  ZorShellUnfoldMethod _UnfoldMethod = 0;
  int _TearsClusters = 0, _Level = 0;
  ZorMathTransformation _Applied;
};

class ZorPlatformAPI ZorTopShellUnfoldUtilities {
 public:
  // The lists go together afterwards: without faces all those of the bodies are taken, which have as many. Raises an input error
  // when they don't.
  static void PrepareInputsForUnfoldTransfer(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, ZorBody* iFlat,
                                             ZorListPtrZorFace& ioSkinFaces, ZorListPtrZorFace& ioFlatFaces, ZorShell*& oShell);
  static double GetMaxAsslyTolerance(const ZorGeoFactory* iFactory);  // up to which parts may lie apart and still be joined
  // The same curves in the same parameters of another surface, cut at the limits. 0 when all are there.
  static int TransferPCurves(ZorSoftwareConfiguration* iConfiguration, const ZorListPtr<ZorPCurve>& iPCurves,
                             ZorListPtr<ZorPCurve>& oPCurves, const std::vector<ZorCrvLimits>& iLimits, ZorSurface* iSurface,
                             const ZorMathTransformation2D* iTransformation, double iTolerance);
};
