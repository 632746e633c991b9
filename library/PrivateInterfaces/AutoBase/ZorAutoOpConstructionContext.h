#pragma once

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorAutoBaseBuildableObject.h"
#include "persistent/ZorPersistentBody.h"

// What the constructors of zones get to know: the body that results go into, and how sharply they may bend.
class ZorBrindleTested ZorAutoOpConstructionContext : public ZorAutoBaseConstructionContext {
 public:
  using ZorAutoBaseConstructionContext::ZorAutoBaseConstructionContext;
  const char* GetClassNameW() const override;
  ZorAutoOpConstructionContext* AsAutoOpConstructionContext() override;
  ZorPersistentBody* ReadConstructionBody() override;
  void SetConstructionBody(ZorPersistentBody* iBody) { _ConstructionBody = iBody; }
  // Radii of curvature. No check at first.
  void SetCurvatureCheckFailureRadius(double iRadius) { _FailureRadius = iRadius; }
  void SetCurvatureCheckWarningRadius(double iRadius) { _WarningRadius = iRadius; }
  bool ValidateBody(ZorPersistentBody* iBody, const char* iName);  // whether it may be used

 private:
  ZorPersistentBody* _ConstructionBody = nullptr;
  double _FailureRadius = 0, _WarningRadius = 0;
};
