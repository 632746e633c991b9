/*
 * Answers for two kinds of filling: one raises the not-implemented error, the other gives a null
 * function.
 */
#include "fillet/ZorDynFillFunctions.h"

int ZorDynC1SingleFaceFilling(ZorGeoFactory*, ZorTopData*, ZorTopFillingTool*, ZorBody*, ZorShell*, ZorTopFillingInput*,
                              ZorTopFillingReport*&) {
  ZorRaiseNotImplemented("filling by one smooth face");
}
ZorDynGapFillFunction ZorGetTqvGapFillFunction() { return nullptr; }
