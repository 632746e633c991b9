#pragma once

#include "AutoBase/ZorAutoBaseFrontier.h"
#include "AutoBase/ZorAutoBasePolyPointContext.h"

// What the fillet knows of a point: the support that its ball touches, on which side of the surface the ball lies, and the face
// of the contact.
class ZorBrindleTested ZorAutoFilletPolyPointContext : public ZorAutoBaseFilletPointContext {
 public:
  void InitFromFrontierNode(ZorAutoBaseFrontierNode* ioNode, ZorAutoBasePolyLine* iPolyLine) override;
  // From the neighbours that touch the same support.
  bool ComputeTangentDirection(ZorAutoBasePolyPoint* iPoint, ZorMathVector& oDirection, int iMode, bool iFlag) override;
  int GetSegmentationKey() override;
  void Mark() override { _IsMarked = true; }

  ZorAutoBasePolyLineSupport* GetCollidingSupport() const override { return _CollidingSupport; }
  short GetSide() const override { return _Side; }
  bool GetCollisionFlag() const override { return _IsOnBorder; }
  bool IsMarked() const override { return _IsMarked; }
  void ComputeSideDirection(ZorAutoBasePolyPoint* iPoint, ZorMathVector& oDirection) override;
  // Strictly, each lies on the support that the other touches, on the same side. Relaxed, one of that holds, or both touch the
  // same support.
  bool IsCouplingCompatible(ZorAutoBasePolyPoint* iOther, short& oSide, bool iIsRelaxed) override;
  int GetConfrontationIndex(ZorAutoBasePolyPoint* iPoint) override;

 private:
  ZorAutoBasePolyLineSupport* _CollidingSupport = nullptr;
  ZorFace* _Face = nullptr;
  short _Side = 0;
  bool _IsMarked = false, _IsOnBorder = false;
};

class ZorBrindleTested ZorAutoFilletFrontierNode : public ZorAutoBaseFrontierNode {
 public:
  ZorAutoFilletFrontierNode(const ZorMathPoint& iPosition, const ZorMathVector& iNormal)
      : ZorAutoBaseFrontierNode(iPosition, iNormal) {}
  std::unique_ptr<ZorAutoBasePolyPointContext> CreatePolyPointContext() const override;
};
