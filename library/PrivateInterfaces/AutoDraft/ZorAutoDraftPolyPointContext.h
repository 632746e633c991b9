#pragma once

#include "AutoBase/ZorAutoBasePolyPointContext.h"
#include "AutoDraft/ZorAutoDraftPolyhedron.h"

// What the draft knows of a point of a poly-line: why the draft begins or ends there.
class ZorBrindleTested ZorAutoDraftPolyPointContext : public ZorAutoBaseDraftPointContext {
 public:
  void InitFromFrontierNode(ZorAutoBaseFrontierNode* ioNode, ZorAutoBasePolyLine* iPolyLine) override;
  // Along the edge that the point shares with a neighbour, else along the chord. With the flag only neighbours of the same type
  // count.
  bool ComputeTangentDirection(ZorAutoBasePolyPoint* iPoint, ZorMathVector& oDirection, int iMode, bool iFlag) override;
  int GetSegmentationKey() override;
  std::unique_ptr<ZorAutoBasePolyPoint> CreateIntermediatePoint(ZorAutoBasePolyPoint* iPrevious, ZorTopOracle* iOracle) override;

  int GetDraftType() const override { return _Limit.Type; }
  bool IsMarked() const override { return _IsMarked; }
  void SetMarked(bool iIs) override { _IsMarked = iIs; }
  bool GetFlag() const override { return _IsOnExistingDraft; }
  short GetShortValue() const override { return _Limit.ContactKind; }
  ZorAutoBaseUVWContextSet* GetOwnedData() const override { return _Limit.BorderContexts.get(); }
  ZorListPtrZorAutoBasePolyLineSupport* GetFirstList() const override { return &_Limit.CollidingSupports; }
  ZorListPtrZorAutoDraftPolyLineSupportEdge* GetSecondList() const override { return &_Limit.CollidingSupportEdges; }
  bool IsEdgeTransition(ZorTopOracle* iOracle, ZorAutoBasePolyPoint* iPoint) override;  // a corner, or a sharp edge that ends

  // Of a new point on an edge. False when the place can't be evaluated.
  bool InitFromUVWContextSet(ZorAutoBasePolyLine* iPolyLine, std::unique_ptr<ZorAutoBaseUVWContextSet> iContexts,
                             ZorAutoDraftType iType, bool iIsOnExistingDraft);

 private:
  mutable ZorAutoDraftLimit _Limit;
  bool _IsMarked = false, _IsOnExistingDraft = false;
};
