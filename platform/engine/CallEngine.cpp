#include <Standard_Failure.hxx>

#include "engine/ZorEngineAccess.h"
#include "system/ZorError.h"

void CallEngine(const char* iWhat, const std::function<void()>& iCall) {
  try {
    iCall();
  } catch (const Standard_Failure& failure) {
    const char* const message = failure.GetMessageString();
    ZorRaise<TopologicalOperatorsInternalError>(__FILE__, __LINE__, 19, "TopOpIntAllGeo", "ZorTopologicalOperators", iWhat,
                                                message && *message ? message : failure.DynamicType()->Name());
  }
}
