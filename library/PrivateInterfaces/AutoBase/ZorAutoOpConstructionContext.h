#pragma once

#include <optional>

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

  // Radii of curvature that a built body must not reach. There is no check until one is set.
  void SetCurvatureCheckFailureRadius(double iRadius) { _FailureRadius = iRadius; }
  void SetCurvatureCheckWarningRadius(double iRadius) { _WarningRadius = iRadius; }
  bool ValidateBody(ZorPersistentBody* iBody, const char* iName);  // whether it may be used
  void GenerateWarnings(ZorPersistentBody* iResult) const;         // one for all faces there that only the warning radius refused
  static ZorListPtr<ZorFace> FindSharpBends(const ZorTopOracle* iOracle, ZorBody* iBody, double iRadius);  // faces that reach it

 private:
  bool CheckBodyCurvature(const ZorPersistentBody* iBody, double iRadius) const;

  std::optional<double> _FailureRadius, _WarningRadius;
  ZorListPtrZorPersistentCell _WarningCells;
  ZorPersistentBody* _ConstructionBody = nullptr;
};
