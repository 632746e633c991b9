#pragma once

#include "AutoBase/ZorAutoBaseDynamicData.h"
#include "AutoBase/ZorAutoBaseUVWContextSet.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoBaseDraftPointContext;
class ZorAutoBaseFilletPointContext;
class ZorAutoBaseFrontierNode;
class ZorAutoBasePolyLine;
class ZorAutoBasePolyLineSegmentation;
class ZorAutoBasePolyLineSupport;
class ZorAutoBasePolyPoint;
class ZorAutoBasePolyPointCouple;
class ZorAutoDraftPolyLineSupportEdge;
class ZorPersistentBody;

// Everything that the recognition knows of a point of a poly-line. Each operation derives its own from one of the two classes
// below. The virtual operations keep this order.
class ZorBrindleTested ZorAutoBasePolyPointContext {
 public:
  ZorAutoBasePolyPointContext();
  ZorAutoBasePolyPointContext(const ZorAutoBasePolyPointContext&) = delete;
  ZorAutoBasePolyPointContext& operator=(const ZorAutoBasePolyPointContext&) = delete;
  virtual ~ZorAutoBasePolyPointContext();
  virtual void InitFromFrontierNode(ZorAutoBaseFrontierNode* ioNode, ZorAutoBasePolyLine* iPolyLine);  // takes its contexts over
  // Along the poly-line, by the neighbours on both sides (mode 0) or on that of the mode. Whether there is one.
  virtual bool ComputeTangentDirection(ZorAutoBasePolyPoint* iPoint, ZorMathVector& oDirection, int iMode, bool iFlag) = 0;
  virtual ZorAutoBaseFilletPointContext* AsFilletContext();
  virtual ZorAutoBaseDraftPointContext* AsDraftContext();
  virtual int GetSegmentationKey() = 0;  // the type of the preview scan that shows the point, 0 to 3; 4 for none
  // A point between the previous one and this; mostly there is none.
  virtual std::unique_ptr<ZorAutoBasePolyPoint> CreateIntermediatePoint(ZorAutoBasePolyPoint* iPrevious, ZorTopOracle* iOracle);
  virtual void Mark();  // the point lies where it was looked for

  const ZorMathPoint& GetPoint() const { return _Position; }
  const ZorMathVector& GetNormal() const { return _Normal; }
  const ZorAutoBaseUVWContextSet* GetUVWContextSet() const { return _UVWContextSet.get(); }
  ZorAutoBasePolyLine* GetPolyLine() const { return _PolyLine; }
  int GetIndex() const;  // in the poly-line, from 1
  void SetIndex(int iIndex) { _Index = iIndex; }

  // Round a closed poly-line; null beyond the ends of an open one. Any direction below 1 is backwards.
  ZorAutoBasePolyPoint* GetNeighbour(int iDirection) const;
  bool IsExtremity() const;
  void ComputeChordDirection(ZorMathVector& oDirection) const;  // from the previous point to the next one
  // With mode 0 and the flag it is computed once.
  bool GetTangentDirection(ZorAutoBasePolyPoint* iPoint, ZorMathVector& oDirection, int iMode, bool iFlag);
  void ClearTangentCache() { _TangentCache.reset(); }
  ZorFace* GetFirstSupportFace() const;
  // On the first face of the point; outputs after the normal may be null. The orientation is that of the surface in the shell.
  bool GetSupportSurfaceData(ZorAutoBaseThreadContext* iContext, ZorMathVector& oNormal, ZorSurParam* oParam = nullptr,
                             ZorSurface** oSurface = nullptr, const ZorSurLimits** oLimits = nullptr,
                             int* oOrientation = nullptr) const;

  void AddCouple(ZorAutoBasePolyPoint* iPoint, ZorAutoBasePolyPointCouple* iCouple);
  void RemoveCouple(ZorAutoBasePolyPointCouple* iCouple) { _Couples.Remove(iCouple); }
  int GetNbCouples() const { return _Couples.Size(); }
  const ZorListPtr<ZorAutoBasePolyPointCouple>& GetCouples() const { return _Couples; }
  bool HasCoupleOfKind(int iKind) const;
  void SplitCouplesByKind(int iKind, ZorListPtr<ZorAutoBasePolyPointCouple>& oOfKind,
                          ZorListPtr<ZorAutoBasePolyPointCouple>& oOthers) const;
  // Where the points coupled with it lie, each once.
  ZorListPtr<ZorAutoBasePolyLineSegmentation> GetCoupledRootSegmentations() const;

  ZorAutoBaseDynamicData* GetDynamicData() const { return _DynamicData.get(); }
  void SetDynamicData(ZorAutoBaseDynamicData* iData);  // taken over, in the place of the one before

  // Whether the point lies on allowed faces alone, and outside all that stands for them in the body. Marks it then.
  bool CheckInsideSupportFaces(const ZorAutoBaseThreadContext* iContext, const ZorTopOracle* iOracle,
                               const ZorPersistentBody* iBody, const ZorListPtrZorFace& iAllowedFaces);

 protected:
  ZorMathPoint _Position;
  ZorMathVector _Normal;
  std::unique_ptr<ZorAutoBaseUVWContextSet> _UVWContextSet;
  int _Index = 0;
  ZorAutoBasePolyLine* _PolyLine = nullptr;

 private:
  std::optional<ZorMathVector> _TangentCache;
  ZorListPtr<ZorAutoBasePolyPointCouple> _Couples;
  std::unique_ptr<ZorAutoBaseDynamicData> _DynamicData;
};

// What poly-points ask the automatic fillet's context.
class ZorBrindleTested ZorAutoBaseFilletPointContext : public ZorAutoBasePolyPointContext {
 public:
  ZorAutoBaseFilletPointContext* AsFilletContext() override { return this; }
  virtual ZorAutoBasePolyLineSupport* GetCollidingSupport() const = 0;  // or null
  virtual short GetSide() const = 0;                                    // of the contact; 0 without
  virtual bool GetCollisionFlag() const = 0;                            // the contact lies on a free border
  virtual bool IsMarked() const = 0;
  virtual void ComputeSideDirection(ZorAutoBasePolyPoint* iPoint, ZorMathVector& oDirection) = 0;
  virtual bool IsCouplingCompatible(ZorAutoBasePolyPoint* iOther, short& oSide, bool iIsRelaxed) = 0;
  virtual int GetConfrontationIndex(ZorAutoBasePolyPoint* iPoint) = 0;
};

// What poly-points ask the automatic draft's context.
class ZorBrindleTested ZorAutoBaseDraftPointContext : public ZorAutoBasePolyPointContext {
 public:
  ZorAutoBaseDraftPointContext* AsDraftContext() override { return this; }
  virtual int GetDraftType() const = 0;
  virtual bool IsMarked() const = 0;
  virtual void SetMarked(bool iIs) = 0;
  virtual bool GetFlag() const = 0;
  virtual short GetShortValue() const = 0;
  virtual ZorAutoBaseUVWContextSet* GetOwnedData() const = 0;
  virtual ZorListPtr<ZorAutoBasePolyLineSupport>* GetFirstList() const = 0;
  virtual ZorListPtr<ZorAutoDraftPolyLineSupportEdge>* GetSecondList() const = 0;
  virtual bool IsEdgeTransition(ZorTopOracle* iOracle, ZorAutoBasePolyPoint* iPoint) = 0;
};
