/*
 * Stores the limits for a mesh; line counts, at least 2 each way, matter only for kind 1.
 */
#include "mesh/ZorTessSettings.h"

#include <algorithm>

ZorTessSettings::ZorTessSettings(float iSag, float iStep, float iAngle, int iKind, int iLinesU, int iLinesV, const char*)
    : _Sag(iSag), _Step(iStep), _Angle(iAngle) {
  if (iKind != 1) return;
  _Lines[0] = std::max(2, iLinesU);
  _Lines[1] = std::max(2, iLinesV);
}
