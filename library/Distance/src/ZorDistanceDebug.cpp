/*
 * Decides from environment variables whether debug output is active, and provides named switches
 * whose integer values come from the environment. Outside the development stage, output is off
 * whatever the variables say.
 */
#include "Distance/ZorDistanceDebug.h"

#include <cstring>

#include "stream/ZorQelOutput.h"
#include "system/ZorEnvironment.h"

namespace {

struct OutputFilter {
  int Level = 1;
  ZorString Labels;
  OutputFilter() : Labels(ZorMathDebug::_stringGetEnv("ZorQelOutputLabelOfDetail")) {
    const ZorString level = ZorMathDebug::_stringGetEnv("ZorQelOutputLevelOfDetail");
    if (level == ZorString("FullDetail")) Level = 2;
    if (level == ZorString("NoOutput")) Level = 0;
  }
};

}  // namespace

bool ZorDistanceDebug::IsOutputActive(int iLevel, const char* iLabel) {
  if (!ZorDevelopmentStage()) return false;
  // Built once, on the first call that gets this far, so later changes to the variables have no
  // effect.
  static const OutputFilter filter;
  if (filter.Level < iLevel) return false;
  if (filter.Labels.IsNull() || !iLabel) return true;
  // An empty label would be found in any text by strstr, so it is ruled out first.
  return *iLabel && std::strstr(filter.Labels.GetText(), iLabel);
}

ZorDistanceDebugSwitch::ZorDistanceDebugSwitch(const char* iName) : _Name(iName) {
  // The empty label passes only at FullDetail with no labels set; otherwise the value is read at
  // the first IsOn.
  if (!ZorDistanceDebug::IsOutputActive(2, "")) return;
  Read();
  ZorQelOutput::GetOut() << _Name << "=" << _Value << "\n";
}

void ZorDistanceDebugSwitch::Read() {
  _Value = ZorMathDebug::_integerGetEnv(_Name.GetText());
  _IsRead = true;
}

bool ZorDistanceDebugSwitch::IsOn() {
  if (!_IsRead) Read();
  return _Value != 0;
}

ZorDistanceDebugSwitch ZorUseNaiveDriver("Dze_UseNaiveDriver");
ZorDistanceDebugSwitch ZorUseConvergeGen("Dze_UseConvergeGen");
ZorDistanceDebugSwitch ZorGeomOpeWithInits("Kwo_GeomOpeWithInits");
ZorDistanceDebugSwitch ZorCallBPGMethod("Kwo_CallBPGMethod");
