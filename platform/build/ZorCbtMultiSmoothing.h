#pragma once

#include <set>

#include "math/ZorMathSetOfPointsND.h"
#include "topology/ZorTopOperator.h"

// A wire of one smooth edge that passes by a row of points within the tolerance, as straight as that allows. The first and last
// point lie on it exactly.
class ZorPlatformAPI ZorCbtMultiSmoothing : public ZorTopOperator {
 public:
  ZorCbtMultiSmoothing(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorMathSetOfPointsND& iPoints);
  int RunOperator() override;

  void SetTolerance(double iTolerance, double = 0, double = 0) { _Tolerance = iTolerance; }  // mm; the resolution at first
  void SetFixedPoint(int iSet, int iPoint);  // lies on the wire exactly too; both count from 1

 private:
  ZorMathSetOfPointsND _Points;
  double _Tolerance;
  std::set<int> _Fixed;  // from 0
};
// One set of points in space is wanted. Null when it or the factory is missing.
ZorPlatformAPI ZorCbtMultiSmoothing* ZorCbtCreateMultiSmoothing(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iCount,
                                                                const ZorMathSetOfPointsND* const* iPointSets, int);
