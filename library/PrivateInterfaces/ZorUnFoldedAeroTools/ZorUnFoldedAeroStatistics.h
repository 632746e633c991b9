#pragma once

#include "Registration/ZorBrindleTested.h"

// What the tools have done in this thread, until somebody resets it.
struct ZorUnFoldedAeroStatistics {
  int NbInitialPoints = 0;    // given to quintic samplers
  int NbQuinticPoints = 0;    // that they left
  bool HasArcFailed = false;  // a section was no arc, and had to be walked
  double MaxGapPolyline = 0;  // between an interpolated curve and the polyline of its points
};
ZorBrindleTested ZorUnFoldedAeroStatistics& ZorGetUnFoldedAeroStatistics();
