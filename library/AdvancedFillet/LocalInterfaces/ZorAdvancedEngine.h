#pragma once

#include "ZorAdvGenericHealing.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBody.h"

// The operator's engine; null, and noted, where it has none of that kind.
template <class Engine>
Engine* EngineOf(ZorTopOperator* iOperator) {
  auto* const engine = dynamic_cast<Engine*>(iOperator->GetTopExtensible(1));
  if (!engine) ZorQelnull();
  return engine;
}

// An option that isn't there. The error names the class by its source, which callers know.
[[noreturn]] inline void ZorRaiseBadOption(const char* iSource,
                                           const std::source_location& iPlace = std::source_location::current()) {
  const ZorNamedError& error = ZorErrors::TopOpIntNotImplemented;
  (new TopologicalOperatorsInternalError(error.Id, error.Key, error.Catalog))->Throw(iSource, int(iPlace.line()));
  std::abort();  // the compiler doesn't see that a virtual call never returns
}

inline ZorAdvGenericHealing* CreateHealer(ZorTopOperator* iOperator, ZorTopData iTopData) {
  return ZorAdvGenericHealing::ZorCreateAdvGenericHealing(iOperator->GetFactory(), &iTopData, nullptr, nullptr);
}
