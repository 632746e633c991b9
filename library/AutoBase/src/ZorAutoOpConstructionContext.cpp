#include "AutoBase/ZorAutoOpConstructionContext.h"

const char* ZorAutoOpConstructionContext::GetClassNameW() const { return "ZorAutoOpConstructionContext"; }
ZorAutoOpConstructionContext* ZorAutoOpConstructionContext::AsAutoOpConstructionContext() { return this; }
ZorPersistentBody* ZorAutoOpConstructionContext::ReadConstructionBody() { return _ConstructionBody; }
bool ZorAutoOpConstructionContext::ValidateBody(ZorPersistentBody*, const char*) {
  if (_FailureRadius > 0 || _WarningRadius > 0) ZorRaiseNotImplemented("ZorEvalBodyExtremeCurvature");
  return true;
}
