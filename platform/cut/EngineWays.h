#pragma once

#include "system/ZorError.h"

// How an operation of the engine is run. Where one way gives a wrong result, another often gives the right one.
struct EngineWay {
  double Fuzzy = 0;          // mm; what lies closer together is one
  bool IsExchanged = false;  // the second body comes first
};

// One way after the other, until one raises nothing. The last one's error passes on.
template <class Operation>
auto TryEngineWays(double iResolution, const Operation& iOperation) {
  for (const EngineWay& way : {EngineWay{}, EngineWay{iResolution, false}}) try {
      return iOperation(way);
    } catch (const ZorXHContext&) {  // the next one may do
    }
  return iOperation(EngineWay{0, true});
}
