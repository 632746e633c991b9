#pragma once

#include "ZorUnFoldedAeroReportLaw.h"

// What the tools of the unfolding take and give: handles, which keep an object as long as they hold it.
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
