#pragma once

#include "round/ZorDynSolidFilletQel.h"

// Rounds a body, or makes the ribbons for it: append ribbons, set what the engine offers, run. The virtual operations keep this
// order.
class ZorPlatformAPI ZorDynFillet : public ZorTopOperator {
 public:
  // Takes the caller's reference to the engine over.
  ZorDynFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorDynSolidFilletQel* iEngine);
  ~ZorDynFillet() override;

  virtual void Append(ZorDynRemoveFaceFilletRibbon* iRibbon);
  virtual void Append(ZorDynEdgeFilletRibbon* iRibbon);
  virtual void Append(ZorDynFaceFaceFilletRibbon* iRibbon);
  virtual void SetTrueMultiRibbonOnly();
  virtual void SetVertexBlendList(const ZorListPtr<ZorVertex>& iVertices);
  virtual void CreateVertexBlendDiag();  // not implemented
  virtual void AddLimitingElement(ZorBody* iBody, ZorDomain* iDomain, short iOrientation, int iMode);
  virtual int IsUntwistFillFunctionUsed();
  virtual void SetHelpPoint(const ZorMathPoint& iPoint);

 private:
  ZorDynSolidFilletQel* GetEngine();
};
