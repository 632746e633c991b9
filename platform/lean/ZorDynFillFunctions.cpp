/*
 * Keeps one function pointer for the whole process, null until a setter replaces it, beside a
 * filling that does nothing but raise a not-implemented error.
 */
#include "lean/ZorDynFillFunctions.h"

int ZorDynC1SingleFaceFilling(ZorGeoFactory*, ZorTopData*, ZorTopFillingTool*, ZorBody*, ZorShell*, ZorTopFillingInput*,
                              ZorTopFillingReport*&) {
  ZorRaiseNotImplemented("filling by one smooth face");
}

static ZorDynGapFillFunction gapFillFunction = nullptr;
ZorDynGapFillFunction ZorGetTqvGapFillFunction() { return gapFillFunction; }
void ZorSetTqvGapFillFunction(ZorDynGapFillFunction iFunction) { gapFillFunction = iFunction; }
