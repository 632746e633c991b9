#pragma once

#include "ZorUnFoldedAeroDataTransfo.h"
#include "topology/ZorTopData.h"

enum RC_MapPoint : int { RC_MapPointOK = 0, RC_MapPointKO = 2 };

// Carries bodies from one state of a skin to the other. ZorTopUnFoldedAeroOperator is the operator around it.
class ZorBrindleAPI ZorUnFoldedAeroOperator {
 public:
  ZorUnFoldedAeroOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData);
  ZorUnFoldedAeroOperator(const ZorUnFoldedAeroOperator&) = delete;
  ZorUnFoldedAeroOperator& operator=(const ZorUnFoldedAeroOperator&) = delete;

  void SetBuildParams(ZorGeoFactory* iFactory, ZorTopData* iTopData);
  void SetProjectDistance(double iDistance) { _ProjectDistance = iDistance; }  // how far bodies may lie off the skin; -1: any
  // The body lies on the skin already. Places that belong together are then left on the wire and its image.
  void ActivateMapping(unsigned char iMode = 1) { _IsOnSupport = iMode != 0; }
  void SetInitPoint(ZorBody* iOnWire, ZorBody* iOnSpine);  // chooses between several feet on the spine

  // A body of one point or wire. 0, or E_FAIL without result. Raises "TopOpInUnFoldedAero_ERR_6910" when the body doesn't lie
  // over the skin. What runs on edges of the start shell gets on those of the target shell; both may be null.
  int MAPBody(ZorBody* iBody, ZorBody*& oResult, const ZorUnFoldedAeroDataTransfo& iData, ZorBody* iShellStart = nullptr,
              ZorBody* iShellTarget = nullptr);
  // Three coordinates each.
  static RC_MapPoint MAPPoint(const double* iPoint, double* oPoint, const ZorUnFoldedAeroDataTransfo& iData);

  // The part of the last wire over which the spine runs; maybe the wire itself. It is the caller's from now on.
  void GetRelimitedWire(ZorBody*& oWire);
  void KeepRelimitedWire(ZorTemporary<ZorBody> iBody);    // does away with a body that isn't it
  unsigned char IsTwisted() const { return _IsTwisted; }  // the last image runs back on itself

  // The derivative at the first of three points of a curve. 1 when the parameters are all the same.
  static int EvalOneSidedTangent(const ZorMathPoint& iP0, const ZorMathPoint& iP1, const ZorMathPoint& iP2, double iT0,
                                 double iT1, double iT2, ZorMathVector& oTangent);

 private:
  struct Shells {
    ZorBody *Start, *Target;
  };
  ZorBody* MapPointBody(ZorBody* iBody, const ZorSkinMapping& iMapping, const Shells& iShells);
  ZorBody* MapWireBody(ZorBody* iBody, const ZorSkinMapping& iMapping, const Shells& iShells);
  ZorTemporary<ZorBody> PutOnSkin(ZorBody* iBody, ZorBody* iSkin) const;

  ZorHandle<ZorGeoFactory> _Factory;
  ZorTopData _TopData;
  double _ProjectDistance = -1;
  bool _IsOnSupport = false, _IsTwisted = false;
  ZorHandle<ZorBody> _InitPoints[2], _RelimitedWire;
  ZorTemporary<ZorBody> _OwnRelimitedWire;  // when it was made here
};
