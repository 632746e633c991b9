/*
 * Pairs a couple that has one radius for each fillet side with its zone, which turns the ratio of
 * the radii on its two sides into a setback factor.
 */
#include "AutoFillet/ZorAutoFilletStepPolyLineExtractCouple.h"

#include <cmath>

#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "math/ZorMathConstants.h"

using StepPolyLineExtractCouple = ZorAutoFilletStepPolyLineExtractCouple;
using StepLinearZone = ZorAutoFilletStepLinearZone;

const char* StepPolyLineExtractCouple::GetClassNameW() const { return "ZorAutoFilletStepPolyLineExtractCouple"; }
ZorAutoBaseLinearZone* StepPolyLineExtractCouple::CreateZone(ZorListPtr<ZorAutoBaseBuildableObject>&) {
  auto* const zone = new StepLinearZone(Oracle(), this);
  zone->SetExtractCouple(this);
  return zone;
}
bool StepPolyLineExtractCouple::GetRadius(int iSide, double& oRadius) {
  oRadius = 0;
  const ZorAutoBasePolyPoint* const point = GetExtremityPoint(iSide, 1);
  if (!point || !point->IsActive() || !point->GetFilletCollidingSupport()) return false;
  const short side = point->GetFilletSide();
  if (side == 1 || side == -1) oRadius = side > 0 ? _FirstRadius : _SecondRadius;
  return side == 1 || side == -1;
}

const char* StepLinearZone::GetClassNameW() const { return "ZorAutoFilletStepLinearZone"; }
double StepLinearZone::GetBuildCostEstimation() { return 3125; }
double StepLinearZone::GetSetbackFactor(int iSide) {
  double own = 0, other = 0;
  if (!_StepCouple->GetRadius(iSide, own) || !_StepCouple->GetRadius(-iSide, other) || !(own > 0)) return ZorSQRT2;
  // Equal radii give ZorSQRT2, the same as when a radius is missing. An other radius 16 times as
  // large gives 16^0.75 = 8 and a factor of about 0.31. The test for own > 0 keeps the divisor
  // from being 0.
  return 2 * ZorSQRT2 / (std::pow(other / own, 0.75) + 1);
}
