#pragma once

#include "AutoBase/ZorAutoBasePolyPointContext.h"

// A point of a poly-line: a handle of its context, which knows everything. Without one, or asked for what only the other
// operation knows, it answers nothing, with a null notice.
class ZorBrindleTested ZorAutoBasePolyPoint {
 public:
  ZorAutoBasePolyPoint();
  ZorAutoBasePolyPoint(const ZorAutoBasePolyPoint&) = delete;
  ZorAutoBasePolyPoint& operator=(const ZorAutoBasePolyPoint&) = delete;
  virtual ~ZorAutoBasePolyPoint();

  void CreateContextFromFrontierNode(ZorAutoBaseFrontierNode* ioNode, ZorAutoBasePolyLine* iPolyLine);
  void SetContext(std::unique_ptr<ZorAutoBasePolyPointContext> iContext);
  void DeleteContext() { _Context.reset(); }  // the point is no longer active
  bool IsActive() const { return _Context != nullptr; }
  ZorAutoBasePolyPointContext* GetContext() const { return _Context.get(); }
  unsigned GetSerial() const { return _Serial; }  // rises from point to point of the process

  void GetPoint(ZorMathPoint& ioPoint) const;
  void GetNormal(ZorMathVector& ioNormal) const;
  int GetIndex() const;
  void SetIndex(int iIndex);
  ZorAutoBasePolyLine* GetPolyLine() const;
  ZorAutoBasePolyLineSupport* GetPolyLineSupport() const;
  const ZorAutoBaseUVWContextSet* GetUVWContextSet() const;
  ZorAutoBasePolyPoint* GetNeighbour(int iDirection) const;
  bool IsExtremity() const;
  void ComputeChordDirection(ZorMathVector& ioDirection) const;
  bool ComputeTangentDirection(ZorMathVector& ioDirection, int iMode = 0, bool iFlag = true);
  void ClearTangentCache();
  int GetSegmentationKey() const;
  std::unique_ptr<ZorAutoBasePolyPoint> CreateIntermediatePoint(ZorAutoBasePolyPoint* iPrevious, ZorTopOracle* iOracle);
  ZorFace* GetFirstSupportFace(ZorAutoBaseThreadContext* iContext = nullptr) const;
  bool GetSupportSurfaceData(ZorAutoBaseThreadContext* iContext, ZorMathVector& ioNormal, ZorSurParam* oParam = nullptr,
                             ZorSurface** oSurface = nullptr, const ZorSurLimits** oLimits = nullptr,
                             int* oOrientation = nullptr) const;
  // The surfaces of its faces (ZorType::Surface) or the curves of its edges (ZorType::Curve), each once. False when there are
  // none of the kind.
  bool GetSupportGeometries(int iType, ZorListPtrZorGeometry& oGeometries) const;
  bool CheckInsideSupportFaces(const ZorAutoBaseThreadContext* iContext, const ZorTopOracle* iOracle,
                               const ZorPersistentBody* iBody, const ZorListPtrZorFace& iAllowedFaces);

  void AddCouple(ZorAutoBasePolyPointCouple* iCouple);
  void RemoveCouple(ZorAutoBasePolyPointCouple* iCouple);
  int GetNbCouples() const;
  bool HasCoupleOfKind(int iKind) const;
  void SplitCouplesByKind(int iKind, ZorListPtr<ZorAutoBasePolyPointCouple>& oOfKind,
                          ZorListPtr<ZorAutoBasePolyPointCouple>& oOthers) const;
  ZorListPtr<ZorAutoBasePolyLineSegmentation> GetCoupledRootSegmentations() const;
  void SetDynamicData(ZorAutoBaseDynamicData* iData);  // taken over
  ZorAutoBaseCouplingDynamicData* GetCouplingDynamicData() const;

  bool IsDraftPoint() const;
  int GetDraftType() const;  // 4 for none
  bool IsDraftMarked() const;
  void SetDraftMarked(bool iIs = true);
  bool GetDraftFlag() const;
  short GetDraftShortValue() const;
  ZorAutoBaseUVWContextSet* GetDraftOwnedData() const;
  ZorListPtr<ZorAutoBasePolyLineSupport>* GetDraftFirstList() const;
  ZorListPtr<ZorAutoDraftPolyLineSupportEdge>* GetDraftSecondList() const;
  bool IsDraftEdgeTransition(ZorTopOracle* iOracle);

  ZorAutoBasePolyLineSupport* GetFilletCollidingSupport() const;
  short GetFilletSide() const;
  bool GetFilletCollisionFlag() const;
  bool IsFilletMarked() const;
  void ComputeFilletSideDirection(ZorMathVector& ioDirection);
  bool IsFilletCouplingCompatible(ZorAutoBasePolyPoint* iOther, short& ioSide, bool iIsRelaxed);
  int GetConfrontationIndex();

  // The first places of two points on a common face. Null and false when there is none.
  static bool FindCommonFaceContexts(const ZorAutoBasePolyPoint* iFirst, const ZorAutoBasePolyPoint* iSecond,
                                     const ZorAutoBaseUVContext*& oOfFirst, const ZorAutoBaseUVContext*& oOfSecond);

 private:
  ZorAutoBaseFilletPointContext* GetFilletContext() const;
  ZorAutoBaseDraftPointContext* GetDraftContext() const;

  unsigned _Serial;
  std::unique_ptr<ZorAutoBasePolyPointContext> _Context;
};
using ZorListPtrZorAutoBasePolyPoint = ZorListPtr<ZorAutoBasePolyPoint>;
