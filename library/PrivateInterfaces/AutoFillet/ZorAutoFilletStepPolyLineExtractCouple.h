#pragma once

#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"

// Two extracts that face each other over a step lower than the fillets at its edges, which have a radius each.
class ZorBrindleTested ZorAutoFilletStepPolyLineExtractCouple : public ZorAutoBasePolyLineExtractCouple {
 public:
  ZorAutoFilletStepPolyLineExtractCouple(ZorTopOracle* iOracle, double iFirstRadius, double iSecondRadius)
      : ZorAutoBasePolyLineExtractCouple(iOracle, 2), _FirstRadius(iFirstRadius), _SecondRadius(iSecondRadius) {}
  const char* GetClassNameW() const override;
  ZorAutoBaseLinearZone* CreateZone(ZorListPtr<ZorAutoBaseBuildableObject>& ioObjects) override;
  bool GetRadius(int iSide, double& oRadius) override;  // of the ball whose collision has left that side

 private:
  double _FirstRadius, _SecondRadius;
};

// A blend over the step. It pulls less on the side of the smaller radius.
class ZorBrindleTested ZorAutoFilletStepLinearZone : public ZorAutoBaseLinearZone {
 public:
  ZorAutoFilletStepLinearZone(ZorTopOracle* iOracle, ZorAutoFilletStepPolyLineExtractCouple* iCouple)
      : ZorAutoBaseLinearZone(iOracle), _StepCouple(iCouple) {}
  const char* GetClassNameW() const override;
  double GetBuildCostEstimation() override;
  double GetSetbackFactor(int iSide) override;

 private:
  ZorAutoFilletStepPolyLineExtractCouple* _StepCouple;  // the base owns it
};
