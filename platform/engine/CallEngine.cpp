#include "engine/ZorEngineAccess.h"
#include "stream/ZorWatchedRun.h"
#include "system/ZorNamedErrors.h"

static const char* TextOf(const Standard_Failure& iFailure) {
  const char* const message = iFailure.GetMessageString();
  return message && *message ? message : iFailure.DynamicType()->Name();
}

void CallEngine(const char* iWhat, const std::function<void()>& iCall) {
  ZorGoOn();
  try {
    iCall();
  } catch (const Standard_Failure& failure) {
    ZorRaise<TopologicalOperatorsInternalError>(ZorErrors::TopOpIntAllGeo, iWhat, TextOf(failure));
  }
}

void RaiseGeometryFailure(const char* iWhat, const Standard_Failure& iFailure) {
  ZorRaise<ZorGeoObIntError>(ZorErrors::TopOpIntAllGeo, iWhat, TextOf(iFailure));
}
