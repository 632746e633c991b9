#pragma once

#include "Registration/ZorBrindleTested.h"
#include "ZorUnFoldedAeroReportLaw.h"

using ZorGeoFactory_var = ZorHandle<ZorGeoFactory>;
using ZorGeometry_var = ZorHandle<ZorGeometry>;
using ZorPoint_var = ZorHandle<ZorPoint>;
using ZorMacroPoint_var = ZorHandle<ZorMacroPoint>;
using ZorCurve_var = ZorHandle<ZorCurve>;
using ZorEdgeCurve_var = ZorHandle<ZorEdgeCurve>;
using ZorCell_var = ZorHandle<ZorCell>;
using ZorEdge_var = ZorHandle<ZorEdge>;
using ZorBody_var = ZorHandle<ZorBody>;
using ZorListPtrZorPoint = ZorListPtr<ZorPoint>;
using ZorListPtrZorMathSetOfPointsND = ZorListPtr<ZorMathSetOfPointsND>;

// What the tools have done in this thread, until somebody resets it.
struct ZorUnFoldedAeroStatistics {
  int NbInitialPoints = 0;    // given to quintic samplers
  int NbQuinticPoints = 0;    // that they left
  double MaxGapPolyline = 0;  // between an interpolated curve and the polyline of its points
};
ZorBrindleTested ZorUnFoldedAeroStatistics& ZorGetUnFoldedAeroStatistics();
