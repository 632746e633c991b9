#pragma once

#include "stream/ZorQelOutput.h"
#include "system/ZorError.h"
#include "system/ZorNamedErrors.h"

// What goes wrong is told on the console too, in lines that begin alike.
inline void ZorhvoTell(const char* iText) { ZorQelOutput::GetOut() << "HybridVariableOffset Error -- " << iText << "\n"; }
inline void ZorhvoTellNonFatal(const char* iText) {
  ZorQelOutput::GetOut() << "HybridVariableOffset Non Fatal Error -- " << iText << "\n";
}

// A broken assumption of the algorithm.
[[noreturn]] inline void ZorhvoRaiseInternalData(const std::source_location& iPlace = std::source_location::current()) {
  ZorhvoTell("Invalid internal data");
  ZorRaise({ZorErrors::TopOpInAllTopo_ERR_7505, iPlace});
}
// A call that the caller shouldn't make.
[[noreturn]] inline void ZorhvoRaiseInvalidInput(const char* iReason = "",
                                                 const std::source_location& iPlace = std::source_location::current()) {
  ZorhvoTell("Invalid input data");
  ZorRaise({ZorErrors::TopOpInInvalidOperator, iPlace}, iReason);
}
template <class T>
T* ZorhvoNeed(T* iObject, const std::source_location& iPlace = std::source_location::current()) {
  if (!iObject) ZorhvoRaiseInternalData(iPlace);
  return iObject;
}
